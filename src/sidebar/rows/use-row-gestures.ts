import { useContext, type KeyboardEvent, type MouseEvent, type PointerEvent } from 'react'
import { isVSCodeWebView } from '../../runtime/platform'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useSidebarSelectionStore } from '../../sessions/lists/sidebar-selection-store'
import { useUIStore } from '../../shell/ui-store'
import { useChatCoverStore } from '../../sync/activity/chat-cover-store'
import { useSessionClickLoader } from '../../sync/sync-hooks'
import { findFirstHalf } from '../../ui/double-click'
import { isImeComposing } from '../../ui/ime-composing'
import { requestSessionRemoval } from '../dialogs/ask-first'
import type { SessionRow } from '../model/sidebar-row'
import { sessionPrefetch } from '../session-prefetch'
import { useSidebarOptions } from '../sidebar-options'
import { resetSessionSearch } from '../../shell/sidebar-view-store'
import { anchorSelectedRowScroll } from './anchor-scroll'
import { directoryOfRow } from './row-facts'
import type { FindFocus } from '../../ui/row-focus'
import { SelectionSourceContext } from './selection/selection-entries'
import { pickRow } from './selection/selection-rules'
import { canOpenInSidePanel, openInSidePanel, showSession } from './session-actions'

type RowCommands = { startRename(): void; openMenu(): void; findFocus: FindFocus }

/** Whether the last click has opened its session, or led back to it from another page: whoever opens by a double click means no other title. */
let hasOpened = false

/** What pointer and keys do on a session's row. Stores are read when it happens, so that no row listens to them for this. */
export function useRowGestures(row: SessionRow, { startRename, openMenu, findFocus }: RowCommands) {
  const { mobileVariant, allowReselect, onSessionSelected } = useSidebarOptions()
  const selectionSource = useContext(SelectionSourceContext)
  const loadSession = useSessionClickLoader()
  const { session } = row.node
  const directory = directoryOfRow(row)

  const isSelecting = () => useSidebarSelectionStore.getState().enabled
  const isCurrent = () => useSessionUiStore.getState().currentSessionId === session.id
  const mayOpenSoon = () => !isCurrent() && !isSelecting()

  const activate = ({ shiftKey, ctrlKey, currentTarget }: MouseEvent<HTMLElement> | KeyboardEvent<HTMLElement>) => {
    if (isSelecting()) return pickRow(selectionSource.current, row.key, shiftKey)
    // On a Mac that asks for the context menu.
    if (ctrlKey) return
    if (shiftKey && directory && canOpenInSidePanel()) return openInSidePanel(session, directory)
    const isNews = allowReselect || !isCurrent()
    anchorSelectedRowScroll(currentTarget)
    if (mobileVariant) useUIStore.getState().setSessionSwitcherOpen(false)
    showSession(session, directory)
    if (isNews) onSessionSelected?.(session.id)
    resetSessionSearch()
  }

  return {
    onClick(event: MouseEvent<HTMLElement>) {
      const firstHalf = findFirstHalf(event)
      if (!firstHalf) hasOpened = !isCurrent() || useChatCoverStore.getState().isCovered
      if (!firstHalf || event.currentTarget.contains(firstHalf)) activate(event)
    },
    onDoubleClick(event: MouseEvent<HTMLElement>) {
      if (!isSelecting() && isCurrent() && !hasOpened && event.currentTarget.contains(findFirstHalf(event))) startRename()
    },

    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      const { key, shiftKey } = event
      if (event.target !== event.currentTarget || event.ctrlKey || event.metaKey || event.altKey || isImeComposing(event)) return
      if (key === 'Enter' || key === ' ') activate(event)
      else if (key === 'F2') startRename()
      else if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) openMenu()
      // A key that is held would go on to the next row.
      else if (key === 'Delete' && !isSelecting() && !event.repeat) {
        requestSessionRemoval(shiftKey || row.archived ? 'delete' : 'archive', session, { findFocus })
      } else return
      event.preventDefault()
    },

    /** The messages are on their way before the button is let go. */
    loadAhead({ button }: PointerEvent) {
      if (button === 0 && directory && mayOpenSoon() && !isVSCodeWebView()) {
        loadSession({ directory, sessionID: session.id }).catch(() => {})
      }
    },
    schedulePrefetch() {
      if (directory && mayOpenSoon()) sessionPrefetch.schedule({ id: session.id, directory })
    },
    cancelPrefetch() {
      if (directory) sessionPrefetch.cancel({ id: session.id, directory })
    },
  }
}
