import { gitSuccessSchema } from '../../contract/git'
import type { ApplyHunkInput } from '../../contract/git-hunks'
import { changeRepository } from '../../git/api/change-repository'

/** Rejects when the file has no such change any more. "revert" throws work away: callers ask first. */
export async function applyGitHunk(directory: string, body: ApplyHunkInput): Promise<void> {
  await changeRepository('apply-hunk', gitSuccessSchema, { directory, body })
}
