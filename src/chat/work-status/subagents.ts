import type { SessionRecord } from '../../runtime/opencode/records'
import { type SessionOutcome, type SessionStatusState, useSessionStatusStore } from '../../sync/activity/session-status-store'
import { type PendingRequestsState, usePendingRequestsStore } from '../../sync/requests/pending-requests-store'
import { listFamily, sumCost } from './session-family'

export type RunState = 'needsPermission' | 'askedQuestion' | 'working' | 'done' | 'failed' | 'stopped' | 'unknown'

/** What is known of all sessions, whatever their folder. */
export type Activity = Pick<SessionStatusState, 'activeSessionIds' | 'observedById'> & Pick<PendingRequestsState, 'bySession'>

export function useActivity(): Activity {
  const activeSessionIds = useSessionStatusStore((state) => state.activeSessionIds)
  const observedById = useSessionStatusStore((state) => state.observedById)
  const bySession = usePendingRequestsStore((state) => state.bySession)
  return { activeSessionIds, observedById, bySession }
}

const outcomes = { succeeded: 'done', failed: 'failed', interrupted: 'stopped' } as const
const observedOutcomes: Record<SessionOutcome, RunState> = { completed: 'done', failed: 'failed' }

/** How the session stands. What its subagents ask the user holds it up, too. `family`: the session, then those. */
export function findRunState(family: readonly SessionRecord[], { activeSessionIds, observedById, bySession }: Activity): RunState {
  const [session] = family
  if (!session) return 'unknown'
  const requests = family.flatMap(({ id }) => bySession.get(id) ?? [])
  if (requests.some(({ permissions }) => permissions.length > 0)) return 'needsPermission'
  if (requests.some(({ forms, pages }) => forms.length + pages.length > 0)) return 'askedQuestion'
  if (activeSessionIds.has(session.id)) return 'working'
  // How the run before the one that was taken back had ended, nobody has kept.
  if (session.revert) return 'unknown'
  if (session.outcome) return outcomes[session.outcome]
  const observed = observedById.get(session.id)?.outcome
  return observed ? observedOutcomes[observed] : 'unknown'
}

export type Subagent = {
  session: SessionRecord
  state: RunState
  /** With that of its own subagents. */
  cost: number
}

const ranks: Record<RunState, number> = { needsPermission: 0, askedQuestion: 0, working: 1, unknown: 2, done: 3, failed: 3, stopped: 3 }

/** First those that wait for the user, then those at work; among equals the latest. `family` begins with their session. */
export function listSubagents(family: readonly SessionRecord[], activity: Activity): Subagent[] {
  const byId = new Map(family.map((session) => [session.id, session]))
  const describe = (session: SessionRecord): Subagent => {
    const members = listFamily(byId, session.id)
    return { session, state: findRunState(members, activity), cost: sumCost(members) }
  }
  return family
    .filter(({ parentID }) => parentID === family[0]?.id)
    .map(describe)
    .sort((one, other) => ranks[one.state] - ranks[other.state] || other.session.time.created - one.session.time.created)
}
