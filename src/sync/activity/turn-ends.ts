import { normalizePath } from '../../lib/paths'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { SessionRecord } from '../../runtime/opencode/records'
import { reportViewedTurn } from './report-viewed-turn'
import { recordSessionError, summarizeSessionError } from './session-errors'
import { findSession, listAncestors } from '../session-family'
import { addTurnNotices, markNoticesViewed, startTurnNotices, useSessionNotificationStore } from './session-notification-store'
import type { TurnNotice } from './turn-notices'
import { isSessionWatched } from './viewed-sessions'

/** Notes which turns ended, and what the user has seen of them elsewhere. The events of one folder, in their order. */
export function noteTurnEnds(folder: string, events: readonly OpenCodeEvent[]): void {
  const directory = normalizePath(folder)
  const endedAt = new Map<string, number>()
  const seenUntil = new Map<string, number>()
  const notices: TurnNotice[] = []
  for (const event of events) {
    switch (event.type) {
      case 'session.patched': {
        const {
          sessionID,
          patch: { time },
        } = event.properties
        if (time?.idle !== undefined) endedAt.set(sessionID, time.idle)
        const seen = time?.archived != null ? Infinity : time?.viewed
        if (seen !== undefined) seenUntil.set(sessionID, seen)
        break
      }
      case 'session.deleted':
        seenUntil.set(event.properties.sessionID, Infinity)
        break
      case 'session.idle':
      case 'session.error': {
        const { sessionID } = event.properties
        const isStopped = event.type === 'session.idle' && event.properties.outcome === 'interrupted'
        // When the run ended is told once OpenCode is back.
        if (isStopped && event.properties.isShutdown) break
        const time = endedAt.get(sessionID) ?? findSession(sessionID)?.time.idle ?? Date.now()
        const error = event.type === 'session.error' ? summarizeSessionError(event.properties.error) : undefined
        if (error) recordSessionError(sessionID, directory, error, time)
        notices.push({
          directory,
          session: sessionID,
          time,
          // What the user stopped is no news, here or elsewhere.
          viewed: isStopped || isTurnWatched(directory, sessionID),
          ...(error ? { type: 'error', error } : { type: 'turn-complete' }),
        })
      }
    }
  }
  if (notices.length > 0) addTurnNotices(notices)
  for (const notice of notices) if (notice.viewed) reportViewedTurn(notice)
  // Patches that come close together are one, which may tell of the look before it tells of the end.
  if (seenUntil.size === 0) return
  markNoticesViewed(({ session, time }) => listFamily(session).some((id) => time <= (seenUntil.get(id) ?? -Infinity)))
}

/** What a subagent reports shows in the chat of the session that it works for, so it is seen there, too. */
function listFamily(sessionId: string): string[] {
  return [sessionId, ...listAncestors(sessionId)]
}

function isTurnWatched(directory: string, sessionId: string): boolean {
  return listFamily(sessionId).some((id) => isSessionWatched(directory, id))
}

/** All sessions of the server were listed: turns may have ended, or been seen, while nobody followed it from here. */
export function catchUpWithTurnEnds(sessions: ReadonlyMap<string, SessionRecord>): void {
  const isSeen = (session: string, end: number) => listFamily(session).some((id) => (sessions.get(id)?.time.viewed ?? 0) >= end)
  markNoticesViewed(({ session, time }) => {
    const record = sessions.get(session)
    return !record || record.time.archived !== undefined || isSeen(session, time)
  })
  const { since } = useSessionNotificationStore.getState()
  const missed: TurnNotice[] = []
  let latest = 1
  for (const { id: session, directory: folder, outcome, time } of sessions.values()) {
    const { idle = 0, archived } = time
    latest = Math.max(latest, idle)
    if (!outcome || idle <= since || archived !== undefined) continue
    const directory = normalizePath(folder)
    const type = outcome === 'failed' ? 'error' : 'turn-complete'
    const seenBefore = isSeen(session, idle)
    const seenHere = !seenBefore && isTurnWatched(directory, session)
    const notice: TurnNotice = { directory, session, time: idle, viewed: seenBefore || seenHere, type }
    missed.push(notice)
    if (seenHere) reportViewedTurn(notice)
  }
  // Before the first listing everything is old.
  if (since === 0) startTurnNotices(latest)
  else addTurnNotices(missed)
}
