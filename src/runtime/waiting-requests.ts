// After a sleep or a change of network a request may wait for ever: its connection is dead, and nobody told the browser.

/** Called when the old way to the server was dead, or may have been. */
export const waitingRequests = new Set<() => void>()

/** A request that waits no longer than this may just be slow. */
const usualWait = { repeatable: 5_000, once: 15_000 }
/** What a poor line uploads in a second. */
const slowestUpload = 50_000

type Send<Answer> = (signal: AbortSignal) => Promise<Answer>

/** Gives the request up once `renewWaitingRequests` was called and it has had its time. `size`: of what is uploaded, in bytes. */
async function sendUntilRenewed<Answer>(send: Send<Answer>, usual: number, size: number): Promise<Answer> {
  const givenUp = new AbortController()
  const until = Date.now() + usual + (size / slowestUpload) * 1000
  let timer: ReturnType<typeof setTimeout> | undefined
  const renew = () => {
    timer ??= setTimeout(
      () => givenUp.abort(new LostWayError('The way to the server was lost before it answered')),
      Math.max(0, until - Date.now()),
    )
  }
  waitingRequests.add(renew)
  try {
    return await send(givenUp.signal)
  } catch (failure) {
    throw givenUp.signal.aborted ? givenUp.signal.reason : failure
  } finally {
    waitingRequests.delete(renew)
    clearTimeout(timer)
  }
}

class LostWayError extends Error {}

/** Sends a read, or what does no harm when it arrives twice, and once more if `renewWaitingRequests` is called before it is answered. */
export async function sendWaitingRead<Answer>(send: Send<Answer>, signal?: AbortSignal | null, size = 0): Promise<Answer> {
  for (;;) {
    try {
      return await sendUntilRenewed((givenUp) => send(signal ? AbortSignal.any([signal, givenUp]) : givenUp), usualWait.repeatable, size)
    } catch (failure) {
      if (!(failure instanceof LostWayError) || signal?.aborted) throw failure
    }
  }
}

/**
 * Sends what must not go out twice. Where a read would go out again it fails: whoever sent it can ask by the new way whether it has
 * arrived.
 */
export function sendWaitingPost(send: Send<Response>, size: number): Promise<Response> {
  return sendUntilRenewed(send, usualWait.once, size)
}

/** In bytes, nearly. */
export function sizeOf(body: RequestInit['body']): number {
  if (typeof body === 'string') return body.length
  return body instanceof Blob ? body.size : 0
}

/** For whoever found that the old way to the server was dead, and has a new one. */
export function renewWaitingRequests(): void {
  for (const renew of [...waitingRequests]) renew()
}
