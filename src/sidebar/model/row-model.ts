/*
 * Turns the sidebar's input into one flat list of rows, together with the sticky headers,
 * selection ranges, drop targets and search count that belong to it. The builder keeps state
 * between calls: the last model, what it was made for, and a block of finished rows for each
 * section. It first drops the blocks that no longer hold; then the chats and zones are collected
 * anew, while sections come from their blocks where possible. The functions that add a header
 * answer whether it is open, and their callers add the body only then.
 */
import { hasSameItems } from '../../lib/collections'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { addGroupBody, addStatus, foldersOfGroup } from './group-rows'
import { isPinnedIn } from './project-sections'
import { defaultLimit, RowList, rowSizes, type Limit, type RowBlock } from './row-list'
import type { SidebarRowModelInput, ZoneItem } from './row-model-input'
import { hasSameFields } from './same-fields'
import type { SessionNode } from './session-node'
import { searchGroup } from './session-search'
import {
  activityContainerKey,
  groupKeyOf,
  listSectionGroups,
  type ActivityKey,
  type ProjectSection,
  type SidebarGroup,
} from './sidebar-group'
import type { RenderContext, SidebarRow, SidebarRowModel } from './sidebar-row'

const chatsLimit: Limit = { initial: 3, increment: 10 }

/** Answers a function that builds each model on the one before. */
export function createRowModelBuilder(): (input: SidebarRowModelInput) => SidebarRowModel {
  let model: SidebarRowModel | undefined
  let view: object | undefined
  // Kept apart from `view`, because a change in these two sets can be traced to single sections,
  // while any difference in `view` costs all blocks.
  let collapsed: ReadonlySet<string> = new Set()
  let inSight: ReadonlySet<string> = new Set()
  let blocks: Blocks = new WeakMap()
  return (input) => {
    // What is taken out here must not void all blocks: a section is itself the key of its block,
    // and the chats are collected on each call. The pinned and work items stay in, since they
    // decide what the sections leave out.
    const { sections: _sections, chatGroup: _chats, collapsedProjects, idsInSight, folderAuthorityByOwner, ...common } = input
    const next = { ...common, completeOwners: [...folderAuthorityByOwner.values()].map(({ complete }) => complete) }
    // A WeakMap cannot be cleared, so a new one takes its place.
    if (!view || !hasSameFields(view, next)) blocks = new WeakMap()
    for (const section of collapsedProjects === collapsed ? [] : input.sections) {
      // Compares membership before and after: going from {a} to {a, b} rebuilds b alone, even
      // though the set is a new object.
      if (collapsedProjects.has(section.project.id) !== collapsed.has(section.project.id)) blocks.delete(section)
    }
    // Asking the roots is enough, because addLimited looks up the nodes it is handed and not their
    // children.
    const hasMoved = ({ session: { id } }: SessionNode) => idsInSight.has(id) !== inSight.has(id)
    for (const section of idsInSight === inSight ? [] : input.sections) if (section.roots.some(hasMoved)) blocks.delete(section)
    // Must come after the comparisons above, which need the values of the call before.
    view = next
    collapsed = collapsedProjects
    inSight = idsInSight
    return (model = buildSidebarRowModel(input, blocks, model))
  }
}

/** The rows of each section. They hold until it is opened or closed, or something changes that concerns all projects. */
type Blocks = WeakMap<ProjectSection, RowBlock>

/** Chats, pinned sessions, those in progress, then the projects. Rows of `previous` that would be the same are taken over. */
function buildSidebarRowModel(input: SidebarRowModelInput, blocks: Blocks, previous?: SidebarRowModel): SidebarRowModel {
  // An unknown key leads to index -1 and so to undefined, and the new row is used. It is frozen
  // because later models may share it.
  const keep = (row: SidebarRow) => {
    const held = previous?.rows[previous.rowIndexByKey.get(row.key) ?? -1]
    return held && isSameRow(held, row) ? held : Object.freeze(row)
  }
  const list = new RowList(input, keep)
  const inZones = idsOf([...input.pinnedItems, ...input.workItems])

  if (input.chatGroup) addChats(list, input.chatGroup, inZones)
  addZone(list, 'pinned', input.pinnedItems)
  addZone(list, 'work', input.workItems)
  const isTimeline = input.viewMode === 'timeline'
  // While searching, what a zone shows is left out below, so that it is found only once. Otherwise
  // the timeline leaves out just the pinned sessions, and addProject leaves out none, as
  // selectNodes uses this set only for a search.
  const leftOut = isTimeline && !input.search ? idsOf(input.pinnedItems) : inZones
  const addSection = isTimeline ? addTimeline : addProject
  for (const section of isTimeline ? input.sections : listShownSections(input)) {
    let block = blocks.get(section)
    if (!block) {
      // A list of its own makes the row indexes and ranges start at 0. `append` then shifts them,
      // so a kept block still fits when the rows above it grow or shrink.
      const sectionRows = new RowList(input, keep)
      addSection(sectionRows, section, leftOut)
      blocks.set(section, (block = sectionRows.toBlock()))
    }
    list.append(block)
  }
  if (list.rows.length === 0) {
    const [key, emptyKind] = input.search ? (['sidebar:search-empty', 'search'] as const) : (['sidebar:empty', 'sidebar'] as const)
    list.add({ kind: 'empty', key, estimateSize: rowSizes.empty, emptyKind, depth: 0 })
  }

  const { rows, rowIndexByKey, stickyHeaders, selectionEntries, selectionDescendantIds, folderDropTargets, searchMatchCount } = list
  // When each row is the same object as before, the old array is handed out again, so an unchanged
  // list can be told by identity. The maps and lists beside it are new each time.
  return Object.freeze({
    rows: previous && hasSameItems(previous.rows, rows) ? previous.rows : Object.freeze(rows),
    rowIndexByKey,
    stickyHeaders,
    selectionEntries,
    selectionDescendantIds,
    folderDropTargets,
    folderAuthorityByOwner: input.folderAuthorityByOwner,
    searchMatchCount,
  })
}

function idsOf(items: readonly ZoneItem[]): Set<string> {
  return new Set(items.map(({ node }) => node.session.id))
}

/** Placements and statuses are made anew whenever anything is learnt about git or a folder. */
function isSameRow(held: SidebarRow, row: SidebarRow): boolean {
  return hasSameFields(held, row, ['secondaryMeta', 'status'])
}

/** What the group shows; null when a search finds nothing in it. */
function selectNodes(list: RowList, group: SidebarGroup, inZones: ReadonlySet<string>) {
  const { search } = list.input
  if (!search) return group.sessions
  const { filteredNodes, matchCount } = searchGroup(group, foldersOfGroup(group, list.input), search, inZones)
  list.searchMatchCount += matchCount
  // The count decides, not the nodes: a group found by its name alone may have no sessions to show
  // and still gets its place, as for the query "project folder".
  return matchCount > 0 ? filteredNodes : null
}

// ---- above the projects

/** Answers whether it is open. */
function addActivityHeader(list: RowList, activityKey: ActivityKey, count: number | null): boolean {
  const forceExpanded = list.input.search !== null
  const collapsed = !forceExpanded && list.input.collapsedActivities.has(activityKey)
  const key = `${activityContainerKey(activityKey)}:header`
  const header = { key, estimateSize: rowSizes.header, activityKey, count, collapsed, forceExpanded }
  list.addSticky('activity', activityKey, { kind: 'activity-header', ...header })
  return !collapsed
}

function addChats(list: RowList, group: SidebarGroup, inZones: ReadonlySet<string>): void {
  // The name and the folder of this group show nowhere: a search must not find them.
  const nodes = selectNodes(list, { ...group, label: '', description: null, directory: null }, inZones)
  const groupKey = activityContainerKey('chats')
  // Any state but ready counts here, a failure included, and a missing entry is ready. With no
  // chats to show, the header then gets null for its count instead of 0.
  const isLoading = (list.input.groupStatusByKey.get(groupKey)?.state ?? 'ready') !== 'ready'
  if (!nodes || !addActivityHeader(list, 'chats', nodes.length === 0 && isLoading ? null : nodes.length)) return
  addGroupBody(list, {
    group,
    groupKey,
    projectId: null,
    ownerKey: chatsProjectId,
    hideGroupLabel: true,
    nodes,
    renderContext: list.input.viewMode === 'timeline' ? 'timeline-chat' : 'tree-chat',
    limit: chatsLimit,
    isAlwaysShown: ({ session }) => isPinnedIn(list.input.pinnedSessionIds, session),
  })
}

function addZone(list: RowList, activityKey: ActivityKey, items: readonly ZoneItem[]): void {
  const { search, viewMode, detailedZoneRows } = list.input
  const shown = search ? items.filter(({ node }) => search.filterNode(node)) : items
  if (shown.length === 0 || !addActivityHeader(list, activityKey, shown.length)) return
  const context = viewMode === 'timeline' || detailedZoneRows ? 'timeline-mixed' : 'mixed-compact'
  // addLimited hands back only the node, so this map remembers the project of each. It also keeps
  // the order of the items.
  const projectIds = new Map<SessionNode, string | null>()
  for (const { node, projectId } of shown) {
    list.searchMatchCount += search?.countMatches(node) ?? 0
    // Where children have no rows, their session answers for all of them.
    projectIds.set((context === 'mixed-compact' && search?.filterNode(node)) || node, projectId)
  }
  const containerKey = activityContainerKey(activityKey)
  // Without a limit nothing is hidden and no control follows, but attempts at the same thing are
  // still gathered into a run.
  list.addLimited([...projectIds.keys()], { containerKey, limit: null, depth: 0 }, (node, depth) => {
    addZoneItem(list, { node, projectId: projectIds.get(node) ?? null }, containerKey, context, depth)
  })
}

function addZoneItem(list: RowList, { node, projectId }: ZoneItem, containerKey: string, renderContext: RenderContext, depth = 0): void {
  // Without a project there is no placement to resolve, and the row belongs to the chats.
  const secondaryMeta = projectId ? list.input.resolvePlacement(node.session, projectId) : null
  list.addTree(node, {
    containerKey,
    depth,
    projectId,
    groupDirectory: secondaryMeta?.groupDirectory ?? null,
    ownerKey: projectId ?? chatsProjectId,
    selectionScopeKey: null,
    archived: false,
    renderContext,
    secondaryMeta,
  })
}

// ---- the projects

/** Answers whether it is open. */
function addProjectHeader(list: RowList, section: ProjectSection, canCollapse: boolean): boolean {
  const { id } = section.project
  const forceExpanded = list.input.search !== null
  // A project that cannot be collapsed ignores the user's set but leaves it as it is, so it is
  // closed again once other projects show.
  const collapsed = canCollapse && !forceExpanded && list.input.collapsedProjects.has(id)
  const key = `project:${id}:header`
  list.addSticky('project', id, { kind: 'project-header', key, estimateSize: rowSizes.header, section, collapsed, forceExpanded })
  return !collapsed
}

function addTimeline(list: RowList, section: ProjectSection, leftOut: ReadonlySet<string>): void {
  const { search, groupStatusByKey } = list.input
  const projectId = section.project.id
  const isShown = (node: SessionNode) => !leftOut.has(node.session.id) && (!search || search.filterNode(node))
  const nodes = search || leftOut.size > 0 ? section.roots.filter(isShown) : section.roots
  if ((search && nodes.length === 0) || !addProjectHeader(list, section, true)) return
  // Each root that is left counts as one match, however many of its children match.
  if (search) list.searchMatchCount += nodes.length

  // Spaces with sessions are named beside these.
  const emptySpaces = search ? [] : section.groups.filter(({ space, sessions }) => space && sessions.length === 0)
  for (const group of emptySpaces) {
    const groupKey = groupKeyOf(projectId, group)
    const header = { group, groupKey, projectId, collapsed: false, forceExpanded: true, empty: true }
    list.add({ kind: 'group-header', key: `${groupKey}:header`, estimateSize: rowSizes.header, ...header })
    const state = groupStatusByKey.get(groupKey)?.state ?? 'ready'
    // An empty space passes over loading in silence; only states such as load-failed get a row
    // below its header.
    if (state !== 'ready' && state !== 'loading') addStatus(list, group, groupKey, 0)
  }

  // Differs from the keys of the groups, such as a:root, so how many sessions the user asked to
  // see is kept for each view by itself.
  const containerKey = `timeline:${projectId}`
  list.addLimited(nodes, { containerKey, limit: defaultLimit, depth: 0 }, (node, depth) => {
    addZoneItem(list, { node, projectId }, containerKey, 'timeline', depth)
  })
  // The state of the main group speaks for the whole project, but only where there are no sessions
  // to show.
  const main = nodes.length === 0 && section.groups.find(({ isMain }) => isMain)
  if (!main) return
  const groupKey = groupKeyOf(projectId, main)
  if (groupStatusByKey.get(groupKey)?.state !== 'ready') addStatus(list, main, groupKey, 0)
}

function listShownSections({ sections, singleProjectId, showOnlyMainWorkspace, activeProjectId }: SidebarRowModelInput) {
  const shown = singleProjectId ? sections.filter(({ project }) => project.id === singleProjectId) : sections
  if (!showOnlyMainWorkspace) return shown
  const active = shown.find(({ project }) => project.id === activeProjectId)
  // When the active project isn't among those shown, the first one stands in, so at most one
  // section is left.
  return active ? [active] : shown.slice(0, 1)
}

function addProject(list: RowList, section: ProjectSection, inZones: ReadonlySet<string>): void {
  const { search, showOnlyMainWorkspace, singleProjectId, hideDirectoryControls } = list.input
  // The bodies are chosen before the header is added, because a search that finds nothing in any
  // group must leave no header behind. On the way selectNodes adds the matches to the count.
  const bodies = listSectionGroups(section, { mainWorkspaceOnly: showOnlyMainWorkspace }).flatMap((entry) => {
    const nodes = selectNodes(list, entry.group, inZones)
    return nodes ? { ...entry, nodes } : []
  })
  if (search && bodies.length === 0) return
  // For the main workspace alone the header is never added, and so a collapsed project shows its
  // sessions all the same.
  if (!showOnlyMainWorkspace && !addProjectHeader(list, section, singleProjectId === null)) return
  const limit = hideDirectoryControls ? { ...defaultLimit, initial: 10 } : defaultLimit
  for (const body of bodies) addGroupBody(list, { ...body, ownerKey: body.projectId, renderContext: 'project', limit })
}
