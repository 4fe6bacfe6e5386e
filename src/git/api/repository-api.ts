/*
 * Asks how a folder stands with git: whether it has a repository, its status and its ignored
 * files. The first answer comes through readRepository, the others straight from the server.
 */
import { gitStatusSchema, ignoredFilesSchema, type GitStatus, type IgnoredFiles } from '../../contract/git'
import { callServer } from '../../runtime/call-server'
import { readRepository } from '../../sessions/worktrees/read-repository'

// How a repository stands. Each call rejects with git's own words.

export async function checkIsGitRepository(directory: string): Promise<boolean> {
  // A failed read rejects and does not count as "no repository".
  return (await readRepository(directory)).repository !== undefined
}

export function getGitStatus(directory: string): Promise<GitStatus> {
  return callServer('/api/git/status', gitStatusSchema, { directory })
}

export function getIgnoredFiles(directory: string): Promise<IgnoredFiles> {
  return callServer('/api/git/ignored', ignoredFilesSchema, { directory })
}
