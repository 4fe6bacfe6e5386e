import type { GoalMetadata } from '../../contract/sessions'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { keepObjective, readKeptObjective } from '../../sessions/metadata/goal-objective'
import type { SessionGoal } from '../../sessions/metadata/session-goal'
import { patchSessionMetadata } from '../../sessions/operations/session-server'

// What a user does with the goal that a session has. The server takes up one that becomes active.

export type GoalPlace = { sessionId: string; directory: string | null }

async function patchGoal(
  { sessionId, directory }: GoalPlace,
  goal: { [Key in keyof GoalMetadata]?: GoalMetadata[Key] | null } | null,
): Promise<void> {
  const runtime = captureRuntime()
  const metadata = await patchSessionMetadata(sessionId, { morvalen: { goal: goal && { ...goal, updatedAt: Date.now() } } }, directory)
  const session = useGlobalSessions.getState().entityById.get(sessionId)
  if (runtime.isCurrent() && session) useGlobalSessions.getState().upsertSession({ ...session, metadata })
}

export const setGoalStatus = (place: GoalPlace, status: 'active' | 'paused') => patchGoal(place, { status, statusReason: '' })

export const removeGoal = (place: GoalPlace) => patchGoal(place, null)

/** `objective`: missing where it stays. */
export type GoalChange = { objective?: string; tokenBudget: number | null }

/** The agent goes on with it. What it has used stays counted. */
export async function changeGoal(place: GoalPlace, { objective, tokenBudget }: GoalChange): Promise<void> {
  const inline = objective && (await keepObjective(place.sessionId, place.directory, objective))
  const written = inline === undefined ? {} : { objective: inline, objectiveFile: inline === '', promptId: null }
  await patchGoal(place, { ...written, tokenBudget, status: 'active', statusReason: '' })
}

export async function readObjective(place: GoalPlace, goal: Pick<SessionGoal, 'objective' | 'objectiveFile'>): Promise<string> {
  return goal.objectiveFile ? readKeptObjective(place.sessionId, place.directory) : goal.objective
}
