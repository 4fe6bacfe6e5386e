import { pause } from '../lib/pause'
import { sendWaitingRead, sizeOf } from './waiting-requests'

/** While a phone goes from one network to another, nothing gets through. */
const pausesBetweenNetworks = [500, 2_000, 5_000]

/** Sends a change that the server makes once however often it arrives. So it may go out again when nobody was reached. */
export async function sendRepeatableChange(
  send: (signal: AbortSignal) => Promise<Response>,
  { signal, body }: Pick<RequestInit, 'signal' | 'body'>,
): Promise<Response> {
  const size = sizeOf(body)
  for (const wait of pausesBetweenNetworks) {
    try {
      return await sendWaitingRead(send, signal, size)
    } catch (failure) {
      // Browsers say with a TypeError that nobody was reached.
      if (!(failure instanceof TypeError) || signal?.aborted) throw failure
      await pause(wait)
    }
  }
  return sendWaitingRead(send, signal, size)
}
