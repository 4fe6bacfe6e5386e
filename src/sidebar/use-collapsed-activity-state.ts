/*
 * Reduces the activity of hidden sessions to one state for a collapsed part of the sidebar. The
 * session tree is flattened into ids first, then one selector per question checks these ids
 * against its store. The last line ranks the answers.
 */
import { useMemo } from 'react'
import { useAwayStore } from '../config/opencode/away-store'
import { useBackgroundShellsStore } from '../sync/activity/background-shells-store'
import { usePendingRequestsStore } from '../sync/requests/pending-requests-store'
import { useSessionNotificationStore } from '../sync/activity/session-notification-store'
import { useSessionStatusStore } from '../sync/activity/session-status-store'
import { listInPreorder, type SessionNode } from './model/session-node'

export type CollapsedActivityState = 'permission' | 'form' | 'active' | 'failed' | 'unread'

type Options = { nodes: readonly SessionNode[]; includeUnreadSubtasks: boolean; enabled?: boolean }

/** The most urgent thing that goes on in sessions which are out of sight. Each store wakes the view only when its answer changes. */
export function useCollapsedActivityState({ nodes, includeUnreadSubtasks, enabled = true }: Options): CollapsedActivityState | null {
  // Requests, work and commands count for every session in the tree; unread messages and failures
  // count for subtasks only if `includeUnreadSubtasks` is set. When disabled, both collections are
  // empty, so no selector finds a match and the result is null.
  const { ids, unreadIds } = useMemo(() => {
    const sessions = listInPreorder(enabled ? nodes : []).map(({ session }) => session)
    return {
      ids: new Set(sessions.map(({ id }) => id)),
      unreadIds: sessions.flatMap(({ id, parentID }) => (includeUnreadSubtasks || !parentID ? id : [])),
    }
  }, [nodes, includeUnreadSubtasks, enabled])

  // All permissions are looked through before any form, so a permission wins even if a session
  // with a form comes earlier in the map.
  const pending = usePendingRequestsStore(({ bySession }) => {
    const waiting = [...bySession].flatMap(([id, entry]) => (ids.has(id) ? entry : []))
    if (waiting.some(({ permissions }) => permissions.length > 0)) return 'permission'
    return waiting.some(({ forms, pages }) => forms.length + pages.length > 0) ? 'form' : null
  })
  const isWorking = useSessionStatusStore(({ activeSessionIds }) => [...activeSessionIds].some((id) => ids.has(id)))
  const runsCommand = useBackgroundShellsStore(({ byId }) => [...byId.values()].some(({ sessionID }) => ids.has(sessionID)))
  const hasUnread = useSessionNotificationStore(({ index }) => unreadIds.some((id) => (index.session.unseenCount[id] ?? 0) > 0))
  const hasFailed = useSessionNotificationStore(({ index }) => unreadIds.some((id) => index.session.unseenHasError[id]))
  const isAway = useAwayStore((state) => state.isAway)
  // A waiting request wins even while the user is away. Being away hides only "active": a session
  // that works and has an unseen failure shows "failed" then, and "active" otherwise.
  return pending ?? ((isWorking || runsCommand) && !isAway ? 'active' : hasFailed ? 'failed' : hasUnread ? 'unread' : null)
}
