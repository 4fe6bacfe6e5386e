/** Waits, or rejects with the signal's reason. */
export function pause(milliseconds: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) return reject(signal.reason)
    const stop = () => {
      clearTimeout(timer)
      reject(signal.reason)
    }
    const timer = setTimeout(() => {
      signal.removeEventListener('abort', stop)
      resolve()
    }, milliseconds)
    signal.addEventListener('abort', stop, { once: true })
  })
}

/** The small pieces in which a model sends a text: short words whole, long ones in parts, never half a character. */
export function piecesOf(text: string): string[] {
  return text.match(/\s*\S{1,6}|\s+/gu) ?? []
}

const piecesAtOnce = 100

/**
 * Sends a text piece by piece. The pace is kept over the whole text: a late piece makes the next ones follow sooner.
 * Without a pace the text goes out in a few large pieces.
 */
export async function type(text: string, piecesPerSecond: number, signal: AbortSignal, send: (piece: string) => void): Promise<void> {
  const pieces = piecesOf(text)
  if (piecesPerSecond === 0) {
    for (let at = 0; at < pieces.length; at += piecesAtOnce) {
      send(pieces.slice(at, at + piecesAtOnce).join(''))
      await breathe(signal)
    }
    return
  }
  const started = performance.now()
  let waited = 0
  for (const [index, piece] of pieces.entries()) {
    const due = started + (index * 1000) / piecesPerSecond
    if (due - performance.now() > 1) {
      await pause(due - performance.now(), signal)
      waited = index
    } else if (index - waited > piecesAtOnce) {
      await breathe(signal)
      waited = index
    }
    send(piece)
  }
}

/** Lets everything else that waits have its turn: an interrupt, for one. */
async function breathe(signal: AbortSignal): Promise<void> {
  await new Promise((resolve) => setImmediate(resolve))
  signal.throwIfAborted()
}
