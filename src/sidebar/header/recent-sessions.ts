/*
 * Picks the few sessions that a short list offers, and gives each one its tree of subsessions and
 * the labels of its project and branch. The hook reads sessions, pins, ranks, waiting sessions and
 * the current session from their stores and builds a comparison from them.
 * `selectRecentRootSessions` sorts and cuts with that comparison, and the same one orders the
 * children, so both levels follow one rule.
 */
import { useMemo } from 'react'
import { useCurrentBranchByDirectory } from '../../git/state/use-branches'
import { useOpeningOrder } from '../../kit/use-opening-order'
import type { SessionRecord } from '../../runtime/opencode/records'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import { isSessionPinned, isUnpinnableSession, usePinnedSessionsStore } from '../../sessions/lists/pinned-sessions-store'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { resolveSessionDirectory } from '../../sync/session-records'
import { findWorktreeOf } from '../../sessions/worktrees/find-worktree'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useSidebarOrderStore } from '../../sync/activity/sidebar-order-store'
import { compareSidebarSessions } from '../../sync/activity/sidebar-session-order'
import { useWaitingSessions } from '../list/sessions-in-sight'
import { foldTree, type SessionNode } from '../model/session-node'

type Compare = (one: SessionRecord, other: SessionRecord) => number

/** The first roots in the given order. The one that the current session belongs to is always among them. */
export function selectRecentRootSessions(
  activeSessions: readonly SessionRecord[],
  compare: Compare,
  currentSessionId: string | null,
  most = 7,
): SessionRecord[] {
  // `filter` makes a new array, so the sort that follows leaves the caller's list as it was.
  const roots = activeSessions.filter((session) => !isUnpinnableSession(session)).sort(compare)
  const parents = new Map(activeSessions.map(({ id, parentID }) => [id, parentID]))
  // Collects the current session and its ancestors, because the current one may be a subsession
  // and then only its root can be found among `roots`. With c under b under a, the walk gives c,
  // b, a; at a there is no parent, so a is added again and the walk ends.
  const line = new Set(currentSessionId ? [currentSessionId] : [])
  // Grows while it is walked, and a loop adds nothing.
  for (const id of line) line.add(parents.get(id) ?? id)
  // Gives -1 when there is no current session or its root isn't in the list. That is below `most`
  // too, so the plain cut applies.
  const place = roots.findIndex(({ id }) => line.has(id))
  // A root further down takes the last place instead of making the list longer: with `most` 7 and
  // `place` 9, the first six stay and `roots[9]` follows as the seventh.
  return place < most ? roots.slice(0, most) : [...roots.slice(0, most - 1), roots[place]!]
}

export type RecentSession = { node: SessionNode; projectLabel?: string; branchLabel?: string }

/** Sessions that wait for the user come first, or newer ones would take their place. */
export function useRecentSessions(): RecentSession[] {
  const sessions = useGlobalSessions((state) => state.activeSessions)
  const pins = usePinnedSessionsStore((state) => state.ids)
  const ranks = useSidebarOrderStore((state) => state.rankById)
  const waiting = useWaitingSessions()
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  const currentSessionId = useSessionUiStore((state) => state.currentSessionId)
  const branches = useCurrentBranchByDirectory()
  // If only `one` waits, the difference is 0 - 1 = -1 and it goes first. If both or neither wait
  // it is 0, and the sidebar's own order decides with pins and ranks.
  const compareNow = useMemo((): Compare => {
    const isPinned = ({ id, directory }: SessionRecord) => isSessionPinned(pins, directory, id)
    return (one, other) => {
      return Number(waiting.has(other.id)) - Number(waiting.has(one.id)) || compareSidebarSessions(one, other, isPinned, ranks)
    }
  }, [pins, ranks, waiting])
  // The array is copied because `sort` works in place and would reorder the one the store holds.
  const compareFirst = useOpeningOrder(() => [...sessions].sort(compareNow))
  return useMemo(() => {
    // `compareNow` has a say only where `compareFirst` sees no difference and returns 0.
    const compare: Compare = (one, other) => compareFirst(one, other) || compareNow(one, other)
    const childrenOf = ({ id }: SessionRecord) => sessions.filter(({ parentID }) => parentID === id).sort(compare)
    return selectRecentRootSessions(sessions, compare, currentSessionId).map((root) => {
      const directory = resolveSessionDirectory(root) ?? ''
      const projectLabel = projectDisplayLabel(findProjectForDirectory(projects, worktrees, directory)?.project)
      // The current branch of the directory goes before the one noted for its worktree. The label
      // is dropped where it would repeat the project's label, and for `HEAD`, which Git gives in
      // place of a name when no branch is checked out.
      const branch = branches.get(directory) ?? findWorktreeOf(directory)?.branch
      return {
        node: foldTree<SessionRecord, SessionNode>(root, childrenOf, (session, children) => ({ session, children, worktree: null })),
        projectLabel,
        branchLabel: branch === projectLabel || branch === 'HEAD' ? undefined : branch,
      }
    })
  }, [sessions, compareFirst, compareNow, projects, worktrees, currentSessionId, branches])
}
