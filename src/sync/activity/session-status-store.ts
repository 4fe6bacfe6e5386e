import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { SessionRecord, SessionStatus } from '../../runtime/opencode/records'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { isSameContent } from '../same-content'
import { listAncestors } from '../session-family'

// Which sessions are at work, in all folders, and how their last runs ended.

export type SessionOutcome = 'completed' | 'failed'

export type SessionStatusState = {
  /** Sessions that are not idle. */
  statusById: ReadonlyMap<string, { status: SessionStatus; directory: string }>
  /** The same sessions. */
  activeSessionIds: ReadonlySet<string>
  /** Sessions that this window has heard of, the latest last. While a run goes on there is no outcome. */
  observedById: ReadonlyMap<string, SessionObservation>
}

export type SessionObservation = { directory: string; outcome?: SessionOutcome }

const keptObservations = 2000

const initial: SessionStatusState = { statusById: new Map(), activeSessionIds: new Set(), observedById: new Map() }

export const useSessionStatusStore = create<SessionStatusState>()(() => initial)

registerRuntimeReset('caches', () => useSessionStatusStore.setState(initial))

// ---- who else keeps something about working sessions

export type SessionLifecycleObservation =
  | { type: 'observe'; sessionId: string; phase: 'active' | 'settled' }
  | { type: 'remove'; sessionId: string }

/** A session whose subagents are at work counts as at work in `turns`, and as what it is in `sessions`. */
export type SessionActivityFollower = {
  observe(changes: { sessions: SessionLifecycleObservation[]; turns: SessionLifecycleObservation[] }): void
  /** All of the sessions that `covers` names were asked for: those that are in neither set are idle. */
  compare(active: { sessions: ReadonlySet<string>; turns: ReadonlySet<string> }, covers: (sessionId: string) => boolean): void
}

const followers = new Set<SessionActivityFollower>()

export function followSessionActivity(follower: SessionActivityFollower): () => void {
  followers.add(follower)
  return () => void followers.delete(follower)
}

/** Also archived ones, which the folder's own store no longer has. */
export function hasSessionsAtWork(directory: string): boolean {
  const folder = normalizePath(directory)
  return [...useSessionStatusStore.getState().statusById.values()].some((session) => session.directory === folder)
}

// ---- changes

/** Collects changes, so that the store is written once however many there are. What does not change stays the same object. */
class Draft {
  readonly #held = useSessionStatusStore.getState()
  #statuses = new Map(this.#held.statusById)
  #observations: Map<string, SessionObservation> | null = null
  #statusesChanged = false

  get statuses(): SessionStatusState['statusById'] {
    return this.#statuses
  }

  get observations(): SessionStatusState['observedById'] {
    return this.#observations ?? this.#held.observedById
  }

  setStatus(sessionId: string, status: SessionStatus, directory: string): void {
    const held = this.#statuses.get(sessionId)
    if (held?.directory === directory && isSameContent(held.status, status)) return
    this.#statuses.set(sessionId, { status, directory })
    this.#statusesChanged = true
  }

  removeStatus(sessionId: string): void {
    if (this.#statuses.delete(sessionId)) this.#statusesChanged = true
  }

  /** A run that failed is not completed by the idle event that follows. */
  setOutcome(sessionId: string, directory: string, told: SessionOutcome | undefined): void {
    const held = this.observations.get(sessionId)
    const outcome = told === 'completed' && held?.outcome === 'failed' ? held.outcome : told
    if (held && held.directory === directory && held.outcome === outcome) return
    const observations = (this.#observations ??= new Map(this.#held.observedById))
    observations.delete(sessionId)
    observations.set(sessionId, { directory, ...(outcome && { outcome }) })
    const [oldest] = observations.keys()
    if (observations.size > keptObservations && oldest) observations.delete(oldest)
  }

  forget(sessionId: string): void {
    this.removeStatus(sessionId)
    if (!this.observations.has(sessionId)) return
    this.#observations ??= new Map(this.#held.observedById)
    this.#observations.delete(sessionId)
  }

  publish(): void {
    if (!this.#statusesChanged && !this.#observations) return
    const { statusById, activeSessionIds } = this.#held
    const ids = [...this.#statuses.keys()]
    const isSameSet = ids.length === activeSessionIds.size && ids.every((id) => activeSessionIds.has(id))
    useSessionStatusStore.setState({
      statusById: this.#statusesChanged ? this.#statuses : statusById,
      activeSessionIds: isSameSet ? activeSessionIds : new Set(ids),
      observedById: this.observations,
    })
  }
}

const statusEvents = new Set<OpenCodeEvent['type']>(['session.status', 'session.idle', 'session.error', 'session.deleted'])

/** The events of one folder, in their order. Others than those about statuses are ignored. */
export function observeSessionStatusEvents(folder: string, events: readonly OpenCodeEvent[]): void {
  if (!events.some(({ type }) => statusEvents.has(type))) return
  const directory = normalizePath(folder)
  const draft = new Draft()
  const sessions: SessionLifecycleObservation[] = []
  const turns: SessionLifecycleObservation[] = []
  const settled = new Set<string>()
  const settle = (sessionId: string) => {
    draft.removeStatus(sessionId)
    settled.add(sessionId)
    sessions.push({ type: 'observe', sessionId, phase: 'settled' })
    if (!hasWorkingDescendant(sessionId, draft.statuses)) turns.push({ type: 'observe', sessionId, phase: 'settled' })
  }

  for (const event of events) {
    switch (event.type) {
      case 'session.status': {
        const { sessionID: sessionId, status } = event.properties
        if (!sessionId) break
        if (status.type === 'idle') {
          draft.setOutcome(sessionId, directory, draft.observations.get(sessionId)?.outcome)
          settle(sessionId)
          break
        }
        draft.setOutcome(sessionId, directory, undefined)
        draft.setStatus(sessionId, status, directory)
        settled.delete(sessionId)
        const observation = { type: 'observe', sessionId, phase: 'active' } as const
        sessions.push(observation)
        turns.push(observation)
        break
      }
      case 'session.idle':
      case 'session.error': {
        const { sessionID: sessionId } = event.properties
        draft.setOutcome(sessionId, directory, event.type === 'session.error' ? 'failed' : 'completed')
        settle(sessionId)
        break
      }
      case 'session.deleted': {
        const { sessionID: sessionId } = event.properties
        draft.forget(sessionId)
        sessions.push({ type: 'remove', sessionId })
        turns.push({ type: 'remove', sessionId })
      }
    }
  }

  // The last subagent has ended: so has the turn of the session that waited for it.
  const relieved = new Set([...settled].flatMap((id) => [...listAncestors(id)]))
  for (const sessionId of relieved) {
    if (draft.statuses.has(sessionId) || hasWorkingDescendant(sessionId, draft.statuses)) continue
    turns.push({ type: 'observe', sessionId, phase: 'settled' })
  }
  draft.publish()
  for (const follower of followers) follower.observe({ sessions, turns })
}

function hasWorkingDescendant(sessionId: string, statuses: ReadonlyMap<string, unknown>): boolean {
  for (const id of statuses.keys()) if (id !== sessionId && listAncestors(id).has(sessionId)) return true
  return false
}

/**
 * Takes over what the server says of a folder's sessions: those that it does not name are idle. `covered` are sessions
 * that were asked for whatever folder they were last heard in.
 */
export function applyAuthoritativeSessionStatuses(
  folder: string,
  statuses: Readonly<Record<string, SessionStatus>>,
  covered: readonly string[] = [],
): void {
  const directory = normalizePath(folder)
  const draft = new Draft()
  const asked = new Set(covered)
  for (const [id, held] of [...draft.statuses]) {
    if (!(id in statuses) && (held.directory === directory || asked.has(id))) draft.removeStatus(id)
  }
  for (const [id, status] of Object.entries(statuses)) {
    if (status.type === 'idle') {
      if (asked.has(id) || draft.statuses.get(id)?.directory === directory) draft.removeStatus(id)
      continue
    }
    if (draft.observations.get(id)?.outcome) draft.setOutcome(id, directory, undefined)
    draft.setStatus(id, status, directory)
  }
  draft.publish()

  const sessions = new Set(Object.keys(statuses).filter((id) => statuses[id]?.type !== 'idle'))
  const turns = new Set([...draft.statuses.keys()].flatMap((id) => [id, ...listAncestors(id)]))
  for (const follower of followers) follower.compare({ sessions, turns }, (id) => asked.has(id) || id in statuses)
}

/**
 * How runs ended that this window did not watch, as the records of idle sessions tell. What was heard of later counts
 * more.
 */
export function adoptRecordedOutcomes(records: readonly SessionRecord[]): void {
  const { observedById, activeSessionIds } = useSessionStatusStore.getState()
  const unknown = records
    .filter(({ id, outcome }) => outcome && !activeSessionIds.has(id) && !observedById.get(id)?.outcome)
    .sort((one, other) => (other.time.idle ?? 0) - (one.time.idle ?? 0))
    .slice(0, keptObservations - observedById.size)
  if (unknown.length === 0) return
  const adopted = unknown.reverse().map(({ id, directory, outcome }) => {
    return [id, { directory: normalizePath(directory), outcome: outcome === 'failed' ? 'failed' : 'completed' }] as const
  })
  const heard = [...observedById].filter(([id]) => !unknown.some((record) => record.id === id))
  useSessionStatusStore.setState({ observedById: new Map([...adopted, ...heard]) })
}
