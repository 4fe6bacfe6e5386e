import type { TerminalInfo } from '../../contract/terminal'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream } from '../../sync/events/event-followers'
import { readStoredTerminals, saveTerminals } from './stored-terminals'
import { listTerminals } from './terminal-calls'
import {
  changeTab,
  type FolderTerminals,
  getFolderTerminals,
  matchTerminals,
  newTab,
  removeTab,
  setFolderTerminals,
  useTerminalStore,
} from './terminal-store'

// Keeps the tabs of the folders that were looked at in step with what runs on the server, whoever starts and ends it.

/** An answer that was on its way when a terminal was closed may still name it. */
const closedHere = new Set<string>()

export function noteClosedTerminal(id: string): void {
  closedHere.add(id)
}

let requests = 0
/** By folder: the request whose answer is shown. One that comes late must not bring back what has ended since. */
const answered = new Map<string, number>()

/** Folders whose list is on its way. What changes meanwhile may be missing in it. */
const loading = new Set<string>()

/** Reads what runs in a folder. Its tabs come from the last page the first time. */
export async function loadFolderTerminals(directory: string): Promise<void> {
  const folder = normalizePath(directory)
  const runtime = captureRuntime()
  const request = (requests += 1)
  loading.add(folder)
  const answer = await listTerminals(folder).finally(() => loading.delete(folder))
  if (!runtime.isCurrent() || (answered.get(folder) ?? 0) > request) return
  answered.set(folder, request)
  const listed = answer.filter(({ id }) => !closedHere.has(id))
  const known = useTerminalStore.getState().folders[folder]
  setFolderTerminals(folder, known ? matchTerminals(known, listed) : restoreTabs(folder, listed))
}

/** A shell that is gone meanwhile is replaced when somebody looks at its tab. No action runs again by itself. */
function restoreTabs(folder: string, listed: readonly TerminalInfo[]): FolderTerminals {
  const stored = readStoredTerminals(folder)
  const kept = stored.tabs.filter(({ actionId }) => actionId === null || listed.some(({ action }) => action?.id === actionId))
  const { tabs, activeTabId } = matchTerminals({ tabs: kept.map((tab) => newTab(tab)), activeTabId: null }, listed)
  return { tabs, activeTabId: tabs.find(({ terminalId }) => terminalId === stored.activeId)?.id ?? activeTabId }
}

function refresh(folder: string): void {
  loadFolderTerminals(folder).catch((error: unknown) => console.warn('[terminal] the list could not be read again', error))
}

/** In another window. The last tab stays, or its panel would stand empty. */
function forgetClosed(folder: string, terminalId: string): void {
  const { tabs } = getFolderTerminals(folder)
  const tab = tabs.find((candidate) => candidate.terminalId === terminalId)
  if (!tab || closedHere.has(terminalId)) return
  if (tabs.length > 1) removeTab(folder, tab.id)
  else changeTab(folder, tab.id, { status: 'exited' })
}

subscribeAppEvents((event) => {
  if (event.type !== 'terminals-changed') return
  const isKnown = event.cwd in useTerminalStore.getState().folders
  if (isKnown && event.closedId) forgetClosed(event.cwd, event.closedId)
  else if (isKnown || loading.has(event.cwd)) refresh(event.cwd)
})
followStream((change) => {
  if (change.type === 'connected' && change.eventsMissed) Object.keys(useTerminalStore.getState().folders).forEach(refresh)
})

useTerminalStore.subscribe(({ folders }, before) => {
  for (const [folder, terminals] of Object.entries(folders)) if (terminals !== before.folders[folder]) saveTerminals(folder, terminals)
})
registerRuntimeReset('caches', () => useTerminalStore.setState({ folders: {} }))
