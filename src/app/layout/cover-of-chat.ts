import { useEffect } from 'react'
import { isMiniChatWindow } from '../../runtime/platform'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { getOpenMainSurface } from '../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { useChatCoverStore } from '../../sync/activity/chat-cover-store'
import { noteWatchedChat } from '../../sync/activity/session-notification-store'
import { usePendingRequestsStore } from '../../sync/requests/pending-requests-store'
import { announceForm, announcePermission } from '../../sync/requests/request-toasts'
import { listAncestors } from '../../sync/session-family'
import { usePanelDirectory } from '../panels/panel-directory'
import { useCoveringZone } from '../panels/zones/zone-view'

/** Says whether something hides the chat: a panel that has no room beside it, a page, the settings, and on phones the list of sessions. */
export function CoverOfChat() {
  // A small window has no panels. Those that it knows are open in the main one.
  const isBelowPanel = useCoveringZone(usePanelDirectory()) !== null && !isMiniChatWindow()
  const isBelowPage = useUIStore((state) => getOpenMainSurface(state) !== null || state.isSettingsDialogOpen)
  const isBelowList = useUIStore((state) => state.isMobile && state.isSessionSwitcherOpen)
  const isCovered = isBelowPanel || isBelowPage || isBelowList
  useEffect(() => {
    useChatCoverStore.setState({ isCovered })
    if (!isCovered) noteWatchedChat()
  }, [isCovered])
  // This loads late: until now the chat was taken for one that is in sight.
  useEffect(announceWhatWaits, [])
  return null
}

/** What the session of the chat and its subagents ask. */
function announceWhatWaits(): void {
  const { currentSessionId } = useSessionUiStore.getState()
  for (const [id, { directory, permissions, forms }] of usePendingRequestsStore.getState().bySession) {
    if (!currentSessionId || ![id, ...listAncestors(id)].includes(currentSessionId)) continue
    permissions.forEach((request) => announcePermission(directory, request))
    forms.forEach((form) => announceForm(directory, form))
  }
}
