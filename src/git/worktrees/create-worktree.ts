import type { CreatedWorktree, GitBranches, GitStatus } from '../../contract/git'
import type { CreateWorktreeRequest } from '../../contract/git-worktrees'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { isTransientNetworkError } from '../../runtime/opencode/errors'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { WorktreeWish } from '../../sessions/worktrees/awaited-worktree'
import { createWorktreeRequestId } from '../../sessions/worktrees/pending-worktree-requests'
import { watchWorktreeBootstrap } from '../../sessions/worktrees/follow-bootstrap'
import { recordWorktreeBootstrapStatus } from '../../sessions/worktrees/worktree-bootstrap'
import { invalidateWorktreeDiscovery, setWorktreeStatus } from '../../sessions/worktrees/worktree-discovery'
import type { WorktreeRecord, WorktreesByProject } from '../../sessions/worktrees/worktree-records'
import { resolveProjectDirectory } from '../../sessions/worktrees/worktree-server'
import { toast } from '../../ui/toast'
import { getGitBranches } from '../api/branches-api'
import { normalizeBranchName } from '../branches/branch-name'
import { outlastOutage } from './outlast-outage'
import { createGitWorktree } from './worktrees-api'

type WorktreeCreateOptions = WorktreeWish & {
  setupCommands?: readonly string[]
  returnAfterDirectoryCreated?: boolean
  /** Of a request that was perhaps made before. */
  requestId?: string
}

/**
 * Makes a worktree and shows it at once; its checkout and its setup may still be under way. Sessions of the project work in its own folder
 * there (`folderInWorktree`).
 */
export async function createProjectWorktree(project: { path: string }, options: WorktreeCreateOptions): Promise<WorktreeRecord> {
  const runtime = captureRuntime()
  const guard = () => {
    if (!runtime.isCurrent()) throw new Error('Server changed during worktree creation')
  }
  const projectPath = normalizePath(project.path)
  const projectDirectory = normalizePath(await outlastOutage(() => resolveProjectDirectory(projectPath)).catch(() => projectPath))
  guard()
  const { requestId = createWorktreeRequestId() } = options
  // Some browsers also break off their requests just before a reload.
  const created = await outlastOutage(async () => {
    // Not the status: that one looks at every file.
    const own = await getGitBranches(projectPath, { remote: 'local' }).then(describeBranch, (error: unknown) => {
      if (isTransientNetworkError(error)) throw error
      return null
    })
    guard()
    return createGitWorktree(projectPath, { ...buildWorktreeCreateRequest(options, own), requestId })
  })
  guard()
  tellDetours(created)

  const path = normalizePath(created.path)
  const folder = normalizePath(created.folder) || path
  const { name, branch, bootstrapStatus } = created
  const worktree: WorktreeRecord = {
    source: 'sdk',
    name,
    path,
    projectDirectory,
    branch,
    label: branch || name,
    worktreeRoot: path,
    folder,
    places: { [projectPath]: folder },
    madeFor: projectPath,
    worktreeStatus: bootstrapStatus.status === 'failed' ? 'invalid' : bootstrapStatus.status,
    headState: branch ? 'branch' : 'unborn',
    worktreeSource: 'created-for-session',
  }
  recordWorktreeBootstrapStatus(path, bootstrapStatus)
  invalidateWorktreeDiscovery(projectPath)
  publish(projectPath, worktree)
  watchWorktreeBootstrap(path, { onReady: () => setWorktreeStatus(path, 'ready'), onFailed: () => setWorktreeStatus(path, 'invalid') })
  if (bootstrapStatus.withheld) import('./withheld-parts').then(({ tellWithheldParts }) => tellWithheldParts(path)).catch(() => {})
  // What fails here shows when somebody asks for the submodules.
  import('./offer-missing-parts').then(({ offerMissingParts }) => offerMissingParts(path)).catch(() => {})
  return worktree
}

type BranchState = Pick<GitStatus, 'current' | 'tracking' | 'ahead'> & { trackedRemote?: string }

function describeBranch({ current, branches }: GitBranches): BranchState {
  const { tracking = null, trackedRemote, ahead = 0 } = branches[current] ?? {}
  return { current, tracking, trackedRemote, ahead }
}

/** `own`: the branch of the project's folder. Where it follows one of a remote, a new one will be pushed, too. */
export function buildWorktreeCreateRequest(options: WorktreeCreateOptions, own: BranchState | null): CreateWorktreeRequest {
  const mode = options.pull ? 'existing' : (options.mode ?? 'new')
  const clean = (name: string | undefined) => normalizeBranchName(name ?? '') || undefined
  const branchName = clean(options.branchName ?? (mode === 'new' ? options.preferredName : undefined))
  return {
    mode,
    worktreeName: clean(options.worktreeName ?? options.preferredName),
    branchName,
    // A branch that exists is called whatever git allows.
    existingBranch: options.existingBranch?.trim() || branchName,
    pull: options.pull,
    startRef: mode === 'new' ? resolveStartRef(options.startRef?.trim() || undefined, own) : undefined,
    createdFrom: options.createdFrom,
    setupCommands: options.setupCommands && [...options.setupCommands],
    ...(mode === 'new' && own?.trackedRemote && branchName && { setUpstream: true, upstreamBranch: branchName }),
    ...(options.returnAfterDirectoryCreated && { returnAfterDirectoryCreated: true }),
  }
}

/** A start at the branch of the project's folder means the newest state of that branch, unless it has commits of its own. */
function resolveStartRef(startRef: string | undefined, own: BranchState | null): string | undefined {
  if (!own?.trackedRemote || own.ahead > 0) return startRef
  const isOwnBranch = !startRef || startRef === 'HEAD' || startRef.replace(/^refs\/heads\//, '') === own.current
  return isOwnBranch ? `remotes/${own.tracking}` : startRef
}

function tellDetours({ sourceFetchFailed, sourceFetchReason, branch, branchBackup }: CreatedWorktree): void {
  if (sourceFetchFailed) {
    toast.warning(translateNow(`session.newWorktree.toast.${sourceFetchReason === 'access' ? 'fetchSourceAccess' : 'fetchSourceFailed'}`))
  }
  if (branchBackup) toast.info(translateNow('session.newWorktree.toast.branchBackup', { branch, backup: branchBackup }))
}

/** The project that lists the worktrees of this repository. */
function findWorktreeList(lists: WorktreesByProject, { path, projectDirectory }: WorktreeRecord): string | undefined {
  const find = (isIt: (worktree: WorktreeRecord) => boolean) => [...lists].find(([, list]) => list.some(isIt))?.[0]
  return find((other) => other.path === path) ?? find((other) => other.projectDirectory === projectDirectory)
}

function publish(projectPath: string, worktree: WorktreeRecord): void {
  const { availableWorktreesByProject, setAvailableWorktrees } = useSessionUiStore.getState()
  // The server's notice may have been quicker, and know the places of other projects, too.
  const owner = findWorktreeList(availableWorktreesByProject, worktree) ?? projectPath
  const held = availableWorktreesByProject.get(owner) ?? []
  const places = { ...held.find(({ path }) => path === worktree.path)?.places, ...worktree.places }
  const others = held.filter(({ path }) => path !== worktree.path)
  setAvailableWorktrees(new Map(availableWorktreesByProject).set(owner, [...others, { ...worktree, places }]))
}
