import { isPathWithin, normalizePath, pathBaseName } from '../../lib/paths'
import { isSameContent } from '../../sync/same-content'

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
  /** Where the project lies in it whose list this is. Missing when that is the worktree itself. */
  folder?: string
  /** By the paths of the repository's projects: where each lies in it. */
  places?: Readonly<Record<string, string>>
  /** The path of the project that it was made for. A place that others have there, too, is with that. */
  madeFor?: string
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

/** Where sessions of the project work that has the worktree in its list. */
export function folderInWorktree({ path, folder }: Pick<WorktreeMetadata, 'path' | 'folder'>): string {
  return normalizePath(folder) || normalizePath(path)
}

/** The worktree itself, and where the projects of its repository lie in it: new sessions begin there. */
export function listFoldersIn({ path, places = {} }: Pick<WorktreeMetadata, 'path' | 'places'>): string[] {
  return [...new Set([path, ...Object.values(places)].map(normalizePath))]
}

/**
 * By normalised project path, one list for each repository: each worktree shows once. What a single project has is told by
 * `listWorktreesOf`, which project a folder belongs to by `findProjectForDirectory`.
 */
export type WorktreesByProject = ReadonlyMap<string, readonly WorktreeRecord[]>

/** Every worktree in which the project has a place, whichever project shows it. */
export function listWorktreesOf(worktreesByProject: WorktreesByProject, projectPath: string | null | undefined): WorktreeRecord[] {
  const project = normalizePath(projectPath)
  return [...worktreesByProject].flatMap(([key, worktrees]) =>
    worktrees.flatMap((worktree) => {
      const folder = worktree.places?.[project] ?? (key === project ? worktree.path : undefined)
      return folder ? [{ ...worktree, folder }] : []
    }),
  )
}

// ---- the worktrees of all projects

/** What git says of a project's folder. Links are resolved. */
export type ProjectCheckouts = {
  /** The main checkout of the repository. */
  repository: string
  /** The checkout that the folder lies in, and the folder itself. */
  root: string
  folder: string
  /** Its place in the main checkout, or the nearest above that is there. */
  folderInMain: string
  /** All others but the main one. */
  worktrees: readonly WorktreeRecord[]
}

/**
 * Projects of one repository all find the same worktrees: they stay with the main checkout, or with the folder around a bare repository,
 * else with the first of the projects. Worktrees in which somebody has opened a project are left out.
 */
export function groupWorktreesByProject(
  projects: readonly { path: string }[],
  found: ReadonlyMap<string, ProjectCheckouts>,
): WorktreesByProject {
  const paths = [...new Set(projects.map(({ path }) => normalizePath(path)))].filter(Boolean)
  const members = paths.flatMap((path) => {
    const checkouts = found.get(path)
    return checkouts ? [{ path, ...checkouts }] : []
  })
  const grouped = new Map<string, WorktreeRecord[]>()
  for (const repository of new Set(members.map((member) => member.repository))) {
    const own = members.filter((member) => member.repository === repository)
    const owner = own.find(({ folder }) => isPathWithin(repository, folder)) ?? own[0]!
    const isTaken = (path: string) => own.some(({ root }) => root === path) || paths.some((project) => isPathWithin(path, project))
    const placesIn = (path: string) =>
      Object.fromEntries(
        own.flatMap((member) => {
          const worktree = member.worktrees.find((each) => each.path === path)
          return worktree ? [[member.path, folderInWorktree(worktree)]] : []
        }),
      )
    const all = own.flatMap(({ worktrees }) => worktrees)
    const shown = owner.worktrees
      .filter(({ path }) => !isTaken(path))
      .map((worktree) => {
        const { madeFor } = all.find((each) => each.path === worktree.path && each.madeFor) ?? worktree
        return { ...worktree, places: placesIn(worktree.path), ...(madeFor && { madeFor }) }
      })
    if (shown.length > 0) grouped.set(owner.path, shown)
  }
  return grouped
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
  'madeFor',
] as const

export function sameWorktreeLists(one: WorktreesByProject, other: WorktreesByProject): boolean {
  return (
    one.size === other.size &&
    [...one].every(([project, worktrees]) => {
      const others = other.get(project)
      return (
        others?.length === worktrees.length &&
        worktrees.every((worktree, index) => {
          const held = others[index]!
          return comparedFields.every((field) => worktree[field] === held[field]) && isSameContent(worktree.places, held.places)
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
  worktrees: readonly Pick<WorktreeRecord, 'path' | 'folder' | 'branch' | 'label'>[]
  /** A worktree whose setup still runs. */
  pendingBootstrapDirectory?: string | null
}

/** Where in a project a session can work: its root first, then its worktrees. */
export function buildWorktreeOptions({ projectRoot, rootBranch, worktrees, pendingBootstrapDirectory }: OptionSources): WorktreeOption[] {
  const root = normalizePath(projectRoot)
  const pending = normalizePath(pendingBootstrapDirectory)
  const options: WorktreeOption[] = root ? [{ value: root, label: rootBranch || pathBaseName(root), kind: 'root' }] : []
  for (const worktree of worktrees) {
    const path = folderInWorktree(worktree)
    if (path === root) continue
    const label = worktree.branch.trim() || worktree.label || pathBaseName(worktree.path)
    options.push({ value: path, label, kind: 'worktree', ...(path && path === pending && { pending: true as const }) })
  }
  return options
}
