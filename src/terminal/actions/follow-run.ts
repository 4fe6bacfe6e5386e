import type { TerminalMessage } from '../../contract/terminal'
import type { Translate } from '../../i18n/translate'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { askForFocus } from '../../shell/awaited-focus'
import { openExternalLink } from '../../ui/external-link'
import { toast } from '../../ui/toast'
import { terminalSocket } from '../sessions/terminal-connection'
import { changeTab, findTerminalTab, useTerminalStore } from '../sessions/terminal-store'
import { probeUrlReachable } from './probe-url'
import { hasRunFailed } from './run-failure'
import { areNamedAddressesReachable, findServedPage } from './server-addresses'
import { isRunSeen, showRun } from './show-run'

type Run = {
  directory: string
  tabId: string
  terminalId: string
  name: string
  /** Of its server, where the project names it. Else it is looked for in the output. */
  address?: string
  /** Started before this page, or in another window: whoever started it has been told how it goes. */
  isFound?: boolean
}

/** Addresses may come in two pieces. */
const lookedAt = 4096
/** A command that has printed so much without an address serves nothing. */
const mostSearched = 512 * 1024
const probePause = 500
const longestStart = 60_000

const stoppedRuns = new Set<string>()

/** Its end is no news. */
export function noteStoppedRun(terminalId: string): void {
  stoppedRuns.add(terminalId)
}

/** By terminal: how to stop. */
const followed = new Map<string, () => void>()
registerRuntimeReset('terminals', () => followed.clear())

/** Reads along with a run: for the address it serves, and for a failure that nobody sees. */
export function followRun(run: Run, t: Translate): void {
  const { directory, tabId, terminalId, name, isFound = false } = run
  if (isFound && followed.has(terminalId)) return
  followed.get(terminalId)?.()
  const isCurrent = () => findTerminalTab(directory, tabId)?.terminalId === terminalId
  let tail = ''
  let searched = 0
  let isSearching = !run.address && areNamedAddressesReachable()
  if (run.address) void offerOnceReachable(run, run.address, isCurrent, t)
  // The list of terminals tells its end, too.
  if (isFound && !isSearching) return

  const search = (output: string) => {
    if (!isSearching) return
    const text = tail + output
    tail = text.slice(-lookedAt)
    searched += output.length
    const address = findServedPage(text)
    isSearching = !address && searched < mostSearched
    if (address) void offerOnceReachable(run, address, isCurrent, t)
  }
  const end = (exitCode: number | null) => {
    stop()
    changeTab(directory, tabId, { status: 'exited', exitCode })
    const isExpected = !hasRunFailed(exitCode) || stoppedRuns.has(terminalId)
    if (isExpected || isFound || isRunSeen(directory, tabId)) return
    const show = () => {
      showRun(directory, tabId)
      askForFocus('terminal')
    }
    toast.error(t('projectActions.toast.failed', { name, code: exitCode }), { action: { label: t('projectActions.toast.show'), onClick: show } })
  }
  const tell = (message: TerminalMessage) => {
    if (!isCurrent()) return stop()
    if (message.t === 'snapshot') search(message.history)
    if (message.t === 'output') search(message.d)
    if (message.t === 'unknown') return stop()
    if (message.t === 'exit' || (message.t === 'snapshot' && message.status === 'exited')) return end(message.exitCode)
    if (isSearching) return
    // Nobody reads the rest, which may be much. The list of terminals tells the end.
    leave()
    if (!isFound) leave = useTerminalStore.subscribe(followTab)
  }
  const followTab = () => {
    const tab = findTerminalTab(directory, tabId)
    if (tab?.terminalId !== terminalId) stop()
    else if (tab.status === 'exited') end(tab.exitCode)
  }
  let leave = terminalSocket().follow(terminalId, { tell, isUnseen: true })
  const stop = () => {
    followed.delete(terminalId)
    leave()
  }
  followed.set(terminalId, stop)
}

/** Servers name their address before they answer there. */
async function offerOnceReachable(run: Run, address: string, isCurrent: () => boolean, t: Translate): Promise<void> {
  const { directory, tabId, name, isFound } = run
  const isLive = () => isCurrent() && findTerminalTab(directory, tabId)?.status === 'running'
  const end = Date.now() + longestStart
  while (!(await probeUrlReachable(address))) {
    if (!isLive() || Date.now() > end) return
    await new Promise((resolve) => setTimeout(resolve, probePause))
  }
  if (!isLive()) return
  changeTab(directory, tabId, { address })
  if (isFound || isRunSeen(directory, tabId)) return
  // Browsers block pages that open long after a click.
  const open = { label: t('projectActions.open'), onClick: () => void openExternalLink(address) }
  toast.success(t('projectActions.toast.serves', { name, address }), { action: open })
}
