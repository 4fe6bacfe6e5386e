import { useEffect } from 'react'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { getOpenMainSurface } from '../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { useChatCoverStore } from '../../sync/activity/chat-cover-store'
import { markSessionNotificationsViewed } from '../../sync/activity/session-notification-store'
import { usePanelDirectory } from '../panels/panel-directory'
import { useCoveringZone } from '../panels/zones/zone-view'

/** Says whether something hides the whole chat: a panel that has no room beside it, and on phones pages and the list of sessions, too. */
export function CoverOfChat({ isPhone }: { isPhone: boolean }) {
  const isBelowPanel = useCoveringZone(usePanelDirectory()) !== null
  const isBelowPage = useUIStore((state) => getOpenMainSurface(state) !== null || state.isSettingsDialogOpen || state.isSessionSwitcherOpen)
  const isCovered = isBelowPanel || (isPhone && isBelowPage)
  useEffect(() => {
    useChatCoverStore.setState({ isCovered })
    const { currentSessionId } = useSessionUiStore.getState()
    if (!isCovered && currentSessionId && document.hasFocus()) markSessionNotificationsViewed(currentSessionId)
  }, [isCovered])
  return null
}
