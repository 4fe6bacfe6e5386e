import { pause } from '../lib/pause'
import { afterPaint } from './after-paint'
import { followNamelessKeys } from './nameless-keys'
import { isTextEntryTarget } from './text-entry'

// A page that was at rest draws a key at once. One that has just drawn something else waits for the screen's next frame, and so
// do the keys after that one. So while somebody types, whatever moves by itself does so seldom, and all of it together.

/** Whoever pauses for longer than this is reading. */
const longestPause = 600
/** Keys that follow each other sooner than this leave no room for a frame between them: each step delays some of them. */
const burstGap = 80
const stepIntervals = { usual: 250, inBurst: 900 }
/** Whoever has waited so long for a step goes on without it: no key has come. */
export const longestWaitForStep = 1_000

let lastKeyAt = -Infinity
let lastStepAt = -Infinity
const listeners = new Set<() => void>()

export function isTyping(): boolean {
  return performance.now() - lastKeyAt < longestPause
}

/** For what opens by itself: it would take the rest of the sentence. */
export async function untilTypingPauses(): Promise<void> {
  while (isTyping()) await pause(lastKeyAt + longestPause - performance.now())
}

/** Tells when it is time to move: just after a key was painted, when the next one is farthest away. Answers how to stop. */
export function onTypingStep(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** At once, or with the next step while somebody types. */
export function betweenKeys(action: () => void): void {
  if (!isTyping()) return action()
  const run = () => {
    clearTimeout(timer)
    stopListening()
    action()
  }
  const timer = setTimeout(run, longestWaitForStep)
  const stopListening = onTypingStep(run)
}

function noteLetter(): void {
  const now = performance.now()
  const interval = now - lastKeyAt < burstGap ? stepIntervals.inBurst : stepIntervals.usual
  lastKeyAt = now
  if (listeners.size === 0 || now - lastStepAt < interval) return
  lastStepAt = now
  afterPaint(() => [...listeners].forEach((listener) => listener()))
}

followNamelessKeys(noteLetter)
globalThis.window?.addEventListener(
  'keydown',
  ({ key, target }) => {
    if (!isTextEntryTarget(target)) return
    noteLetter()
    // What is sent is followed by a look at the answer.
    if (key === 'Enter') lastKeyAt = -Infinity
  },
  { capture: true },
)
