/*
 * Finds the project, folder, branch and worktree to show for a session. `createPlacementResolver`
 * sets up the project finder and one empty map per project, and the function it answers fills
 * those maps as folders are asked for. Placements are kept as long as the resolver, so changed
 * projects, worktrees or branches need a new one.
 */
import { pickPathLabel } from '../../lib/path-maps'
import { normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import { createProjectFinder } from '../../sessions/projects/find-project'
import type { WorktreeRecord, WorktreesByProject } from '../../sessions/worktrees/worktree-records'
import type { SidebarProject } from './sidebar-group'

/** Where a session belongs, for lists that don't tell it by their headers. */
export type SessionPlacement = {
  projectId: string
  groupDirectory: string
  projectLabel: string
  branchLabel: string | null
  worktree: WorktreeRecord | null
}

export type PlacementSources = {
  projects: readonly SidebarProject[]
  availableWorktreesByProject: WorktreesByProject
  /** By directory. */
  gitBranches: ReadonlyMap<string, string>
  homeDirectory: string
}

/** `projectId`: the project that owns the session. Null when that, or the session's folder, is not known. */
export type ResolvePlacement = (session: SessionRecord, projectId: string) => SessionPlacement | null

/** Sessions of one folder and project get the same object. */
export function createPlacementResolver(sources: PlacementSources): ResolvePlacement {
  const { projects, availableWorktreesByProject, gitBranches, homeDirectory } = sources
  const finder = createProjectFinder(projects, availableWorktreesByProject, [])

  const place = (directory: string, project: SidebarProject): SessionPlacement => {
    const nearest = finder.find(directory)
    // A worktree counts only if it belongs to the project that owns the session. If the nearest
    // match is a worktree of another project, this is null.
    const worktree = nearest?.kind === 'worktree' && nearest.project.id === project.id ? nearest.worktree : null
    // `HEAD` is dropped below, since git gives that in place of a name when no branch is checked
    // out.
    const branch = pickPathLabel(directory, worktree && normalizePath(worktree.path), worktree?.branch, gitBranches)
    return {
      projectId: project.id,
      groupDirectory: directory,
      projectLabel: projectDisplayLabel(project, homeDirectory) || project.normalizedPath,
      branchLabel: branch && branch !== 'HEAD' ? branch : null,
      worktree,
    }
  }

  // One map per project, because the same folder can have another label and worktree under another
  // project.
  const known = new Map(projects.map((project) => [project.id, { project, placements: new Map<string, SessionPlacement>() }]))
  return ({ directory }, projectId) => {
    const entry = known.get(projectId)
    if (!entry || !directory) return null
    // Keyed by the directory as the session spells it, so a path is normalized only on a miss.
    if (!entry.placements.has(directory)) entry.placements.set(directory, place(normalizePath(directory), entry.project))
    return entry.placements.get(directory)!
  }
}
