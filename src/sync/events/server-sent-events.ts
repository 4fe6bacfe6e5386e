import { browserDriverHeader, type StreamPayload } from '../../contract/opencode'
import { readEventStream } from '../../runtime/opencode/event-stream'
import { canDriveBrowser } from '../../runtime/platform'
import { readSharedEvents } from './shared-events'
import { awaitSoundSocket } from './sound-socket'

/** Server-sent events may arrive in bursts without an end: the page gets its turn this often. */
const yieldInterval = 12

/** Hands the events on until the stream ends. `onSoundSocket`: told when a web socket works again. */
export async function readServerSentEvents(
  signal: AbortSignal,
  take: (payload: StreamPayload) => void,
  onSoundSocket: (() => void) | false,
): Promise<void> {
  let yieldedAt = performance.now()
  if (onSoundSocket) awaitSoundSocket(signal, onSoundSocket)
  const headers = canDriveBrowser() ? { [browserDriverHeader]: '1' } : undefined
  for await (const payload of readSharedEvents(() => readEventStream(signal, headers), signal)) {
    take(payload)
    if (performance.now() - yieldedAt < yieldInterval) continue
    await new Promise((resolve) => setTimeout(resolve, 0))
    yieldedAt = performance.now()
  }
}
