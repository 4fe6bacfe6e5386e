import { pause } from '../../../lib/pause'
import { lastKeyPress } from '../../../ui/last-key'

// Browsers let a page take the keyboard at any time, also from someone in the middle of a sentence, and the next key then
// counts as the user's action in that page. So each time the focus enters the frame, it is asked who has put it there.

/** `isActive`: the user has just clicked or pressed a key in the page. */
export type PageActivity = { isActive: boolean; isHovered: boolean }

type FocusGuardOptions = {
  /** A page that keeps itself busy delays the answer. */
  askActivity(): Promise<PageActivity>
  /** The page has caught a key, or does not stop trying. */
  onAbuse(): void
}

type FocusGuard = {
  /** Whether what the user does in the page now was meant for it. */
  isTrusted(): Promise<boolean>
  /** Whether the user has ever gone into the page. */
  wasEntered(): Promise<boolean>
  stop(): void
}

/** Many pages put the caret into a field when they load, which is no reason to end them. */
const mostThefts = 3
const longestPatience = 2000
const longestTabStep = 1000
/** After it the focus may also come without the mouse, as a screen reader moves it. */
const longestTypingPause = 5000
/** No hand gets from a letter to a click in less. */
const shortestReach = 300
/** A key that was on its way to the page has arrived by then. */
const keyFlight = 100

export function guardFocus(frame: HTMLIFrameElement, { askActivity, onAbuse }: FocusGuardOptions): FocusGuard {
  const stopped = new AbortController()
  const listening = { capture: true, signal: stopped.signal }
  let lastFocused = document.activeElement
  let isInside = false
  let wasEntered = false
  let thefts = 0
  let isAbused = false
  let trust = Promise.resolve(true)
  /** The page was busy for so long that a click can't be told from a key it has caught. It goes on, but nothing of that counts. */
  let isUnsure = false

  /** A click has activated the page before the focus moves. The sooner a key may follow, the sooner that must be known. */
  async function cameByUser(): Promise<boolean> {
    const { key, age } = lastKeyPress()
    if (key === 'Tab' && age < longestTabStep) return true
    const sinceTyping = key === 'Escape' ? Infinity : age
    const patience = Math.min(longestPatience, (sinceTyping - shortestReach) / 4)
    const activity = patience > 0 ? await Promise.race([askActivity(), pause(patience)]) : undefined
    if (!activity?.isActive) return false
    // On a slow machine a key can be quicker than all this. With the mouse elsewhere it cannot have been a click.
    return activity.isHovered || navigator.maxTouchPoints > 0 || sinceTyping > longestTypingPause
  }

  async function judgeEntry(): Promise<boolean> {
    const isTyping = lastKeyPress().age < longestTypingPause
    isUnsure = false
    if (await cameByUser()) {
      thefts = 0
      return true
    }
    giveBack()
    const late = ++thefts < mostThefts ? await pause(keyFlight).then(askActivity) : null
    isUnsure = late !== null && late.isActive && !isTyping && (late.isHovered || navigator.maxTouchPoints > 0)
    if (isUnsure) thefts -= 1
    else if (!late || late.isActive) isAbused = true
    if (isAbused && !stopped.signal.aborted) onAbuse()
    return !isAbused
  }

  function focusLast(): void {
    if (lastFocused instanceof HTMLElement) lastFocused.focus({ preventScroll: true })
  }

  function giveBack(): void {
    if (document.activeElement !== frame) return
    focusLast()
    if (document.activeElement === frame) frame.blur()
    isInside = false
  }

  function look(): void {
    const wasInside = isInside
    isInside = document.activeElement === frame
    // An entry that is judged well does not make up for an earlier one that was not.
    if (!isInside || wasInside) return
    const judged = judgeEntry()
    void judged.then((isByUser) => (wasEntered ||= isByUser))
    trust = Promise.all([trust, judged]).then((verdicts) => verdicts.every(Boolean))
  }

  addEventListener(
    'focusin',
    ({ target }) => {
      // Only the application's own doing is told so, as when a dialog closes and hands the focus back.
      isInside = target === frame
      wasEntered ||= isInside
      if (!isInside) lastFocused = target as Element
    },
    listening,
  )
  addEventListener('blur', ({ target }) => target === window && setTimeout(look), listening)
  // No event tells when the focus goes from one frame to another.
  const watch = setInterval(look, 250)
  return {
    async isTrusted() {
      look()
      return (await trust) && !isUnsure
    },
    async wasEntered() {
      look()
      await trust
      return wasEntered
    },
    stop() {
      stopped.abort()
      clearInterval(watch)
      // The page may have taken the focus once more on its way out.
      if (isAbused) focusLast()
    },
  }
}
