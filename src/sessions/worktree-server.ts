import type { z } from 'zod'
import { gitLocationSchema, type WorktreeBootstrap, worktreeBootstrapAnswerSchema, type WorktreeEntry, worktreeListSchema } from '../contract/git'
import { isRecord } from '../runtime/host-globals'
import { runtimeFetch } from '../runtime/request'

// What the server's git says of worktrees. Each rejects with git's own words.

export async function listGitWorktrees(directory: string): Promise<WorktreeEntry[]> {
  return (await read('/api/git/worktrees', directory, worktreeListSchema)).worktrees
}

/** The main checkout of the repository that a folder belongs to. */
export async function resolveProjectDirectory(directory: string): Promise<string> {
  return (await read('/api/git/location', directory, gitLocationSchema)).projectDirectory
}

/** Null once the worktree is removed. */
export async function readWorktreeBootstrap(directory: string): Promise<WorktreeBootstrap | null> {
  return (await read('/api/git/worktrees/bootstrap', directory, worktreeBootstrapAnswerSchema)).bootstrap
}

/** Never shared with an older reading that is still under way: a change must show in the next one. */
async function read<Schema extends z.ZodType>(path: string, directory: string, schema: Schema): Promise<z.output<Schema>> {
  const response = await runtimeFetch(path, { directory, signal: new AbortController().signal })
  const answer: unknown = await response.json().catch(() => null)
  if (response.ok) return schema.parse(answer)
  const reason = isRecord(answer) && typeof answer.error === 'string' ? answer.error : ''
  throw new Error(reason || `Git answered with ${response.status}`)
}
