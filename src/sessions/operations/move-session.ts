/*
 * Moves a session to another folder on the server, then shifts what this window holds of it from
 * one child store to the other. The request comes first, so a refusal leaves the local state as it
 * was. What follows runs without waiting: stores, global list, remembered folder and the session's
 * directory change in one go. That second half also works alone, for a session that has already
 * moved.
 */
import { normalizePath } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import type { SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import type { ChildStoreState } from '../../sync/directories/child-store'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { dropSessionData, markSessionRevision } from '../../sync/events/event-reducer'
import { copySessionFields, findSessionRecord, openChildStore, putSessionRecord } from '../lists/child-store-sessions'
import { setSessionDirectory } from '../current-session'
import { useGlobalSessions } from '../lists/global-sessions'
import { rememberSessionDirectory } from '../session-memory'
import { mergeSessionRecords } from '../../sync/session-records'

/** Lets a session work in another folder from now on. Rejects when the server refuses. */
export async function moveSession(session: SessionRecord, from: string, to: string): Promise<void> {
  const runtime = captureRuntime()
  await opencodeClient.moveSession(session.id, to)
  runtime.assertCurrent()
  followMovedSession(session, from, to)
}

/** The session works in another folder by now: every list of this window shows it there. */
export function followMovedSession(session: SessionRecord, from: string, to: string): void {
  useGlobalSessions.getState().upsertSession(moveSessionBetweenDirectories(session, from, to))
  rememberSessionDirectory(session.id, to)
  setSessionDirectory(session.id, to)
}

/** Moves what this window holds of a session to the store of another folder. Answers the record as it is there. */
function moveSessionBetweenDirectories(session: SessionRecord, from: string, to: string): SessionRecord {
  const source = getChildStoreRegistry()?.getChild(from)
  const target = openChildStore(to)
  const held = source && findSessionRecord(source.getState(), session.id)
  const arrived = target && findSessionRecord(target.getState(), session.id)
  // A record in the source store is merged with the given one. Without it, one that has already
  // reached the target is preferred to the given one.
  const known = held ? mergeSessionRecords(session, held) : (arrived ?? session)
  const moved = { ...known, directory: normalizePath(to) }
  // With one store for both folders, the steps below would drop the session's data from where it
  // belongs.
  if (!target || source === target) return moved

  // Picked before the source drops the data, since the target is filled only afterwards.
  const carried = source && pickSessionData(source.getState(), session.id)
  source?.setState((state) => {
    const next = { ...copySessionFields(state), ...dropSessionData(state, [session.id]) }
    if (!held) return next
    next.session = next.session.filter(({ id }) => id !== session.id)
    // Only a session without a parent lowers the total; moving a child leaves it alone.
    if (!held.parentID) next.sessionTotal = Math.max(0, next.sessionTotal - 1)
    markSessionRevision(next, session.id, true)
    return next
  })
  target.setState((state) => {
    const next = copySessionFields(state)
    putSessionRecord(next, moved)
    if (!carried) return next
    // Entries of other sessions stay, and under the same key the carried one wins.
    for (const key of carriedFields) next[key] = { ...next[key], ...carried[key] } as never
    return next
  })
  return moved
}

const carriedFields = ['message', 'part', 'session_status', 'permission', 'form'] as const
type CarriedData = Pick<ChildStoreState, (typeof carriedFields)[number]>

/**
 * Parts are kept by message id, so the session's messages tell which to take. Keys the store lacks
 * are skipped, so no undefined covers what the target has.
 */
function pickSessionData(state: ChildStoreState, sessionId: string): CarriedData {
  const pick = <Value>(map: Record<string, Value>, keys: readonly string[]) => {
    return Object.fromEntries(keys.flatMap((key) => (key in map ? [[key, map[key]!] as const] : [])))
  }
  return {
    message: pick(state.message, [sessionId]),
    part: pick(
      state.part,
      (state.message[sessionId] ?? []).map(({ id }) => id),
    ),
    session_status: pick(state.session_status, [sessionId]),
    permission: pick(state.permission, [sessionId]),
    form: pick(state.form, [sessionId]),
  }
}
