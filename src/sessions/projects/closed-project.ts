import { spaceIdOfDirectory } from '../../contract/space-folders'
import { normalizeCandidatePath, resolvePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { GlobalSyncState } from '../../sync/global-sync-state'
import { isInChatDirectory } from '../directories/chat-directories'
import { findSessionProjectRoot } from '../directories/session-project'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useSessionUiStore } from '../session-ui-store'
import { resolveProjectDirectory } from '../worktrees/worktree-server'
import { findProjectForDirectory } from './find-project'
import { discoverProjectIcon } from './project-icons'
import { createProject, type ProjectRecord } from './project-records'
import { areProjectsOfEditor, useProjectsStore } from './projects-store'

/** The root of the project that a session would need to show in the sidebar. Null when it shows already, as chats always do. */
export async function findClosedProject(session: SessionRecord): Promise<string | null> {
  const directory = resolveSessionDirectory(session)
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const isShown = (folder: string | null) => {
    return findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, folder) !== null
  }
  // The folder of an isolated space is no project, and must never become one.
  if (!directory || spaceIdOfDirectory(directory) || isShown(directory) || areProjectsOfEditor || isInChatDirectory(directory)) return null
  const known = normalizeCandidatePath(GlobalSyncState.getState().projects.find(({ id }) => id === session.projectID)?.worktree)
  // A project may be a folder of its repository. Sessions begin there, also in worktrees.
  const root =
    known && known !== '/' ? resolvePath(known, session.subpath) : await resolveProjectDirectory(directory).catch(() => directory)
  // A worktree that is gone is none of any project, though its own may be open: the repository, or a folder of it.
  return isShown(root) || findSessionProjectRoot(session) ? null : root
}

/** Puts the project on the list without going there. */
export function reopenProject(path: string): ProjectRecord {
  const { projects, editProjects } = useProjectsStore.getState()
  const project = createProject(path, projects)
  editProjects((list) => (list.some(({ id }) => id === project.id) ? list : [...list, project]))
  void discoverProjectIcon(project.id)
  return project
}
