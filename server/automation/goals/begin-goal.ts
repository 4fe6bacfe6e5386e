import { longestInlineObjective, newGoalPatch } from '../../../src/contract/session-goals'
import type { GoalMetadata } from '../../../src/contract/sessions'
import type { Services } from '../../services'

type Goal = Pick<GoalMetadata, 'id' | 'objective' | 'tokenBudget' | 'plan'> & {
  /** The prompt that it begins with; what stands before it counts for nothing. Null: nobody knows, and all counts. */
  promptId: string | null
  /** The first prompt is the goal, and longer than the objective. */
  isCut?: true
}

/** Takes the place of the goal that the session had. */
export async function beginGoal(
  { sessions }: Pick<Services, 'sessions'>,
  sessionId: string,
  { objective, promptId, isCut, ...goal }: Goal,
): Promise<void> {
  const text = objective.trim()
  const isInline = text.length <= longestInlineObjective
  if (!isInline) await sessions.keepGoalObjective(sessionId, text)
  const patch = newGoalPatch({
    ...goal,
    objective: isInline ? text : '',
    lastAccountedMessageID: promptId ?? 'none',
    promptId: (isCut && promptId) || undefined,
  })
  await sessions.patchMetadata(sessionId, { morvalen: { goal: patch } })
}
