import type { UsageStats, UsageSum } from '../../contract/usage'
import { groupBy } from '../../lib/collections'
import { isPathWithin, normalizePath } from '../../lib/paths'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import type { SessionSpace } from '../../sessions/spaces/session-spaces'
import type { WorktreesByProject } from '../../sessions/worktrees/worktree-records'
import { addUsage } from './figures'
import type { UsageScope } from './usage-stats-store'

type Projects = { projects: readonly ProjectRecord[]; worktreesByProject: WorktreesByProject }
type Places = Projects & { spaces: readonly SessionSpace[] }

/** The folders of a project: its own, its isolated spaces, and its places in worktrees. Other projects within them count for themselves. */
export function scopeOfProject({ path }: ProjectRecord, { projects, worktreesByProject, spaces }: Places): NonNullable<UsageScope> {
  const own = normalizePath(path)
  const worktrees = [...worktreesByProject.values()].flat().flatMap((worktree) => [worktree.path, ...Object.values(worktree.places ?? {})])
  const known = [...new Set([...projects.map((project) => project.path), ...spaces.map(({ directory }) => directory), ...worktrees])]
  const isOwn = (folder: string) => normalizePath(findProjectForDirectory(projects, worktreesByProject, folder)?.project.path) === own
  const directories = known.filter(isOwn)
  const except = known.filter((folder) => !isOwn(folder) && directories.some((directory) => isPathWithin(folder, directory)))
  return { directories, except }
}

/** `project` null: these sessions belong to none that is open. */
type ProjectUsage = UsageSum & { directory: string; project: ProjectRecord | null }

export function sumByProject(folders: UsageStats['folders'], { projects, worktreesByProject }: Projects): ProjectUsage[] {
  const owned = folders.map((folder) => {
    return { folder, project: findProjectForDirectory(projects, worktreesByProject, folder.directory)?.project ?? null }
  })
  return [...groupBy(owned, ({ folder, project }) => project?.path ?? folder.directory)].map(([directory, group]) => {
    return { directory, project: group[0]!.project, ...addUsage(group.map(({ folder }) => folder)) }
  })
}
