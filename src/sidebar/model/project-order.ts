/*
 * Sorts a copy of the projects by name, date or the user's own order.
 */
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import type { SessionDisplayModeState } from '../../shell/session-display-mode-store'
import type { SidebarProject } from './sidebar-group'

export type ProjectSortOrder = SessionDisplayModeState['projectSortOrder']

/** Projects that compare equal keep their order. */
export function sortProjectsForSidebar<Project extends Omit<SidebarProject, 'normalizedPath'>>(
  projects: readonly Project[],
  order: ProjectSortOrder,
  manualOrder: readonly string[],
): Project[] {
  const byName = (one: Project, other: Project) => {
    // Numbers compare by value, so "app 2" comes before "app 10"; case and accents make no
    // difference.
    return projectDisplayLabel(one)!.localeCompare(projectDisplayLabel(other)!, undefined, { numeric: true, sensitivity: 'base' })
  }
  // Projects missing from the manual order share the place after its end: with two ids listed,
  // they all get 2.
  const positionOf = ({ id }: Project) => (manualOrder.includes(id) ? manualOrder.indexOf(id) : manualOrder.length)
  const comparisons: Record<ProjectSortOrder, typeof byName> = {
    'a-z': byName,
    'z-a': (one, other) => byName(other, one),
    'date-added': (one, other) => (other.addedAt ?? 0) - (one.addedAt ?? 0),
    // A project that was never opened counts as 0 and so comes last.
    recent: (one, other) => (other.lastOpenedAt ?? 0) - (one.lastOpenedAt ?? 0),
    manual: (one, other) => positionOf(one) - positionOf(other),
  }
  return projects.toSorted(comparisons[order])
}
