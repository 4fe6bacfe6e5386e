// After a sleep or a change of network a read may wait for ever: its connection is dead, and nobody told the browser.

type WaitingRead = { since: number; sendAgain(): void }

const waitingReads = new Set<WaitingRead>()

/** A read that waits no longer than this may just be slow. */
const usualWait = 5_000

/** Sends a read, and once more if `resendWaitingReads` is called before it is answered. */
export async function sendWaitingRead(
  send: (signal: AbortSignal) => Promise<Response>,
  signal: AbortSignal | null | undefined,
): Promise<Response> {
  const givenUp = new AbortController()
  const read: WaitingRead = { since: Date.now(), sendAgain: () => givenUp.abort() }
  waitingReads.add(read)
  try {
    return await send(signal ? AbortSignal.any([signal, givenUp.signal]) : givenUp.signal)
  } catch (failure) {
    if (!givenUp.signal.aborted || signal?.aborted) throw failure
  } finally {
    waitingReads.delete(read)
  }
  return sendWaitingRead(send, signal)
}

/** For whoever found that the old way to the server was dead, and has a new one. */
export function resendWaitingReads(): void {
  const latest = Date.now() - usualWait
  for (const read of [...waitingReads]) {
    if (read.since <= latest) read.sendAgain()
  }
}
