import { z } from 'zod'
import { textWriterSchema } from './project-context'

// The calls below /api/agent-memory: what the agent keeps in mind from one session to the next. While the user has switched its tool
// off they are refused with 403 and this code.
export const memoryDisabledCode = 'AGENT_MEMORY_DISABLED'

/** In characters. */
export const longestMemoryTitle = 120
export const longestMemoryBody = 2_000

export const memoryTypes = ['preference', 'reference', 'fact'] as const
export const memoryScopes = ['global', 'project'] as const
export type MemoryScope = (typeof memoryScopes)[number]

export const memoryTextSchema = z.object({
  title: z.string().trim().min(1).max(longestMemoryTitle),
  body: z.string().trim().min(1).max(longestMemoryBody),
})

const memoryEntrySchema = z.object({
  id: z.string(),
  title: z.string(),
  body: z.string(),
  /** Stands for title and body. */
  version: z.string(),
  type: z.enum(memoryTypes),
  createdAt: z.number(),
  /** Moves when title or body really change. */
  updatedAt: z.number(),
  /** The memory reads like orders to the agent, which wrote it itself. No session is told of it until the user has edited or allowed it. */
  flagged: z.literal(true).optional(),
  /** The text is the user's. An agent replaces it only after it has read it. */
  isByUser: z.literal(true).optional(),
  /** Where it was written. */
  sessionId: z.string().optional(),
})
export type MemoryEntry = z.output<typeof memoryEntrySchema>

/** GET /all?projectId=… A scope that can't be read is empty, and says so. */
export const allMemorySchema = z.object({
  global: z.array(memoryEntrySchema),
  project: z.array(memoryEntrySchema),
  globalFailed: z.literal(true).optional(),
  projectFailed: z.literal(true).optional(),
})
export type AllMemory = z.output<typeof allMemorySchema>

/** POST ?scope=…&projectId=…: what the user writes anew, such as an entry that was removed while they edited it. An `id` as for notes. */
export const newMemorySchema = memoryTextSchema.extend({ id: z.string().min(1).max(100), type: z.enum(memoryTypes) })

/**
 * PATCH /{id}?scope=…&projectId=…. When the entry is another one than `version` by now, the answer is 409 with the code
 * "TEXT_CHANGED", the `entry` as it is, and `isTaken` as for notes; `isRepeated` and `writer` as for them, too.
 */
export const memoryChangeSchema = memoryTextSchema.extend({
  version: z.string(),
  isRepeated: z.boolean().optional(),
  writer: textWriterSchema.optional(),
  /** The user has read it, and lets agents know it as it is. */
  isAllowed: z.literal(true).optional(),
})
export const changedMemorySchema = z.object({ entry: memoryEntrySchema })

/** DELETE /{id}?scope=…&projectId=…. False: it was gone already. */
export const removedMemorySchema = z.object({ removed: z.boolean() })
