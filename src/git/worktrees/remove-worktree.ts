import { forgetDirectoryConfig } from '../../config/config-store'
import type { GitStatus, IgnoredFiles } from '../../contract/git'
import { storedFileDrafts } from '../../kit/files/draft-records'
import { dropFileDraftsWithin, listUnsavedFiles } from '../../kit/files/file-drafts'
import { isPathWithin, normalizePath } from '../../lib/paths'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { removeProject, setActiveProject } from '../../sessions/projects/open-projects'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { forgetWorktreeBootstrap } from '../../sessions/worktrees/worktree-bootstrap'
import { invalidateWorktreeDiscovery } from '../../sessions/worktrees/worktree-discovery'
import type { WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import { listTerminalCommands } from '../../terminal/sessions/terminal-calls'
import { getGitStatus, getIgnoredFiles } from '../api/repository-api'
import { outlastOutage } from './outlast-outage'
import { clearWorktreeRemoving, markWorktreeRemoving } from './worktree-removals'
import { getWorktreeState, removeGitWorktree } from './worktrees-api'

// ---- what would be lost

/** `branch` is null when none is checked out. `state` goes along with the removal, which fails when anything has changed since. */
export type WorktreeGitStatus = NonNullable<WorktreeRecord['status']> & {
  branch: string | null
  /** The one that is checked out. */
  commit: string | null
  ignored: IgnoredFiles
  state: string | null
  /** The commits that no other branch, remote or tag holds. Null where they can't be counted. */
  ownCommits: number | null
  /** The commits in submodules that were never pushed. */
  submoduleCommits: number
  /** Repositories of their own have changes in it, or are new. No commit of this one would hold these. */
  hasInnerChanges?: boolean
  /** What runs in terminals there. */
  commands: string[]
  /** How many files are open in an editor with text that isn't saved. */
  unsavedCount: number
  /** Commits of the worktree that have stopped on their way to another branch. That ends with it. */
  waitingPick?: GitStatus['waitingPick']
}

/** As it is now, never from memory: a removal is decided on it. */
export async function getWorktreeStatus(path: string): Promise<WorktreeGitStatus> {
  // First: what is written from now on must count as a change.
  const { state, ownCommits, submoduleCommits } = await getWorktreeState(path)
  const listing = listTerminalCommands({ below: path }).catch(() => [])
  const [status, ignored, commands] = await Promise.all([getGitStatus(path), getIgnoredFiles(path), listing])
  const { commit, current, files, isClean, pushPlace, waitingPick } = status
  // What a branch follows may be only where it was begun, and one of the same name there may be somebody else's.
  const pushed = pushPlace?.isToBeFollowed ? undefined : pushPlace?.distance
  const branch = current === 'HEAD' ? null : current
  await storedFileDrafts
  const unsavedCount = listUnsavedFiles(path).length
  return {
    isDirty: !isClean,
    ahead: pushed?.ahead ?? 0,
    behind: pushed?.behind ?? 0,
    upstream: pushed ? `${pushPlace!.remote}/${pushPlace!.branch}` : null,
    branch,
    commit,
    ignored,
    state,
    ownCommits,
    submoduleCommits,
    commands,
    unsavedCount,
    waitingPick,
    hasInnerChanges: files.some(({ nested }) => nested),
  }
}

/** Nothing runs in it, and everything in it is also elsewhere. What git ignores is not: local settings and notes, for instance. */
export function isWorktreeSafeToRemove(status: WorktreeGitStatus | null): boolean {
  if (!status || status.isDirty || status.ownCommits !== 0 || status.submoduleCommits > 0 || status.waitingPick) return false
  return status.ignored.count === 0 && status.commands.length === 0 && status.unsavedCount === 0
}

// ---- removing

type WorktreeRemoval = {
  deleteLocalBranch?: boolean
  /** Also the one that it was made with, if another has all of its commits. */
  deleteOwnBranch?: boolean
  /** Nobody was asked: it stays while a session works there. */
  onlyIfIdle?: true
  /** The ids of those that the server archives with it, should this window no longer do so. */
  sessions?: string[]
  /** What the user was told of, or null when nothing could be read. Missing for a worktree that was only just made. */
  state?: string | null
}

/**
 * With all its uncommitted changes: callers ask first. A failure leaves everything as it was. Answers "gone" when
 * another window, or git itself, has been faster, and "leftFiles" when some of its files could not be deleted.
 */
export async function removeWorktree(
  project: { path: string },
  worktree: { path: string },
  { deleteLocalBranch = false, deleteOwnBranch, onlyIfIdle, sessions, state }: WorktreeRemoval = {},
): Promise<'removed' | 'gone' | 'leftFiles'> {
  const runtime = captureRuntime()
  const path = normalizePath(worktree.path)
  markWorktreeRemoving(path)
  try {
    const request = { directory: path, deleteLocalBranch, deleteOwnBranch, onlyIfIdle, sessions, state }
    let tries = 0
    const end = await outlastOutage(async () => {
      tries += 1
      const answer = await removeGitWorktree(normalizePath(project.path), request)
      if (!answer.success) throw new Error('Worktree removal failed')
      return answer.hasLeftFiles ? 'leftFiles' : 'removed'
    }).catch((error: unknown) => {
      // After an outage it was most likely this window, which has only missed the answer.
      if (error instanceof ServerCallError && error.code === 'gone') return tries > 1 ? 'removed' : 'gone'
      throw error
    })
    runtime.assertCurrent()
    forgetWorktreeBootstrap(path)
    // The next worktree of this name would show it in its files.
    dropFileDraftsWithin(path)
    forgetDirectoryConfig(path)
    invalidateWorktreeDiscovery(project.path)
    withdraw(path)
    return end
  } finally {
    clearWorktreeRemoving(path)
  }
}

function withdraw(path: string): void {
  const isOther = (worktree: { path: string }) => normalizePath(worktree.path) !== path
  const { availableWorktreesByProject, worktreeMetadata, setAvailableWorktrees } = useSessionUiStore.getState()
  // One of its folders may have been opened by itself, such as that of a submodule. It would lead nowhere, and whoever is there goes
  // on in the project around it.
  const { projects, activeProjectId } = useProjectsStore.getState()
  const lost = projects.filter((project) => isPathWithin(project.path, path))
  const others = projects.filter((project) => !lost.includes(project))
  const around = findProjectForDirectory(others, availableWorktreesByProject, path)?.project
  if (around && lost.some(({ id }) => id === activeProjectId)) setActiveProject(around.id)
  for (const { id } of lost) removeProject(id)
  useSessionUiStore.setState({ worktreeMetadata: new Map([...worktreeMetadata].filter(([, metadata]) => isOther(metadata))) })
  const lists = [...availableWorktreesByProject].map(([key, list]) => [key, list.every(isOther) ? list : list.filter(isOther)] as const)
  setAvailableWorktrees(new Map(lists))
}
