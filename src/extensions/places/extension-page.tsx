/*
 * Fills the place of the chat with the page of the extension whose id the UI store holds, and
 * renders nothing without an id. The back button and the page itself leave the same way: they set
 * the id to null.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { FullPage } from '../../ui/full-page'
import { ExtensionFrame } from '../frames/extension-frame'
import { useGuestsStore } from '../state/guests-store'

/** The page that an extension has in the place of the chat. */
export function ExtensionPage() {
  const { t } = useI18n()
  const guestId = useUIStore((state) => state.openGuestPageId)
  // Undefined while the list lacks the extension; the title is then its id.
  const name = useGuestsStore(({ guests }) => guests.find(({ id }) => id === guestId)?.name)
  const directory = useChatDirectory()
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const leave = () => useUIStore.getState().setOpenGuestPage(null)
  if (!guestId) return null
  // The key gives each extension a frame of its own when one page directly follows another.
  return (
    <FullPage title={name ?? guestId} backLabel={t('contextPanel.plugin.backToChat')} isWide onLeave={leave}>
      <div className="min-h-0 grow">
        <ExtensionFrame
          key={guestId}
          guestId={guestId}
          surface="page"
          directory={directory || null}
          sessionId={sessionId}
          onDismiss={leave}
        />
      </div>
    </FullPage>
  )
}
