import { create } from 'zustand'
import { isVSCodeWebView } from '../../runtime/platform'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { keepIfSame } from '../../sync/same-content'
import { readEditorWorkspaceFolders } from './editor-folders'
import { projectsFromWorkspaceFolders } from './editor-projects'
import { normalizeProject, type ProjectRecord } from './project-records'
import { describeProjectChanges, saveProjectChanges, sendUnsavedChanges, withUnsavedChanges } from './save-projects'
import { readStoredProjects, type StoredProjects, writeStoredProjects } from './stored-projects'

export type { ProjectRecord } from './project-records'

export type ProjectsState = StoredProjects & {
  /** The settings of this server have told the projects. */
  hasServerSnapshot: boolean
  /** The last reading of the settings failed. */
  serverSnapshotFailed: boolean
}

/** Null and a blank text take a value away; a label always stays. */
export type ProjectMetaPatch = Partial<
  Record<'label' | 'icon' | 'color' | 'iconBackground' | 'defaultAgent' | 'defaultModel' | 'defaultVariant', string | null>
>

type ProjectsEdit = (projects: readonly ProjectRecord[]) => readonly ProjectRecord[]

export type ServerProjects = {
  projects: readonly ProjectRecord[]
  activeProjectId: string | null
  /** The window follows the server's choice also when its own active project is still there. */
  adoptActiveProject: boolean
}

type ProjectsActions = {
  getActiveProject(): ProjectRecord | null
  /** Makes a project active and leaves the window's folder alone: whoever shows something of the project moves it. */
  setActiveProjectIdOnly(projectId: string): void
  updateProjectMeta(projectId: string, patch: ProjectMetaPatch): void
  /** Changes the list as the user wishes, here and on the server. */
  editProjects(edit: ProjectsEdit, change?: Partial<Pick<ProjectsState, 'activeProjectId' | 'manualProjectOrder'>>): void
  adoptServerProjects(told: ServerProjects): void
  resetForRuntimeSwitch(): void
}

/** The projects of an editor's window are the folders of its workspace: only the editor changes them. */
export const areProjectsOfEditor = isVSCodeWebView()

/**
 * The folders that the user works in. The list belongs to the server's settings, so that every window shows the same one.
 * What also moves the window to another folder stands in open-projects.ts.
 */
export const useProjectsStore = create<ProjectsState & ProjectsActions>()((set, get) => {
  const change = (next: Partial<StoredProjects>) => {
    const before = get()
    set(next)
    writeStoredProjects(get())
    saveProjectChanges(describeProjectChanges(before, get()), get)
  }

  return {
    ...readInitialProjects(),
    hasServerSnapshot: false,
    serverSnapshotFailed: false,

    getActiveProject() {
      const { projects, activeProjectId } = get()
      return projects.find(({ id }) => id === activeProjectId) ?? null
    },

    setActiveProjectIdOnly(projectId) {
      const { projects, activeProjectId, editProjects } = get()
      if (projectId === activeProjectId || !projects.some(({ id }) => id === projectId)) return
      const lastOpenedAt = Date.now()
      editProjects((list) => list.map((entry) => (entry.id === projectId ? { ...entry, lastOpenedAt } : entry)), {
        activeProjectId: projectId,
      })
    },

    updateProjectMeta(projectId, patch) {
      const given = Object.entries(patch).filter(([field, value]) => value !== undefined && (field !== 'label' || value?.trim()))
      const changed = Object.fromEntries(given)
      get().editProjects((projects) =>
        projects.map((project) => {
          return project.id === projectId ? normalizeProject({ ...project, ...changed })! : project
        }),
      )
    },

    editProjects(edit, more) {
      if (!areProjectsOfEditor) change({ projects: edit(get().projects), ...more })
    },

    adoptServerProjects(told) {
      if (areProjectsOfEditor) return
      const held = get()
      const list = withUnsavedChanges(told)
      const projects = keepSameProjects(held.projects, list.projects)
      const isListed = (projectId: string | null) => projects.some(({ id }) => id === projectId)
      const keepsActive = !told.adoptActiveProject && isListed(held.activeProjectId)
      const activeProjectId = keepsActive ? held.activeProjectId : list.activeProjectId
      const isSame = projects === held.projects && activeProjectId === held.activeProjectId
      const manualProjectOrder = isSame ? held.manualProjectOrder : held.manualProjectOrder.filter(isListed)
      set({ projects, activeProjectId, manualProjectOrder, hasServerSnapshot: true, serverSnapshotFailed: false })
      if (!isSame) writeStoredProjects(get())
      void sendUnsavedChanges(get)
    },

    resetForRuntimeSwitch() {
      set({ ...(areProjectsOfEditor ? {} : readStoredProjects()), hasServerSnapshot: false, serverSnapshotFailed: false })
    },
  }
})

/** On a first visit they come late. Until then, what belongs to them keeps its place. */
export function areProjectsAwaited({ projects, hasServerSnapshot }: ProjectsState): boolean {
  return projects.length === 0 && !hasServerSnapshot && !areProjectsOfEditor
}

function readInitialProjects(): StoredProjects {
  if (!areProjectsOfEditor) return readStoredProjects()
  const known = projectsFromWorkspaceFolders(readEditorWorkspaceFolders() ?? [], [], null)
  return { projects: known?.projects ?? [], activeProjectId: known?.activeProjectId ?? null, manualProjectOrder: [] }
}

/** What did not change stays the same object. */
function keepSameProjects(held: readonly ProjectRecord[], next: readonly ProjectRecord[]): readonly ProjectRecord[] {
  const known = new Map(held.map((project) => [project.id, project]))
  const kept = next.map((project) => keepIfSame(known.get(project.id), project))
  return kept.length === held.length && kept.every((project, index) => project === held[index]) ? held : kept
}

registerRuntimeReset('caches', () => useProjectsStore.getState().resetForRuntimeSwitch())
