import { z } from 'zod'

// A session's goal stands in its metadata. Windows make, replace and remove it and set it to "active" or "paused"; all else in it the
// server writes, which checks after each turn whether the goal is reached and tells the agent to go on.

/** In characters. */
export const longestObjective = 8_000
/** Longer ones don't travel with every copy of the session: the server keeps them beside it. */
export const longestInlineObjective = 1_000

/** GET /api/morvalen/sessions/{id}/goal-objective, 404 without one; PUT. */
export const goalObjectiveSchema = z.object({ objective: z.string().trim().min(1).max(longestObjective) })
/** False: the text is short, and belongs into the metadata. */
export const keptObjectiveSchema = z.object({ kept: z.boolean() })
