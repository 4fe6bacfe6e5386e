import { logDebug } from '../debug-log'
import { useDirectoryStore } from '../directories/directory-store'
import type { EditorFolder } from './editor-folders'
import { projectsFromWorkspaceFolders } from './editor-projects'
import { useSessionUiStore } from '../session-ui-store'
import { normalizeProjects, type ProjectRecord } from './project-records'
import { areProjectsOfEditor, useProjectsStore } from './projects-store'

/** Another device may have opened another project since, or closed this one: whoever reads or writes here goes on. */
export function isProjectInUse(): boolean {
  const { currentSessionId, newSessionDraft } = useSessionUiStore.getState()
  return currentSessionId !== null || (newSessionDraft.open && newSessionDraft.target === 'project')
}

/** Takes over the projects of a settings record; with `adoptActiveProject` also the active one, and its folder. */
export function synchronizeFromSettings(
  settings: { projects?: unknown; activeProjectId?: unknown },
  { adoptActiveProject = true } = {},
): void {
  if (areProjectsOfEditor) return
  const { activeProjectId: left, adoptServerProjects } = useProjectsStore.getState()
  adoptServerProjects({
    projects: normalizeProjects(settings.projects),
    activeProjectId: (typeof settings.activeProjectId === 'string' && settings.activeProjectId.trim()) || null,
    adoptActiveProject,
  })
  const active = useProjectsStore.getState().getActiveProject()
  if (active && active.id !== left && !isProjectInUse()) useDirectoryStore.getState().setDirectory(active.path)
}

/** The editor opened or closed folders, or shows another one. Answers the project of the one it shows. */
export function syncVSCodeWorkspaceFolders(folders: readonly EditorFolder[], activePath?: string): ProjectRecord | null {
  if (!areProjectsOfEditor) return null
  const { projects: held, activeProjectId, getActiveProject } = useProjectsStore.getState()
  const workspace = projectsFromWorkspaceFolders(folders, held, activePath ?? getActiveProject()?.path)
  logDebug('[Morvalen][VSCode][projects] Using workspace projects', workspace?.projects)
  if (!workspace) {
    if (held.length > 0) useProjectsStore.setState({ projects: [], activeProjectId: null })
    return null
  }
  const isSame = workspace.projects.length === held.length && workspace.projects.every((project, index) => project === held[index])
  if (!isSame || workspace.activeProjectId !== activeProjectId) useProjectsStore.setState(workspace)
  const active = useProjectsStore.getState().getActiveProject()
  if (active) useDirectoryStore.getState().setDirectory(active.path)
  return active
}
