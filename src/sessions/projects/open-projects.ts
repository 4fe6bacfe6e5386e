/*
 * Changes the project list and keeps the active project and the window's folder in step with it.
 * Paths are checked and normalized first, then new records go into the projects store, the first
 * of them becomes active and the directory store moves to its folder. Inside an editor the
 * workspace decides instead: adding asks the editor for the folder, while switching and closing do
 * nothing.
 */
import { normalizePath } from '../../lib/paths'
import { getRuntimeApis } from '../../runtime/apis'
import { captureRuntime } from '../../runtime/runtime-guard'
import { logDebug } from '../debug-log'
import { useDirectoryStore } from '../directories/directory-store'
import { discoverProjectIcon } from './project-icons'
import { createProject, type ProjectRecord } from './project-records'
import { areProjectsOfEditor, useProjectsStore } from './projects-store'
import { syncVSCodeWorkspaceFolders } from './synchronize-projects'

// Opening, closing and changing projects, where the window's folder goes along.

export type ProjectPathCheck = { ok: true; normalizedPath: string } | { ok: false; reason: string }

function validateProjectPath(path: unknown): ProjectPathCheck {
  if (typeof path !== 'string' || !path.trim()) return { ok: false, reason: 'Provide a directory path.' }
  const normalizedPath = normalizePath(path)
  // A path can have characters and still normalize to nothing, so the result is tested as well.
  return normalizedPath ? { ok: true, normalizedPath } : { ok: false, reason: 'Directory path cannot be empty.' }
}

// ---- opening

/** Answers the folder's project, which is active from now on. Null: there can't be one. */
export async function addProject(path: string, { label }: { label?: string } = {}): Promise<ProjectRecord | null> {
  const check = validateProjectPath(path)
  if (!check.ok) return null
  const { projects } = useProjectsStore.getState()
  const known = projects.find((project) => project.path === check.normalizedPath)
  // In an editor a known project is answered as it is, without being made active.
  if (areProjectsOfEditor) return known ?? addEditorFolder(check.normalizedPath)
  if (known) {
    setActiveProject(known.id)
    return useProjectsStore.getState().getActiveProject()
  }
  const project = createProject(check.normalizedPath, projects, label)
  logDebug('[ProjectsStore] Added project', project)
  openProjects([project])
  return project
}

/** Answers those that are new. The first of them is active from now on. */
export async function addProjects(paths: readonly string[]): Promise<ProjectRecord[]> {
  // The set merges paths that normalize to the same folder; refused paths drop out without
  // stopping the others.
  const folders = new Set(
    paths.flatMap((path) => {
      const check = validateProjectPath(path)
      return check.ok ? check.normalizedPath : []
    }),
  )
  const added: ProjectRecord[] = []
  if (areProjectsOfEditor) {
    for (const folder of folders) {
      const project = await addProject(folder)
      if (project) added.push(project)
    }
    return added
  }
  const { projects } = useProjectsStore.getState()
  const now = Date.now()
  for (const folder of folders) {
    // Each record is created against the stored list plus those made just before it in this call,
    // and all share one time.
    if (!projects.some(({ path }) => path === folder)) added.push(createProject(folder, [...projects, ...added], '', now))
  }
  // openProjects reads the first entry unconditionally, so an empty list must end here.
  if (added.length === 0) return added
  logDebug('[ProjectsStore] Added projects', added)
  openProjects(added)
  return added
}

/** The first of them becomes active. */
function openProjects(added: readonly ProjectRecord[]): void {
  useProjectsStore
    .getState()
    .editProjects((projects) => [...projects, ...added.filter(({ id }) => !projects.some((project) => project.id === id))], {
      activeProjectId: added[0]!.id,
    })
  useDirectoryStore.getState().setDirectory(added[0]!.path)
  for (const { id } of added) void discoverProjectIcon(id)
}

async function addEditorFolder(path: string): Promise<ProjectRecord | null> {
  // Taken before the wait: if the runtime has changed by the time the editor answers, its folders
  // are dropped and the result is null, as it is without an editor API or after an error.
  const runtime = captureRuntime()
  try {
    const folders = await getRuntimeApis()?.vscode?.addWorkspaceFolder(path)
    return folders && runtime.isCurrent() ? syncVSCodeWorkspaceFolders(folders, path) : null
  } catch {
    return null
  }
}

// ---- changing to another one

/** Also moves the window to the project's folder. */
export function setActiveProject(projectId: string): void {
  const { projects, activeProjectId, setActiveProjectIdOnly } = useProjectsStore.getState()
  const project = projects.find(({ id }) => id === projectId)
  // Choosing the project that is already active does nothing, so it does not bring the window back
  // to that project's folder either.
  if (areProjectsOfEditor || !project || projectId === activeProjectId) return
  setActiveProjectIdOnly(projectId)
  useDirectoryStore.getState().setDirectory(project.path)
}

// ---- closing

/** Takes a project off the list. Its folder stays as it is. */
export function removeProject(projectId: string): void {
  const { projects, activeProjectId, manualProjectOrder, editProjects } = useProjectsStore.getState()
  const removed = projects.find(({ id }) => id === projectId)
  if (areProjectsOfEditor || !removed) return
  // The successor is the first other project in the list, not the neighbour: with A, B, C, closing
  // the active C leads to A, and closing A leads to B.
  const next = projects.find(({ id }) => id !== projectId)
  editProjects((list) => list.filter(({ id }) => id !== projectId), {
    activeProjectId: activeProjectId === projectId ? (next?.id ?? null) : activeProjectId,
    manualProjectOrder: manualProjectOrder.filter((id) => id !== projectId),
  })

  // The window's folder moves only when the active project was closed.
  if (activeProjectId !== projectId) return
  // Read anew, as the state taken above is from before the edit. With no project left, the window
  // goes to the directory for that case.
  const active = useProjectsStore.getState().getActiveProject()
  if (active) useDirectoryStore.getState().setDirectory(active.path)
  else void useDirectoryStore.getState().goToNoProjectDirectory()
}
