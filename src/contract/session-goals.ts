import { z } from 'zod'
import { type GoalMetadata, longestObjective } from './sessions'

// A session's goal stands in its metadata. Windows make, replace and remove it and set it to "active" or "paused"; all else in it the
// server writes, which checks after each turn whether the goal is reached and tells the agent to go on.

/** Longer ones don't travel with every copy of the session: the server keeps them beside it. */
export const longestInlineObjective = 1_000

/** GET /api/morvalen/sessions/{id}/goal-objective, 404 without one; PUT with `newObjectiveSchema`. */
export const goalObjectiveSchema = z.object({ objective: z.string().trim().min(1).max(longestObjective) })
/** `goalId`: as for the metadata of a session. Left out for a new goal. */
export const newObjectiveSchema = goalObjectiveSchema.extend({ goalId: z.string().optional() })
/** False: the text is short, and belongs into the metadata. */
export const keptObjectiveSchema = z.object({ kept: z.boolean() })

type NewGoal = Pick<GoalMetadata, 'id' | 'objective'> &
  Partial<Pick<GoalMetadata, 'tokenBudget' | 'plan' | 'promptId' | 'lastAccountedMessageID'>>

/**
 * The patch of a session's metadata that gives it a new goal, and leaves nothing of a former one. `objective`: empty when the server
 * keeps the text. Without `lastAccountedMessageID` the server notes what the newest message is now.
 */
export function newGoalPatch({ id, objective, tokenBudget = null, plan, promptId, lastAccountedMessageID = '' }: NewGoal) {
  const now = Date.now()
  return {
    id,
    objective,
    objectiveFile: objective === '',
    status: 'active' as const,
    statusReason: '',
    tokenBudget,
    tokensUsed: 0,
    turnsUsed: 0,
    blockedStreak: 0,
    note: '',
    lastAccountedMessageID,
    createdAt: now,
    updatedAt: now,
    plan: plan ?? null,
    promptId: promptId ?? null,
    turnsBefore: null,
    evaluationProviderID: null,
    evaluationModelID: null,
  } satisfies { [Key in keyof GoalMetadata]-?: GoalMetadata[Key] | null }
}

/** What the agent is told with the prompt that begins a goal. */
export function goalInstruction(tokenBudget: number | null | undefined): string {
  const budget = tokenBudget ? ` A token budget of ${tokenBudget} tokens applies to this goal.` : ''
  return (
    'Goal mode is active for this session. The user message above defines the goal objective. Work toward it across turns; whenever you ' +
    'stop before the objective is verifiably complete, the system will automatically prompt you to continue. Progress is evaluated ' +
    'independently after each turn, so end every turn with a clear, factual statement of what is done, what was verified, and what remains.' +
    budget
  )
}
