import { normalizePath } from '../../lib/paths'
import { neighbour } from '../neighbours'
import { useChatCoverStore } from './chat-cover-store'

/** Whoever shows a session repeats it within this time. */
const externalViewTime = 12_000

/** Sessions that another window or panel shows, until when. */
const externalViews = new Map<string, number>()

function keyOf(directory: string, sessionId: string): string {
  return `${normalizePath(directory)}\n${sessionId}`
}

/** Another window or panel shows the session, or stops to. */
export function setExternalSessionView(directory: string, sessionId: string, isViewed: boolean): void {
  if (isViewed) externalViews.set(keyOf(directory, sessionId), Date.now() + externalViewTime)
  else externalViews.delete(keyOf(directory, sessionId))
}

function isViewedElsewhere(directory: string, sessionId: string): boolean {
  return (externalViews.get(keyOf(directory, sessionId)) ?? 0) > Date.now()
}

function isOpenHere(sessionId: string): boolean {
  return neighbour('currentSession')?.()?.sessionId === sessionId
}

/** The session is on a screen. */
export function isSessionViewed(directory: string, sessionId: string): boolean {
  return isOpenHere(sessionId) || isViewedElsewhere(directory, sessionId)
}

/** The same, and nothing lies over it. */
export function isSessionInSight(directory: string, sessionId: string): boolean {
  return (isOpenHere(sessionId) && !useChatCoverStore.getState().isCovered) || isViewedElsewhere(directory, sessionId)
}

/** What happens in the session now happens before the user's eyes. */
export function isSessionWatched(directory: string, sessionId: string): boolean {
  return isSessionInSight(directory, sessionId) && (hasPageFocus() || isViewedElsewhere(directory, sessionId))
}

export function hasPageFocus(): boolean {
  return typeof document === 'undefined' || document.hasFocus()
}
