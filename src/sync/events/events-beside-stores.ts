/*
 * Passes what happens in a folder on to the state kept outside the folder's own store: background
 * shells, session status, pending requests, turn ends, git refreshes and toasts. The event router
 * calls the followers that followEventsBesideStores hands out, while the subscriptions at the
 * bottom are made once, when the module is loaded. Toasts depend on the pending requests store: a
 * request is announced only if that store still holds it, and withdrawn by its settling event or
 * when it disappears from the store.
 */
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import { applyShellEvents } from '../activity/background-shells-store'
import { getChildStoreRegistry } from '../directories/child-store-registry'
import { globalFormSessionId } from './event-directory'
import { followEvent } from './event-followers'
import type { RoutingOptions } from './event-routing'
import { requestGitRefresh, requestGitRefreshForToolTransition } from './git-refresh'
import { mirrorPendingRequests } from '../requests/mirror-pending-requests'
import {
  applyPendingRequestEvents,
  PendingRequestsDraft,
  resyncPendingRequests,
  usePendingRequestsStore,
} from '../requests/pending-requests-store'
import { claimPermission } from '../requests/permission-claims'
import { announceForm, announcePermission, withdrawAnnouncement } from '../requests/request-toasts'
import { handleServerNotice } from './server-notices'
import { followSessionActivity, observeSessionStatusEvents } from '../activity/session-status-store'
import { applySidebarLifecycleObservations, compareSidebarLifecycle } from '../activity/sidebar-order-store'
import { applyTurnActivityObservations, syncTurnActivity } from '../activity/turn-activity-store'
import { noteTurnEnds } from '../activity/turn-ends'

type Followers = Pick<RoutingOptions, 'onDirectoryEvents' | 'onPartChange' | 'onMessageEnd' | 'claimPermission' | 'onGlobalForm'>

const followers: Followers = {
  // announceRequests looks into the pending requests store, so applyPendingRequestEvents has to
  // run before it. The other way round a new request would not be held yet and would go
  // unannounced.
  onDirectoryEvents(directory, events) {
    applyShellEvents(directory, events)
    observeSessionStatusEvents(directory, events)
    applyPendingRequestEvents(directory, events)
    noteTurnEnds(directory, events)
    announceRequests(directory, events)
    readRequestsOfRestored(directory, events)
  },

  onPartChange(directory, before, after) {
    requestGitRefreshForToolTransition(directory, before, after)
  },

  onMessageEnd(directory, { patch }) {
    // An empty list of files counts as no change. The hint names no paths, so it stands for the
    // whole folder.
    if (patch.shell || patch.snapshot?.files?.length) requestGitRefresh({ directory })
  },

  claimPermission,

  onGlobalForm(directory, store) {
    // Reads only the forms of the one global session again, without permissions. Nobody waits for
    // the result.
    void resyncPendingRequests(directory, store, [globalFormSessionId], { includePermissions: false })
  },
}

/** What the events of a server mean for everything that is kept beside the folders' stores. */
export function followEventsBesideStores(): Followers {
  // Without a registry nothing is mirrored, but the followers are handed out all the same.
  const registry = getChildStoreRegistry()
  if (registry) mirrorPendingRequests(registry)
  return followers
}

/** Requests that were settled in the same moment need no attention. */
function announceRequests(directory: string, events: readonly OpenCodeEvent[]): void {
  for (const event of events) {
    if (event.type === 'permission.replied') withdrawAnnouncement('permission', event.properties.sessionID, event.properties.requestID)
    else if (event.type === 'form.settled') withdrawAnnouncement('form', event.properties.sessionID, event.properties.formID)
    else if (event.type === 'permission.asked' || event.type === 'form.created') {
      // The store has taken in the whole batch by now. With permission.asked and
      // permission.replied for p1 in one batch, p1 is already gone when its asked event is looked
      // at, so no toast appears.
      const { bySession } = usePendingRequestsStore.getState()
      if (event.type === 'permission.asked') {
        const { id, sessionID } = event.properties
        if (bySession.get(sessionID)?.permissions.some((held) => held.id === id)) announcePermission(directory, event.properties)
      } else {
        const { form } = event.properties
        if (bySession.get(form.sessionID)?.forms.some(({ id }) => id === form.id)) announceForm(directory, form)
      }
    }
  }
}

/** What a session waits for went from the folder's store when it was archived. */
function readRequestsOfRestored(directory: string, events: readonly OpenCodeEvent[]): void {
  // A created event counts as a restored session only if the record was changed later: created 100
  // and updated 100 gives nothing, created 100 and updated 250 gives the id.
  const restored = events.flatMap((event) => {
    if (event.type !== 'session.created') return []
    const { id, time } = event.properties.info
    // A session that was only just made has not been changed yet.
    return time.updated > time.created ? id : []
  })
  // A folder that has no store in the registry is left out, and a batch without restored sessions
  // does not ask for one.
  const store = restored.length > 0 ? getChildStoreRegistry()?.getChild(directory) : undefined
  if (store) void resyncPendingRequests(directory, store, restored)
}

/** Notices of requests stay. One whose session is gone, or that was answered while this window was cut off, is settled by no event. */
usePendingRequestsStore.subscribe(({ bySession }, before) => {
  // Compared by identity, so a change has to come as a new map to be noticed here.
  if (bySession === before.bySession) return
  for (const [sessionId, { permissions, forms, pages }] of before.bySession) {
    const held = bySession.get(sessionId)
    // Looks through all three lists, so a request that merely moved from one to another keeps its
    // notice. When the session has no entry any more, each of its requests is gone.
    const isGone = ({ id }: { id: string }) =>
      ![held?.permissions, held?.forms, held?.pages].some((list) => list?.some((one) => one.id === id))
    for (const { id } of permissions.filter(isGone)) withdrawAnnouncement('permission', sessionId, id)
    // Pages are announced with announceForm, so they have to be withdrawn as forms, too.
    for (const { id } of [...forms, ...pages].filter(isGone)) withdrawAnnouncement('form', sessionId, id)
  }
})

followSessionActivity({
  observe({ sessions, turns }) {
    applySidebarLifecycleObservations(sessions)
    applyTurnActivityObservations(turns)
  },
  compare({ sessions, turns }, covers) {
    compareSidebarLifecycle(sessions, covers)
    syncTurnActivity(turns, covers)
  },
})

// Whichever window has asked for it.
followEvent('session.revert.written', (_revert, directory) => requestGitRefresh({ directory }))

followEvent('morvalen.notification', (notice, directory) => void handleServerNotice(notice, directory))

// A page that names no directory belongs to the folder its event came from.
followEvent('morvalen.page-waiting', (page, directory) => {
  const draft = new PendingRequestsDraft()
  const folder = page.directory || directory
  draft.ask(folder, page.sessionID, { kind: 'page', request: page })
  draft.publish()
  announceForm(folder, page)
})

// The subscription above reaches only pages that the store held. Withdrawing here as well covers
// one that it did not know, so the same id may be withdrawn twice.
followEvent('morvalen.page-settled', ({ id, sessionID }) => {
  const draft = new PendingRequestsDraft()
  draft.settle('pages', sessionID, id)
  draft.publish()
  withdrawAnnouncement('form', sessionID, id)
})
