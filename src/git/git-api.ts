import {
  createdWorktreeSchema, gitStatusSchema, gitSuccessSchema, ignoredFilesSchema, worktreeStateSchema, type CreatedWorktree,
  type CreateWorktreeRequest, type GitStatus, type GitStatusMode, type IgnoredFiles, type RemoveWorktreeRequest,
} from '../contract/git'
import { callServer } from '../runtime/call-server'
import { AnswerCache } from './answer-cache'
import { readProjectRepository } from './project-repositories'

// How the application reads and changes repositories on its server. Each call rejects with git's own words.

const repositoryChecks = new AnswerCache<boolean>(30_000)
const statuses = new AnswerCache<GitStatus>(2_000)

export function checkIsGitRepository(directory: string): Promise<boolean> {
  return repositoryChecks.read(directory, '', async () => (await readProjectRepository(directory, 'repo')).isGitRepository === true)
}

export function forgetRepositoryCheck(directory: string): void {
  repositoryChecks.forget(directory)
}

/** `fresh`: nothing older than this call will do. */
export function getGitStatus(directory: string, { mode, fresh }: { mode?: GitStatusMode; fresh?: boolean } = {}): Promise<GitStatus> {
  if (fresh) invalidateGitStatus(directory)
  return statuses.read(directory, mode ?? 'full', () => {
    return callServer('/api/git/status', gitStatusSchema, { directory, query: { mode }, failure: 'Failed to get git status' })
  })
}

export function invalidateGitStatus(directory: string): void {
  statuses.forget(directory)
}

/** The status of many repositories with few requests. `getGitStatus` then finds it. */
export async function prefetchProjectStatuses(directories: readonly string[]): Promise<void> {
  await Promise.allSettled(directories.map((directory) => statuses.read(directory, 'full', async () => {
    const { status } = await readProjectRepository(directory, 'status')
    if (!status) throw new Error('Failed to read project status')
    return status
  })))
}

export function getIgnoredFiles(directory: string): Promise<IgnoredFiles> {
  return callServer('/api/git/ignored', ignoredFilesSchema, { directory, failure: 'Failed to list ignored files' })
}

export async function getWorktreeState(directory: string): Promise<string | null> {
  return (await callServer('/api/git/worktrees/state', worktreeStateSchema, { directory, failure: 'Failed to read the worktree' })).state
}

export function createGitWorktree(directory: string, body: CreateWorktreeRequest): Promise<CreatedWorktree> {
  return callServer('/api/git/worktrees', createdWorktreeSchema, { method: 'POST', directory, body, failure: 'Failed to create worktree' })
}

export function removeGitWorktree(directory: string, body: RemoveWorktreeRequest): Promise<{ success: boolean }> {
  return callServer('/api/git/worktrees', gitSuccessSchema, { method: 'DELETE', directory, body, failure: 'Worktree removal failed' })
}
