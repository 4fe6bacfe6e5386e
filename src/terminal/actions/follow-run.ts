import type { TerminalMessage } from '../../contract/terminal'
import type { Translate } from '../../i18n/translate'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { contextPanelDirectoryKey, isSurfaceShown } from '../../shell/context-panel/context-panel'
import { askForTerminalFocus } from '../../shell/terminal-focus'
import { useUIStore } from '../../shell/ui-store'
import { openExternalLink } from '../../ui/external-link'
import { toast } from '../../ui/toast'
import { terminalSocket } from '../sessions/terminal-connection'
import { changeTab, findTerminalTab, getFolderTerminals } from '../sessions/terminal-store'
import { probeUrlReachable } from '../viewport/probe-url'
import { areNamedAddressesReachable, findPreviewUrlInOutput } from '../viewport/server-addresses'
import { showRun } from './show-run'

type Run = { directory: string; tabId: string; terminalId: string; name: string }

/** Addresses may come in two pieces. */
const lookedAt = 4096
const probePause = 500
const longestStart = 60_000

/** What a command ends with that somebody has interrupted. */
const interrupted = 130
const stoppedRuns = new Set<string>()

/** Its end is no news. */
export function noteStoppedRun(terminalId: string): void {
  stoppedRuns.add(terminalId)
}

/** Reads along with a run that this window has started: for the address it serves, and for a failure that nobody sees. */
export function followRun(run: Run, t: Translate): void {
  const { directory, tabId, terminalId, name } = run
  const isCurrent = () => findTerminalTab(directory, tabId)?.terminalId === terminalId
  let tail = ''
  let isSearching = areNamedAddressesReachable()

  const search = (output: string) => {
    if (!isSearching) return
    const text = tail + output
    tail = text.slice(-lookedAt)
    const address = findPreviewUrlInOutput(text, { requireAnnounced: true })
    if (!address) return
    isSearching = false
    void offerOnceReachable(run, address, isCurrent, t)
  }
  const end = (exitCode: number | null) => {
    stop()
    changeTab(directory, tabId, { status: 'exited', exitCode })
    if (!exitCode || exitCode === interrupted || stoppedRuns.has(terminalId) || isSeen(directory, tabId)) return
    const show = () => {
      showRun(directory, tabId)
      askForTerminalFocus()
    }
    toast.error(t('projectActions.toast.failed', { name, code: exitCode }), { action: { label: t('projectActions.toast.show'), onClick: show } })
  }
  const take = (message: TerminalMessage) => {
    if (!isCurrent()) return stop()
    if (message.t === 'snapshot') search(message.history.slice(-4 * lookedAt))
    if (message.t === 'output') search(message.d)
    if (message.t === 'unknown') stop()
    if (message.t === 'exit' || (message.t === 'snapshot' && message.status === 'exited')) end(message.exitCode)
  }
  const stop = terminalSocket().follow(terminalId, take)
}

/** Servers name their address before they answer there. */
async function offerOnceReachable(run: Run, address: string, isCurrent: () => boolean, t: Translate): Promise<void> {
  const { directory, tabId, name } = run
  const isLive = () => isCurrent() && findTerminalTab(directory, tabId)?.status === 'running'
  const end = Date.now() + longestStart
  while (!(await probeUrlReachable(address))) {
    if (!isLive() || Date.now() > end) return
    await new Promise((resolve) => setTimeout(resolve, probePause))
  }
  if (!isLive()) return
  changeTab(directory, tabId, { address })
  if (isSeen(directory, tabId)) return
  // Browsers block pages that open long after a click.
  const open = { label: t('projectActions.open'), onClick: () => void openExternalLink(address) }
  toast.success(t('projectActions.toast.serves', { name, address }), { action: open })
}

function isSeen(directory: string, tabId: string): boolean {
  const { contextPanelByDirectory, contextSurfaceZones } = useUIStore.getState()
  const isShown = isSurfaceShown(contextPanelByDirectory[contextPanelDirectoryKey(directory)], contextSurfaceZones, 'terminal')
  return isShown && getFolderTerminals(directory).activeTabId === tabId && getChatDirectory() === directory
}
