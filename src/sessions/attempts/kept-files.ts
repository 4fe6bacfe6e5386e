import { createdWorktreeSchema, removedWorktreeSchema, type RemoveWorktreeRequest } from '../../contract/git'
import type { CreateWorktreeRequest } from '../../contract/git-worktrees'
import { callServer, ServerCallError } from '../../runtime/call-server'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readAllowedSetupCommands } from '../projects/project-setup'
import type { ProjectRecord } from '../projects/project-records'
import { readMultiRunMembership } from './membership'

/** Where the state of a session's worktree is kept for a month. */
export const snapshotRefOf = (runKey: string, sessionId: string) => `refs/morvalen/runs/${runKey.replace(/[^\w-]/g, '-')}/${sessionId}`

/** Makes the worktree of an attempt anew, in its old place and with all that it had when another one was kept, if that is still there. */
export async function remakeWorktree(session: SessionRecord, project: ProjectRecord): Promise<void> {
  const { group, groupSlug } = readMultiRunMembership(session) ?? {}
  const [, worktreeName] = /\/worktrees\/[^/]+\/([^/]+)/.exec(session.directory) ?? []
  if (!group || !worktreeName) return
  const body: CreateWorktreeRequest = {
    mode: 'new',
    startRef: snapshotRefOf(group.id, session.id),
    worktreeName,
    // By the name of the run in it the worktree is known as its own.
    branchName: `${groupSlug}/${worktreeName.replace(`${groupSlug}-`, '')}`,
    setupCommands: await readAllowedSetupCommands(project),
  }
  const { path: directory } = project
  const made = await callServer('/api/git/worktrees', createdWorktreeSchema, { method: 'POST', directory, body }).catch(
    (error: unknown) => {
      if (error instanceof ServerCallError && error.status === 404) return null
      throw error
    },
  )
  if (made?.bootstrapStatus.status !== 'failed') return
  // Another try needs the place, and finds the files where these came from.
  const removal: RemoveWorktreeRequest = { directory: made.path, deleteLocalBranch: true }
  await callServer('/api/git/worktrees', removedWorktreeSchema, { method: 'DELETE', directory, body: removal })
  throw new Error(made.bootstrapStatus.error)
}
