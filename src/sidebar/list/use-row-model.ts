/*
 * Brings together the sections, the search, the folders, the pins and what is folded, and has them
 * built into the rows that the list draws. Chats and projects pass together through the zones and
 * the folder authority, then part: the chats reach the row builder as one group, the projects as
 * sections. What must not show is handed over as false or null, so the choice of what is visible
 * is made here, before the builder runs.
 */
import { useMemo, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../runtime/platform'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { usePinnedSessionsStore } from '../../sessions/lists/pinned-sessions-store'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionFoldersStore } from '../../sessions/folders/session-folders-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useSessionDisplayModeStore } from '../../shell/session-display-mode-store'
import { useUIStore } from '../../shell/ui-store'
import { createPlacementResolver } from '../model/placements'
import { createRowModelBuilder } from '../model/row-model'
import { createSessionSearch } from '../model/session-search'
import type { SidebarProject } from '../model/sidebar-group'
import type { FolderAuthority, SidebarRowModel } from '../model/sidebar-row'
import { collectZoneItems } from '../model/zone-items'
import { useProjectViewStore } from '../project-view-store'
import { useSidebarOptions } from '../sidebar-options'
import { selectViewMode } from '../sidebar-projects'
import { useNormalizedSearchQuery, useSidebarViewStore } from '../../shell/sidebar-view-store'
import { useSidebarGroupStatus } from './use-group-status'
import { useWorktreesByProject, type SidebarSections } from './use-project-sections'

type Sources = SidebarSections & {
  projects: readonly SidebarProject[]
  gitBranches: ReadonlyMap<string, string>
  showOnlyMainWorkspace: boolean
  idsInSight: ReadonlySet<string>
}

/** The project that is shown alone; null when all show. */
export function useSingleProjectId(): string | null {
  const isSingle = useSessionDisplayModeStore((state) => state.projectDisplayMode === 'single' && selectViewMode(state) === 'projects')
  // Null outside single mode, so that a change of the chosen project then redraws nothing through
  // this line.
  const chosenId = useSessionDisplayModeStore((state) => (isSingle ? state.singleProjectId : null))
  return useProjectsStore(({ projects, activeProjectId }) => {
    if (!isSingle || isVSCodeWebView()) return null
    // The first candidate that still exists wins. If the chosen p9 has been removed and the active
    // project is p2, the answer is p2; if neither exists, it is the first project. Without
    // projects no candidate passes, and undefined becomes null.
    return [chosenId, activeProjectId, projects[0]?.id].find((id) => projects.some((project) => project.id === id)) ?? null
  })
}

/** From the sections, and what the user opened, closed and searches for, to the rows. */
export function useRowModel({
  chats,
  projectSections,
  ranks,
  projects,
  gitBranches,
  showOnlyMainWorkspace,
  idsInSight,
}: Sources): SidebarRowModel {
  const { t } = useI18n()
  const query = useNormalizedSearchQuery()
  // Null means that nobody searches. The search is made anew only when the query or the language
  // function changes, not in every drawing.
  const search = useMemo(() => (query ? createSessionSearch(query, t('sessions.sidebar.session.untitled')) : null), [query, t])

  const availableWorktreesByProject = useWorktreesByProject()
  const homeDirectory = useDirectoryStore((state) => state.homeDirectory)
  // Keeps its identity while its four inputs stay the same, though this hook runs in every
  // drawing.
  const resolvePlacement = useMemo(() => {
    return createPlacementResolver({ projects, availableWorktreesByProject, gitBranches, homeDirectory })
  }, [projects, availableWorktreesByProject, gitBranches, homeDirectory])

  // An editor shows no pinned, work or chats section, whatever the display settings say.
  const hasSections = !isVSCodeWebView()
  const pinnedSessionIds = usePinnedSessionsStore((state) => state.ids)
  const tracksWork = useUIStore((state) => state.sessionWorkEnabled)
  const zones = collectZoneItems([chats, ...projectSections], {
    pinnedSessionIds,
    ranks,
    showPinned: useSessionDisplayModeStore((state) => state.showPinnedSection) && hasSections,
    showWork: useSessionDisplayModeStore((state) => state.showWorkSection) && hasSections && tracksWork,
  })
  // Somebody who has nothing yet is told how to begin, and sees no empty heading.
  const isNewcomer = projects.length === 0 && chats.roots.length === 0
  // The hook has to come first in the chain. Behind isNewcomer it would be skipped in some
  // drawings, and React needs the same hooks in the same order each time.
  const showsChats = useSessionDisplayModeStore((state) => state.showChatsSection) && hasSections && !isNewcomer

  const discovery = useSessionUiStore((state) => state.worktreeDiscoveryByProject)
  // Tells for each owner of folders which scopes its groups have, and whether that list is
  // complete. A project whose worktrees are still being discovered may gain groups later, so its
  // scopes are marked as incomplete until discovery is ready. Chats, and everything in an editor,
  // wait for no discovery.
  const folderAuthorityByOwner = new Map(
    [chats, ...projectSections].map((section): [string, FolderAuthority] => {
      const complete = section === chats || isVSCodeWebView() || discovery.get(section.project.normalizedPath) === 'ready'
      // An archive group gives false and a group without a scope key gives nothing, and both end
      // as an empty array that flatMap drops. A group with key a, an archive with key b and a
      // group without a key leave only a.
      const scopeKeys = section.groups.flatMap((group) => (!group.isArchivedBucket && group.folderScopeKey) || [])
      return [section.project.id, { complete, scopeKeys }]
    }),
  )

  const { collapsedProjects, collapsedGroups, collapsedActivities } = useProjectViewStore()
  // Made once, so every drawing of this component goes through the same builder.
  const [build] = useState(createRowModelBuilder)
  // The active project is passed on only while showOnlyMainWorkspace is set. Otherwise it is null,
  // and switching projects does not change this input.
  return build({
    ...zones,
    search,
    resolvePlacement,
    pinnedSessionIds,
    folderAuthorityByOwner,
    collapsedProjects,
    collapsedGroups,
    collapsedActivities,
    showOnlyMainWorkspace,
    idsInSight,
    sections: projectSections,
    chatGroup: (showsChats && chats.groups[0]) || null,
    viewMode: useSessionDisplayModeStore(selectViewMode),
    groupStatusByKey: useSidebarGroupStatus(projectSections),
    foldersMap: useSessionFoldersStore((state) => state.foldersMap),
    collapsedFolders: useSessionFoldersStore((state) => state.collapsedFolderIds),
    expandedParents: useSidebarViewStore((state) => state.expandedParents),
    visibleCountByContainer: useSidebarViewStore((state) => state.visibleCountByContainer),
    hideDirectoryControls: useSidebarOptions().hideDirectoryControls,
    detailedZoneRows: useSessionDisplayModeStore((state) => state.detailedZoneRows),
    singleProjectId: useSingleProjectId(),
    activeProjectId: useProjectsStore((state) => (showOnlyMainWorkspace ? state.activeProjectId : null)),
  })
}
