import { useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { normalizePath } from '../lib/paths'
import { isVSCodeWebView } from '../runtime/platform'
import { useProjectsStore, type ProjectRecord } from '../sessions/projects/projects-store'
import { moveItem } from '../shell/move-item'
import { useSessionDisplayModeStore, type SessionDisplayModeState } from '../shell/session-display-mode-store'
import { keepIfSame } from '../sync/same-content'
import { sortProjectsForSidebar, type ProjectSortOrder } from './model/project-order'
import type { SidebarProject } from './model/sidebar-group'

// The projects as the sidebar lists them.

export function selectViewMode({ sidebarViewMode }: SessionDisplayModeState): SessionDisplayModeState['sidebarViewMode'] {
  return isVSCodeWebView() ? 'projects' : sidebarViewMode
}

export function selectProjectSortOrder(state: SessionDisplayModeState): ProjectSortOrder {
  return selectViewMode(state) === 'timeline' ? 'manual' : state.projectSortOrder
}

/** By id. A project in which nothing changed that shows keeps its section. */
const converted = new Map<string, SidebarProject>()

function toSidebarProject({ lastOpenedAt: _, ...record }: ProjectRecord): SidebarProject {
  const project = keepIfSame(converted.get(record.id), { ...record, normalizedPath: normalizePath(record.path) })
  converted.set(record.id, project)
  return project
}

/** `isInUse`: somebody points at the list. No project may slip away then because work began in another one. */
export function useSidebarProjects(isInUse = false): readonly SidebarProject[] {
  const order = useSessionDisplayModeStore(selectProjectSortOrder)
  const [held, setHeld] = useState<readonly ProjectRecord[] | null>(null)
  if (isInUse !== (held !== null)) setHeld(isInUse ? useProjectsStore.getState().projects : null)
  const heldTimes = useMemo(() => new Map(held?.map(({ id, lastOpenedAt }) => [id, lastOpenedAt])), [held])
  return useProjectsStore(
    useShallow(({ projects, manualProjectOrder }) => {
      const timed = projects.map((project) =>
        heldTimes.has(project.id) ? { ...project, lastOpenedAt: heldTimes.get(project.id) } : project,
      )
      return sortProjectsForSidebar(timed, order, manualProjectOrder)
        .map(toSidebarProject)
        .filter(({ normalizedPath }) => normalizedPath)
    }),
  )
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
