import { useUIStore } from '../../shell/ui-store'
import { useFileOpenRequests } from '../panels/use-file-open-requests'
import { CoverOfChat } from './cover-of-chat'
import { FireworksProvider } from './fireworks/fireworks'
import { ReachedGoal } from './fireworks/reached-goal'

/** What the main window follows once it has started: nothing of it shows in the first picture. */
export function LateFollowers() {
  useFileOpenRequests()
  return (
    <FireworksProvider>
      <ReachedGoal />
      <CoverOfChat isPhone={useUIStore((state) => state.isMobile)} />
    </FireworksProvider>
  )
}
