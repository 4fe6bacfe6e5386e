import { isPinnedIn } from './project-sections'
import type { SidebarRowModelInput } from './row-model-input'
import { indexSessionForest, type SessionNode } from './session-node'
import { findOlderTaskRuns, groupByRun, type SessionRun } from './session-runs'
import {
  expansionKey,
  isNestingContext,
  isTwoLineContext,
  type FolderDropTargetEntry,
  type SelectionEntry,
  type SessionRow,
  type SidebarRow,
  type StickyHeader,
} from './sidebar-row'

/** In pixels, until the list has measured one. */
export const rowSizes = { header: 28, control: 28, oneLine: 32, twoLines: 40, empty: 72 }

/** What all rows of one tree share. */
export type TreePlace = Pick<
  SessionRow,
  'depth' | 'projectId' | 'groupDirectory' | 'ownerKey' | 'selectionScopeKey' | 'archived' | 'renderContext' | 'secondaryMeta'
> & { containerKey: string }

export type Limit = { initial: number; increment: number }

export const defaultLimit: Limit = { initial: 5, increment: 10 }

/** A first letter may find thousands in each list, and nobody reads so far. */
const searchLimit: Limit = { initial: 100, increment: 100 }

/** What a list collected, without what it was made from: that leads to all earlier models, and would keep them in memory. */
export type RowBlock = Pick<
  RowList,
  'rows' | 'stickyHeaders' | 'selectionEntries' | 'selectionDescendantIds' | 'folderDropTargets' | 'searchMatchCount'
>

/** Collects the rows of a model, and what the model tells about them. */
export class RowList {
  readonly rows: SidebarRow[] = []
  readonly rowIndexByKey = new Map<string, number>()
  readonly stickyHeaders: StickyHeader[] = []
  readonly selectionEntries: SelectionEntry[] = []
  readonly selectionDescendantIds: string[] = []
  readonly folderDropTargets: FolderDropTargetEntry[] = []
  searchMatchCount = 0

  readonly input: SidebarRowModelInput
  readonly #keep: (row: SidebarRow) => SidebarRow

  /** `keep` answers the row from before when it says the same. */
  constructor(input: SidebarRowModelInput, keep: (row: SidebarRow) => SidebarRow) {
    this.input = input
    this.#keep = keep
  }

  /** Answers the row's key, which has a number at its end when it was taken. */
  add(row: SidebarRow): string {
    let key = row.key
    for (let uses = 1; this.rowIndexByKey.has(key); uses++) key = `${row.key}:${uses}`
    this.rowIndexByKey.set(key, this.rows.length)
    this.rows.push(this.#keep(key === row.key ? row : { ...row, key }))
    return key
  }

  toBlock(): RowBlock {
    const { rows, stickyHeaders, selectionEntries, selectionDescendantIds, folderDropTargets, searchMatchCount } = this
    return { rows, stickyHeaders, selectionEntries, selectionDescendantIds, folderDropTargets, searchMatchCount }
  }

  /** Takes over what another list collected. Its keys must be its own. */
  append(block: RowBlock): void {
    const [firstRow, firstId] = [this.rows.length, this.selectionDescendantIds.length]
    for (const row of block.rows) this.rowIndexByKey.set(row.key, this.rows.push(row) - 1)
    for (const header of block.stickyHeaders) this.stickyHeaders.push({ ...header, rowIndex: firstRow + header.rowIndex })
    for (const id of block.selectionDescendantIds) this.selectionDescendantIds.push(id)
    for (const entry of block.selectionEntries) {
      const range = entry.descendantRange
      this.selectionEntries.push(range ? { ...entry, descendantRange: [firstId + range[0], firstId + range[1]] } : entry)
    }
    this.folderDropTargets.push(...block.folderDropTargets)
    this.searchMatchCount += block.searchMatchCount
  }

  addSticky(kind: StickyHeader['kind'], id: string, row: SidebarRow): void {
    this.stickyHeaders.push({ rowIndex: this.rows.length, kind, id })
    this.add(row)
  }

  /** A row for the session, and for its children as far as they are expanded. */
  addTree(root: SessionNode, place: TreePlace): void {
    const { search, expandedParents, pinnedSessionIds } = this.input
    const { containerKey, projectId, groupDirectory, ownerKey, selectionScopeKey, archived, renderContext, secondaryMeta } = place
    const forest = root.children.length > 0 ? indexSessionForest([root]) : null
    const offset = this.selectionDescendantIds.length
    for (const id of forest?.preorderIds ?? []) this.selectionDescendantIds.push(id)

    const waiting = [{ node: root, depth: place.depth }]
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const { node, depth } = next
      const { id } = node.session
      const hasChildren = node.children.length > 0
      const canExpand = hasChildren && isNestingContext(renderContext)
      const expanded = canExpand && (search !== null || expandedParents.has(expansionKey(renderContext, archived, id)))
      const rowKey = this.add({
        kind: 'session',
        key: `${containerKey}:session:${id}`,
        estimateSize: isTwoLineContext(renderContext) ? rowSizes.twoLines : rowSizes.oneLine,
        node,
        depth,
        groupDirectory,
        expanded,
        projectId,
        ownerKey,
        selectionScopeKey,
        archived,
        renderContext,
        secondaryMeta,
        pinned: isPinnedIn(pinnedSessionIds, node.session),
      })
      const range = hasChildren ? forest?.subtreeRangeByNode.get(node) : undefined
      const descendantRange = range && ([offset + range[0] + 1, offset + range[1]] as const)
      this.selectionEntries.push({ id, rowKey, scopeKey: selectionScopeKey, groupDirectory, archived, descendantRange })
      if (expanded) for (const child of node.children.toReversed()) waiting.push({ node: child, depth: depth + 1 })
    }
  }

  /** Answers whether it is open. */
  #addRun({ runKey, title, nodes }: SessionRun, containerKey: string, depth: number): boolean {
    const { search, expandedParents } = this.input
    const parentKey = `${containerKey}:run:${runKey}`
    const [forceExpanded, collapsed] = [search !== null, search === null && !expandedParents.has(parentKey)]
    const fields = { depth, runKey, title, nodes, parentKey, collapsed, forceExpanded }
    this.add({ kind: 'run-header', key: parentKey, estimateSize: rowSizes.header, ...fields })
    return !collapsed
  }

  /** Attempts at the same thing count as one. As many of the sessions as the user asked for, and the control that shows more or fewer. Without a limit all of them. */
  addLimited(nodes: readonly SessionNode[], options: LimitedList, addNode: (node: SessionNode, depth: number) => void): void {
    const { containerKey, depth, isAlwaysShown } = options
    const { idsInSight } = this.input
    const limit = this.input.search && options.limit ? searchLimit : options.limit
    const budget = limit ? Math.max(limit.initial, this.input.visibleCountByContainer.get(containerKey) ?? 0) : Infinity
    const items = groupByRun(nodes)
    // What runs every few minutes must not push the user's own sessions out of sight: its older runs come behind all others.
    const olderRuns = limit ? findOlderTaskRuns(nodes) : new Set()
    const places = { own: 0, older: items.length - olderRuns.size }
    let [counted, hiddenCount] = [0, 0]
    const hiddenNodes: SessionNode[] = []
    for (const item of items) {
      const members = 'runKey' in item ? item.nodes : [item]
      const isInSight = ({ session }: SessionNode) => idsInSight.has(session.id)
      const isCounted = !(isAlwaysShown && members.some(isAlwaysShown))
      if (isCounted) counted += 1
      const place = isCounted ? (places[olderRuns.has(item) ? 'older' : 'own'] += 1) : 0
      if (place > budget && !members.some(isInSight)) {
        hiddenCount += 1
        hiddenNodes.push(...members)
      } else if (!('runKey' in item)) addNode(item, depth)
      else for (const node of this.#addRun(item, containerKey, depth) ? members : members.filter(isInSight)) addNode(node, depth + 1)
    }
    if (!limit || (hiddenCount === 0 && Math.min(counted, budget) <= limit.initial)) return
    const control = hiddenCount > 0 ? 'more' : 'fewer'
    const currentCount = Math.min(counted, budget)
    this.add({
      kind: 'show-control',
      key: `${containerKey}:${control}`,
      estimateSize: rowSizes.control,
      control,
      containerKey,
      currentCount,
      increment: limit.increment,
      hiddenCount,
      hiddenNodes,
      depth,
    })
  }
}

type LimitedList = {
  containerKey: string
  limit: Limit | null
  depth: number
  /** Sessions that are always shown don't count towards the limit. */
  isAlwaysShown?: (node: SessionNode) => boolean
}
