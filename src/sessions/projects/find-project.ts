import { normalizePath, parentDirectory, pathComparisonKey } from '../../lib/paths'
import type { ProjectRecord } from './project-records'
import { type SessionSpace, useSessionSpaces } from '../spaces/session-spaces'
import { useRealFolders } from './real-folders'
import type { WorktreeRecord, WorktreesByProject } from '../worktrees/worktree-records'

// Which project a folder belongs to. Whoever asks that, asks here.

type AnyProject = Pick<ProjectRecord, 'path'>

/** A folder in which a project's sessions work, with all below it. */
export type ProjectPlace<Project> = {
  project: Project
  /** The top of the project, of the worktree or of the isolated space. */
  scopeDirectory: string
} & ({ kind: 'project' } | { kind: 'worktree'; worktree: WorktreeRecord } | { kind: 'space'; spaceId: string })

export type ProjectFinder<Project> = {
  /** The nearest place around a folder. */
  find(directory: string | null | undefined): ProjectPlace<Project> | null
  /** The project with this very folder. */
  findByPath(path: string | null | undefined): Project | undefined
  /** How many folders had to be looked at. */
  countLookups(): number
}

type Space = Pick<SessionSpace, 'id' | 'directory' | 'projectDirectory'>

/**
 * A project has its own folder, also where a link leads to it, its isolated spaces, and the same place in each worktree of its repository.
 * A place of several is with the project that the worktree was made for, else with the one that lists it, as is what else is in a
 * worktree. A project's own folder comes before a place of another one.
 */
export function createProjectFinder<Project extends AnyProject>(
  projects: readonly Project[],
  worktreesByProject: WorktreesByProject,
  spaces: readonly Space[],
  { folders: realFolders } = useRealFolders.getState(),
): ProjectFinder<Project> {
  const places = new Map<string, ProjectPlace<Project>>()
  const offer = (folder: string, place: ProjectPlace<Project>) => {
    const key = pathComparisonKey(folder)
    if (key && !places.has(key)) places.set(key, place)
  }
  const ownFolders = projects.map((project) => [project, normalizePath(project.path)] as const)
  for (const [project, path] of ownFolders) offer(path, { kind: 'project', project, scopeDirectory: path })
  for (const [project, path] of ownFolders) offer(realFolders[path] ?? '', { kind: 'project', project, scopeDirectory: path })
  const findByPath = (path: string | null | undefined) => {
    const place = places.get(pathComparisonKey(path))
    return place?.kind === 'project' ? place.project : undefined
  }

  for (const { id, directory, projectDirectory } of spaces) {
    const project = findByPath(projectDirectory)
    if (project) offer(directory, { kind: 'space', spaceId: id, project, scopeDirectory: normalizePath(directory) })
  }
  // Of two lists with the same worktree that of the inner project counts.
  const lists = [...worktreesByProject].sort(([one], [other]) => other.length - one.length)
  for (const [key, list] of lists)
    for (const worktree of list) {
      const { path, projectDirectory, places = {}, madeFor } = worktree
      const offerIn = (folder: string | undefined, project: Project | undefined) => {
        if (folder && project) offer(folder, { kind: 'worktree', worktree, project, scopeDirectory: normalizePath(path) })
      }
      const lister = findByPath(key) ?? findByPath(projectDirectory)
      if (madeFor) offerIn(places[madeFor], findByPath(madeFor))
      offerIn(lister && places[normalizePath(lister.path)], lister)
      for (const [project, folder] of Object.entries(places)) offerIn(folder, findByPath(project))
      offerIn(path, lister)
    }

  /** What was seen on the way up need not be looked at again. */
  const known = new Map<string, ProjectPlace<Project> | null>()
  const find = (directory: string | null | undefined) => {
    const visited: string[] = []
    let place: ProjectPlace<Project> | null = null
    for (let folder: string | null = pathComparisonKey(directory); folder; folder = parentDirectory(folder)) {
      const held = known.get(folder)
      place = held ?? places.get(folder) ?? null
      if (held !== undefined) break
      visited.push(folder)
      if (place) break
    }
    for (const folder of visited) known.set(folder, place)
    return place
  }
  return { find, findByPath, countLookups: () => known.size }
}

type Sources = Required<Parameters<typeof createProjectFinder<AnyProject>>>

/** Lists ask for each of their sessions. */
let latest: { sources: Sources; finder: ProjectFinder<AnyProject> } | null = null

/** Null: the folder belongs to no project that is open. */
export function findProjectForDirectory<Project extends AnyProject>(
  projects: readonly Project[],
  worktreesByProject: WorktreesByProject,
  directory: string | null | undefined,
): ProjectPlace<Project> | null {
  const sources: Sources = [projects, worktreesByProject, useSessionSpaces.getState().spaces, useRealFolders.getState()]
  if (!latest || sources.some((source, index) => source !== latest!.sources[index])) {
    latest = { sources, finder: createProjectFinder(...sources) }
  }
  return latest.finder.find(directory) as ProjectPlace<Project> | null
}
