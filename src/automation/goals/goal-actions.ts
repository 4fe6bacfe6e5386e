import { goalObjectiveSchema, keptObjectiveSchema, longestInlineObjective } from '../../contract/session-goals'
import type { GoalMetadata } from '../../contract/sessions'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import type { SessionGoal } from '../../sessions/metadata/session-goal'
import { postSessionMetadataPatch } from '../../sessions/operations/session-server'

// What a user does with the goal that a session has. The server takes up one that becomes active.

export type GoalPlace = { sessionId: string; directory: string | null }

async function patchGoal({ sessionId, directory }: GoalPlace, goal: Partial<GoalMetadata> | null): Promise<void> {
  const runtime = captureRuntime()
  const answer = await postSessionMetadataPatch(sessionId, { morvalen: { goal: goal && { ...goal, updatedAt: Date.now() } } }, directory)
  if (answer.outcome !== 'updated') throw new Error(answer.reason, { cause: answer.cause })
  const session = useGlobalSessions.getState().entityById.get(sessionId)
  if (runtime.isCurrent() && session) useGlobalSessions.getState().upsertSession({ ...session, metadata: answer.metadata })
}

export const setGoalStatus = (place: GoalPlace, status: 'active' | 'paused') => patchGoal(place, { status, statusReason: '' })

export const removeGoal = (place: GoalPlace) => patchGoal(place, null)

const objectivePath = ({ sessionId }: GoalPlace) => `/api/morvalen/sessions/${encodeURIComponent(sessionId)}/goal-objective`

export type GoalChange = { objective: string; tokenBudget: number | null }

/** The agent goes on with it. What it has used stays counted. */
export async function changeGoal(place: GoalPlace, { objective, tokenBudget }: GoalChange): Promise<void> {
  const isLong = objective.length > longestInlineObjective
  if (isLong) {
    const call = { method: 'PUT', directory: place.directory, body: { objective }, failure: 'The goal could not be kept' }
    await callServer(objectivePath(place), keptObjectiveSchema, call)
  }
  await patchGoal(place, { objective: isLong ? '' : objective, objectiveFile: isLong, tokenBudget, status: 'active', statusReason: '' })
}

/** Long ones don't travel with the session. */
export async function readObjective(place: GoalPlace, goal: Pick<SessionGoal, 'objective' | 'objectiveFile'>): Promise<string> {
  if (!goal.objectiveFile) return goal.objective
  return (await callServer(objectivePath(place), goalObjectiveSchema, { directory: place.directory, failure: 'The goal could not be read' })).objective
}
