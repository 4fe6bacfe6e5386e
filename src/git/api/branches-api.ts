import {
  gitBranchesSchema, gitLogSchema, gitSuccessSchema, unpushedCountsSchema, type GitBranches, type GitLog,
} from '../../contract/git'
import type { CheckoutRequest } from '../../contract/git-changes'
import { callServer } from '../../runtime/call-server'
import { changeRepository } from './change-repository'

// Branches and the log. Each call rejects with git's own words.

/** `remote`: "local" leaves out those of remotes. */
export function getGitBranches(directory: string, { remote }: { remote?: 'local' } = {}): Promise<GitBranches> {
  return callServer('/api/git/branches', gitBranchesSchema, { directory, query: { remote }, failure: 'Failed to get git branches' })
}

/** How many commits of these local branches no remote has. */
export async function getUnpushedCounts(directory: string, branches: readonly string[]): Promise<Record<string, number>> {
  const call = { method: 'POST', directory, body: { branches }, failure: 'Failed to count the commits' } as const
  return (await callServer('/api/git/unpushed-counts', unpushedCountsSchema, call)).counts
}

type LogOptions = {
  maxCount?: number
  /** Only the commits that this one lacks. */
  from?: string
  /** A branch or a commit. */
  to?: string
}

export function getGitLog(directory: string, { maxCount, from, to }: LogOptions = {}): Promise<GitLog> {
  const query = { maxCount: maxCount?.toString(), from, to }
  return callServer('/api/git/log', gitLogSchema, { directory, query, failure: 'Failed to get git log' })
}

export async function createBranch(directory: string, name: string, startPoint?: string): Promise<void> {
  await changeRepository('branches', gitSuccessSchema, { directory, body: { name, startPoint }, failure: 'Failed to create branch' })
}

export async function renameBranch(directory: string, oldName: string, newName: string): Promise<void> {
  const call = { method: 'PUT', directory, body: { oldName, newName }, failure: 'Failed to rename branch' } as const
  await changeRepository('branches', gitSuccessSchema, call)
}

/** Whatever compares the branch with another one, or brings both together, proposes this one from then on. */
export async function noteBranchBase(directory: string, branch: string, base: string): Promise<void> {
  const call = { method: 'PUT', directory, body: { branch, base }, failure: 'Failed to keep the branch' } as const
  await changeRepository('branch-base', gitSuccessSchema, call)
}

export async function checkoutBranch(directory: string, branch: string): Promise<void> {
  await checkOut(directory, { branch })
}

/** Leaves the branch: the head is detached. */
export async function checkoutCommit(directory: string, hash: string): Promise<void> {
  await checkOut(directory, { hash })
}

async function checkOut(directory: string, body: CheckoutRequest): Promise<void> {
  await changeRepository('checkout', gitSuccessSchema, { directory, body, failure: 'Failed to check out' })
}
