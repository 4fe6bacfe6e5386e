import { changedLinesSchema, gitSuccessSchema, type ChangedLines } from '../../contract/git'
import {
  changesStateSchema,
  createdCommitSchema,
  gitDiffSchema,
  type ChooseSideRequest,
  type CommitRequest,
  type CreatedCommit,
  type GitDiff,
  type RevertRequest,
} from '../../contract/git-changes'
import { callServer } from '../../runtime/call-server'
import { changeRepository } from './change-repository'

// Files, index and commits. Each call rejects with git's own words.

export function getChangedLines(directory: string): Promise<ChangedLines> {
  return callServer('/api/git/line-counts', changedLinesSchema, { directory })
}

type DiffOptions = {
  path: string
  /** The former path of a renamed file. */
  from?: string
  /** From the last commit to the index, else from there to the file. */
  staged?: boolean
  /** Everything since this commit, staged or not. */
  since?: string
  /** Up to this commit, in place of the files on the disk. */
  until?: string
  /** How many unchanged lines stand around a change. */
  contextLines?: number
}

export function getGitDiff(directory: string, { path, from, staged, since, contextLines }: DiffOptions): Promise<GitDiff> {
  const query = { path, from, staged: staged ? 'true' : undefined, since, context: contextLines?.toString() }
  return callServer('/api/git/diff', gitDiffSchema, { directory, query })
}

/** The patches of all files that git knows. `commit`: what that one changed. */
export function getWholeGitDiff(
  directory: string,
  { staged, since, until, commit }: Pick<DiffOptions, 'staged' | 'since' | 'until'> & { commit?: string },
): Promise<GitDiff> {
  const query = { staged: staged ? 'true' : undefined, since, until, commit }
  return callServer('/api/git/whole-diff', gitDiffSchema, { directory, query })
}

export async function stageGitPaths(directory: string, paths: readonly string[], isBulk: boolean): Promise<void> {
  await changeRepository('stage', gitSuccessSchema, { directory, body: { paths, isBulk } })
}

export async function unstageGitPaths(directory: string, paths: readonly string[]): Promise<void> {
  await changeRepository('unstage', gitSuccessSchema, { directory, body: { paths } })
}

export async function chooseConflictSide(directory: string, body: ChooseSideRequest): Promise<void> {
  await changeRepository('choose-side', gitSuccessSchema, { directory, body })
}

/** For the question whether these changes may go; without `paths`, whether all may. */
export async function getChangesState(directory: string, paths?: readonly string[]): Promise<string> {
  return (await callServer('/api/git/changes-state', changesStateSchema, { method: 'POST', directory, body: { paths } })).state
}

/** Throws work away: callers ask first. */
export async function revertGitChanges(directory: string, body: RevertRequest): Promise<void> {
  await changeRepository('revert', gitSuccessSchema, { directory, body })
}

export function createGitCommit(directory: string, body: CommitRequest): Promise<CreatedCommit> {
  return changeRepository('commit', createdCommitSchema, { directory, body })
}

/** Of a git command that ended early: callers ask first. */
export async function removeGitLock(directory: string): Promise<void> {
  await changeRepository('lock', gitSuccessSchema, { method: 'DELETE', directory })
}

/** Git will read this repository though it belongs to another user: callers ask first. */
export async function trustGitDirectory(directory: string): Promise<void> {
  await changeRepository('trust', gitSuccessSchema, { directory })
}
