import type { SessionFolder } from '../../contract/session-folders'
import type { ResolvePlacement } from './placements'
import type { SessionNode } from './session-node'
import type { SessionSearch } from './session-search'
import type { ProjectSection, SidebarGroup, SidebarGroupKey, SidebarGroupStatus } from './sidebar-group'
import type { FolderAuthority } from './sidebar-row'

/** A session outside of its group: among the pinned ones, those in progress, or in the timeline. */
export type ZoneItem = { node: SessionNode; projectId: string | null }

export type SidebarRowModelInput = {
  /** Given while searching: everything that matches shows, and nothing is collapsed. */
  search: SessionSearch | null
  viewMode: 'timeline' | 'projects'
  sections: readonly ProjectSection[]
  chatGroup: SidebarGroup | null
  pinnedItems: readonly ZoneItem[]
  workItems: readonly ZoneItem[]
  resolvePlacement: ResolvePlacement
  pinnedSessionIds: ReadonlySet<string>
  groupStatusByKey: ReadonlyMap<SidebarGroupKey, SidebarGroupStatus>
  foldersMap: Readonly<Record<string, readonly SessionFolder[]>>
  folderAuthorityByOwner: ReadonlyMap<string, FolderAuthority>
  collapsedProjects: ReadonlySet<string>
  collapsedGroups: ReadonlySet<SidebarGroupKey>
  collapsedActivities: ReadonlySet<string>
  collapsedFolders: ReadonlySet<string>
  expandedParents: ReadonlySet<string>
  visibleCountByContainer: ReadonlyMap<string, number>
  /** These sessions show however few their list shows. */
  idsInSight: ReadonlySet<string>
  hideDirectoryControls: boolean
  detailedZoneRows: boolean
  /** Only this project shows. */
  singleProjectId: string | null
  /** Only the main group of the active project shows, without a header. */
  showOnlyMainWorkspace: boolean
  activeProjectId: string | null
}
