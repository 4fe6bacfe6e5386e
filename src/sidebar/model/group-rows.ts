/*
 * Turns one group into rows, appended to a `RowList` in the order they show: header, folders,
 * loose sessions, then a status or an empty line. `addGroupBody` steers this and stops after a
 * collapsed header. `addFolders` draws the folders and answers the session ids they hold, which
 * the caller leaves out of the loose sessions. The folders must therefore be added first.
 */
import type { SessionFolder } from '../../contract/session-folders'
import { folderInWorktree } from '../../sessions/worktrees/worktree-records'
import { indexFolderChildren, listFolderFamily, orderFolderRoots, selectVisibleFolders } from './folder-tree'
import { rowSizes, type Limit, type RowList, type TreePlace } from './row-list'
import type { SidebarRowModelInput } from './row-model-input'
import { listInPreorder, type SessionNode } from './session-node'
import type { SidebarGroup, SidebarGroupKey } from './sidebar-group'
import { folderKey, isFolderScope, type RenderContext } from './sidebar-row'

export type GroupBody = {
  group: SidebarGroup
  groupKey: SidebarGroupKey
  projectId: string | null
  ownerKey: string
  hideGroupLabel: boolean
  /** The group's sessions; while searching those that match. */
  nodes: readonly SessionNode[]
  renderContext: RenderContext
  limit: Limit
  isAlwaysShown?: (node: SessionNode) => boolean
}

/**
 * `hasOwn` keeps a scope key that equals a name on `Object.prototype` from finding what is
 * inherited there.
 */
export function foldersOfGroup({ folderScopeKey }: SidebarGroup, { foldersMap }: SidebarRowModelInput): readonly SessionFolder[] {
  return folderScopeKey && Object.hasOwn(foldersMap, folderScopeKey) ? foldersMap[folderScopeKey]! : []
}

/** The group's header, its folders, its other sessions, and what there is to say about its loading. */
export function addGroupBody(list: RowList, body: GroupBody): void {
  const { search, groupStatusByKey, collapsedGroups } = list.input
  const { group, groupKey, projectId, ownerKey, nodes, renderContext, isAlwaysShown } = body
  const state = groupStatusByKey.get(groupKey)?.state ?? 'ready'
  const folders = foldersOfGroup(group, list.input)
  const depth = body.hideGroupLabel ? 0 : 1

  if (!body.hideGroupLabel) {
    // Having no rows means "empty" only once loading has succeeded. An empty group is drawn open
    // even if its key is in `collapsedGroups`, and so is every group during a search.
    const empty = nodes.length === 0 && folders.length === 0 && state === 'ready'
    const collapsed = !search && !empty && collapsedGroups.has(groupKey)
    const header = { group, groupKey, projectId, collapsed, forceExpanded: search !== null, empty }
    list.add({ kind: 'group-header', key: `${groupKey}:header`, estimateSize: rowSizes.header, ...header })
    if (collapsed) return
  }

  const place: TreePlace = {
    containerKey: groupKey,
    depth,
    projectId,
    groupDirectory: group.directory,
    ownerKey,
    selectionScopeKey: ownerKey,
    archived: group.isArchivedBucket,
    renderContext,
    secondaryMeta: null,
  }
  // Remembered so that a folder row counts as content below, even when no session lies in it.
  const rowCount = list.rows.length
  const filed = folders.length > 0 ? addFolders(list, body, folders, place, state === 'ready') : null
  const hasContent = nodes.length > 0 || list.rows.length > rowCount
  // `filed` also holds the sessions of collapsed folders, so closing a folder doesn't make them
  // turn up here. Sessions of a folder that isn't visible stay loose.
  const loose = filed ? nodes.filter(({ session }) => !filed.has(session.id)) : nodes
  const limit = group.isArchivedBucket ? null : body.limit
  list.addLimited(loose, { containerKey: groupKey, limit, depth, isAlwaysShown }, (node, ownDepth) => {
    list.addTree(node, { ...place, depth: ownDepth })
  })

  // Most people have no chats: a line that only says so for a moment would move all projects down and up again.
  const isQuiet = state === 'loading' && (hasContent || projectId === null)
  // Only loading can be quiet. With three sessions listed, `loading` adds no row, but
  // `load-failed` adds one below them.
  if (state !== 'ready' && !isQuiet) addStatus(list, group, groupKey, depth)
  else if (!hasContent && group.isArchivedBucket) {
    list.add({ kind: 'empty', key: `${groupKey}:empty`, estimateSize: rowSizes.control, emptyKind: 'archived', depth })
  }
}

/**
 * Adds nothing for a group without an entry, which `addGroupBody` treats as ready.
 */
export function addStatus(list: RowList, group: SidebarGroup, groupKey: SidebarGroupKey, depth: number): void {
  const status = list.input.groupStatusByKey.get(groupKey)
  if (status) list.add({ kind: 'status', key: `${groupKey}:status`, estimateSize: rowSizes.control, status, group, groupKey, depth })
}

/** Answers the sessions that lie in the folders. */
function addFolders(list: RowList, body: GroupBody, folders: readonly SessionFolder[], place: TreePlace, isReady: boolean): Set<string> {
  const { search, collapsedFolders, folderAuthorityByOwner } = list.input
  const { group, groupKey, projectId, ownerKey } = body
  // Set whenever there are folders: `foldersOfGroup` answers an empty list without it, and then
  // this function isn't called.
  const scopeKey = group.folderScopeKey!
  const archived = group.isArchivedBucket
  const authority = folderAuthorityByOwner.get(ownerKey)
  // Dropping needs a complete authority that names this very scope. An owner without an authority
  // gets none.
  const dropEnabled = !archived && isFolderScope(scopeKey) && authority?.complete === true && authority.scopeKeys.includes(scopeKey)

  const all = listInPreorder(body.nodes)
  const entries = folders.map((folder) => {
    const ids = new Set(folder.sessionIds)
    // Filtering the flat list keeps the order of the sessions, not that of the folder's ids.
    const nodes = all.filter(({ session }) => ids.has(session.id))
    return { id: folder.id, parentId: folder.parentId, name: folder.name, nodeCount: nodes.length, folder, nodes }
  })
  const visibleIds = selectVisibleFolders(entries, { archivedBucket: archived, matchesName: search?.matchesText })
  const visible = entries.filter(({ id }) => visibleIds.has(id))
  // Built from the visible folders alone, so hidden ones are neither drawn nor counted as
  // subfolders.
  const childrenOf = indexFolderChildren(visible)

  // Ends loops: if a and b are each other's parent, a is drawn, then "a / b", and the return to a
  // stops here.
  const drawn = new Set<string>()
  const draw = (entry: (typeof entries)[number], displayName: string) => {
    if (drawn.has(entry.id)) return
    drawn.add(entry.id)
    const { folder, nodes } = entry
    const children = childrenOf(entry)
    const empty = isReady && nodes.length === 0 && children.length === 0
    const collapsed = !search && !empty && collapsedFolders.has(folder.id)
    // The sessions of this folder and of those below it. Deleting covers them all, and a collapsed
    // header shows their activity, since their own rows are missing.
    const inside = listFolderFamily(entry, childrenOf).flatMap((member) => member.nodes)
    const rowKey = list.add({
      kind: 'folder-header',
      key: `${groupKey}:folder:${folderKey(scopeKey, folder.id)}`,
      estimateSize: rowSizes.header,
      depth: place.depth,
      group,
      folder,
      displayName,
      scopeKey,
      scopeDirectory: group.worktree ? folderInWorktree(group.worktree) : group.directory,
      ownerKey,
      nodes,
      activityNodes: collapsed && !archived ? inside : [],
      projectId,
      archived,
      collapsed,
      forceExpanded: search !== null,
      empty,
      deleteSessions: [...new Set(listInPreorder(inside))].map(({ session }) => session),
      subFolderCount: children.length,
      dropEnabled,
    })
    // Recorded before the check for collapsed, so a closed folder is a drop target too.
    list.folderDropTargets.push({ rowKey, scopeKey, folderId: folder.id, ownerKey, enabled: dropEnabled })
    if (collapsed) return
    list.addLimited(nodes, { containerKey: rowKey, limit: null, depth: place.depth + 1 }, (node, depth) => {
      list.addTree(node, { ...place, containerKey: rowKey, depth, renderContext: 'project' })
    })
    // Subfolders get rows at the same depth as their parent; only the name tells the nesting, as
    // in "Work / Bugs".
    for (const child of children) draw(child, `${displayName} / ${child.name}`)
  }
  for (const root of orderFolderRoots(visible)) draw(root, root.name)
  return new Set(visible.flatMap(({ folder }) => folder.sessionIds))
}
