import { z } from 'zod'

/** GET /api/spaces/deleted: spaces that have gone, and of which there are chats in the archive; by the folder of these. */
export const deletedSpaces = z.record(z.string(), z.object({ name: z.string() }))
export type DeletedSpaces = z.output<typeof deletedSpaces>
