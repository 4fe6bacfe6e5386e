/*
 * Carries out an agent's browser actions in one tab and turns the outcome into plain records.
 * Calls are queued, and each goes through work, which checks the tab, keeps its surface awake,
 * runs the handler from the actions table and then notes the address for that session. Handlers
 * that name an element wait for the page to settle and compare its address with the noted one;
 * clicking and typing also check permission. Page scripts go through runInPage, which checks their
 * answer. A lack of permission comes back as an ordinary answer, other failures are thrown.
 */
import type { BrowserAction } from '../../contract/browser-control'
import { isRecord } from '../../lib/is-record'
import { parseUrl } from '../../lib/parse-url'
import { pause } from '../../lib/pause'
import { isLoopbackUrl, normalizePreviewUrl } from '../../shell/context-panel/preview-urls'
import { isApplicationAddress } from '../browser/application-address'
import { nameThere } from '../browser/dev-tunnels'
import { capturePage } from '../browser/page-view/capture-page'
import type { PageFailure, PageTab } from '../browser/page-view/page-tab'
import { shrinkCapture } from '../browser/page-view/paint-capture'
import { askView } from '../browser/page-view/page-view'
import { readViewport, writeViewport } from '../browser/viewports'
import { keepSurfaceAwake } from './awake-surface'
import { keepUserFocus } from './keep-focus'
import { clickElement, scrollPage, typeIntoField } from './page-scripts/act-on-page'
import { inspectElement, readPage } from './page-scripts/read-page'
import { applicationRefusal, onlyOnPage, writePageScript } from './page-scripts/run-in-page'
import { longestScript, runScript, waitUntilSettled } from './page-waits'

type Parameters = Record<string, unknown>
/** `signal` fires when nobody waits for the answer any more. */
export type WorkInPage = (
  action: string,
  parameters: Parameters,
  sessionId: string | null,
  signal: AbortSignal,
) => Promise<Record<string, unknown>>

/**
 * In milliseconds. In browser.open the first load and the waits after failed attempts share it.
 */
const longestOpening = 25_000
/** In letters. A page can change what is run in it, and must not fill the agent's memory. */
const longestAnswer = 100_000
const longestError = 1_000
const longestTitle = 200
const longestAddress = 2_000
const text = (value: unknown) => (typeof value === 'string' ? value : '')
const withoutHash = (address: string) => address.split('#')[0]

/** In the application itself the agent could answer its own questions. */
export function refuseApplication(address: string): void {
  if (isApplicationAddress(address)) throw new Error(applicationRefusal)
}

const describeFailure = ({ url, description, code }: PageFailure) =>
  `${url.slice(0, longestAddress)} could not be opened: ${description || `error ${code}`}`

/** What the server has to ask for first: the page's address, when the agent may send nothing there. */
export function findUnpermitted(page: string, permittedOrigins: unknown): { unpermitted: string } | null {
  // A site can lead on to a page that it has made itself. Its address is that of the site, with a word before it.
  const address = page.replace(/^blob:/, '')
  // Pages that are not http or https, such as about:blank, need no permission, nor do those on
  // this machine. The origin has to match whole: permission for a host over https does not cover
  // it over http. If permittedOrigins is no array, nothing counts as permitted.
  const { protocol = '', origin } = parseUrl(address) ?? {}
  const isOutside = protocol.startsWith('http') && !isLoopbackUrl(address)
  return isOutside && !(Array.isArray(permittedOrigins) && permittedOrigins.includes(origin)) ? { unpermitted: address } : null
}

/** How the agent works in one tab: one thing after the other, and never in a page that it has not seen. */
export function createWorkInPage(tab: PageTab): WorkInPage {
  const { view, state } = tab
  // The end of the queue: it resolves when the action before has ended, however that went.
  let last: Promise<unknown> = Promise.resolve()
  /** By session: where the tab was when its agent last heard of it. */
  const known = new Map<string | null, string>()
  // The session whose action is running, for checkPage. One variable is enough because actions
  // never overlap.
  let worker: string | null = null

  const address = () => state.getState().url.slice(0, longestAddress)
  const place = () => {
    // An empty name gives way to the title in the tab's state.
    const title = nameThere(askView(() => view.getTitle(), '')) || state.getState().title
    return { url: address(), title: title.slice(0, longestTitle) }
  }
  // The pause comes first because a click or a new address may take a moment to start a load.
  // Without it the wait could find the old page settled and return too early.
  const settle = async (signal: AbortSignal, longest?: number, before = 150) => {
    await pause(before)
    return waitUntilSettled(tab, signal, longest)
  }
  const viewport = () => writeViewport(state.getState().viewport)

  async function runInPage(script: string, signal: AbortSignal) {
    // Right before it happens: pages lead on by themselves, and the agent may have been stopped while this one was loading.
    signal.throwIfAborted()
    checkArrival()
    const there = askView(() => view.getURL(), state.getState().url)
    const answer = await runScript(tab, onlyOnPage(script, there, longestScript), signal)
    // The answer comes out of the page, so its shape is not taken for granted: it has to be a
    // record whose ok is exactly true. An error text from there is cut to 1,000 letters.
    if (!isRecord(answer)) throw new Error('The page returned no result')
    if (answer.ok !== true) throw new Error(text(answer.error).slice(0, longestError) || 'Browser action failed')
    // Counts the JSON text, keys and quotes included. Too long an answer is refused whole, not
    // cut.
    if (JSON.stringify(answer).length > longestAnswer)
      throw new Error('The page answered far more than it should. Look at a picture of it, or at a part of it.')
    return answer
  }

  /** For what looks at the page itself. */
  function checkArrival(): void {
    const { failure, url } = state.getState()
    if (!url) throw new Error('This tab has no page yet. Open one with browser.open.')
    if (failure) throw new Error(describeFailure(failure))
    // Asks the view itself, as the page may have moved since the state was written.
    refuseApplication(askView(() => view.getURL(), url))
  }

  /** For what names something on the page: the user may have gone on to another one. */
  function checkPage(parameters: Parameters): void {
    const { url } = state.getState()
    // Without a selector or a text nothing on the page is named, so no mix-up is possible. A
    // scroll of the whole page passes here.
    if (!text(parameters.selector) && !text(parameters.text)) return
    const knownAddress = known.get(worker)
    // Undefined means that this session has completed nothing in the tab yet, so there is no older
    // address to compare. What follows the # is left out: from /form to /form#end is still the
    // same page, from /form to /list is not.
    if (knownAddress === undefined || withoutHash(knownAddress) === withoutHash(url)) return
    throw new Error(`The tab has gone on to ${address()} since you last looked. Take a new snapshot first.`)
  }

  const refuseUnpermitted = (rights: Parameters) =>
    findUnpermitted(
      askView(() => view.getURL(), state.getState().url),
      rights.permittedOrigins,
    )

  const actions: Record<BrowserAction, (parameters: Parameters, signal: AbortSignal) => Promise<Record<string, unknown>>> = {
    async 'browser.open'({ url, viewport: asked }, signal) {
      if (!text(url).trim()) throw new Error('url is required')
      // Comes before tab.open, so that a refused address never starts to load.
      refuseApplication(normalizePreviewUrl(text(url)))
      // Set before opening, so the page can lay itself out at the wanted size from the start. A
      // size that is missing or can't be read changes nothing here, while browser.resize throws.
      applyViewport(asked)
      if (!tab.open(text(url))) throw new Error(`${text(url)} is no address of a web page`)
      // One deadline for the repeated waits below. If the first one ends in a failure after 3
      // seconds, the next gets at most the 22,000 milliseconds that are left. The loop also ends
      // when the failure is gone, is not tried again, or the agent is stopped.
      const end = Date.now() + longestOpening
      let settled = await settle(signal, longestOpening)
      // A server that was only just started answers in a moment.
      while (state.getState().failure?.isTriedAgain && Date.now() < end && !signal.aborted) {
        settled = await settle(signal, end - Date.now())
      }
      const { failure } = state.getState()
      if (failure) throw new Error(describeFailure(failure))
      return { ...place(), opened: true, settled, viewport: viewport() }
    },
    async 'browser.back'(_parameters, signal) {
      if (!askView(() => view.canGoBack(), false)) throw new Error('There is nothing to go back to in this tab')
      tab.goBack()
      await settle(signal)
      return place()
    },
    async 'browser.forward'(_parameters, signal) {
      if (!askView(() => view.canGoForward(), false)) throw new Error('There is nothing to go forward to in this tab')
      tab.goForward()
      await settle(signal)
      return place()
    },
    async 'browser.capture'(_parameters, signal) {
      await waitUntilSettled(tab, signal)
      // The page draws its first frame after it has got its size.
      await pause(50)
      // No script is run for a picture, so the check that runInPage makes has to be made here.
      checkArrival()
      const capture = await capturePage(view)
      if (!capture) throw new Error('The page could not be captured')
      return { ...(await shrinkCapture(capture)), ...place(), viewport: viewport() }
    },
    async 'browser.resize'({ viewport: asked }, signal) {
      if (!applyViewport(asked)) throw new Error('viewport is required: "phone", "tablet", "laptop", a size like "1024x768", or "fill"')
      await settle(signal, undefined, 200)
      return { viewport: viewport() }
    },
    async 'browser.snapshot'({ selector }, signal) {
      await waitUntilSettled(tab, signal)
      const read = await runInPage(writePageScript(readPage, { selector: text(selector) }), signal)
      // The address comes after the page's own answer and so replaces any url in it. The problems
      // are copied, so that later ones don't change an answer already given; without problems the
      // key is missing.
      return { ...read, url: address(), viewport: viewport(), ...(tab.problems.length > 0 && { consoleProblems: [...tab.problems] }) }
    },
    async 'browser.click'({ selector, text: label, ...rights }, signal) {
      if (!text(selector) && !text(label)) throw new Error('selector or text is required')
      await waitUntilSettled(tab, signal)
      checkPage({ selector, text: label })
      // Judged after the wait, because a redirect may have led to another site meanwhile. The
      // refusal is returned and not thrown, so it reaches the caller as data, and nothing has been
      // sent to the page yet.
      const refusal = refuseUnpermitted(rights)
      if (refusal) return refusal
      const clicked = await runInPage(writePageScript(clickElement, { selector: text(selector), text: text(label) }), signal)
      await settle(signal)
      // Read after the page has settled again, so it tells where the click has led.
      return { ...clicked, url: address() }
    },
    async 'browser.type'({ selector, value, submit, ...rights }, signal) {
      await waitUntilSettled(tab, signal)
      checkPage({ selector })
      const refusal = refuseUnpermitted(rights)
      if (refusal) return refusal
      const typed = await runInPage(
        writePageScript(typeIntoField, { selector: text(selector), value: text(value), submit: submit === true }),
        signal,
      )
      // Filling a field is not expected to load anything, so only a submitted form is waited for.
      if (submit === true) await settle(signal)
      return { ...typed, url: address() }
    },
    async 'browser.inspect'({ selector }, signal) {
      await waitUntilSettled(tab, signal)
      checkPage({ selector })
      return runInPage(writePageScript(inspectElement, { selector: text(selector) }), signal)
    },
    async 'browser.scroll'({ selector, direction }, signal) {
      await waitUntilSettled(tab, signal)
      checkPage({ selector })
      return runInPage(writePageScript(scrollPage, { selector: text(selector), direction: text(direction) }), signal)
    },
  }

  function applyViewport(asked: unknown): boolean {
    const wanted = readViewport(asked)
    // Undefined means that no size could be read. Null is a valid wish, the one that goes without
    // the device bar.
    if (wanted === undefined) return false
    tab.setViewport(wanted)
    state.setState({ hasDeviceBar: wanted !== null })
    return true
  }

  async function work(action: string, parameters: Parameters, sessionId: string | null, signal: AbortSignal) {
    worker = sessionId
    signal.throwIfAborted()
    if (tab.isClosed) throw new Error('The tab was closed')
    if (tab.isBeingMarked) {
      throw new Error('The user is marking something on this page for you just now. Wait for their message, or work in another tab.')
    }
    // Looks at own keys only: a name like "toString", which objects inherit, would otherwise pass
    // as an action.
    if (!Object.hasOwn(actions, action)) throw new Error(`Unsupported browser action: ${action}`)
    const run = actions[action as BrowserAction]
    const letRest = keepSurfaceAwake(view)
    try {
      const needsFocus = action === 'browser.click' || action === 'browser.type'
      const answer = await keepUserFocus(view, needsFocus, () => run(parameters, signal))
      // Reached only when the action has not thrown. After an error the earlier address stays, so
      // an agent whose page has moved on is still told to look again.
      known.set(sessionId, state.getState().url)
      return answer
    } finally {
      letRest()
    }
  }

  return (action, parameters, sessionId, signal) => {
    const turn = last.then(() => work(action, parameters, sessionId, signal))
    // The queue keeps a copy that can't fail, or one error would reject whatever is queued after
    // it. The caller still gets the error through turn.
    last = turn.catch(() => {})
    return turn
  }
}
