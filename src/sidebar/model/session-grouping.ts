/*
 * Splits the sessions of one project into the groups of the sidebar. The records first become
 * trees; each tree then goes as a whole into one bucket, keyed by a normalized directory or the
 * archive's key, and the groups pick up their buckets by the same keys. So the root of a tree
 * decides for its descendants, and paths have to be normalized alike on both sides. Worktrees are
 * ordered last, because their recency is read from the filled buckets.
 */
import type { Translate } from '../../i18n/translate'
import { groupBy } from '../../lib/collections'
import { indexByNormalizedPath } from '../../lib/path-maps'
import { formatPathForDisplay, normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { archivedGroupKey, worktreeDisplayLabel } from '../../sessions/lists/list-labels'
import { resolveSessionDirectory, sessionActivityTime } from '../../sync/session-records'
import { worktreeTieOf } from '../../sessions/directories/session-directory'
import type { SessionSpace } from '../../sessions/spaces/session-spaces'
import type { WorktreeMetadata, WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import type { SidebarRanks } from '../../sync/activity/sidebar-order-store'
import type { SessionNode } from './session-node'
import { findRuns } from './session-runs'
import { buildSessionTrees } from './session-trees'
import type { SidebarGroup } from './sidebar-group'

/**
 * Goes as a whole to `worktreeTieOf` too, so a field that is not read here may still be needed.
 */
export type GroupingContext = {
  t: Translate
  homeDirectory: string
  /** By directory. */
  gitBranches: ReadonlyMap<string, string>
  /**
   * Counts only for the order "recent", where a rank goes before the session's own activity time.
   */
  sessionOrderRanks: SidebarRanks
  /** By session. */
  worktreeMetadata: ReadonlyMap<string, WorktreeMetadata>
  worktreeSortOrder: 'manual' | 'recent'
  /** The root of the project or worktree that owns the session. */
  scopeDirectoryOf(sessionId: string): string | undefined
  /** When a worktree first showed up. */
  worktreeSeenAt(path: string): number
}

export type ProjectSessions = {
  /** Active and archived ones, in the order in which they show. */
  sessions: readonly SessionRecord[]
  projectRoot: string
  worktrees: readonly WorktreeRecord[]
  spaces: readonly SessionSpace[]
  /** The nodes from before, by session. */
  heldNodes?: ReadonlyMap<string, SessionNode>
}

/**
 * Shares the key space of the buckets with directories, so it must not equal a normalized path.
 */
const archivedBucket = '__archived__'
/**
 * Spread first into every group, so that the fields written after it win.
 */
const plainGroup = { branch: null, description: null, isMain: false, isArchivedBucket: false, worktree: null, space: null }

/** The root's group, one for each worktree and isolated space, and the archive if it holds anything. `roots` are all active trees in their order. */
export function buildGroupedSessions(project: ProjectSessions, context: GroupingContext): { groups: SidebarGroup[]; roots: SessionNode[] } {
  const { t, homeDirectory, gitBranches } = context
  const root = normalizePath(project.projectRoot)
  const worktrees = indexByNormalizedPath(project.worktrees, root)
  const spaces = new Map(project.spaces.map((space) => [normalizePath(space.directory), space]))
  const worktreeOf = (session: SessionRecord) => {
    // A tie of the session itself goes before the worktree that its scope points to. The result is
    // compared by identity when nodes are taken over: a fresh object each time would renew every
    // node.
    const tie = worktreeTieOf({ id: session.id, directory: resolveSessionDirectory(session) }, context)
    return tie ?? (worktrees.size > 0 ? worktrees.get(context.scopeDirectoryOf(session.id) ?? '') : null) ?? null
  }
  // Reads `inRuns`, which is set only after the trees are built, so it can't be called before
  // that.
  const bucketOf = ({ session, worktree }: SessionNode) => {
    if (session.time.archived !== undefined) return archivedBucket
    // Else each attempt would make a group of its own.
    if (worktrees.size + spaces.size === 0 || inRuns.has(session.id)) return root
    // A scope counts only if a group will read its bucket; otherwise the tree would vanish from
    // the sidebar. With the scope "/old" unknown and the node's worktree "/repo-a" listed, the
    // tree lands in "/repo-a"; with neither known, in the root's group.
    const scope = context.scopeDirectoryOf(session.id)
    if (scope && (scope === root || worktrees.has(scope) || spaces.has(scope))) return scope
    const path = normalizePath(worktree?.path)
    return worktrees.has(path) ? path : root
  }
  const trees = buildSessionTrees(project.sessions, worktreeOf, project.heldNodes)
  const inRuns = new Set([...findRuns(trees).values()].flatMap(({ nodes }) => nodes.map(({ session }) => session.id)))
  const buckets = groupBy(trees, bucketOf)
  // A directory without a bucket still gets its group, with an empty list.
  const inDirectory = (path: string) => ({
    description: formatPathForDisplay(path, homeDirectory) || null,
    directory: path || null,
    folderScopeKey: path || null,
    sessions: buckets.get(path) ?? [],
  })

  const rootBranch = gitBranches.get(root)?.trim() || null
  // "HEAD" stands for a detached checkout and names no branch, so the label leaves it out, though
  // `branch` keeps it.
  const rootLabel =
    rootBranch && rootBranch !== 'HEAD'
      ? t('sessions.sidebar.grouping.projectRootWithBranch', { branch: rootBranch })
      : t('sessions.sidebar.grouping.projectRoot')
  const groups: SidebarGroup[] = [{ ...plainGroup, ...inDirectory(root), id: 'root', label: rootLabel, branch: rootBranch, isMain: true }]

  // Spread into a new array, which `orderWorktrees` sorts in place.
  for (const [path, worktree] of orderWorktrees([...worktrees], buckets, context)) {
    const liveBranch = gitBranches.get(path)?.trim()
    const label = worktreeDisplayLabel(worktree, liveBranch, formatPathForDisplay(path, homeDirectory))
    // A blank live branch falls back to the recorded one as well, hence `||`.
    const branch = liveBranch || worktree.branch || null
    groups.push({ ...plainGroup, ...inDirectory(path), id: `worktree:${path}`, label, branch, worktree })
  }

  for (const [path, space] of spaces)
    groups.push({ ...plainGroup, ...inDirectory(path), id: `space:${space.id}`, label: space.name, description: null, space })

  const archived = buckets.get(archivedBucket)
  if (archived) {
    groups.push({
      ...plainGroup,
      id: 'archived',
      label: t('sessions.sidebar.grouping.archived'),
      description: t('sessions.sidebar.grouping.archivedDescription'),
      isArchivedBucket: true,
      directory: null,
      folderScopeKey: root ? archivedGroupKey(root) : null,
      sessions: archived,
    })
  }
  // An archived session below an active root stays in that root's tree.
  return { groups, roots: trees.filter(({ session }) => session.time.archived === undefined) }
}

type WorktreeEntry = [path: string, worktree: WorktreeRecord]

function orderWorktrees(entries: WorktreeEntry[], buckets: ReadonlyMap<string, readonly SessionNode[]>, context: GroupingContext) {
  const textOf = ([, { label, branch, name, path }]: WorktreeEntry) => (label || branch || name || path).toLowerCase()
  const byLabel = entries.sort((one, other) => textOf(one).localeCompare(textOf(other)))
  if (context.worktreeSortOrder !== 'recent') return byLabel
  const recencyOf = (path: string) => {
    const times = buckets.get(path)?.map(({ session }) => context.sessionOrderRanks.get(session.id) ?? sessionActivityTime(session))
    // Without a start value `reduce` throws on an empty list, so a bucket must hold at least one
    // node. Activity times of 5, 9 and 7 give 9; no bucket gives the time the worktree was first
    // seen.
    return times?.reduce((latest, time) => Math.max(latest, time)) ?? context.worktreeSeenAt(path)
  }
  // Worktrees with sessions come first: if only `one` has some, 0 - 1 puts it ahead, however
  // recent the other is. Then the later time wins. The sort is stable, so equal ones keep their
  // order by label.
  return byLabel.sort(([one], [other]) => Number(buckets.has(other)) - Number(buckets.has(one)) || recencyOf(other) - recencyOf(one))
}
