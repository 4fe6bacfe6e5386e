import type { SessionRecord } from '../../runtime/opencode/records'
import type { WorktreeMetadata } from '../../sessions/worktrees/worktree-records'

// Sessions as trees. The walks keep their own stacks: however deep subagents go, the call stack is not concerned.

export type SessionNode = {
  readonly session: SessionRecord
  readonly children: readonly SessionNode[]
  readonly worktree: WorktreeMetadata | null
}

/** Each node, then the trees of its children. */
export function listInPreorder(nodes: readonly SessionNode[]): SessionNode[] {
  const listed: SessionNode[] = []
  const waiting = nodes.toReversed()
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    listed.push(node)
    for (let index = node.children.length - 1; index >= 0; index--) waiting.push(node.children[index]!)
  }
  return listed
}

/** Makes a tree from its leaves up. `childrenOf` is asked once for each item, parents first. */
export function foldTree<Item, Result>(
  root: Item,
  childrenOf: (item: Item) => readonly Item[],
  make: (item: Item, children: Result[]) => Result,
): Result {
  const open = [{ item: root, waiting: childrenOf(root), made: [] as Result[] }]
  for (;;) {
    const { item, waiting, made } = open.at(-1)!
    const next = waiting[made.length]
    if (next !== undefined) {
      open.push({ item: next, waiting: childrenOf(next), made: [] })
      continue
    }
    open.pop()
    const result = make(item, made)
    if (open.length === 0) return result
    open.at(-1)!.made.push(result)
  }
}

export type SessionForestIndex = {
  preorderIds: readonly string[]
  /** The node's own place in `preorderIds`, and the place behind its last descendant. */
  subtreeRangeByNode: ReadonlyMap<SessionNode, readonly [start: number, end: number]>
}

export function indexSessionForest(nodes: readonly SessionNode[]): SessionForestIndex {
  const listed = listInPreorder(nodes)
  const subtreeRangeByNode = new Map<SessionNode, readonly [number, number]>()
  // Backwards, so that the end of the last child is known before its parent asks.
  for (let index = listed.length - 1; index >= 0; index--) {
    const node = listed[index]!
    const lastChild = node.children.at(-1)
    subtreeRangeByNode.set(node, [index, lastChild ? subtreeRangeByNode.get(lastChild)![1] : index + 1])
  }
  return { preorderIds: listed.map(({ session }) => session.id), subtreeRangeByNode }
}
