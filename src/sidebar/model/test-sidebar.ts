/*
 * Makes sessions and worktrees for tests and carries a list of sessions through the sidebar's
 * builders to a row model and a one-line outline of it. The sessions go to the structure builder,
 * its result to the section builder, and the sections to the zone items and the row model. The
 * builders live as long as one test sidebar, so a second call of the returned function also runs
 * on what they kept from the first.
 */
import { translate, type Translate } from '../../i18n/translate'
import type { SessionRecord } from '../../runtime/opencode/records'
import type { SessionSpace } from '../../sessions/spaces/session-spaces'
import type { WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import { createPlacementResolver } from './placements'
import { chatsAsProject, createSectionBuilder, type SectionSources } from './project-sections'
import { createRowModelBuilder } from './row-model'
import type { SidebarRowModelInput } from './row-model-input'
import { createSessionSearch } from './session-search'
import type { SidebarRow } from './sidebar-row'
import { createStructureBuilder } from './sidebar-structure'
import { collectZoneItems } from './zone-items'

// For tests: the whole way from sessions to rows, with the projects "a" (/a, with a worktree /trees/x) and "b" (/b).

const t: Translate = (key, params) => translate({}, key, params)
const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }

/**
 * Never set back, so a test can rely on the order of its sessions but not on their exact times.
 */
let age = 0

/** Each one is older than those made before it, so they show in the order in which a test writes them. */
export function session(id: string, fields: Partial<SessionRecord> = {}): SessionRecord {
  // The first session gets 999,999 and the second 999,998, unless its fields bring another time.
  const time = 1_000_000 - ++age
  return { id, title: id, directory: '/a', projectID: 'global', cost: 0, tokens, time: { created: time, updated: time }, ...fields }
}

export function worktree(path: string, branch: string, projectDirectory = '/a'): WorktreeRecord {
  const state = { source: 'sdk', worktreeStatus: 'ready', headState: 'branch', worktreeSource: 'existing' } as const
  return { ...state, path, branch, projectDirectory, name: branch, label: branch, worktreeRoot: path }
}

type View = Partial<SidebarRowModelInput & SectionSources> & { query?: string }

/**
 * The worktrees all go under /a, whatever project directory their records name.
 */
export function createTestSidebar(worktrees = [worktree('/trees/x', 'x')], spaces: readonly SessionSpace[] = []) {
  const projects = ['a', 'b'].map((id) => ({ id, path: `/${id}`, normalizedPath: `/${id}` }))
  const worktreesByProject = new Map([['/a', worktrees]])
  const chats = chatsAsProject('/chats')
  // The closing slash matters: /chats/one counts as a chat directory, /chats itself does not, and
  // null gives false.
  const isChatDirectory = (directory: string | null) => directory?.startsWith('/chats/') === true
  const buildStructure = createStructureBuilder({
    projects,
    worktreesByProject,
    openCodeProjects: [],
    spaces,
    isVSCode: false,
    isChatDirectory,
  })
  const [buildSections, buildModel] = [createSectionBuilder(), createRowModelBuilder()]
  // Typed with never, they fit read-only maps and sets of other element types, and they stay the
  // same objects from call to call.
  const [noMap, noSet] = [new Map<never, never>(), new Set<never>()]
  const places = { projects, availableWorktreesByProject: worktreesByProject, gitBranches: noMap, homeDirectory: '' }
  const resolvePlacement = createPlacementResolver(places)
  const foldersMap = {}

  return (sessions: SessionRecord[], { query, ...view }: View = {}) => {
    // Taken out with a default because the zone items need the pins too. The view is spread last
    // into both inputs, so it replaces the defaults it names.
    const { pinnedSessionIds = noSet } = view
    const sections = buildSections({
      t,
      worktreesByProject,
      spaces,
      pinnedSessionIds,
      projects: [chats, ...projects],
      structure: buildStructure(sessions),
      homeDirectory: '',
      gitBranches: noMap,
      sessionOrderRanks: noMap,
      worktreeMetadata: noMap,
      groupOrderByProject: noMap,
      worktreeSortOrder: 'manual',
      worktreeSeenAt: () => 0,
      ...view,
    })
    // Relies on the chats coming first in the projects above; slice(1) then leaves the real
    // projects. A view that brings its own projects has to keep that order.
    const chatGroup = sections[0]!.groups[0]!
    // With showPinned off, a session that is both pinned and in progress lands in the work items.
    const model = buildModel({
      ...collectZoneItems(sections, { pinnedSessionIds, ranks: noMap, showPinned: false, showWork: true }),
      resolvePlacement,
      pinnedSessionIds,
      search: query ? createSessionSearch(query, 'Untitled') : null,
      viewMode: 'projects',
      sections: sections.slice(1),
      chatGroup: chatGroup.sessions.length > 0 ? chatGroup : null,
      groupStatusByKey: noMap,
      foldersMap,
      folderAuthorityByOwner: noMap,
      collapsedProjects: noSet,
      collapsedGroups: noSet,
      collapsedActivities: noSet,
      collapsedFolders: noSet,
      expandedParents: noSet,
      idsInSight: noSet,
      visibleCountByContainer: noMap,
      hideDirectoryControls: false,
      detailedZoneRows: false,
      singleProjectId: null,
      showOnlyMainWorkspace: false,
      activeProjectId: null,
      ...view,
    })
    return { model, sections: sections.slice(1), outline: model.rows.map(describeRow).join(' ') }
  }
}

/** "[a]" a project or activity, "(x)" a group, "{name}" a folder, "(title)" a run; a dot for each level of depth. */
function describeRow(row: SidebarRow): string {
  if (row.kind === 'activity-header') return `[${row.activityKey}]`
  if (row.kind === 'project-header') return `[${row.section.project.id}]`
  if (row.kind === 'group-header') return `(${row.group.label})`
  // The headers above have returned without dots; from here on depth counts, so session s1 at
  // depth 2 reads ..s1.
  const indent = '.'.repeat(row.depth)
  if (row.kind === 'folder-header') return `${indent}{${row.displayName}}`
  if (row.kind === 'run-header') return `${indent}(${row.title})`
  if (row.kind === 'session') return indent + row.node.session.id
  return `${indent}<${row.kind === 'show-control' ? row.control : row.kind === 'status' ? row.status.state : row.emptyKind}>`
}
