import { normalizePath } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { SessionRecord } from '../../runtime/opencode/records'
import { queueBackgroundRequest } from '../../runtime/opencode/request-limiter'
import { captureRuntime, type RuntimeGuard } from '../../runtime/runtime-guard'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { stripRevertSnapshot } from '../../sync/directories/session-pages'
import { globalFormSessionId } from '../../sync/events/event-directory'
import { listAncestors } from '../../sync/session-family'
import {
  applyPendingRequestsSnapshot,
  type PendingRequestsState,
  usePendingRequestsStore,
} from '../../sync/requests/pending-requests-store'
import {
  adoptRecordedOutcomes,
  followSessionActivity,
  observeSessionStatusEvents,
  useSessionStatusStore,
} from '../../sync/activity/session-status-store'
import { correctUnheardTurns, syncTurnActivity } from '../../sync/activity/turn-activity-store'
import { catchUpWithTurnEnds } from '../../sync/activity/turn-ends'
import { useGlobalSessions } from './global-sessions'

// The sidebar shows of every session whether it is at work, waits for the user or has ended unseen. Events tell of the changes.
// What a reload or an outage has missed of them is found out here, as soon as all sessions are listed.

/** A session that has given no sign of life for longer counts as idle, whatever the server believes. */
const longestSilence = 30 * 60_000

type Sessions = ReadonlyMap<string, SessionRecord>
type Snapshot = NonNullable<Awaited<ReturnType<typeof opencodeClient.getHostSessionStatusSnapshot>>>

let running: Promise<void> | null = null

/** Never rejects. */
export function catchUpWithSessions(): Promise<void> {
  running ??= catchUp()
    .catch(() => {})
    .finally(() => {
      running = null
    })
  return running
}

async function catchUp(): Promise<void> {
  const runtime = captureRuntime()
  const heard = new Set<string>()
  const stopListening = followSessionActivity({
    observe: ({ sessions }) => sessions.forEach(({ sessionId }) => heard.add(sessionId)),
    compare: () => {},
  })
  const { bySession: askedBefore } = usePendingRequestsStore.getState()
  const snapshot = await opencodeClient.getHostSessionStatusSnapshot().finally(stopListening)
  if (!runtime.isCurrent()) return
  if (snapshot) await learnSessions(snapshot, runtime)
  if (!runtime.isCurrent()) return
  const { entityById: sessions, status } = useGlobalSessions.getState()
  if (snapshot) {
    followStatuses(snapshot, sessions, heard)
    followRequests(snapshot, sessions, askedBefore)
  }
  if (status !== 'ready') return
  adoptRecordedOutcomes([...sessions.values()])
  catchUpWithTurnEnds(sessions)
  correctUnheardTurns((id, startedAt) => findLastRest(sessions, id, startedAt))
}

/** Of the sessions that work or wait, those that are not listed yet: at the start of a window that may be all. */
async function learnSessions({ sessions, pending, serverTime }: Snapshot, runtime: RuntimeGuard): Promise<void> {
  const { entityById, upsertSessions } = useGlobalSessions.getState()
  const active = Object.keys(sessions).filter((id) => isAtWork(sessions[id], serverTime))
  const unknown = [...new Set([...Object.keys(pending), ...active])].filter((id) => id !== globalFormSessionId && !entityById.has(id))
  const found = await Promise.all(unknown.map((id) => queueBackgroundRequest(() => opencodeClient.getSession(id)).catch(() => null)))
  if (runtime.isCurrent()) upsertSessions(found.filter((session) => session !== null).map(stripRevertSnapshot))
}

function isAtWork(told: Snapshot['sessions'][string] | undefined, serverTime: number): boolean {
  return told !== undefined && told.status !== 'idle' && serverTime - told.lastUpdateAt <= longestSilence
}

/** Tells the stores of the beginnings and ends that they missed. What they heard since the question was asked is newer. */
function followStatuses(snapshot: Snapshot, sessions: Sessions, heard: ReadonlySet<string>): void {
  const { activeSessionIds } = useSessionStatusStore.getState()
  const events = new Map<string, OpenCodeEvent[]>()
  const active: string[] = []
  for (const { id: sessionID, directory: folder, outcome } of sessions.values()) {
    const isActive = isAtWork(snapshot.sessions[sessionID], snapshot.serverTime)
    if (isActive) active.push(sessionID)
    if (heard.has(sessionID) || isActive === activeSessionIds.has(sessionID)) continue
    const event: OpenCodeEvent = isActive
      ? { type: 'session.status', properties: { sessionID, status: { type: 'busy' } } }
      : { type: outcome === 'failed' ? 'session.error' : 'session.idle', properties: { sessionID } }
    const directory = normalizePath(folder)
    events.set(directory, [...(events.get(directory) ?? []), event])
  }
  const turns = new Set(active.flatMap((id) => [id, ...listAncestors(id)]))
  syncTurnActivity(turns, (id) => sessions.has(id) && !heard.has(id))
  for (const [directory, missed] of events) observeSessionStatusEvents(directory, missed)
  getChildStoreRegistry()?.refreshStaleDirectoriesWithActiveSessions(active)
}

/** When the session and all that worked for it had come to rest. */
function findLastRest(sessions: Sessions, sessionId: string, since: number): number | undefined {
  const rests = [...sessions.values()].flatMap(({ id, time: { idle = 0 } }) => {
    return idle >= since && (id === sessionId || listAncestors(id).has(sessionId)) ? idle : []
  })
  return rests.length > 0 ? Math.max(...rests) : undefined
}

function followRequests({ pending }: Snapshot, sessions: Sessions, askedBefore: PendingRequestsState['bySession']): void {
  const { bySession } = usePendingRequestsStore.getState()
  const ids = new Set([...bySession.keys(), ...Object.keys(pending)])
  applyPendingRequestsSnapshot(
    [...ids].flatMap((sessionId) => {
      const held = bySession.get(sessionId)
      const directory = sessions.get(sessionId)?.directory ?? held?.directory
      if (!directory || held !== askedBefore.get(sessionId)) return []
      const { permissions = [], forms = [], pages = [] } = pending[sessionId] ?? {}
      return { sessionId, directory, permissions, forms, pages }
    }),
  )
}

useGlobalSessions.subscribe((state, previous) => {
  if (state.status === 'ready' && previous.status !== 'ready') void catchUpWithSessions()
})
