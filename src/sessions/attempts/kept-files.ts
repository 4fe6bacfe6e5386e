import { createdWorktreeSchema } from '../../contract/git'
import type { CreateWorktreeRequest } from '../../contract/git-worktrees'
import { callServer, ServerCallError } from '../../runtime/call-server'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readAllowedSetupCommands } from '../projects/project-setup'
import type { ProjectRecord } from '../projects/project-records'
import { readMultiRunMembership } from './membership'

/** Where the state of a session's worktree is kept for a month. */
export const snapshotRefOf = (runKey: string, sessionId: string) => `refs/morvalen/runs/${runKey.replace(/[^\w-]/g, '-')}/${sessionId}`

/** Makes the worktree of an attempt anew, in its old place and with all that it had when another one was kept. False: nothing is left of it. */
export async function bringBackWorktree(session: SessionRecord, project: ProjectRecord): Promise<boolean> {
  const { group, groupSlug, hasOwnWorktree } = readMultiRunMembership(session) ?? {}
  const [, worktreeName] = /\/worktrees\/[^/]+\/([^/]+)/.exec(session.directory) ?? []
  if (!group || !hasOwnWorktree || !worktreeName) return false
  const body: CreateWorktreeRequest = {
    mode: 'new',
    startRef: snapshotRefOf(group.id, session.id),
    worktreeName,
    // By the name of the run in it the worktree is known as its own.
    branchName: `${groupSlug}/${worktreeName.replace(`${groupSlug}-`, '')}`,
    setupCommands: await readAllowedSetupCommands(project),
  }
  try {
    await callServer('/api/git/worktrees', createdWorktreeSchema, { method: 'POST', directory: project.path, body })
    return true
  } catch (error) {
    if (error instanceof ServerCallError && error.status === 404) return false
    throw error
  }
}
