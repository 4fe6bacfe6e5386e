import { useAppActiveHeartbeat } from '../effects/active-heartbeat'
import { useRoutingEvents } from '../effects/routing-events'
import { useFileOpenRequests } from '../panels/use-file-open-requests'
import { CoverOfChat } from './cover-of-chat'
import { FireworksProvider } from './fireworks/fireworks'
import { ReachedGoal } from './fireworks/reached-goal'

/** What the main window follows once it has started: nothing of it shows in the first picture. */
export function LateFollowers() {
  useAppActiveHeartbeat()
  useRoutingEvents()
  useFileOpenRequests()
  return (
    <FireworksProvider>
      <ReachedGoal />
      <CoverOfChat />
    </FireworksProvider>
  )
}
