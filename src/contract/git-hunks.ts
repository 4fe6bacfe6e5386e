import { z } from 'zod'

/** POST /api/git/apply-hunk: one part of a file's change, into the index, out of it, or off the disk. */
export const applyHunkRequestSchema = z.object({
  path: z.string().min(1),
  /** The former path of a renamed file. */
  from: z.string().optional(),
  /** As GET /diff answered it, from its line "@@" on. When the file has no such change any more, it fails with the code "changed". */
  hunk: z.string().startsWith('@@ '),
  /** Whether another hunk of that answer had the same lines. Then it is only meant where it stood. */
  hasTwin: z.boolean().default(false),
  /** "revert" takes back what isn't staged. */
  action: z.enum(['stage', 'unstage', 'revert']),
})
export type ApplyHunkInput = z.input<typeof applyHunkRequestSchema>
export type ApplyHunkRequest = z.output<typeof applyHunkRequestSchema>
export type HunkAction = ApplyHunkRequest['action']

/** Without its first line, which tells where it stands. */
export function linesOfHunk(hunk: string): string {
  return hunk.slice(hunk.indexOf('\n') + 1)
}

/**
 * Whether they begin at the same line on the side that the action leaves alone. Only there do the hunks below one that was staged,
 * unstaged or reverted stay where they were.
 */
export function beginAlike(one: string, other: string, action: HunkAction): boolean {
  const [line, otherLine] = [one, other].map((hunk) => /^@@ -(\d+)\S* \+(\d+)/.exec(hunk)?.[action === 'stage' ? 2 : 1])
  return line !== undefined && line === otherLine
}
