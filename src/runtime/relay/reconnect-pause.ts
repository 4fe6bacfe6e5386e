type Delays = { first: number; longest: number; longestUnseen: number }

const isResting = () => globalThis.document?.visibilityState === 'hidden' || globalThis.navigator?.onLine === false

/** Of these events each is a reason to try again, or to look whether a connection still lives. */
export function onReturn(handler: () => void): () => void {
  const stop = new AbortController()
  const listening = { signal: stop.signal }
  const whenBack = () => {
    if (!isResting()) handler()
  }
  globalThis.window?.addEventListener('online', whenBack, listening)
  globalThis.window?.addEventListener('morvalen:system-resume', whenBack, listening)
  globalThis.document?.addEventListener('visibilitychange', whenBack, listening)
  return () => stop.abort()
}

/** Doubled with each failure in a row. Of many that broke off at the same moment, none stands in the way of the others again and again. */
export function delayAfter(failures: number, { first, longest, longestUnseen }: Delays): number {
  const delay = Math.min(first * 2 ** Math.min(failures - 1, 10), isResting() ? longestUnseen : longest)
  return delay * (0.5 + Math.random() / 2)
}
