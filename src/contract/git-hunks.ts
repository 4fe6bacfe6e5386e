import { z } from 'zod'

/** POST /api/git/apply-hunk: one part of a file's change, into the index, out of it, or off the disk. */
export const applyHunkRequestSchema = z.object({
  path: z.string().min(1),
  /** The former path of a renamed file. */
  from: z.string().optional(),
  /** As GET /diff answered it, from its line "@@" on. When the file has no such change any more, it fails with the code "changed". */
  hunk: z.string().startsWith('@@ '),
  /** "revert" takes back what isn't staged. */
  action: z.enum(['stage', 'unstage', 'revert']),
})
export type ApplyHunkRequest = z.output<typeof applyHunkRequestSchema>
export type HunkAction = ApplyHunkRequest['action']
