import type { z } from 'zod'
import {
  createdWorktreeSchema,
  gitSuccessSchema,
  removedWorktreeSchema,
  worktreeStateSchema,
  type CreatedWorktree,
  type RemoveWorktreeRequest,
  type WorktreeState,
} from '../../contract/git'
import {
  withheldPartsSchema,
  worktreeDiffStatSchema,
  worktreeProblemsSchema,
  worktreeSnapshotSchema,
  type CreateWorktreeRequest,
  type ValidateWorktreeRequest,
  type WithheldParts,
  type WorktreeDiffStat,
  type WorktreeProblem,
  type WorktreeSnapshot,
} from '../../contract/git-worktrees'
import { callServer } from '../../runtime/call-server'

// Each call rejects with git's own words.

export function getWorktreeState(directory: string): Promise<WorktreeState> {
  return callServer('/api/git/worktrees/state', worktreeStateSchema, { directory })
}

export function createGitWorktree(directory: string, body: CreateWorktreeRequest): Promise<CreatedWorktree> {
  return callServer('/api/git/worktrees', createdWorktreeSchema, { method: 'POST', directory, body })
}

export function removeGitWorktree(directory: string, body: RemoveWorktreeRequest): Promise<z.output<typeof removedWorktreeSchema>> {
  return callServer('/api/git/worktrees', removedWorktreeSchema, { method: 'DELETE', directory, body })
}

/** Null: nothing waits to be allowed. */
export async function getWithheldParts(directory: string): Promise<z.output<typeof withheldPartsSchema>['withheld']> {
  return (await callServer('/api/git/worktrees/withheld', withheldPartsSchema, { directory })).withheld
}

export async function allowWithheldParts(directory: string, { digest }: WithheldParts): Promise<void> {
  await callServer('/api/git/worktrees/withheld', gitSuccessSchema, { method: 'POST', directory, body: { digest } })
}

/** What stands in the way of a worktree like this. */
export async function validateWorktreeCreate(
  directory: string,
  body: ValidateWorktreeRequest,
  signal?: AbortSignal,
): Promise<WorktreeProblem[]> {
  return (await callServer('/api/git/worktrees/validate', worktreeProblemsSchema, { method: 'POST', directory, body, signal })).errors
}

/** Keeps the state of a checkout as a commit, under this name below "refs/morvalen/". */
export function snapshotWorktree(directory: string, ref: string): Promise<WorktreeSnapshot> {
  return callServer('/api/git/worktrees/snapshot', worktreeSnapshotSchema, { method: 'POST', directory, body: { ref } })
}

/** What was done since the worktree began. Null in the main checkout. */
export async function getWorktreeDiffStat(directory: string): Promise<WorktreeDiffStat> {
  return (await callServer('/api/git/worktrees/diff-stat', worktreeDiffStatSchema, { directory })).stat
}
