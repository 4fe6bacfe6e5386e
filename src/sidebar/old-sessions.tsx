import { useUIStore } from '../shell/ui-store'
import { LateView, leaveOut } from '../ui/late-view'

const loadCleaner = () => import('./old-sessions-cleaner').then((module) => module.OldSessionsCleaner)

/** Most people keep their sessions: what archives or deletes old ones is fetched for the others only. */
export function OldSessions() {
  const isWanted = useUIStore((state) => state.autoDeleteEnabled)
  return isWanted && <LateView load={loadCleaner} props={{}} onFailure={leaveOut} />
}
