import { groupBy, hasSameItems } from '../../lib/collections'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { isSameSessionRecord } from '../../sync/session-records'
import type { WorktreeMetadata } from '../../sessions/worktrees/worktree-records'
import { foldTree, type SessionNode } from './session-node'

/** A side conversation shows only inside the session it belongs to. */
function isKeptOutOfTrees(session: SessionRecord): boolean {
  return readMorvalenMetadata(session).kind === 'btw'
}

/** For a record, the older one that its node goes on with. They are compared once, not with every change in the project. */
const standIns = new WeakMap<SessionRecord, SessionRecord>()

/** An event, a listing and a folder's store each bring a record of their own, some with empty metadata and some with none. */
function showsTheSame(held: SessionRecord, next: SessionRecord): boolean {
  const isEmpty = ({ metadata }: SessionRecord) => Object.keys(metadata ?? {}).length === 0
  if (held === next || standIns.get(next) === held) return true
  const comparable = isEmpty(held) && isEmpty(next) ? { ...next, metadata: held.metadata } : next
  const isSame = isSameSessionRecord(held, comparable) && held.time.idle === next.time.idle
  if (isSame) standIns.set(next, held)
  return isSame
}

/**
 * The sessions as trees, in their order. One whose parent is missing is a root. A node of `held`, the trees before, is taken
 * over when nothing in it changed.
 */
export function buildSessionTrees(
  sessions: readonly SessionRecord[],
  worktreeOf: (session: SessionRecord) => WorktreeMetadata | null,
  held: ReadonlyMap<string, SessionNode> = new Map(),
): SessionNode[] {
  const toNode = (session: SessionRecord, children: SessionNode[]): SessionNode => {
    const worktree = worktreeOf(session)
    const before = held.get(session.id)
    const isSame = before?.worktree === worktree && showsTheSame(before.session, session) && hasSameItems(before.children, children)
    return isSame ? before : { session, children, worktree }
  }
  // As a rule none is another one's child.
  const isFlat = !sessions.some(({ parentID }) => parentID)
  if (isFlat) return sessions.filter((session) => !isKeptOutOfTrees(session)).map((session) => toNode(session, []))

  const byId = new Map(sessions.map((session) => [session.id, session]))
  const parentOf = ({ parentID }: SessionRecord) => (parentID ? byId.get(parentID) : undefined)
  const listed = [...byId.values()].filter((session) => {
    const parent = parentOf(session)
    return !isKeptOutOfTrees(session) && !(parent && isKeptOutOfTrees(parent))
  })
  const childrenByParent = groupBy(listed, (session) => parentOf(session)?.id)

  const placed = new Set<string>()
  const takeChildren = ({ id }: SessionRecord) => {
    placed.add(id)
    return childrenByParent.get(id)?.filter((child) => !placed.has(child.id)) ?? []
  }
  const toTree = (root: SessionRecord) => {
    placed.add(root.id)
    return childrenByParent.has(root.id) ? foldTree(root, takeChildren, toNode) : toNode(root, [])
  }

  const roots = (childrenByParent.get(undefined) ?? []).map(toTree)
  // Sessions that are each other's parents hang on no root.
  for (const session of listed) if (!placed.has(session.id)) roots.push(toTree(session))
  return roots
}
