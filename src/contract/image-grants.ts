import { z } from 'zod'

// POST /api/morvalen/sessions/{id}/markdown-image-grants: where the images of a message lie. It is the only way to a picture
// outside the workspace.

export const imageGrantRequest = z.object({
  /** What relative sources start from; empty for none. */
  directory: z.string(),
  messageId: z.string().min(1),
  /** As they stand in the message. */
  sources: z.array(z.string().min(1).max(16_384)).max(500),
})

const imageGrant = z.object({
  source: z.string(),
  status: z.enum(['ready', 'missing', 'error']),
  path: z.string().optional(),
  /** Changes with the file. Browsers never ask again for an address that a page shows already, so it belongs there. */
  content: z.string().optional(),
  /** Opens exactly this file, where `path` alone would not. */
  outsideFileGrant: z.string().optional(),
  expiresAt: z.number().optional(),
})

export const imageGrantAnswer = z.object({ results: z.array(imageGrant) })
export type ImageGrantAnswer = z.output<typeof imageGrantAnswer>
