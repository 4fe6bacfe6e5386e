import { isPathWithin, normalizePath } from '../../lib/paths'
import type { ProjectRecord } from './project-records'
import { useSessionSpaces } from '../spaces/session-spaces'
import type { WorktreesByProject } from '../worktrees/worktree-records'

export type OwningProject<Project> = {
  project: Project
  /** 0 when the folder lies in the project itself and not in one of its worktrees. */
  matchedWorktreePathLength: number
}

/**
 * The project that a folder belongs to: the one whose root, worktree or isolated space contains it, and lies nearest. A project
 * counts before a worktree in the same place.
 */
export function findProjectForDirectory<Project extends Pick<ProjectRecord, 'path'>>(
  projects: readonly Project[],
  worktreesByProject: WorktreesByProject,
  directory: string | null | undefined,
): OwningProject<Project> | null {
  const folder = normalizePath(directory)
  if (!folder) return null
  let nearest: OwningProject<Project> | null = null
  let length = 0
  const offer = (path: string, isWorktree: boolean, findProject: () => Project | undefined) => {
    if (path.length <= length || !isPathWithin(folder, path)) return
    const project = findProject()
    if (!project) return
    length = path.length
    nearest = { project, matchedWorktreePathLength: isWorktree ? length : 0 }
  }

  for (const project of projects) offer(normalizePath(project.path), false, () => project)
  for (const [key, worktrees] of worktreesByProject) {
    for (const { path, projectDirectory } of worktrees) {
      offer(normalizePath(path), true, () => findByPath(projects, projectDirectory) ?? findByPath(projects, key))
    }
  }
  for (const space of useSessionSpaces.getState().spaces) offer(space.directory, true, () => findByPath(projects, space.projectDirectory))
  return nearest
}

function findByPath<Project extends Pick<ProjectRecord, 'path'>>(projects: readonly Project[], path: string): Project | undefined {
  const root = normalizePath(path)
  return projects.find((project) => normalizePath(project.path) === root)
}
