import { afterPaint } from './after-paint'
import { isTextEntryTarget } from './text-entry'

// A page draws once a frame at most. A key that comes while something else is being drawn has to wait for the next frame, so
// whatever moves by itself keeps out of the way while somebody types.

/** Whoever pauses for longer than this is reading. */
const longestPause = 600

let lastKeyAt = -Infinity
const listeners = new Set<() => void>()

export function isTyping(): boolean {
  return performance.now() - lastKeyAt < longestPause
}

/** Tells when a key has been painted: the next one is then as far away as it will ever be. Answers how to stop. */
export function onKeyPainted(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

function noteKey({ key, target }: KeyboardEvent): void {
  if (!isTextEntryTarget(target)) return
  // What is sent is followed by a look at the answer.
  lastKeyAt = key === 'Enter' ? -Infinity : performance.now()
  if (listeners.size > 0) afterPaint(() => [...listeners].forEach((listener) => listener()))
}

globalThis.window?.addEventListener('keydown', noteKey, { capture: true })
