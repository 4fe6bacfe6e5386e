import type { ProjectSetup } from '../../contract/project-setup'
import type { TerminalEnd, TerminalMessage } from '../../contract/terminal'
import type { Translate } from '../../i18n/translate'
import { pause } from '../../lib/pause'
import { listSshForwards, noteOpenedForward } from '../../runtime/hosts/ssh-forwards'
import { isDesktopShell } from '../../runtime/platform'
import { captureRuntime } from '../../runtime/runtime-guard'
import { isServerOnThisDevice } from '../../runtime/server-place'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { settleFocus } from '../../shell/awaited-focus'
import { openInSight } from '../../shell/show-chat'
import { toast } from '../../ui/toast'
import { terminalSocket } from '../sessions/terminal-connection'
import { changeTab, endOf, findTerminalTab, type TerminalTab, useTerminalStore } from '../sessions/terminal-store'
import { findNamedAddress } from './named-address'
import { openServedPage } from './open-served-page'
import { probeUrlReachable } from './probe-url'
import { hasRunFailed } from './run-failure'
import { findServedPage } from './server-addresses'
import { isRunSeen, openRun } from './show-run'

type Run = {
  directory: string
  tabId: string
  terminalId: string
  action: Pick<ProjectSetup['projectActions'][number], 'name' | 'openUrl' | 'autoOpenUrl' | 'desktopOpenSshForward'>
  /** Started before this page, or in another window: whoever started it has been told how it goes. */
  isFound?: boolean
}

/** Addresses may come in two pieces. */
const lookedAt = 4096
/** In milliseconds. So long a server has to announce itself before another address, which the output only mentions, is taken for its own. */
const timeToAnnounce = 2_000
const probePause = 500
const longestPause = 5_000

/** By terminal: how to stop. */
const followed = new Map<string, () => void>()
registerRuntimeReset('caches', () => followed.clear())

/** Reads along with a run: for the address it serves, and for a failure that nobody sees. */
export async function followRun(run: Run, t: Translate): Promise<void> {
  const { directory, tabId, terminalId, isFound = false } = run
  const { name, openUrl, autoOpenUrl, desktopOpenSshForward } = run.action
  const isCurrent = () => findTerminalTab(directory, tabId)?.terminalId === terminalId
  const forward = desktopOpenSshForward ? (await listSshForwards()).find(({ id }) => id === desktopOpenSshForward) : undefined
  if (forward) noteOpenedForward(forward)
  const named = forward?.address ?? (openUrl ? await findNamedAddress(openUrl, directory) : null)
  if (!isCurrent() || (isFound && followed.has(terminalId))) return
  if (desktopOpenSshForward && !forward && isDesktopShell() && !isFound) toast.error(t('projectActions.toast.forwardMissing', { name }))
  if (openUrl && !named && !isFound) toast.error(t('projectActions.toast.addressUnreadable', { name, address: openUrl }))
  followed.get(terminalId)?.()
  let tail = ''
  let isSearching = !named && autoOpenUrl !== false && (isServerOnThisDevice() || isDesktopShell())
  let hasAnswered = false
  let isAnnounced = false
  const offered = new Set<string>()
  /** The first that answers is the one: some runs announce a database before the page. What is only mentioned gives way to both. */
  const offer = (address: string, isCertain = true) => {
    const key = `${isCertain} ${address}`
    if (offered.has(key)) return
    offered.add(key)
    isAnnounced ||= isCertain
    const isWanted = () => isCurrent() && !hasAnswered && isCertain === isAnnounced
    const noteAnswer = (wasThere: boolean) => {
      // What the output only mentions may be another server, and the page's own address is still to come.
      if (!isCertain) return
      hasAnswered = true
      isSearching = false
      // What answers at the named address at the first look may be another, too: the run may still ask for a free port, or a password.
      if (!wasThere || address !== named) noteSettled({ isServing: true })
    }
    void offerOnceReachable(run, address, { isWanted, noteAnswer, delay: isCertain ? 0 : timeToAnnounce }, t)
  }
  /** It asks for nothing more. If its terminal is still to come, that gets no keys. */
  const noteSettled = (how: Partial<TerminalTab>) => {
    changeTab(directory, tabId, how)
    if (!isFound && isRunSeen(directory, tabId)) settleFocus('terminal')
  }
  if (named) offer(named)
  let leave = () => {}
  const stop = () => {
    followed.delete(terminalId)
    leave()
  }
  followed.set(terminalId, stop)

  const search = (output: string) => {
    if (!isSearching) return
    const text = tail + output
    tail = text.slice(-lookedAt)
    const page = findServedPage(text)
    if (page && (page.isCertain || offered.size === 0)) offer(page.address, page.isCertain)
  }
  const end = (how: TerminalEnd) => {
    stop()
    noteSettled({ status: 'exited', ...endOf(how) })
    if (!hasRunFailed(how) || isFound || isRunSeen(directory, tabId)) return
    const { signal, exitCode: code } = how
    const text = signal ? t('projectActions.toast.killed', { name, signal }) : t('projectActions.toast.failed', { name, code: code ?? '' })
    toast.error(text, {
      action: { label: t('projectActions.toast.show'), onClick: () => openInSight(() => openRun(directory, tabId)) },
    })
  }
  const tell = (message: TerminalMessage) => {
    if (!isCurrent()) return stop()
    if (message.t === 'snapshot') search(message.history)
    if (message.t === 'output') search(message.d)
    if (message.t === 'unknown') return stop()
    if (message.t === 'exit' || (message.t === 'snapshot' && message.status === 'exited')) return end(message)
    if (!isSearching) awaitEnd()
  }
  /** Nobody reads the rest of the output, which may be much. The list of terminals tells the end. */
  const awaitEnd = () => {
    const look = () => {
      const tab = findTerminalTab(directory, tabId)
      if (tab?.terminalId !== terminalId) stop()
      else if (tab.status === 'exited') end(tab)
    }
    leave()
    leave = useTerminalStore.subscribe(look)
    look()
  }
  if (isSearching) leave = terminalSocket().follow(terminalId, { tell, isUnseen: true })
  else awaitEnd()
}

type Offer = {
  /** False once another address is known, or another command runs there. */
  isWanted: () => boolean
  /** `wasThere`: it answered at the first look. */
  noteAnswer: (wasThere: boolean) => void
  delay: number
}

/** Servers name their address before they answer there, and some take minutes to start. */
async function offerOnceReachable(run: Run, address: string, { isWanted, noteAnswer, delay }: Offer, t: Translate): Promise<void> {
  const { directory, tabId, action, isFound } = run
  const runtime = captureRuntime()
  const isLive = () => isWanted() && findTerminalTab(directory, tabId)?.status === 'running'
  await pause(delay)
  let wasThere = true
  for (let next = probePause; !(await probeUrlReachable(address, { directory })); next = Math.min(longestPause, next * 1.1)) {
    if (!isLive()) return
    wasThere = false
    await pause(next)
  }
  if (!isLive()) return
  noteAnswer(wasThere)
  changeTab(directory, tabId, { address })
  if (isFound || isRunSeen(directory, tabId)) return
  // Browsers block pages that open long after a click.
  const open = () => runtime.isCurrent() && openServedPage(address, directory)
  toast.success(t('projectActions.toast.serves', { name: action.name, address }), {
    action: { label: t('projectActions.open'), onClick: () => openInSight(open) },
  })
}
