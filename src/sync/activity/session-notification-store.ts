import { create } from 'zustand'
import { getRuntimeKey } from '../../runtime/endpoint'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { readJson, writeText } from '../../runtime/browser-storage'
import { reportViewedTurn } from './report-viewed-turn'
import { neighbour } from '../neighbours'
import { listAncestors } from '../session-family'
import {
  buildUnseenIndex,
  joinNotices,
  type NoticeBook,
  parseNoticeBook,
  toStoredNotices,
  type TurnNotice,
  type UnseenIndex,
} from './turn-notices'
import { isSessionWatched } from './viewed-sessions'

export type SessionNotificationState = NoticeBook & {
  /** How many ends of turns the user has not seen yet. */
  index: UnseenIndex
}

export const useSessionNotificationStore = create<SessionNotificationState>()(() => open(readStored()))

function open(book: NoticeBook): SessionNotificationState {
  return { ...book, index: buildUnseenIndex(book.notices) }
}

export function addTurnNotices(notices: readonly TurnNotice[]): void {
  change({ since: 0, notices })
}

/** Turns that ended up to now are no news. */
export function startTurnNotices(since: number): void {
  change({ since, notices: [] })
}

/** The user sees how the session's turns ended, and with them what its subagents reported. */
export function markSessionNotificationsViewed(sessionId: string): void {
  const newest = markNoticesViewed(({ session }) => session === sessionId || listAncestors(session).has(sessionId)).findLast(
    ({ session }) => session === sessionId,
  )
  if (newest) reportViewedTurn(newest)
}

/** The same for the session of the window's chat, if that is before the user's eyes: nothing covers it, and the window has the focus. */
export function noteWatchedChat(): void {
  const open = neighbour('currentSession')?.()
  if (open && isSessionWatched(open.directory, open.sessionId)) markSessionNotificationsViewed(open.sessionId)
}

/** Answers the notices that were not viewed before. */
export function markNoticesViewed(isMeant: (notice: TurnNotice) => boolean): TurnNotice[] {
  const unseen = useSessionNotificationStore.getState().notices.filter((notice) => !notice.viewed && isMeant(notice))
  if (unseen.length > 0) change({ since: 0, notices: unseen.map((notice) => ({ ...notice, viewed: true })) })
  return unseen
}

function change(news: NoticeBook): void {
  const held = useSessionNotificationStore.getState()
  const book = joinNotices(held, news)
  if (book === held) return
  // Other windows have written what they heard, too.
  const joined = joinNotices(book, readStored())
  writeText(storageKey(), JSON.stringify(toStoredNotices(joined)))
  useSessionNotificationStore.setState(open(joined))
}

// ---- all windows of a browser

function storageKey(): string {
  return `mv.sync.turn-notices ${getRuntimeKey()}`
}

function readStored(): NoticeBook {
  return parseNoticeBook(readJson(storageKey())) ?? { since: 0, notices: [] }
}

if (typeof window !== 'undefined') {
  window.addEventListener('storage', ({ key }) => {
    if (key !== storageKey()) return
    const held = useSessionNotificationStore.getState()
    const book = joinNotices(held, readStored())
    if (book !== held) useSessionNotificationStore.setState(open(book))
  })
}

registerRuntimeReset('caches', () => useSessionNotificationStore.setState(open(readStored())))
