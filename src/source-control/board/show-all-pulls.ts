/*
 * Opens the board on the pull requests of a folder's project, by setting what the board starts
 * from before it is shown.
 */
import { normalizePath } from '../../lib/paths'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { rememberKind } from '../browser/use-browser'
import { forgetBoardPlaces, useBoardStore } from './board-store'

/** The pull requests of the project that a folder belongs to. */
export function showAllPulls(directory: string): void {
  const { projects } = useProjectsStore.getState()
  const project = findProjectForDirectory(
    projects,
    useSessionUiStore.getState().availableWorktreesByProject,
    normalizePath(directory),
  )?.project
  // The old places go first, or the list's memory could bring back where somebody was.
  forgetBoardPlaces()
  rememberKind('pull')
  // Where no project is found, null makes the board fall back to the chat's active one.
  useBoardStore.setState({ source: 'repository', projectId: project?.id ?? null })
  useUIStore.getState().setSourceBoardOpen(true)
}
