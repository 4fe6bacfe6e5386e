/*
 * Shows an extension in a tab beside the chat. What the guests store knows of it decides the
 * layout: with a screen, that pane takes the room and the page, if there is an entry, docks at one
 * side; without a screen, the page fills the tab. The frame is told a session that belongs to the
 * folder of the tab, even while the chat is elsewhere.
 */
import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useI18n } from '../../i18n/i18n-provider'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { contextPanelDirectoryKey } from '../../shell/context-panel/context-panel'
import { pluginSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { type SurfacePlace, useSurfaceFrame } from '../../shell/context-panel/context-surface-views'
import { setSurfaceNotices } from '../../shell/context-panel/rail-facts-store'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { IconButton } from '../../ui/icon-button'
import { ExtensionFrame } from '../frames/extension-frame'
import { GuestSurfacePane } from '../screen/guest-surface-pane'
import { useGuestsStore } from '../state/guests-store'
import { useHandedItem } from '../state/handed-items'

/** In pixels. */
const usualPageSize = 240
/** Where the page stands beside the screen: of both together, and of the page. */
const sides = {
  left: ['flex-row-reverse', 'max-w-1/2 border-e'],
  right: ['flex-row', 'max-w-1/2 border-s'],
  bottom: ['flex-col', 'max-h-1/2 border-t'],
} as const

/** The session on screen, or the last one that was while the window shows another folder. */
function useOwnSession(directory: string): string | null {
  const current = useSessionUiStore((state) => state.currentSessionId)
  const isHere = contextPanelDirectoryKey(useChatDirectory() ?? '') === contextPanelDirectoryKey(directory)
  const [last, setLast] = useState(isHere ? current : null)
  // Set while rendering, so React renders again before the children see an old value; the
  // comparison ends the loop. If session A was here and the window moves to session B in another
  // folder, the result stays A. A panel that first mounts while the chat is elsewhere starts with
  // null.
  if (isHere && last !== current) setLast(current)
  return isHere ? current : last
}

/** What an extension shows beside the chat: its page, the screen of its service, or both side by side. */
export function ExtensionPanel({ guestId, directory, tab, visible }: SurfacePlace & { guestId: string }) {
  const { t } = useI18n()
  const { headerSlot } = useSurfaceFrame()
  const sessionId = useOwnSession(directory)
  const item = useHandedItem(guestId, directory)
  const guest = useGuestsStore(({ guests }) => guests.find(({ id }) => id === guestId))
  // An extension that is not in the list gets these defaults and no screen, so its frame is
  // rendered all the same.
  const { dock = 'bottom', size = usualPageSize } = guest?.panel ?? {}
  const hasScreen = guest?.surface ?? false
  useEffect(() => {
    // Coming into view sets the count of notices to 0; a hidden panel leaves it alone.
    if (visible) setSurfaceNotices(pluginSurfaceMode(guestId), 0)
  }, [guestId, visible])
  // While hidden, the page stays mounted but inert, whereas the screen is unmounted. Beside a
  // screen the page gets its size as flex basis, and the class caps it at half: 240 asked for in a
  // panel 400 high gives 200.
  return (
    <div className={mergeClassNames('flex size-full', sides[dock][0])} inert={!visible}>
      {guest?.pageEntry &&
        headerSlot &&
        createPortal(
          <IconButton
            icon="window"
            label={t('contextPanel.plugin.openPage', { name: guest.name })}
            onClick={() => useUIStore.getState().setOpenGuestPage(guestId)}
          />,
          headerSlot,
        )}
      {hasScreen && <div className="min-h-0 min-w-0 flex-1">{visible && <GuestSurfacePane guestId={guestId} />}</div>}
      {(!hasScreen || guest?.entry) && (
        <div
          className={mergeClassNames('min-h-0 min-w-0', hasScreen ? ['shrink-0', sides[dock][1]] : 'flex-1')}
          style={hasScreen ? { flexBasis: size } : undefined}
        >
          <ExtensionFrame
            guestId={guestId}
            surface="panel"
            directory={directory}
            sessionId={sessionId}
            item={item}
            onDismiss={() => useUIStore.getState().closeContextPanelTab(directory, tab.id)}
          />
        </div>
      )}
    </div>
  )
}
