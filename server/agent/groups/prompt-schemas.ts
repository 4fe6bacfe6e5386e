/*
 * Holds the zod shapes that the route files share. `promptParts` is a plain map of fields, so that
 * routes can spread it among their own; the object made from it only yields the type.
 */
import { z } from 'zod'

export const modelRef = z.object({ id: z.string(), providerID: z.string(), variant: z.string().optional() })
/**
 * The prefix is relied on: the shell route swaps it to get an event id.
 */
export const messageId = z.string().startsWith('msg_').max(120)
export const delivery = z.enum(['steer', 'queue'])
export const metadata = z.record(z.string(), z.json())
export const locationRef = z.object({ directory: z.string().min(1), workspaceID: z.string().optional() })

const mention = z.object({ start: z.number(), end: z.number(), text: z.string() })
export const promptParts = {
  files: z
    .array(z.object({ uri: z.string(), name: z.string().optional(), description: z.string().optional(), mention: mention.optional() }))
    .optional(),
  agents: z.array(z.object({ name: z.string(), mention: mention.optional() })).optional(),
  skills: z.array(z.object({ id: z.string(), mention: mention.optional() })).optional(),
}
const partsObject = z.object(promptParts)
export type PromptParts = z.infer<typeof partsObject>
