/*
 * Turns the session stores into the chats section and the project sections of the sidebar. Live
 * sessions are merged into the listed ones, a structure builder sorts them by project, and steady
 * ranks are taken from that structure. A section builder then combines structure and ranks with
 * pins, worktrees, spaces and the saved group order. Chats take part as a project placed first,
 * and are split off again at the end.
 */
import { useMemo, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../runtime/platform'
import { isChatDirectoryPath, isInChatDirectory } from '../../sessions/directories/chat-directories'
import { useChatsRoot } from '../../sessions/chat-scope'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { usePinnedSessionsStore } from '../../sessions/lists/pinned-sessions-store'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { type SessionSpace, useSessionSpaces } from '../../sessions/spaces/session-spaces'
import type { WorktreesByProject } from '../../sessions/worktrees/worktree-records'
import { useSessionDisplayModeStore } from '../../shell/session-display-mode-store'
import { useGlobalSyncState } from '../../sync/global-sync-state'
import type { SidebarRanks } from '../../sync/activity/sidebar-order-store'
import { useLiveSessions } from '../../sync/sync-hooks'
import { chatsAsProject, createSectionBuilder } from '../model/project-sections'
import type { ProjectSection, SidebarProject } from '../model/sidebar-group'
import { createStructureBuilder, mergeLiveSessions, type SidebarStructure } from '../model/sidebar-structure'
import { useProjectViewStore } from '../project-view-store'
import { worktreeSeenAt } from '../worktree-topology'
import { useSteadyRanks } from './use-steady-ranks'

const noSpaces: readonly SessionSpace[] = []
/**
 * Shared, so that the selector below answers the same map in an editor each time, and changes to
 * worktrees cause no new drawing there.
 */
const noWorktrees: WorktreesByProject = new Map()

/** An editor has no archive page: there the archive of a project is one of its groups. */
function useInlineArchive(): boolean {
  return useSessionDisplayModeStore((state) => state.showArchivedSessions) && isVSCodeWebView()
}

export function useWorktreesByProject(): WorktreesByProject {
  return useSessionUiStore((state) => (isVSCodeWebView() ? noWorktrees : state.availableWorktreesByProject))
}

/**
 * Works in two steps: the builder depends on projects, worktrees, spaces and folders, the result
 * also on the sessions. When only sessions change, the builder is used again.
 */
function useSidebarSessionStructure(chatsRoot: string | null): SidebarStructure {
  const worktreesByProject = useWorktreesByProject()
  const openCodeProjects = useGlobalSyncState((state) => state.projects)
  const spaces = useSessionSpaces((state) => state.spaces)
  const home = useDirectoryStore((state) => state.homeDirectory)
  // Who owns a session does not change when a project is collapsed, renamed or opened.
  const records = useProjectsStore((state) => state.projects)
  // A string compares by value, so a rename gives new records but the same text, and the builder
  // is kept. A project with id a and path /x becomes [["a","/x"]]; another path, or another order
  // of projects, makes a new text.
  const paths = useMemo(() => JSON.stringify(records.map(({ id, path }) => [id, path])), [records])
  const build = useMemo(() => {
    const projects = (JSON.parse(paths) as [string, string][]).map(([id, path]) => ({ id, path }))
    // Until there is a chats root, a directory is judged by the home directory instead, which is
    // why both are dependencies of the builder.
    const isChatDirectory = (directory: string | null) => (chatsRoot ? isInChatDirectory(directory) : isChatDirectoryPath(directory, home))
    return createStructureBuilder({ projects, worktreesByProject, openCodeProjects, spaces, isVSCode: isVSCodeWebView(), isChatDirectory })
  }, [paths, worktreesByProject, openCodeProjects, spaces, chatsRoot, home])

  const showsArchive = useInlineArchive()
  const active = useGlobalSessions((state) => state.activeSessions)
  // Null while no archive is shown in the list, so that changes to archived sessions then redraw
  // nothing.
  const archived = useGlobalSessions((state) => (showsArchive ? state.archivedSessions : null))
  const knownById = useGlobalSessions((state) => state.entityById)
  const live = useLiveSessions()
  const sessions = useMemo(() => mergeLiveSessions(active, knownById, live), [active, knownById, live])
  return useMemo(() => {
    // Of the archived sessions only those without a parent are added: one with a parentID stays
    // out, even if its parent is in the list.
    return build(archived ? [...sessions, ...archived.filter(({ parentID }) => !parentID)] : sessions)
  }, [build, sessions, archived])
}

export type SidebarSections = {
  chats: ProjectSection
  projectSections: readonly ProjectSection[]
  /**
   * The ranks that the sections were built with, handed on so that the pinned and work zones can
   * follow the same order.
   */
  ranks: SidebarRanks
}

/** From the stores of sessions to ordered groups of trees. */
export function useProjectSections(
  projects: readonly SidebarProject[],
  gitBranches: ReadonlyMap<string, string>,
  isInUse: boolean,
): SidebarSections {
  const { t } = useI18n()
  const chatsRoot = useChatsRoot()
  const structure = useSidebarSessionStructure(chatsRoot)
  const ranks = useSteadyRanks(structure, isInUse)
  const chatsProject = useMemo(() => chatsAsProject(chatsRoot), [chatsRoot])
  // React calls the factory once, on the first drawing, and the same builder serves this component
  // from then on.
  const [buildSections] = useState(createSectionBuilder)
  const sections = buildSections({
    t,
    projects: [chatsProject, ...projects],
    structure,
    gitBranches,
    worktreeSeenAt,
    worktreesByProject: useWorktreesByProject(),
    spaces: useSessionSpaces((state) => (isVSCodeWebView() ? noSpaces : state.spaces)),
    worktreeMetadata: useSessionUiStore((state) => state.worktreeMetadata),
    worktreeSortOrder: useSessionDisplayModeStore((state) => state.worktreeSortOrder),
    homeDirectory: useDirectoryStore((state) => state.homeDirectory),
    sessionOrderRanks: ranks,
    pinnedSessionIds: usePinnedSessionsStore((state) => state.ids),
    groupOrderByProject: useProjectViewStore((state) => state.groupOrderByProject),
  })
  // Relies on one section for each project, in the order given: for chats, A and B, index 0 is the
  // chats and the rest is [A, B]. The chats need a section even when they are empty.
  return useMemo(() => ({ chats: sections[0]!, projectSections: sections.slice(1), ranks }), [sections, ranks])
}
