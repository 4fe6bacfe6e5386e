import { gitBranchesSchema, gitLogSchema, gitSuccessSchema, unpushedCountsSchema, type GitBranches, type GitLog } from '../../contract/git'
import type { CheckoutRequest } from '../../contract/git-changes'
import { callServer } from '../../runtime/call-server'
import { changeRepository } from './change-repository'

// Branches and the log. Each call rejects with git's own words.

/** `remote`: "local" leaves out those of remotes. */
export function getGitBranches(directory: string, { remote }: { remote?: 'local' } = {}): Promise<GitBranches> {
  return callServer('/api/git/branches', gitBranchesSchema, { directory, query: { remote } })
}

/** How many commits of these local branches no remote has. */
export async function getUnpushedCounts(directory: string, branches: readonly string[]): Promise<Record<string, number>> {
  return (await callServer('/api/git/unpushed-counts', unpushedCountsSchema, { method: 'POST', directory, body: { branches } })).counts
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
  return callServer('/api/git/log', gitLogSchema, { directory, query })
}

export async function createBranch(directory: string, name: string, startPoint?: string): Promise<void> {
  await changeRepository('branches', gitSuccessSchema, { directory, body: { name, startPoint } })
}

export async function renameBranch(directory: string, oldName: string, newName: string): Promise<void> {
  await changeRepository('branches', gitSuccessSchema, { method: 'PUT', directory, body: { oldName, newName } })
}

/** Whatever compares the branch with another one, or brings both together, proposes this one from then on. */
export async function noteBranchBase(directory: string, branch: string, base: string): Promise<void> {
  await changeRepository('branch-base', gitSuccessSchema, { method: 'PUT', directory, body: { branch, base } })
}

/** `digest`: of what the user has seen of a stranger's work. */
export async function checkoutBranch(directory: string, branch: string, digest?: string): Promise<void> {
  await checkOut(directory, { branch, digest })
}

/** Makes it where the head is. */
export async function checkoutNewBranch(directory: string, newBranch: string, current?: string): Promise<void> {
  await checkOut(directory, { newBranch, current })
}

/** Leaves the branch: the head is detached. */
export async function checkoutCommit(directory: string, hash: string, digest?: string): Promise<void> {
  await checkOut(directory, { hash, digest })
}

async function checkOut(directory: string, body: CheckoutRequest): Promise<void> {
  await changeRepository('checkout', gitSuccessSchema, { directory, body })
}
