import type { SessionRecord } from '../../runtime/opencode/records'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { openNewSessionDraft, unlessHalfWritten } from '../../sessions/drafts/session-draft'
import { isArchived } from '../../sessions/lists/session-lists'
import { useSessionTabsStore } from '../../sessions/lists/session-tabs-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { showSession } from '../rows/session-actions'

// From session to session, along the tabs or back and forth through those that were shown. Each step answers whether it moved.

const currentId = () => useSessionUiStore.getState().currentSessionId

/** An archived session has a tab only while it is on screen. Those that aren't known yet keep their place in `tabIds`. */
export function listTabSessions(
  tabIds: readonly string[] = useSessionTabsStore.getState().tabIds,
  sessionsById: ReadonlyMap<string, SessionRecord> = useGlobalSessions.getState().entityById,
  shownId = currentId(),
): SessionRecord[] {
  return tabIds.flatMap((id) => sessionsById.get(id) ?? []).filter((session) => !isArchived(session) || session.id === shownId)
}

function show(session: SessionRecord | undefined): boolean {
  if (session) showSession(session)
  return session !== undefined
}

// ---- tabs

export function selectSessionTabAt(index: number): boolean {
  return show(listTabSessions()[index])
}

/** Goes round. From a new session, which stands behind the last tab, the step leads to either end. */
export function stepSessionTab(delta: 1 | -1): boolean {
  const sessions = listTabSessions()
  const place = sessions.findIndex(({ id }) => id === currentId())
  if (place < 0) return show(sessions.at(delta === 1 ? 0 : -1))
  return sessions.length > 1 && show(sessions.at((place + delta) % sessions.length))
}

export function closeSessionTab(sessionId: string): void {
  const { tabIds, closeTab } = useSessionTabsStore.getState()
  if (!tabIds.includes(sessionId)) return
  if (sessionId === currentId()) {
    const sessions = listTabSessions()
    const place = sessions.findIndex(({ id }) => id === sessionId)
    if (!show(sessions[place + 1] ?? sessions[place - 1])) openNewSessionDraft(unlessHalfWritten({}))
  }
  closeTab(sessionId)
}

const mostHiddenTabs = 10

/** Tabs of archived and deleted sessions don't show. A few wait for an undo; more would crowd out those that are in use. */
export function dropHiddenTabs(): void {
  if (useGlobalSessions.getState().status !== 'ready') return
  const { tabIds, closeTab } = useSessionTabsStore.getState()
  const shownIds = new Set([currentId(), ...listTabSessions().map(({ id }) => id)])
  for (const id of tabIds.filter((tabId) => !shownIds.has(tabId)).slice(0, -mostHiddenTabs)) closeTab(id)
}

export function closeOtherSessionTabs(session: SessionRecord): void {
  useSessionTabsStore.getState().closeOtherTabs(session.id)
  if (currentId() !== null) showSession(session)
}

/** Back to the tab that was shown before the draft. */
export function leaveDraft(): boolean {
  const sessions = listTabSessions()
  return show(sessions.find(({ id }) => id === history.ids[history.place]) ?? sessions.at(-1))
}

// ---- history

const longestHistory = 100
let history = { ids: [] as string[], place: -1 }
registerRuntimeReset('caches', () => (history = { ids: [], place: -1 }))

/** What lay ahead is forgotten, as in a browser. */
export function noteShownSession(sessionId: string): void {
  if (history.ids[history.place] === sessionId) return
  const ids = [...history.ids.slice(0, history.place + 1), sessionId].slice(-longestHistory)
  history = { ids, place: ids.length - 1 }
}

/** The session shown last comes first. */
export function listShownSessionIds(): string[] {
  return [...new Set(history.ids.toReversed())]
}

/** Passes over sessions that are gone. */
export function stepSessionHistory(delta: 1 | -1): boolean {
  const { entityById } = useGlobalSessions.getState()
  // A draft is no part of the history: one step back from it is the session that was left for it.
  const first = currentId() === null && delta === -1 ? history.place : history.place + delta
  for (let place = first; place >= 0 && place < history.ids.length; place += delta) {
    const session = entityById.get(history.ids[place]!)
    if (!session || isArchived(session) || session.id === currentId()) continue
    history = { ...history, place }
    return show(session)
  }
  return false
}
