import { z } from 'zod'

// GET /api/morvalen/message-search. All terms of the query must occur: in any letter case, with or without accents, anywhere in a word.

export const messageRoleSchema = z.enum(['user', 'assistant', 'reasoning'])

const hitSchema = z.object({
  /** The message's id. */
  id: z.string(),
  sessionId: z.string(),
  directory: z.string(),
  sessionTitle: z.string().nullable(),
  role: messageRoleSchema,
  createdAt: z.number(),
  /** The text around the matches, each between `matchMarks`. */
  snippet: z.string(),
})
export type MessageHit = z.output<typeof hitSchema>

export const messageSearchResultSchema = z.discriminatedUnion('status', [
  z.object({
    status: z.literal('ok'),
    hits: z.array(hitSchema),
    /** Sent as `before`, it brings the hits that follow these. */
    next: z.string().optional(),
    index: z.object({ sessions: z.number(), messages: z.number() }),
    /** Some sessions are still being read. In a moment the same search finds more. */
    isReading: z.literal(true).optional(),
  }),
  z.object({ status: z.literal('query-too-short') }),
])
export type MessageSearchResult = z.output<typeof messageSearchResultSchema>

/** GET /api/morvalen/message-search/index. POST reads everything anew or, while searching is off, deletes what is kept. */
export const messageIndexStatusSchema = z.object({
  state: z.enum(['on', 'off', 'failed']),
  /** On the server's disk. */
  sizeBytes: z.number(),
  index: z
    .object({
      sessions: z.number(),
      messages: z.number(),
      backfill: z.object({ state: z.enum(['running', 'done']), done: z.number(), total: z.number() }),
    })
    .optional(),
})
export type MessageIndexStatus = z.output<typeof messageIndexStatusSchema>

export const matchMarks = { start: '\u0002', end: '\u0003' }

export const mostMessageHits = 200

export function isSearchableMessageQuery(query: string): boolean {
  return [...query.trim()].length >= 2
}

export function messageQueryTerms(query: string): string[] {
  return [...new Set(query.toLowerCase().split(/\s+/).filter(Boolean))]
}
