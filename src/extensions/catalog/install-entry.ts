import { useMcpConfigStore } from '../../config/catalogues/mcp-config-store'
import type { McpServerConfig } from '../../config/catalogues/mcp-servers'
import { useMcpStatusStore } from '../../config/catalogues/mcp-status-store'
import { translateNow as t } from '../../i18n/translate-now'
import { maskSecrets } from '../../lib/mask-secrets'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeInterruption } from '../../settings/agent/kit/editing/interruption'
import { dropEdits, itemEditsKey } from '../../settings/agent/kit/editing/item-edits'
import { tellWriteResult } from '../../settings/agent/kit/editing/write-result'
import { mcpEditsOf } from '../../settings/agent/mcp/mcp-selection'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import type { CatalogEntry } from './catalog-entries'
import { buildCatalogMcpForm, noAnswers } from './catalog-servers'
import { answersFor, changeAnswers, openCatalogEntry, useCatalogStore } from './catalog-store'

/** How a server is reached or started, for people to read. */
export function describeServer({ url, command }: Pick<McpServerConfig, 'url' | 'command'>): string {
  return maskSecrets(url ? [url] : (command ?? []))
}

/** Sets the entry's server up with what was typed for it. Never fails: it says itself what came of it. */
export async function installCatalogEntry(entry: CatalogEntry, directory: string | null): Promise<void> {
  if (useCatalogStore.getState().installingId) return
  const runtime = captureRuntime()
  const { id, name } = entry
  const form = buildCatalogMcpForm(entry, answersFor(id))
  useCatalogStore.setState({ installingId: id })
  try {
    const isProgram = form.type === 'local'
    const program = isProgram && t('integrationsCatalog.install.program', { command: describeServer(form) })
    if (!(await mayChange(program, { title: t('integrationsCatalog.install.question', { name }), action: t('integrationsCatalog.action.install') }))) return
    const result = await useMcpConfigStore.getState().createMcp(form, directory)
    if (!runtime.isCurrent()) return
    changeAnswers(id, noAnswers)
    await useMcpStatusStore.getState().refresh({ directory, silent: true })
    if (!runtime.isCurrent()) return
    if (result.reloadFailed || result.requiresManualRestart) tellWriteResult(result, t)
    else tellInstalled(entry, directory)
  } catch (error) {
    if (runtime.isCurrent()) toast.failure(t('integrationsCatalog.install.failed', { name }), error)
  } finally {
    if (runtime.isCurrent()) useCatalogStore.setState({ installingId: null })
  }
}

/** A server that can't be used yet is no success. */
function tellInstalled({ id, name }: CatalogEntry, directory: string | null): void {
  const state = useMcpStatusStore.getState().getStatusForDirectory(directory)[id]?.status
  if (state?.status === 'failed') return void toast.warning(t('integrationsCatalog.connect.failed', { name }), { description: 'error' in state ? state.error : undefined })
  if (state?.status !== 'needs_auth') return void toast.success(t('integrationsCatalog.install.success', { name }))
  toast.info(t('integrationsCatalog.install.needsSignIn', { name }), {
    action: { label: t('integrationsCatalog.action.signIn'), onClick: () => openCatalogEntry(id) },
  })
}

export async function uninstallCatalogEntry({ name }: CatalogEntry, server: McpServerConfig, directory: string | null): Promise<void> {
  const runtime = captureRuntime()
  const title = t('integrationsCatalog.uninstall.question', { name })
  const message = t('integrationsCatalog.uninstall.message', { server: describeServer(server) })
  if (!(await mayChange(message, { title, action: t('integrationsCatalog.action.uninstall'), destructive: true }))) return
  dropEdits(itemEditsKey(mcpEditsOf(directory, server.name)))
  const result = await useMcpConfigStore.getState().deleteMcp(server.name, directory)
  if (!runtime.isCurrent()) return
  if (result.ok) tellWriteResult(result, t)
  else toast.error(t('integrationsCatalog.uninstall.failed', { name }), { description: result.message })
}

/** Asks when there is something to say of the change itself, or of the sessions at work that it may stop. */
async function mayChange(text: string | false, question: { title: string; action: string; destructive?: boolean }): Promise<boolean> {
  const message = [text, describeInterruption(t)].filter(Boolean).join('\n\n')
  return message === '' || confirmQuestion.ask({ ...question, message })
}
