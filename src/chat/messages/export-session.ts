/*
 * Loads the messages of a session, and on request those of its sub-sessions, joins them into one
 * markdown document and saves it, telling the outcome by toasts. Without the root's messages the
 * export ends early; a sub-session that fails to load is left out and counted instead. Sessions
 * are loaded one after another.
 */
import { byCount } from '../../i18n/plural-forms'
import { translateNow } from '../../i18n/translate-now'
import { saveFile } from '../../runtime/files/save-file'
import type { MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { getMessageLoader } from '../../sync/messages/message-loader'
import { buildVisibleMessageList } from '../../sync/messages/visible-message-list'
import { toast } from '../../ui/toast'
import { buildSessionMarkdown, type ExportedSubSession, sessionExportFileName } from './session-markdown'

export type ExportNode = {
  session: Pick<SessionRecord, 'id'> & Partial<Pick<SessionRecord, 'title' | 'agent'>>
  children: readonly ExportNode[]
}

const texts = 'sessions.sidebar.session.export'

/** Saves a whole session as a markdown file, and says how that went. Never rejects. */
export async function exportSessionMarkdown(root: ExportNode, directory: string | null, includeSubSessions: boolean): Promise<void> {
  if (!directory) return void toast.error(translateNow(`${texts}.nothingToExport`))
  const runtime = captureRuntime()
  const load = async ({ session }: ExportNode) => {
    // Asked before the load, so that none begins after the runtime has changed, and again after
    // it, because the change can come during the wait. Null stands for a failed load, an empty
    // list for a session without messages.
    const records = runtime.isCurrent() ? await loadCompleteSession(directory, session.id).catch(() => null) : null
    return runtime.isCurrent() ? records : null
  }
  const records = await load(root)
  if (!records?.length) return void toast.error(translateNow(records ? `${texts}.nothingToExport` : `${texts}.failedLoadHistory`))

  let skipped = 0
  const collect = async (nodes: readonly ExportNode[]): Promise<ExportedSubSession[]> => {
    const collected: ExportedSubSession[] = []
    for (const node of nodes) {
      const history = await load(node)
      const title = node.session.title || translateNow(`${texts}.untitledSubagent`)
      // A failed node takes its whole subtree with it, as its children are never tried: with two
      // childless children it adds 3 to the count. An empty history still counts as loaded.
      if (history) collected.push({ title, agent: node.session.agent, records: history, children: await collect(node.children) })
      else skipped += countSessions(node)
    }
    return collected
  }

  const title = root.session.title ?? null
  const markdown = buildSessionMarkdown(records, title, includeSubSessions ? await collect(root.children) : [])
  try {
    await saveFile(new Blob([markdown], { type: 'text/markdown;charset=utf-8' }), sessionExportFileName(title))
  } catch (error) {
    return void toast.failure(translateNow('common.toast.fileNotSaved'), error)
  }
  toast.success(translateNow(`${texts}.success`))
  if (skipped > 0) toast.warning(translateNow(`${texts}.skippedSubtask${byCount(skipped, 'Single', 'Many')}`, { count: skipped }))
}

async function loadCompleteSession(directory: string, sessionID: string): Promise<readonly MessageWithParts[] | null> {
  const store = getChildStoreRegistry()?.ensureChild(directory, { bootstrap: false })
  const loader = getMessageLoader()
  if (!store || !loader) return null
  // Must be awaited before the store is read: the list below comes from the store's state, not
  // from what the loader returns.
  await loader.loadComplete({ directory, sessionID })
  return buildVisibleMessageList(store.getState(), sessionID, undefined).list
}

/**
 * Starts at 1 to include the node itself.
 */
function countSessions({ children }: ExportNode): number {
  return children.reduce((count, child) => count + countSessions(child), 1)
}
