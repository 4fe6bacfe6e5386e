import { isPathWithin, normalizePath, pathBaseName } from '../../lib/paths'

/** A git worktree of a project: a checkout of another branch in a folder of its own, where sessions can work. */
export type WorktreeRecord = {
  source: 'sdk'
  name: string
  path: string
  /** The main checkout of the repository. */
  projectDirectory: string
  /** Empty when no branch is checked out. */
  branch: string
  /** What people read: the branch where there is one. */
  label: string
  worktreeRoot: string
  worktreeStatus: WorktreeStatus
  headState: 'branch' | 'detached' | 'unborn'
  worktreeSource: 'created-for-session' | 'existing'
  /** The setup commands of the worktree were still running when it was listed. The window that made it knows that sooner. */
  isBeingSetUp?: true
  /** The branch of a contributor's fork: nothing of it may run unasked. */
  provenance?: { kind: 'contributor-fork' }
  /** Views add it where they know it. */
  status?: { isDirty: boolean; ahead: number; behind: number; upstream: string | null }
}

/** "invalid": its setup failed, or it needs attention. */
export type WorktreeStatus = 'ready' | 'pending' | 'invalid' | 'missing' | 'not-a-repo'

/** What is kept of the worktree that a session works in. */
export type WorktreeMetadata = Partial<Omit<WorktreeRecord, 'path'>> & {
  path: string
  /** The branch or ref that the worktree was started from. */
  createdFromBranch?: string
  /** What it is for. */
  kind?: string
}

/** By normalised project path. */
export type WorktreesByProject = ReadonlyMap<string, readonly WorktreeRecord[]>

// ---- the worktrees of all projects

/**
 * One list for each repository. Projects that are checkouts of one repository all find the same worktrees: they stay with
 * the main checkout, else with the first of the projects. Worktrees that are projects themselves are left out.
 */
export function groupWorktreesByProject(projects: readonly { path: string }[], found: WorktreesByProject): WorktreesByProject {
  const positions = new Map<string, number>()
  for (const [position, project] of projects.entries()) {
    const path = normalizePath(project.path)
    if (path && !positions.has(path)) positions.set(path, position)
  }
  const groups = new Map<string, { project: string; worktrees: readonly WorktreeRecord[] }[]>()
  for (const [key, worktrees] of found) {
    const project = normalizePath(key)
    if (worktrees.length === 0 || !positions.has(project)) continue
    const repository = repositoryOf(worktrees) ?? project
    groups.set(repository, [...(groups.get(repository) ?? []), { project, worktrees }])
  }

  const grouped = new Map<string, WorktreeRecord[]>()
  for (const [repository, members] of groups) {
    const ordered = [...members].sort((one, other) => {
      return positions.get(one.project)! - positions.get(other.project)! || one.project.localeCompare(other.project)
    })
    const first = ordered[0]!
    const owner = positions.has(repository) ? repository : first.project
    const { worktrees } = ordered.find(({ project }) => project === owner) ?? first
    const seen = new Set<string>()
    const shown = worktrees.filter(({ path }) => {
      const folder = normalizePath(path)
      const isProject = !folder || [...positions.keys()].some((project) => isPathWithin(folder, project))
      if (isProject || seen.has(folder)) return false
      seen.add(folder)
      return true
    })
    if (shown.length > 0) grouped.set(owner, shown)
  }
  return grouped
}

/** The main checkout that a list of worktrees names. */
function repositoryOf(worktrees: readonly WorktreeRecord[]): string | null {
  return normalizePath(worktrees.find(({ projectDirectory }) => projectDirectory.trim())?.projectDirectory) || null
}

/** Takes over a new list for a project, and for every other project of the same repository. */
export function replaceProjectWorktrees(
  known: WorktreesByProject,
  projectPath: string,
  worktrees: readonly WorktreeRecord[],
  fallbackDirectory?: string,
): WorktreesByProject {
  const project = normalizePath(projectPath)
  const repository = repositoryOf(worktrees) ?? repositoryOf(known.get(project) ?? []) ?? (normalizePath(fallbackDirectory) || project)
  const others = [...known].flatMap(([key, list]) => ((repositoryOf(list) ?? normalizePath(key)) === repository ? key : []))
  const replaced = new Map(known)
  for (const key of new Set([project, ...others])) {
    if (worktrees.length > 0)
      replaced.set(
        key,
        worktrees.map((worktree) => ({ ...worktree })),
      )
    else replaced.delete(key)
  }
  return replaced
}

/** A window that watches a worktree being made knows these states early: a listing that says "ready" has not seen them yet. */
const carriedStatuses: readonly WorktreeStatus[] = ['pending', 'invalid']

export function mergeWorktreeStatuses(
  fresh: WorktreesByProject,
  previous: WorktreesByProject,
  isWatched: (path: string) => boolean,
): WorktreesByProject {
  const carried = new Map<string, WorktreeRecord>()
  for (const worktree of [...previous.values()].flat()) {
    if (carriedStatuses.includes(worktree.worktreeStatus) && isWatched(worktree.path)) carried.set(normalizePath(worktree.path), worktree)
  }
  if (carried.size === 0) return fresh
  let isChanged = false
  const merged = new Map(
    [...fresh].map(
      ([project, worktrees]) =>
        [
          project,
          worktrees.map((worktree) => {
            const held = worktree.worktreeStatus === 'ready' ? carried.get(normalizePath(worktree.path)) : undefined
            if (!held) return worktree
            isChanged = true
            return { ...worktree, worktreeStatus: held.worktreeStatus, worktreeSource: held.worktreeSource }
          }),
        ] as const,
    ),
  )
  return isChanged ? merged : fresh
}

const comparedFields = [
  'path',
  'branch',
  'name',
  'label',
  'projectDirectory',
  'worktreeRoot',
  'headState',
  'worktreeStatus',
  'worktreeSource',
  'source',
  'isBeingSetUp',
] as const

export function sameWorktreeLists(one: WorktreesByProject, other: WorktreesByProject): boolean {
  return (
    one.size === other.size &&
    [...one].every(([project, worktrees]) => {
      const others = other.get(project)
      return (
        others?.length === worktrees.length &&
        worktrees.every((worktree, index) => {
          return comparedFields.every((field) => worktree[field] === others[index]![field])
        })
      )
    })
  )
}

// ---- choosing one

export type WorktreeOption = { value: string; label: string; kind: 'root' | 'worktree'; pending?: true }

type OptionSources = {
  projectRoot: string | null
  rootBranch?: string | null
  worktrees: readonly Pick<WorktreeRecord, 'path' | 'branch' | 'label'>[]
  /** A worktree whose setup still runs. */
  pendingBootstrapDirectory?: string | null
}

/** Where in a project a session can work: its root first, then its worktrees. */
export function buildWorktreeOptions({ projectRoot, rootBranch, worktrees, pendingBootstrapDirectory }: OptionSources): WorktreeOption[] {
  const root = normalizePath(projectRoot)
  const pending = normalizePath(pendingBootstrapDirectory)
  const options: WorktreeOption[] = root ? [{ value: root, label: rootBranch || pathBaseName(root), kind: 'root' }] : []
  for (const worktree of worktrees) {
    const path = normalizePath(worktree.path)
    if (path === root) continue
    const label = worktree.branch.trim() || worktree.label || pathBaseName(path)
    options.push({ value: path, label, kind: 'worktree', ...(path && path === pending && { pending: true as const }) })
  }
  return options
}
