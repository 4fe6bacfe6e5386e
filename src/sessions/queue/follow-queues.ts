/*
 * Reads all queues when the event stream connects, and between such readings applies the updates
 * that the server sends for single sessions.
 */
import { getRuntimeKey } from '../../runtime/endpoint'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream, longestWaitForStream } from '../../sync/events/event-followers'
import { applyServerSession, refreshQueues } from './message-queue-copy'
import { offerReturnedMessages } from './message-queue-returns'

/** Keeps the window's copy of the queues up to date. Answers how to stop. */
export function followMessageQueues(): () => void {
  const hydrate = () => {
    clearTimeout(firstReading)
    void refreshQueues().then(offerReturnedMessages)
  }
  // Should the stream not connect in time, the queues are read anyway; a connection before that
  // cancels the timer. It is set before anything subscribes, as `hydrate` needs `firstReading` to
  // exist.
  const firstReading = setTimeout(hydrate, longestWaitForStream)
  const stops = [
    followStream(({ type }) => type === 'connected' && hydrate()),
    subscribeAppEvents((event) => {
      if (event.type === 'morvalen:message-queue.updated') applyServerSession(event.properties, getRuntimeKey())
    }),
    () => clearTimeout(firstReading),
  ]
  return () => stops.forEach((stop) => stop())
}
