import { isVSCodeWebView } from '../runtime/platform'
import { useGlobalSessions } from '../sessions/lists/global-sessions'
import { isDeletingSessions } from '../sessions/operations/session-lifecycle'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { getChildStoreRegistry } from '../sync/directories/child-store-registry'
import { getMessageLoader } from '../sync/messages/message-loader'
import { getSessionRenderability } from '../sync/messages/session-protection'
import { PrefetchQueue } from './model/prefetch-queue'

/** Loads the histories of sessions that are likely to be opened next, so that they show at once. */
export const sessionPrefetch = new PrefetchQueue({
  isNeeded({ id, directory }) {
    if (isVSCodeWebView() || id === useSessionUiStore.getState().currentSessionId) return false
    // A row that is pointed at, or gets the focus back from a dialog, may be the one that goes.
    if (isDeletingSessions() || !useGlobalSessions.getState().entityById.has(id)) return false
    const state = getChildStoreRegistry()?.getState(directory)
    const held = state && getSessionRenderability(state, id)
    return !(held?.hasMessages && held.renderable)
  },
  load: async ({ id, directory }) => getMessageLoader()?.prefetch({ directory, sessionID: id }),
})
