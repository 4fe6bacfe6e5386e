import { z } from 'zod'
import { branchPullsSchema, type PullStatus } from '../../contract/trackers'
import { getWorktreeStatus, isWorktreeSafeToRemove, removeWorktree, type WorktreeGitStatus } from '../../git/worktrees/remove-worktree'
import { worktreeDisplayName } from '../../git/worktrees/worktree-names'
import { translateNow } from '../../i18n/translate-now'
import { isPathWithin, normalizePath } from '../../lib/paths'
import { callServer } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { readJson, writeText } from '../../runtime/browser-storage'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { draftIdentity } from '../../sessions/drafts/composer-drafts'
import { listSessionsIn } from '../../sessions/lists/session-queries'
import { readWorktreeBootstrap } from '../../sessions/worktrees/worktree-server'
import { isChangedMeanwhile } from '../../ui/dialogs/ask-before-loss'
import { archiveSessions, restoreSessions } from '../../sessions/operations/session-lifecycle'
import { findUnfinished, isNextSessionWritten, readUnfinished } from '../../sessions/operations/unfinished-sessions'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { listFoldersIn, type WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import { pullLabel } from '../../shell/branch-pulls'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { toast } from '../../ui/toast'

// A worktree whose pull request was merged has done its job. Once nobody works there any more its sessions are archived, and it goes
// with its branch, unless something in it is nowhere else.

type Candidate = { project: { path: string }; worktree: WorktreeRecord; pull: PullStatus }

/** Whoever has looked at a session not long ago may come back to it, also in another window. */
const quietTime = 60 * 60_000
const mostAtOnce = 200

/** Only those that were made here. Asks the hosts: what a browser has kept may be about an older branch of the same name. */
async function listCandidates(): Promise<Candidate[]> {
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const worktrees = useProjectsStore
    .getState()
    .projects.flatMap((project) => {
      const own = availableWorktreesByProject.get(normalizePath(project.path)) ?? []
      return own
        .filter(({ branch, worktreeStatus, worktreeSource }) => {
          return branch && worktreeStatus === 'ready' && worktreeSource === 'created-for-session'
        })
        .map((worktree) => ({ project, worktree }))
    })
    .slice(0, mostAtOnce)
  if (worktrees.length === 0) return []
  const branches = worktrees.map(({ worktree }) => ({ directory: worktree.path, branch: worktree.branch }))
  const { statuses } = await callServer('/api/source-control/branch-pulls', branchPullsSchema, { method: 'POST', body: { branches } })
  return worktrees.flatMap((found, index) => {
    const status = statuses[index]
    return status?.state === 'known' && status.pull?.state === 'merged' ? { ...found, pull: status.pull } : []
  })
}

/** All that is committed there came with the pull request, or is elsewhere, and nothing else would be lost. */
export function isDone(status: WorktreeGitStatus, { headSha }: Pick<PullStatus, 'headSha'>): boolean {
  const isMergedWhole = status.commit === headSha || status.ownCommits === 0
  const { count, uniqueCount = count } = status.ignored
  return isMergedWhole && isWorktreeSafeToRemove({ ...status, ownCommits: 0, ignored: { paths: [], count: uniqueCount } })
}

function isInUse(worktree: WorktreeRecord): boolean {
  const path = normalizePath(worktree.path)
  const { currentSessionId, newSessionDraft } = useSessionUiStore.getState()
  const { activeSessionIds } = useSessionStatusStore.getState()
  const isUnfinished = findUnfinished()
  const shown = [useDirectoryStore.getState().currentDirectory, newSessionDraft.open && newSessionDraft.directoryOverride]
  return (
    shown.some((directory) => directory && isPathWithin(normalizePath(directory), path)) ||
    listFoldersIn(worktree).some((folder) => isNextSessionWritten(draftIdentity(getRuntimeKey(), folder, null))) ||
    listSessionsIn(path).some((session) => {
      const { id, time } = session
      return id === currentSessionId || activeSessionIds.has(id) || Date.now() - time.updated < quietTime || isUnfinished(session)
    })
  )
}

// ---- each pull request is dealt with once. What fails is tried again, and told once.

const storageKey = 'morvalen.mergedWorktreeCleanup.handled'
const mostHandled = 200
const keyOf = ({ worktree, pull }: Candidate) => `${normalizePath(worktree.path)}#${pull.number}`
const readHandled = () => z.array(z.string()).safeParse(readJson(storageKey)).data ?? []
const noteHandled = (key: string) =>
  writeText(storageKey, JSON.stringify([...readHandled().filter((other) => other !== key), key].slice(-mostHandled)))

const toldAsFailed = new Set<string>()

/** A worktree that was kept is looked at again: by then it may have nothing to lose. */
async function clean(candidate: Candidate): Promise<void> {
  const runtime = captureRuntime()
  const { project, worktree, pull } = candidate
  const path = normalizePath(worktree.path)
  if (isInUse(worktree)) return
  const status = await getWorktreeStatus(path).catch(() => null)
  // The status takes a while to read, and somebody may have come back.
  if (!status || !(await readUnfinished()) || !runtime.isCurrent() || isInUse(worktree)) return
  const isHandled = readHandled().includes(keyOf(candidate))
  const goes = isDone(status, pull)
  if (isHandled && (!goes || listSessionsIn(path).length > 0)) return

  const names = { name: worktreeDisplayName(worktree), pull: pullLabel(pull) }
  const tellFailure = (title: 'failedTitle' | 'archiveFailedTitle', error?: unknown) => {
    if (toldAsFailed.has(keyOf(candidate))) return
    toldAsFailed.add(keyOf(candidate))
    toast.failure(translateNow(`sessions.mergedCleanup.toast.${title}`, names), error)
  }
  const listSessions = () => listSessionsIn(path).map(({ id }) => id)
  const sessions = listSessions()
  if (goes) {
    try {
      // Another branch may have been checked out there, which is meant to stay.
      const ownBranch = (await readWorktreeBootstrap(path))?.ownBranch
      runtime.assertCurrent()
      const branches = { deleteLocalBranch: status.branch === ownBranch, deleteOwnBranch: true }
      const end = await removeWorktree(project, worktree, { ...branches, onlyIfIdle: true, sessions, state: status.state })
      // The window that has been faster does the rest.
      if (end === 'gone') return
    } catch (error) {
      // Somebody has come back: then the next look decides.
      if (runtime.isCurrent() && !isChangedMeanwhile(error)) tellFailure('failedTitle', error)
      return
    }
  }
  // Only now: had the removal failed, they would have left the list for nothing. Some may have been moved elsewhere by now.
  const left = listSessions()
  const { archivedIds, failedIds } = left.length > 0 ? await archiveSessions(left) : { archivedIds: [], failedIds: [] }
  if (!runtime.isCurrent()) return
  if (failedIds.length > 0) return tellFailure('archiveFailedTitle')
  noteHandled(keyOf(candidate))
  if (goes) {
    const description = sessions.length > 0 ? translateNow('sessions.mergedCleanup.toast.removedDescription') : undefined
    toast.success(translateNow('sessions.mergedCleanup.toast.removedTitle', names), { description })
  } else if (archivedIds.length > 0) {
    toast.info(translateNow('sessions.mergedCleanup.toast.archivedTitle', names), {
      description: translateNow('sessions.mergedCleanup.toast.archivedDescription'),
      action: {
        label: translateNow('sessions.mergedCleanup.toast.undo'),
        onClick: () => void restoreSessions(archivedIds, { expectedRuntimeKey: runtime.runtimeKey, undo: true }),
      },
    })
  }
}

/** In one window at a time. */
export async function cleanMergedWorktrees(): Promise<void> {
  const runtime = captureRuntime()
  const pass = async () => {
    const candidates = await listCandidates()
    // What was in use at the last look may be finished.
    if (candidates.length > 0) await readUnfinished()
    for (const candidate of candidates) if (runtime.isCurrent()) await clean(candidate)
  }
  // Browsers have no locks for addresses without encryption.
  if (!('locks' in navigator)) return pass()
  await navigator.locks.request('mv.merged-worktrees', { ifAvailable: true }, (lock) => (lock ? pass() : undefined))
}
