import { useMemo } from 'react'
import { normalizePath } from '../lib/paths'
import { isVSCodeWebView } from '../runtime/platform'
import { useProjectsStore, type ProjectRecord } from '../sessions/projects/projects-store'
import { moveItem } from '../shell/move-item'
import { useSessionDisplayModeStore, type SessionDisplayModeState } from '../shell/session-display-mode-store'
import { sortProjectsForSidebar, type ProjectSortOrder } from './model/project-order'
import type { SidebarProject } from './model/sidebar-group'

// The projects as the sidebar lists them.

export function selectViewMode({ sidebarViewMode }: SessionDisplayModeState): SessionDisplayModeState['sidebarViewMode'] {
  return isVSCodeWebView() ? 'projects' : sidebarViewMode
}

export function selectProjectSortOrder(state: SessionDisplayModeState): ProjectSortOrder {
  return selectViewMode(state) === 'timeline' ? 'manual' : state.projectSortOrder
}

/** A project that did not change keeps its section. */
const converted = new WeakMap<ProjectRecord, SidebarProject>()

function toSidebarProject(record: ProjectRecord): SidebarProject {
  const project = converted.get(record) ?? { ...record, normalizedPath: normalizePath(record.path) }
  converted.set(record, project)
  return project
}

export function useSidebarProjects(): readonly SidebarProject[] {
  const projects = useProjectsStore((state) => state.projects)
  const manualOrder = useProjectsStore((state) => state.manualProjectOrder)
  const order = useSessionDisplayModeStore(selectProjectSortOrder)
  return useMemo(() => {
    return sortProjectsForSidebar(projects.map(toSidebarProject).filter(({ normalizedPath }) => normalizedPath), order, manualOrder)
  }, [projects, order, manualOrder])
}

/** The ids in the order that the user gave them. It is not always that of the store's list, which other devices change, too. */
export function readManualProjectOrder(): string[] {
  const { projects, manualProjectOrder } = useProjectsStore.getState()
  return sortProjectsForSidebar(projects, 'manual', manualProjectOrder).map(({ id }) => id)
}

/** Puts a project in the place of another one. */
export function moveProject(projectId: string, targetId: string | undefined): void {
  const order = readManualProjectOrder()
  const manualProjectOrder = moveItem(order, order.indexOf(projectId), order.indexOf(targetId ?? ''))
  if (manualProjectOrder === order) return
  const { editProjects } = useProjectsStore.getState()
  editProjects((projects) => sortProjectsForSidebar(projects, 'manual', manualProjectOrder), { manualProjectOrder })
}
