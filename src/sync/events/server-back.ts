import { waitingRequests } from '../../runtime/waiting-requests'
import { followStream } from './event-followers'

/** Calls back whenever the server is reached after an outage, also where the event stream went on without a gap. */
export function onServerBack(handler: () => void): () => void {
  const stopFollowing = followStream(({ type }) => type === 'connected' && handler())
  waitingRequests.add(handler)
  return () => {
    stopFollowing()
    waitingRequests.delete(handler)
  }
}
