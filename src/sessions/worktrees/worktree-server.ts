import { type GitLocation, gitLocationSchema, type WorktreeBootstrap, worktreeBootstrapAnswerSchema } from '../../contract/git'
import { callServer } from '../../runtime/call-server'

// What the server's git says of worktrees. Each rejects with git's own words.

/** Which checkout a folder lies in, and of which repository. */
export function readGitLocation(directory: string): Promise<GitLocation> {
  return callServer('/api/git/location', gitLocationSchema, { directory })
}

/** The main checkout of the repository that a folder belongs to. */
export async function resolveProjectDirectory(directory: string): Promise<string> {
  return (await readGitLocation(directory)).projectDirectory
}

/** Of the worktree that a folder lies in. Null once that is removed. */
export async function readWorktreeBootstrap(directory: string): Promise<WorktreeBootstrap | null> {
  return (await callServer('/api/git/worktrees/bootstrap', worktreeBootstrapAnswerSchema, { directory })).bootstrap
}
