import { translateNow } from '../../i18n/translate-now'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { PermissionRequest, SessionRecord } from '../../runtime/opencode/records'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { neighbour } from '../neighbours'
import { RecentKeys } from '../recent-keys'
import { findSession, listAncestors } from '../session-family'
import { dismissToast, openSession, showInfo, type ShowToast } from '../toasts'
import { isSessionInSight } from '../activity/viewed-sessions'
import { globalFormSessionId } from '../events/event-directory'
import { useWantedRequestStore } from './wanted-request-store'

// Tells the user of requests in sessions that are on no screen, of each request once.

const announcedPermissions = new RecentKeys()
const announcedForms = new RecentKeys()

registerRuntimeReset('caches', () => {
  announcedPermissions.clear()
  announcedForms.clear()
})

function requestKey(sessionId: string, requestId: string): string | null {
  return sessionId && requestId ? `${sessionId}:${requestId}` : null
}

const longestExcerpt = 160

/** In milliseconds. */
const timeToNotice = 15_000

type Announcement = {
  directory: string
  isViewed: boolean
  /** The keys of the requests that were announced before. */
  pendingIds: RecentKeys
  show: ShowToast
  openSession(sessionId: string, directory: string): Promise<boolean>
}

/** Answers whether a toast was shown. */
function showPermissionToast({ permission, ...announcement }: Announcement & { permission: PermissionRequest }): boolean {
  const { id, sessionID, action, resources } = permission
  const asked = [action.trim(), resources.join(', ').slice(0, longestExcerpt)].filter(Boolean).join(': ')
  const description = asked || translateNow('chat.toast.permission.description')
  const title = translateNow('chat.toast.permission.title')
  return showRequestToast({ ...announcement, kind: 'permission', id, sessionID, title, description })
}

type RequestToast = Announcement & { kind: 'permission' | 'form'; id: string; sessionID: string; title: string; description: string }

function showRequestToast(request: RequestToast): boolean {
  const { kind, id, sessionID, title, description, directory, isViewed, pendingIds, show } = request
  const key = requestKey(sessionID, id)
  if (isViewed || !key || !pendingIds.add(key)) return false
  const asker = findAsker(sessionID)
  const openAtRequest = async () => {
    useWantedRequestStore.setState({ requestId: id })
    // It doesn't come again when somebody has answered meanwhile.
    return (await request.openSession(sessionID, directory)) || !pendingIds.has(key)
  }
  // With several agents at work, who asks matters most. The notice stays until somebody has answered, or has come to the session, unless
  // the list says the same: what lies below the notice is needed, too.
  show(title, {
    id: `${kind}-${key}`,
    description: [asker?.title.trim(), description].filter(Boolean).join('\n'),
    duration: asker && neighbour('isListed')?.(asker) ? timeToNotice : Infinity,
    className: 'mv-waiting-notice',
    ...(sessionID !== globalFormSessionId && {
      action: { label: translateNow('chat.toast.openSession'), onClick: openAtRequest },
    }),
  })
  return true
}

/** The session that the user knows: a subagent asks for the one it works for. */
function findAsker(sessionId: string): SessionRecord | undefined {
  return findSession([...listAncestors(sessionId)].at(-1) ?? sessionId)
}

/** What a subagent asks shows in the chat of the session that it works for. */
function isRequestViewed(directory: string, sessionId: string): boolean {
  return [sessionId, ...listAncestors(sessionId)].some((id) => isSessionInSight(directory, id))
}

function announcementFor(directory: string, sessionId: string, pendingIds: RecentKeys): Announcement {
  const runtimeKey = getRuntimeKey()
  return {
    directory,
    isViewed: isRequestViewed(directory, sessionId),
    pendingIds,
    show: showInfo,
    openSession: (id, folder) => openSession(id, folder, runtimeKey),
  }
}

export function announcePermission(directory: string, permission: PermissionRequest): void {
  showPermissionToast({ permission, ...announcementFor(directory, permission.sessionID, announcedPermissions) })
}

/** A form, or a page that waits for an answer. */
export function announceForm(directory: string, { id, sessionID, title }: { id: string; sessionID: string; title?: string }): void {
  const description = translateNow('chat.toast.form.description')
  showRequestToast({
    ...announcementFor(directory, sessionID, announcedForms),
    kind: 'form',
    id,
    sessionID,
    title: title || description,
    description,
  })
}

/** The request is on the screen now. */
export function hideAnnouncement(kind: 'permission' | 'form', { sessionID, id }: { sessionID: string; id: string }): void {
  dismissToast(`${kind}-${requestKey(sessionID, id)}`)
}

/** The request is settled: nobody needs to be told any more. */
export function withdrawAnnouncement(kind: 'permission' | 'form', sessionId: string, requestId: string): void {
  const key = requestKey(sessionId, requestId)
  const announced = kind === 'permission' ? announcedPermissions : announcedForms
  if (!key || !announced.has(key)) return
  announced.delete(key)
  dismissToast(`${kind}-${key}`)
}
