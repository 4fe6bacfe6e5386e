import { longestInlineObjective, newGoalPatch } from '../../../src/contract/session-goals'
import type { Services } from '../../services'

/** `createdAt`: turns that ended before count for nothing. */
type Goal = { id: string; objective: string; tokenBudget?: number; createdAt: number }

/** Takes the place of the goal that the session had. */
export async function beginGoal({ sessions }: Pick<Services, 'sessions'>, sessionId: string, { objective, ...goal }: Goal): Promise<void> {
  const text = objective.trim()
  const isInline = text.length <= longestInlineObjective
  if (!isInline) await sessions.keepGoalObjective(sessionId, text)
  const patch = { ...newGoalPatch({ ...goal, objective: isInline ? text : '' }), createdAt: goal.createdAt }
  await sessions.patchMetadata(sessionId, { morvalen: { goal: patch } })
}
