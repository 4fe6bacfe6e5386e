import type { GoalMetadata } from '../../contract/sessions'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { keepObjective, readKeptObjective } from '../../sessions/metadata/goal-objective'
import type { SessionGoal } from '../../sessions/metadata/session-goal'
import { patchSessionMetadata } from '../../sessions/operations/session-server'

// What a user does with the goal that a session has. The server takes up one that becomes active.

export type GoalPlace = { sessionId: string; directory: string | null }
/** The one that the user sees. Another window may have removed or replaced it by now: then nothing is done. */
type ShownGoal = Pick<SessionGoal, 'id'>

async function patchGoal(
  { sessionId, directory }: GoalPlace,
  { id }: ShownGoal,
  goal: { [Key in keyof GoalMetadata]?: GoalMetadata[Key] | null } | null,
): Promise<void> {
  const runtime = captureRuntime()
  const metadata = await patchSessionMetadata(sessionId, { morvalen: { goal: goal && { ...goal, updatedAt: Date.now() } } }, directory, id)
  const session = useGlobalSessions.getState().entityById.get(sessionId)
  if (runtime.isCurrent() && session) useGlobalSessions.getState().upsertSession({ ...session, metadata })
}

export const setGoalStatus = (place: GoalPlace, goal: ShownGoal, status: 'active' | 'paused') =>
  patchGoal(place, goal, { status, statusReason: '' })

export const removeGoal = (place: GoalPlace, goal: ShownGoal) => patchGoal(place, goal, null)

/** `objective`: missing where it stays. */
export type GoalChange = { objective?: string; tokenBudget: number | null }

/** The agent goes on with it. What it has used stays counted. */
export async function changeGoal(place: GoalPlace, goal: ShownGoal, { objective, tokenBudget }: GoalChange): Promise<void> {
  const inline = objective && (await keepObjective(place.sessionId, place.directory, objective, goal.id))
  const written = inline === undefined ? {} : { objective: inline, objectiveFile: inline === '', promptId: null }
  await patchGoal(place, goal, { ...written, tokenBudget, status: 'active', statusReason: '' })
}

export async function readObjective(place: GoalPlace, goal: Pick<SessionGoal, 'objective' | 'objectiveFile'>): Promise<string> {
  return goal.objectiveFile ? readKeptObjective(place.sessionId, place.directory) : goal.objective
}
