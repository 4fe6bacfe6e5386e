import { z } from 'zod'

// Apart from `spaces.ts`: the list of sessions needs this, and nothing else of it.

/** GET /api/spaces/deleted: spaces that have gone, and of which there are chats in the archive; by the folder of these. */
export const deletedSpaces = z.record(z.string(), z.object({ name: z.string() }))
export type DeletedSpaces = z.output<typeof deletedSpaces>
