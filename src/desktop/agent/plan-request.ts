/*
 * Decides what this window does with a request to use the browser, and how long it holds back so
 * that a better placed window can go first. `planRequest` picks the way and leaves the work to the
 * `run` of its plan: refuse, show the page in a frame, open a new tab or work in an existing one.
 * Both ways of driving a page end in `workInTab`, which notes the tab for the session, and later
 * plans start from that note unless the request is marked as the first. Refusals are rejections
 * whose message tells the agent what to do next.
 */
import { canDriveBrowser } from '../../runtime/platform'
import { contextPanelDirectoryKey } from '../../shell/context-panel/context-panel'
import { requestBrowserNavigation } from '../../shell/context-panel/pending-browser-navigation'
import { normalizePreviewUrl } from '../../shell/context-panel/preview-urls'
import { useUIStore } from '../../shell/ui-store'
import type { AppEvent } from '../../sync/events/app-event-stream'
import { findObstacle } from '../browser/reachable-address'
import { readViewport } from '../browser/viewports'
import { chooseTab, isSameTab, type KnownTab, listTabs, sayNoTab, type TabContext } from './choose-tab'
import { loadTab } from './live-tabs'
import { refuseApplication } from './work-in-page'
import { isShowingSession, listWindowTabs, openTabForAgent, shownDirectoryKey } from './window-tabs'

type BrowserRequest = Extract<AppEvent, { type: 'browser-control-request' }>
type Answer = Record<string, unknown>

/** `delay`: so long the window leaves the request to better ones. */
export type RequestPlan = { delay: number; run(signal: AbortSignal): Promise<Answer> }

/**
 * The better a window fits, the shorter its wait. Having nothing to offer waits longest here, so
 * that a refusal doesn't overtake a window that could do the work.
 */
const delays = { ownPage: 0, openHere: 0, openPage: 300, otherPage: 400, sleepingPage: 600, nothing: 1_500 }
/** A window that only shows pages leaves them to one that can do more, which may just be starting. */
const leftToDriver = 5_000
/** Of two that can do the same, the one in which the user sees the session comes first. */
const notShown = 150

const ofAnotherMachine =
  'The user has the application open on another device, which does not reach this address: it leads only to the machine that you work on. ' +
  'Tell them so. In the desktop application they could see it.'
const withoutEncryption =
  'The user has the application open over https, where browsers show no page that comes without it. Ask them to open it themselves.'

const notLookedAt = 'The page is in a tab beside the session, behind what the user looks at now. Tell them where to find it.'

/** By session. */
const lastWorkedIn = new Map<string | null, TabContext['workedIn']>()

/**
 * Rejects instead of throwing, so that it can stand in an expression and serve as the result of a
 * `run`.
 */
const fail = (message: string) => Promise.reject(new Error(message))
/**
 * A plan that can only refuse, after leaving other windows their time.
 */
const only = (delay: number, message: string): RequestPlan => ({ delay, run: () => fail(message) })

/**
 * The order of the checks matters: an unknown tab is refused before anything else, and windows
 * that can't drive a page are done with before a tab is chosen.
 */
export function planRequest({
  action,
  parameters: given,
  context: { sessionId, directory },
  lastTabId,
  isFirst,
  hasDriver,
}: BrowserRequest): RequestPlan {
  const { tabId, ...parameters } = given
  const isShown = isShowingSession(sessionId)
  const context: TabContext = {
    sessionId,
    // The panel beside a session belongs to the folder in which its worktree is now.
    directoryKey: (isShown ? shownDirectoryKey() : contextPanelDirectoryKey(directory ?? '')) || shownDirectoryKey(),
    workedIn: isFirst ? undefined : lastWorkedIn.get(sessionId),
  }
  const tabs = listWindowTabs()
  const isOpening = action === 'browser.open'
  // Three outcomes: null when no tab was asked for, the tab itself, or "missing". Ids are compared
  // as text, so 7 finds "7".
  const named = tabId === undefined || tabId === null ? null : (tabs.find(({ id }) => id === String(tabId)) ?? 'missing')
  if (named === 'missing') {
    const message = `There is no browser tab with id ${String(tabId)}. Call browser.snapshot to list the open tabs, or omit tabId to use this session's own tab.`
    return only(delays.nothing, message)
  }
  if (!canDriveBrowser()) {
    // With a driver around and the session not shown here, this makes 5000 + 150 = 5150.
    const delay = (hasDriver ? leftToDriver : 0) + (isShown ? 0 : notShown)
    const obstacle = isOpening
      ? findObstacle(normalizePreviewUrl(String(parameters.url)), context.directoryKey ?? '', { isFramed: true })
      : null
    // An address that can't be shown here may still work in another window, so this refusal waits
    // even longer than showing the page would.
    if (obstacle) return only(delay + delays.nothing, obstacle === 'insecure' ? withoutEncryption : ofAnotherMachine)
    if (isOpening) return { delay, run: () => showInFrame(parameters, named, context) }
    return only(
      delay,
      'The user has the application open in a browser, where pages can be shown to them with browser.open but not be read or worked in. That takes the desktop application.',
    )
  }
  // Opening without a tab id takes a new tab even if the session has one already. With an id it
  // goes on below and loads the address in that tab.
  if (isOpening && !named) {
    return { delay: isShown ? delays.openHere : delays.openPage, run: (signal) => openPage(parameters, context, signal) }
  }
  const tab = named ?? chooseTab(tabs, context)
  const onlyLooks = action === 'browser.snapshot' || action === 'browser.capture'
  // `chooseTab` stays with the tab last worked in while it exists, so another result means that it
  // is gone. Acting on the replacement would use selectors from a different page; looking is
  // allowed, as it shows the agent where it is now.
  if (!named && !onlyLooks && tab && context.workedIn && !isSameTab(tab, context.workedIn)) {
    return only(delays.otherPage, 'The tab in which you worked was closed. Take a new snapshot first: it shows another one.')
  }
  if (!tab) return only(delays.nothing, sayNoTab(tabs, context))
  // A tab that the agent names counts as its own, whoever opened it.
  const isOwn = named !== null || tab.ownerSessionId === sessionId
  // The session may have tabs in several windows, and goes on in the one that it has opened last.
  const isLeft = named === null && lastTabId !== null && !tabs.some(({ id }) => id === lastTabId)
  // A tab that isn't loaded waits longest, own or not. A loaded own tab, when the session's last
  // one is not in this window and the session isn't shown here, gives 400 + 150 = 550.
  const delay = !tab.isLive ? delays.sleepingPage : isOwn && !isLeft ? delays.ownPage : delays.otherPage
  return { delay: delay + (isShown ? 0 : notShown), run: (signal) => workInTab(tab, action, parameters, context, signal) }
}

async function workInTab(tab: KnownTab, action: string, parameters: Answer, context: TabContext, signal: AbortSignal): Promise<Answer> {
  const live = await loadTab(tab.directoryKey, tab.id)
  if (!live) return fail(`The browser tab ${tab.id} could not be loaded. Try again, or open the page in a new tab with browser.open.`)
  // Noted once the page is loaded but before the work, so a failed action still keeps the session
  // in this tab.
  lastWorkedIn.set(context.sessionId, { id: tab.id, directoryKey: tab.directoryKey })
  const answer = await live.work(action, parameters, context.sessionId, signal)
  // The tabs are listed again after the work, since loading or acting may have changed titles and
  // addresses.
  if (action === 'browser.snapshot') return { ...answer, tabs: listTabs(listWindowTabs(), context) }
  return action === 'browser.open' ? { ...answer, tabId: tab.id, drivable: true } : answer
}

async function openPage(parameters: Answer, context: TabContext, signal: AbortSignal): Promise<Answer> {
  const url = readAddress(parameters.url)
  // Checked before the tab is made, so that a wrong size leaves no empty tab behind.
  if (parameters.viewport !== undefined && readViewport(parameters.viewport) === undefined)
    return fail('viewport is not one of the known sizes')
  refuseApplication(url)
  // The tab starts without an address; the page is loaded by the open action in `workInTab`, which
  // can then report on it.
  const id = context.directoryKey && openTabForAgent(context.directoryKey, '', context.sessionId, url)
  const tab = id && listWindowTabs().find((candidate) => candidate.id === id)
  if (!tab) return fail('There is no browser here to open the page in.')
  return workInTab(tab, 'browser.open', { ...parameters, url }, context, signal)
}

/** The browser itself shows the page to the user, and tells nothing of it. */
async function showInFrame({ url: asked }: Answer, named: KnownTab | null, { directoryKey, sessionId }: TabContext): Promise<Answer> {
  const url = readAddress(asked)
  refuseApplication(url)
  const { contextPanelByDirectory, setBrowserTabAddress } = useUIStore.getState()
  const answerFor = (tabId: string) => {
    // A tab may be in front in its panel and still be out of sight, behind the settings or in a
    // hidden window. The state is read afresh here because the tab has just been changed or
    // opened.
    const isCovered = document.hidden || useUIStore.getState().isSettingsDialogOpen
    const isSeen = !isCovered && listWindowTabs().some((tab) => tab.id === tabId && tab.isSeen)
    const place = isSeen ? 'The user can see the page.' : notLookedAt
    return { url, opened: true, drivable: false, note: `${place} You can not read or work in it here.`, tabId }
  }
  if (named) {
    const tab = contextPanelByDirectory[named.directoryKey]?.tabs.find(({ id }) => id === named.id)
    setBrowserTabAddress(named.directoryKey, named.id, url)
    // The new address is stored first, then the tab is asked to go there. A tab that isn't in the
    // panel's state gets only the stored address.
    if (tab) requestBrowserNavigation(named.directoryKey, tab.dedupeKey, { url }, () => true)
    return answerFor(named.id)
  }
  // Here the tab gets its address at once, unlike in `openPage`, because no action follows that
  // would load it.
  const tabId = directoryKey && openTabForAgent(directoryKey, url, sessionId)
  return tabId ? answerFor(tabId) : fail('There is no browser here to open the page in.')
}

/**
 * Throws on a missing or unusable address; both callers are async, so that reaches the agent as a
 * rejection like the others. Anything but a string counts as missing, and so does one of spaces
 * only.
 */
function readAddress(asked: unknown): string {
  const text = typeof asked === 'string' ? asked.trim() : ''
  if (!text) throw new Error('url is required')
  const url = normalizePreviewUrl(text)
  if (url === 'about:blank') throw new Error(`${text} is no address of a web page`)
  return url
}
