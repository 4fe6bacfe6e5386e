import { create } from 'zustand'
import { bumpSyncCounter } from '../../lib/sync-counters'
import type { SessionRecord } from '../../runtime/opencode/records'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { sessionActivityTime } from '../session-records'
import type { SessionLifecycleObservation } from './session-status-store'

// A session moves up in the sidebar when it begins or ends to work, and not with every sign of life in between.

export type SidebarRanks = ReadonlyMap<string, number>

/** Ranks are times in ms, so that they can be compared with those of sessions that have none. */
export const useSidebarOrderStore = create<{ rankById: SidebarRanks }>()(() => ({ rankById: new Map() }))

const phases = new Map<string, 'active' | 'settled'>()
/** Of sessions without a rank, when they were last used. */
const usedAt = new Map<string, number>()
let lastRank = 0

registerRuntimeReset('caches', () => {
  phases.clear()
  usedAt.clear()
  useSidebarOrderStore.setState({ rankById: new Map() })
})

/** The present time, but never the same twice. */
function nextRank(): number {
  lastRank = Math.max(Date.now(), lastRank + 1)
  return lastRank
}

export function applySidebarLifecycleObservations(observations: readonly SessionLifecycleObservation[]): void {
  const ranks = new Map(useSidebarOrderStore.getState().rankById)
  let changed = false
  for (const observation of observations) {
    const { sessionId } = observation
    if (observation.type === 'remove') {
      phases.delete(sessionId)
      usedAt.delete(sessionId)
      changed = ranks.delete(sessionId) || changed
      continue
    }
    const before = phases.get(sessionId)
    phases.set(sessionId, observation.phase)
    // A session that is first heard of when it has settled did so before.
    if (observation.phase === (before ?? 'settled')) continue
    ranks.set(sessionId, nextRank())
    changed = true
  }
  if (changed) publish(ranks)
}

/** Takes over who is at work; of the covered sessions all others are idle. */
export function compareSidebarLifecycle(active: ReadonlySet<string>, covers: (sessionId: string) => boolean): void {
  const ended = [...phases].flatMap(([id, phase]) => (phase === 'active' && !active.has(id) && covers(id) ? id : []))
  applySidebarLifecycleObservations([
    ...ended.map((sessionId) => ({ type: 'observe', sessionId, phase: 'settled' }) as const),
    ...[...active].map((sessionId) => ({ type: 'observe', sessionId, phase: 'active' }) as const),
  ])
}

/** Whenever sessions were listed: a rank is never older than what the server says of the session. */
export function updateSidebarRanksFromActivity(sessions: readonly SessionRecord[]): void {
  const ranks = new Map(useSidebarOrderStore.getState().rankById)
  let changed = false
  for (const session of sessions) {
    const time = sessionActivityTime(session)
    const known = ranks.get(session.id) ?? usedAt.get(session.id)
    if (known !== undefined && known >= time) continue
    if (ranks.has(session.id)) ranks.set(session.id, time)
    else usedAt.set(session.id, time)
    changed = true
  }
  if (changed) publish(ranks)
}

function publish(rankById: SidebarRanks): void {
  bumpSyncCounter('orderingPublications')
  useSidebarOrderStore.setState({ rankById })
}
