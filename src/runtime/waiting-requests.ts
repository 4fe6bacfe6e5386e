// After a sleep or a change of network a request may wait for ever: its connection is dead, and nobody told the browser.

/** Called when the old way to the server was dead, or may have been. */
const waitingRequests = new Set<() => void>()

/** A request that waits no longer than this may just be slow. */
const usualWait = { read: 5_000, send: 15_000 }
/** What a poor line uploads in a second. */
const slowestUpload = 50_000

/** Sends a read, and once more if `renewWaitingRequests` is called before it is answered. */
export async function sendWaitingRead(
  send: (signal: AbortSignal) => Promise<Response>,
  signal: AbortSignal | null | undefined,
): Promise<Response> {
  const givenUp = new AbortController()
  const since = Date.now()
  const renew = () => void (Date.now() - since >= usualWait.read && givenUp.abort())
  waitingRequests.add(renew)
  try {
    return await send(signal ? AbortSignal.any([signal, givenUp.signal]) : givenUp.signal)
  } catch (failure) {
    if (!givenUp.signal.aborted || signal?.aborted) throw failure
  } finally {
    waitingRequests.delete(renew)
  }
  return sendWaitingRead(send, signal)
}

/**
 * Sends what must not go out twice. Where a read would go out again it fails, as soon as it has had its time: whoever sent it can ask
 * by the new way whether it has arrived. `size`: of what is uploaded, in bytes.
 */
export async function sendWaitingPost(send: (signal: AbortSignal) => Promise<Response>, size: number): Promise<Response> {
  const givenUp = new AbortController()
  const until = Date.now() + usualWait.send + (size / slowestUpload) * 1000
  let timer: ReturnType<typeof setTimeout> | undefined
  const renew = () => {
    timer ??= setTimeout(() => givenUp.abort(new Error('The way to the server was lost before it answered')), Math.max(0, until - Date.now()))
  }
  waitingRequests.add(renew)
  try {
    return await send(givenUp.signal)
  } finally {
    waitingRequests.delete(renew)
    clearTimeout(timer)
  }
}

/** For whoever found that the old way to the server was dead, and has a new one. */
export function renewWaitingRequests(): void {
  for (const renew of [...waitingRequests]) renew()
}
