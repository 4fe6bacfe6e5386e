import type { StreamPayload } from '../../contract/opencode'
import { readSharedEvents } from './shared-events'
import { awaitSoundSocket } from './sound-socket'

/** Server-sent events may arrive in bursts without an end: the page gets its turn this often. */
const yieldInterval = 12

/** Hands the events on until the stream ends. `onSoundSocket`: told when a web socket works again. */
export async function readServerSentEvents(
  read: () => AsyncIterable<StreamPayload>,
  signal: AbortSignal,
  take: (payload: StreamPayload) => void,
  onSoundSocket: (() => void) | false,
): Promise<void> {
  let yieldedAt = performance.now()
  if (onSoundSocket) awaitSoundSocket(signal, onSoundSocket)
  for await (const payload of readSharedEvents(read, signal)) {
    take(payload)
    if (performance.now() - yieldedAt < yieldInterval) continue
    await new Promise((resolve) => setTimeout(resolve, 0))
    yieldedAt = performance.now()
  }
}
