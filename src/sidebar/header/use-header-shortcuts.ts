import type { SessionRecord } from '../../runtime/opencode/records'
import { isVSCodeWebView } from '../../runtime/platform'
import { findPinnedSession, focusChatInput } from '../../sessions/chat-scope'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { isArchived } from '../../sessions/lists/session-lists'
import type { ShortcutHandler } from '../../shell/shortcuts/action-registry'
import { shortcutDigitOfEvent } from '../../shell/shortcuts/event-keys'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { useUIStore } from '../../shell/ui-store'
import { isTextEntryTarget } from '../../ui/text-entry'
import { requestSessionRemoval } from '../dialogs/ask-first'
import { closeSessionTab, leaveDraft, selectSessionTabAt, stepSessionHistory, stepSessionTab } from './tab-navigation'

/** An editor has a use for some of these keys. */
function unlessUsed(handler: ShortcutHandler): ShortcutHandler {
  return (event) => !event.defaultPrevented && handler(event)
}

/**
 * `go` answers whether it led to a chat, which may have been on screen already. Whoever leaves a file or another text for it writes
 * there. In the list of sessions the focus stays where it was.
 */
function goingToChat(go: (event: KeyboardEvent) => boolean) {
  return (event: KeyboardEvent): boolean => {
    const hasGone = go(event)
    if (hasGone && isTextEntryTarget(event.target)) focusChatInput()
    return hasGone
  }
}

function openSessionList(): void {
  const ui = useUIStore.getState()
  if (ui.isMobile) ui.setSessionSwitcherOpen(true)
  else if (ui.isSidebarOpen) window.dispatchEvent(new CustomEvent('morvalen:sidebar-session-search'))
  else ui.setSessionDropdownOpen(true)
}

export function useHeaderShortcuts(session: SessionRecord | undefined, startRename: (session: SessionRecord) => void): void {
  const hasTabs = useUIStore((state) => state.sessionTabsEnabled) && !isVSCodeWebView()
  const findMeant = ({ target }: KeyboardEvent) => {
    const pressedIn = findPinnedSession(target)
    return pressedIn ? useGlobalSessions.getState().entityById.get(pressedIn) : session
  }
  const step = (delta: 1 | -1) => unlessUsed(goingToChat(() => (hasTabs && stepSessionTab(delta)) || stepSessionHistory(delta)))
  useShortcutActions({
    open_session_list: unlessUsed(openSessionList),
    switch_session_previous: step(-1),
    switch_session_next: step(1),
    // Used also at the first and last session: some browsers leave the page with these keys.
    session_history_back: unlessUsed((event) => void goingToChat(() => stepSessionHistory(-1))(event)),
    session_history_forward: unlessUsed((event) => void goingToChat(() => stepSessionHistory(1))(event)),
    rename_current_session: unlessUsed((event) => {
      const meant = findMeant(event)
      return meant !== undefined && startRename(meant)
    }),
    archive_current_session: unlessUsed((event) => {
      const meant = findMeant(event)
      return meant !== undefined && !isArchived(meant) && requestSessionRemoval('archive', meant)
    }),
    ...(hasTabs && {
      close_session_tab: unlessUsed(() => (session ? closeSessionTab(session.id) : leaveDraft())),
      switch_session_tab: goingToChat((event) => selectSessionTabAt(Number(shortcutDigitOfEvent(event)) - 1)),
    }),
  })
}
