import { z } from 'zod'

// Apart from `spaces.ts`: the list of sessions needs this, and nothing else of it.

/**
 * GET /api/spaces/deleted: spaces that have gone, and of which there are chats in the archive; by the folder of these. The project is
 * missing for those that went long ago.
 */
export const deletedSpaces = z.record(z.string(), z.object({ name: z.string(), projectDirectory: z.string().optional() }))
export type DeletedSpaces = z.output<typeof deletedSpaces>
