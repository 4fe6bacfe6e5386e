/*
 * Turns questions and orders about a directory into server calls, each with the schema its answer
 * must fit and a text for its failure. Whether there is a repository at all is learned through
 * `readRepository` instead.
 */
import {
  createdWorktreeSchema, gitStatusSchema, gitSuccessSchema, ignoredFilesSchema, worktreeStateSchema, type CreatedWorktree,
  type CreateWorktreeRequest, type GitStatus, type IgnoredFiles, type RemoveWorktreeRequest, type WorktreeState,
} from '../contract/git'
import { callServer } from '../runtime/call-server'
import { readRepository } from '../sessions/worktrees/read-repository'

// How the application reads and changes repositories on its server. Each call rejects with git's own words.

export async function checkIsGitRepository(directory: string): Promise<boolean> {
  // A missing `repository` means false. A read that fails rejects, so it is not mistaken for a
  // directory without git.
  return (await readRepository(directory)).repository !== undefined
}

/**
 * No method is named for this and the other two reads, unlike the calls that change worktrees.
 */
export function getGitStatus(directory: string): Promise<GitStatus> {
  return callServer('/api/git/status', gitStatusSchema, { directory, failure: 'Failed to get git status' })
}

export function getIgnoredFiles(directory: string): Promise<IgnoredFiles> {
  return callServer('/api/git/ignored', ignoredFilesSchema, { directory, failure: 'Failed to list ignored files' })
}

export function getWorktreeState(directory: string): Promise<WorktreeState> {
  return callServer('/api/git/worktrees/state', worktreeStateSchema, { directory, failure: 'Failed to read the worktree' })
}

export function createGitWorktree(directory: string, body: CreateWorktreeRequest): Promise<CreatedWorktree> {
  return callServer('/api/git/worktrees', createdWorktreeSchema, { method: 'POST', directory, body, failure: 'Failed to create worktree' })
}

export function removeGitWorktree(directory: string, body: RemoveWorktreeRequest): Promise<{ success: boolean }> {
  // Shares its path with `createGitWorktree`; the method alone makes it a removal.
  return callServer('/api/git/worktrees', gitSuccessSchema, { method: 'DELETE', directory, body, failure: 'Worktree removal failed' })
}
