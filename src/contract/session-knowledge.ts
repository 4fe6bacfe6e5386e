import { z } from 'zod'

// The calls below /api/session-knowledge: what the agent of a session is told beside the conversation.

const pinnable = z.array(z.object({ id: z.string(), title: z.string(), /** To the session or to its project. */ pinned: z.boolean() }))

/** GET /summary?directory=…&sessionId=… `memory`: how many entries the agent is told. */
export const knowledgeSummarySchema = z.object({
  notes: pinnable,
  plans: pinnable,
  memory: z.object({ global: z.number(), project: z.number() }),
})
export type KnowledgeSummary = z.output<typeof knowledgeSummarySchema>

/** POST /pin. The answer names all that is pinned to the session itself. */
export const knowledgePinSchema = z.object({
  directory: z.string(),
  sessionId: z.string().min(1),
  kind: z.enum(['note', 'plan']),
  id: z.string().min(1),
  pinned: z.boolean(),
})
export const knowledgePinsSchema = z.object({ pins: z.object({ notes: z.array(z.string()), plans: z.array(z.string()) }) })

/** POST /sync, before a prompt. */
export const knowledgeSyncSchema = z.object({ directory: z.string(), sessionId: z.string().min(1) })
