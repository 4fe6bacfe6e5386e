import { gitSuccessSchema } from '../../contract/git'
import {
  conflictDetailsSchema,
  mergeResultSchema,
  restoredChangesSchema,
  type ConflictDetails,
  type GitOperation,
  type MergeResult,
  type ResetRequest,
} from '../../contract/git-history'
import { callServer } from '../../runtime/call-server'
import { changeRepository } from '../api/change-repository'
import { untilRefreshed } from '../state/git-state'
import { tellRestoreFailure } from '../stashes/tell-restore-failure'
import { bringInOnce } from './lost-answer'

// Calls that bring lines of the history together. Each rejects with git's own words; a conflict is an answer. They answer when the
// window shows the new state: whoever goes on at once means that.

async function begin(path: string, directory: string, body: object): Promise<MergeResult> {
  const result = await changeRepository(path, mergeResultSchema, { directory, body })
  await untilRefreshed(directory)
  return result
}

type Options = {
  /** The name of the stash in which uncommitted changes wait meanwhile. */
  stash?: string
  /** The branch that the user means to change. */
  current: string
  /** The user has called it off. */
  isStopped?: () => boolean
}

type MergeOptions = Options & { from?: { remote: string; branch: string } }

export const mergeBranch = (directory: string, branch: string, { isStopped, ...options }: MergeOptions) =>
  bringInOnce(() => begin('merge', directory, { branch, ...options }), isStopped)
export const rebaseOnto = (directory: string, onto: string, { isStopped, ...options }: Options) =>
  bringInOnce(() => begin('rebase', directory, { onto, ...options }), isStopped)
export const cherryPick = (directory: string, hash: string, options: Options) => begin('cherry-pick', directory, { hash, ...options })
export const revertCommit = (directory: string, hash: string, options: Options) => begin('revert-commit', directory, { hash, ...options })
export const continueOperation = (directory: string, operation: GitOperation) => begin('operation/continue', directory, { operation })

export async function abortOperation(directory: string, operation: GitOperation | 'bisect', state?: string): Promise<void> {
  tellRestoreFailure(await changeRepository('operation/abort', restoredChangesSchema, { directory, body: { operation, state } }))
  await untilRefreshed(directory)
}

export async function resetTo(directory: string, body: ResetRequest): Promise<void> {
  await changeRepository('reset', gitSuccessSchema, { directory, body })
  await untilRefreshed(directory)
}

export function getConflictDetails(directory: string): Promise<ConflictDetails> {
  return callServer('/api/git/conflict-details', conflictDetailsSchema, { directory })
}
