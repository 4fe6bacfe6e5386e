/*
 * Decides which folders belong to which project, in both directions: from a project to the folders
 * to ask for, and from reported folders to sums per project. Both ways first replace a deleted
 * space's folder by its project's directory and then look up the project, so that filter and
 * breakdown follow the same ownership.
 */
import type { DeletedSpaces } from '../../contract/deleted-spaces'
import { spaceDirectory, spaceIdOfDirectory } from '../../contract/space-folders'
import type { UsageStats, UsageSum } from '../../contract/usage'
import { groupBy } from '../../lib/collections'
import { isPathWithin, normalizePath } from '../../lib/paths'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import type { SessionSpace } from '../../sessions/spaces/session-spaces'
import { listFoldersIn, type WorktreesByProject } from '../../sessions/worktrees/worktree-records'
import { addUsage } from './figures'
import type { UsageScope } from './usage-stats-store'

type Projects = { projects: readonly ProjectRecord[]; worktreesByProject: WorktreesByProject; deletedSpaces: DeletedSpaces }
/**
 * Only the scope needs the live spaces; summing starts from the folders that the stats already
 * name.
 */
type Places = Projects & { spaces: readonly SessionSpace[] }

/** What was used in an isolated space that has gone is still its project's. */
function homeOf(directory: string, deletedSpaces: DeletedSpaces): string {
  // A folder that is no space has a null id, and a space that wasn't deleted has no record; both
  // fall through to the directory itself.
  const id = spaceIdOfDirectory(directory)
  return (id !== null && deletedSpaces[spaceDirectory(id)]?.projectDirectory) || directory
}

/** The folders of a project: its own, its isolated spaces, and its places in worktrees. Other projects within them count for themselves. */
export function scopeOfProject(
  { path }: ProjectRecord,
  { projects, worktreesByProject, spaces, deletedSpaces }: Places,
): NonNullable<UsageScope> {
  const own = normalizePath(path)
  const worktrees = [...worktreesByProject.values()].flat().flatMap(listFoldersIn)
  const spaceFolders = [...spaces.map(({ directory }) => directory), ...Object.keys(deletedSpaces)]
  // Candidates from all projects, not just this one, since the foreign ones are needed for
  // `except`. The set drops paths that are spelled the same.
  const known = [...new Set([...projects.map((project) => project.path), ...spaceFolders, ...worktrees])]
  const isOwn = (folder: string) => {
    return normalizePath(findProjectForDirectory(projects, worktreesByProject, homeOf(folder, deletedSpaces))?.project.path) === own
  }
  const directories = known.filter(isOwn)
  // With projects at /a and /a/b, and each folder found to be its own project's, the scope of /a
  // is `directories` [/a] and `except` [/a/b]. Foreign folders outside /a are left out of both
  // lists.
  const except = known.filter((folder) => !isOwn(folder) && directories.some((directory) => isPathWithin(folder, directory)))
  return { directories, except }
}

/** `project` null: these sessions belong to none that is open. */
type ProjectUsage = UsageSum & { directory: string; project: ProjectRecord | null }

/**
 * Folders with the same owner are added into one entry, whose `directory` is the project's path,
 * or the home folder if no project was found.
 */
export function sumByProject(folders: UsageStats['folders'], { projects, worktreesByProject, deletedSpaces }: Projects): ProjectUsage[] {
  const owned = folders.map((folder) => {
    const home = homeOf(folder.directory, deletedSpaces)
    return { folder, home, project: findProjectForDirectory(projects, worktreesByProject, home)?.project ?? null }
  })
  return [...groupBy(owned, ({ home, project }) => project?.path ?? home)].map(([directory, group]) => {
    return { directory, project: group[0]!.project, ...addUsage(group.map(({ folder }) => folder)) }
  })
}
