/*
 * Carries out what is asked of one session: bringing it on screen, opening it beside the chat,
 * renaming, pinning, marking its work and copying its id. Stores are read through getState when a
 * function is called, so the plain functions work outside of React and act on the state of that
 * moment. Titles take a path of their own: renameSession puts the new one into usePendingTitles,
 * useShownTitle prefers it to the record's, and the entry is cleared once the server call has
 * settled.
 */
import { create } from 'zustand'
import { translateNow as t } from '../../i18n/translate-now'
import { markStreamPerf } from '../../lib/stream-metrics'
import { copyTextToClipboard } from '../../runtime/clipboard'
import type { SessionRecord } from '../../runtime/opencode/records'
import { isVSCodeWebView } from '../../runtime/platform'
import { focusChatInput } from '../../sessions/chat-scope'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { setCurrentSession } from '../../sessions/current-session'
import { isSessionPinned, usePinnedSessionsStore } from '../../sessions/lists/pinned-sessions-store'
import { renameSessionAndRefresh } from '../../sessions/operations/rename-session'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useSessionTabsStore } from '../../sessions/lists/session-tabs-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { isSessionInWork, setSessionWorkState } from '../../sessions/metadata/session-work'
import { askForFocus } from '../../shell/awaited-focus'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { showChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { focusForKeys } from '../../ui/finger-at-work'
import { toast } from '../../ui/toast'
import { describeSessionActionError } from '../describe-session-failure'
import { toggleSessionPin } from '../toggle-session-pin'

// What rows and tabs do with one session. None of it rejects: failures are told in a toast.

/** Brings the session on screen, also from under a page that covers the chat. */
export function showSession(session: SessionRecord, directory = resolveSessionDirectory(session)): void {
  markStreamPerf('navigation.session_select')
  // Has to come before the early return: a session that is current already may still lie under
  // another page, and then this is all there is to do.
  showChat()
  if (useSessionUiStore.getState().currentSessionId === session.id) return
  markStreamPerf('navigation.session_state_set')
  setCurrentSession(session.id, directory)
}

/** For lists that close with the choice. The chat that is there already doesn't take the focus by itself, and one beside it may have had it. */
export function chooseSession(session: SessionRecord): void {
  // Read before showSession, which makes this session the current one. Asked afterwards, the
  // answer would no longer tell the two cases apart.
  const isThere = useSessionUiStore.getState().currentSessionId === session.id
  showSession(session)
  if (isThere) focusForKeys({ focus: focusChatInput })
}

export function canOpenInSidePanel(): boolean {
  return !isVSCodeWebView() && !useUIStore.getState().isMobile && useContextSurfaceViews.getState().surfaces.chat !== undefined
}

export function openInSidePanel(session: SessionRecord, directory: string): void {
  const label = titleOf(session)
  // The chat's directory comes first, and the given one fills in only when there is none.
  // targetDirectory names the session's own in both cases, since the two may differ.
  useUIStore.getState().openContextPanelTab(getChatDirectory() ?? directory, {
    mode: 'chat',
    dedupeKey: `session:${session.id}`,
    label,
    sessionTitleFallback: label,
    targetDirectory: directory,
  })
  askForFocus('chat')
}

// ---- titles

export function titleOf(session: Pick<SessionRecord, 'title'>): string {
  // A title of blanks counts as none: '  ' trims to '', which is falsy, and the translated label
  // takes over.
  return session.title.trim() || t('sessions.sidebar.session.untitled')
}

/** By session, the titles that are on their way to the server. */
export const usePendingTitles = create<Record<string, string | undefined>>()(() => ({}))

/** A new title shows at once. When the server refuses it, the former one comes back. */
export function useShownTitle(session: Pick<SessionRecord, 'id' | 'title'>): string {
  // A settled rename leaves undefined under its id, and that falls through to the record's title.
  // The selector picks a single string, so renaming one session doesn't redraw the rows of others.
  return usePendingTitles((titles) => titles[session.id]) ?? titleOf(session)
}

export async function renameSession(sessionId: string, title: string): Promise<void> {
  const tabs = useSessionTabsStore.getState()
  // Runs before the server is asked, and nothing here takes it back when the rename fails.
  if (tabs.previewTabId === sessionId) tabs.pinTab(sessionId)
  // setState merges, so titles under way for other sessions stay.
  usePendingTitles.setState({ [sessionId]: title })
  try {
    await renameSessionAndRefresh(sessionId, title)
  } catch (error) {
    console.error('[session-actions] rename failed', error)
    toast.error(t('sessions.sidebar.session.rename.error', { detail: describeSessionActionError(error, t) }))
  } finally {
    // Renames of one session may overlap. If 'A' is still under way when 'B' is entered, the entry
    // reads 'B' by the time A settles, so it stays until B has settled too.
    if (usePendingTitles.getState()[sessionId] === title) usePendingTitles.setState({ [sessionId]: undefined })
  }
}

// ---- marks

export async function togglePin(sessionId: string, directory: string | null): Promise<void> {
  // Read before the toggle, because it picks the message: a session that was pinned and can't be
  // changed reports unpinFailed.
  const wasPinned = isSessionPinned(usePinnedSessionsStore.getState().ids, directory, sessionId)
  await toggleSessionPin({ directory, sessionId }).catch(() => {
    toast.error(t(`sessions.sidebar.session.pin.${wasPinned ? 'unpinFailed' : 'pinFailed'}`))
  })
}

export async function toggleCurrentSessionPin(): Promise<void> {
  const { currentSessionId, currentSessionDirectory } = useSessionUiStore.getState()
  if (currentSessionId) await togglePin(currentSessionId, currentSessionDirectory)
}

export async function toggleWorkState(session: SessionRecord, directory: string | null): Promise<void> {
  // The direction comes from the record passed in: a session in work goes to 'done', any other to
  // 'open'.
  await setSessionWorkState(session.id, directory, isSessionInWork(session) ? 'done' : 'open').catch(() => {
    toast.error(t('sessions.sidebar.session.work.updateFailed'))
  })
}

// ---- the rest

export async function copySessionId(sessionId: string): Promise<void> {
  const { ok } = await copyTextToClipboard(sessionId)
  if (ok) toast.success(t('sessions.sidebar.session.copyId.success'))
  else toast.error(t('sessions.sidebar.session.copyId.error'))
}
