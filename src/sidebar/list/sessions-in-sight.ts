import { useCallback, useMemo, useState } from 'react'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readMultiRunMembership } from '../../sessions/attempts/membership'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { isArchived } from '../../sessions/lists/session-lists'
import { resolveSessionDirectory } from '../../sync/session-records'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { WorktreesByProject } from '../../sessions/worktrees/worktree-records'
import { useUIStore } from '../../shell/ui-store'
import { useSessionNotificationStore } from '../../sync/activity/session-notification-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { enterNeighbour } from '../../sync/neighbours'
import { usePendingRequestsStore } from '../../sync/requests/pending-requests-store'

// Sessions that the user must find in the list, however many newer ones there are.

/** Sorted and in one text, so that the same sessions are the same value. */
function joinWithAncestors(ids: Iterable<string>, entityById: ReadonlyMap<string, { parentID?: string }>): string {
  const family = new Set(ids)
  // Grows while it is walked: only the topmost one may have a row.
  for (const id of family) {
    const parentId = entityById.get(id)?.parentID
    if (parentId) family.add(parentId)
  }
  return [...family].sort().join(' ')
}

const useIds = (text: string): ReadonlySet<string> => useMemo(() => new Set(text ? text.split(' ') : []), [text])

/** The sessions that wait for an answer or a permission, and those that they work for. */
export function useWaitingSessions(): ReadonlySet<string> {
  const waiting = usePendingRequestsStore((state) => state.bySession)
  return useIds(useGlobalSessions(({ entityById }) => (waiting.size > 0 ? joinWithAncestors(waiting.keys(), entityById) : '')))
}

/** Whether the agent waits for the user in the chat on screen, which shows the requests of its sub-sessions, too, or in another one. */
export function useIsAwaited(where: 'here' | 'elsewhere'): boolean {
  const waiting = usePendingRequestsStore((state) => state.bySession)
  const currentId = useSessionUiStore((state) => state.currentSessionId)
  const hasRow = useHasRow()
  return useGlobalSessions(({ entityById }) =>
    [...waiting.keys()].some((id) => {
      const isHere = currentId !== null && joinWithAncestors([id], entityById).split(' ').includes(currentId)
      const session = entityById.get(id)
      return session !== undefined && isHere === (where === 'here') && (isHere || hasRow(session))
    }),
  )
}

/** Nothing in the list would tell of one in the archive, or in the folder of a project that has been removed. */
function hasRowIn(projects: readonly ProjectRecord[], worktrees: WorktreesByProject, session: SessionRecord): boolean {
  if (isArchived(session)) return false
  const directory = resolveSessionDirectory(session)
  return isInChatDirectory(directory) || findProjectForDirectory(projects, worktrees, directory) !== null
}

/** Answers anew once projects or worktrees have come late. */
export function useHasRow(): (session: SessionRecord) => boolean {
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  return useCallback((session) => hasRowIn(projects, worktrees, session), [projects, worktrees])
}

enterNeighbour('isListed', (session) => {
  const { isSidebarOpen, isMobile } = useUIStore.getState()
  return (
    isSidebarOpen &&
    !isMobile &&
    hasRowIn(useProjectsStore.getState().projects, useSessionUiStore.getState().availableWorktreesByProject, session)
  )
})

/** Not those of a task that fails every few minutes: they would fill the list. Nor subagents, whose session deals with it. */
const mustBeFound = (session: SessionRecord | undefined) =>
  session !== undefined && !session.parentID && readMorvalenMetadata(session).taskId === undefined

/** In a run that is folded up, each attempt at work would get a row for as long as it takes. */
const isOwnWork = (session: SessionRecord | undefined) => mustBeFound(session) && readMultiRunMembership(session!) === null

/** The sessions that wait or work, those that failed unseen, and the one on screen. While the list is in use none of them goes again. */
export function useSessionsInSight(isInUse: boolean): ReadonlySet<string> {
  const waiting = useWaitingSessions()
  const currentId = useSessionUiStore((state) => state.currentSessionId)
  const failures = useSessionNotificationStore(({ index }) => index.session.unseenHasError)
  const atWork = useSessionStatusStore((state) => state.activeSessionIds)
  const now = useGlobalSessions(({ entityById }) => {
    const failed = Object.keys(failures).filter((id) => mustBeFound(entityById.get(id)))
    const working = [...atWork].filter((id) => isOwnWork(entityById.get(id)))
    return joinWithAncestors([...(currentId ? [currentId] : []), ...waiting, ...failed, ...working], entityById)
  })
  const [shown, setShown] = useState(now)
  const next = isInUse ? [...new Set(`${shown} ${now}`.trim().split(' '))].sort().join(' ') : now
  if (next !== shown) setShown(next)
  return useIds(next)
}
