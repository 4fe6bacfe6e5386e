import type { SessionFolder } from '../../contract/session-folders'
import type { SessionRecord } from '../../runtime/opencode/records'
import type { SessionPlacement } from './placements'
import type { SessionNode } from './session-node'
import type { ActivityKey, ProjectSection, SidebarGroup, SidebarGroupKey, SidebarGroupStatus } from './sidebar-group'

// The sidebar is one flat list of rows. A row stays the same object for as long as it says the same.

/** The list that a session is drawn in. "Mixed" lists hold sessions of several projects. */
export type RenderContext = 'project' | 'tree-chat' | 'timeline-chat' | 'mixed-compact' | 'timeline-mixed' | 'timeline'

export function isTwoLineContext(context: RenderContext): boolean {
  return context === 'timeline' || context === 'timeline-mixed'
}

/** One line, in a list of its own. */
export function isCompactContext(context: RenderContext): boolean {
  return context === 'timeline-chat' || context === 'tree-chat' || context === 'mixed-compact'
}

/** Sessions that work for another one show below it. */
export function isNestingContext(context: RenderContext): boolean {
  return context === 'project' || context === 'tree-chat' || context === 'mixed-compact'
}

/** Pixels that a row of this depth is moved in. */
export function rowIndent(depth: number): number {
  return depth * 12
}

/** Names a session in `expandedParents`. */
export function expansionKey(context: RenderContext, archived: boolean, sessionId: string): string {
  return `${context}:${archived ? 'archived' : 'active'}:${sessionId}`
}

/** A list of folders, and the directory that its sessions work in. */
export type FolderScope = { scopeKey: string; directory: string | null }

export function folderKey(scopeKey: string, folderId: string): string {
  return `${scopeKey}:${folderId}`
}

/** Sessions can be dropped into the folders of this scope. Those of an archive fill themselves. */
export function isFolderScope(scopeKey: string): boolean {
  return scopeKey !== '' && !scopeKey.startsWith('__archived__:')
}

type Row<Kind extends string, Fields> = Readonly<{ kind: Kind; key: string; estimateSize: number } & Fields>

/** `forceExpanded`: a search holds it open. */
type Disclosure = { collapsed: boolean; forceExpanded: boolean }

export type ActivityRow = Row<
  'activity-header',
  Disclosure & {
    activityKey: ActivityKey
    /** Of its sessions; null while they are being read. */
    count: number | null
  }
>

export type ProjectRow = Row<'project-header', Disclosure & { section: ProjectSection }>

export type GroupRow = Row<
  'group-header',
  Disclosure & {
    group: SidebarGroup
    groupKey: SidebarGroupKey
    projectId: string | null
    empty: boolean
  }
>

export type FolderRow = Row<
  'folder-header',
  Disclosure & {
    depth: number
    group: SidebarGroup
    folder: SessionFolder
    /** With the names of the folders it lies in. */
    displayName: string
    scopeKey: string
    scopeDirectory: string | null
    ownerKey: string | null
    nodes: readonly SessionNode[]
    /** What hides in it while it is collapsed. */
    activityNodes: readonly SessionNode[]
    projectId: string | null
    archived: boolean
    empty: boolean
    /** Every session in it and in its folders. */
    deleteSessions: readonly SessionRecord[]
    subFolderCount: number
    dropEnabled: boolean
  }
>

/** Several sessions that got the same prompt. */
export type RunRow = Row<
  'run-header',
  Disclosure & {
    depth: number
    runKey: string
    title: string
    nodes: readonly SessionNode[]
    /** Names it among the open parents. */
    parentKey: string
  }
>

export type SessionRow = Row<
  'session',
  {
    node: SessionNode
    depth: number
    projectId: string | null
    /** Of the group in which it shows, also as a sub-session. It can lie in the folders there. */
    groupDirectory: string | null
    /** Between the folders of one owner, a project or the chats, a session can be moved. */
    ownerKey: string | null
    selectionScopeKey: string | null
    archived: boolean
    pinned: boolean
    /** The children of the session have rows. */
    expanded: boolean
    renderContext: RenderContext
    secondaryMeta: SessionPlacement | null
  }
>

export type ShowControlRow = Row<
  'show-control',
  {
    control: 'more' | 'fewer'
    containerKey: string
    currentCount: number
    increment: number
    hiddenCount: number
    hiddenNodes: readonly SessionNode[]
    depth: number
  }
>

export type StatusRow = Row<
  'status',
  {
    status: SidebarGroupStatus
    group: SidebarGroup
    groupKey: SidebarGroupKey
    depth: number
  }
>

export type EmptyRow = Row<'empty', { emptyKind: 'sidebar' | 'search' | 'archived'; depth: number }>

export type SidebarRow = ActivityRow | ProjectRow | GroupRow | FolderRow | RunRow | SessionRow | ShowControlRow | StatusRow | EmptyRow

export type StickyHeader = { rowIndex: number; kind: 'activity' | 'project'; id: string }

export type SelectionEntry = {
  id: string
  rowKey: string
  scopeKey: string | null
  /** Whose folders it can lie in. */
  groupDirectory: string | null
  archived: boolean
  /** Where its descendants are in `selectionDescendantIds`. */
  descendantRange?: readonly [start: number, end: number]
}

export type FolderDropTargetEntry = { rowKey: string; scopeKey: string; folderId: string; ownerKey: string; enabled: boolean }

/** `complete`: all scopes of the owner are known, so a session that is moved can be taken out of every other one. */
export type FolderAuthority = { complete: boolean; scopeKeys: readonly string[] }

export type SidebarRowModel = Readonly<{
  rows: readonly SidebarRow[]
  rowIndexByKey: ReadonlyMap<string, number>
  stickyHeaders: readonly StickyHeader[]
  selectionEntries: readonly SelectionEntry[]
  selectionDescendantIds: readonly string[]
  folderDropTargets: readonly FolderDropTargetEntry[]
  folderAuthorityByOwner: ReadonlyMap<string, FolderAuthority>
  searchMatchCount: number
}>
