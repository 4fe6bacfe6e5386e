import type { SessionRecord } from '../runtime/opencode/records'
import { isVSCodeWebView } from '../runtime/platform'
import { useGlobalSessions } from '../sessions/lists/global-sessions'
import { deletions } from '../sessions/operations/running-deletions'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { getChildStoreRegistry } from '../sync/directories/child-store-registry'
import { getMessageLoader } from '../sync/messages/message-loader'
import { getSessionRenderability } from '../sync/messages/session-protection'
import { PrefetchQueue } from './model/prefetch-queue'

/** About 8 MB of text. Reading a history that long costs the agent too much for a guess. */
const mostTokens = 2_000_000

/** What a session has read and written once; what it read again from the cache doesn't make it longer. */
function isLong({ tokens: { input, output, reasoning, cache } }: SessionRecord): boolean {
  return input + output + reasoning + cache.write > mostTokens
}

/** Loads the histories of sessions that are likely to be opened next, so that they show at once. */
export const sessionPrefetch = new PrefetchQueue({
  isNeeded({ id, directory }) {
    if (isVSCodeWebView() || id === useSessionUiStore.getState().currentSessionId) return false
    // A row that is pointed at, or gets the focus back from a dialog, may be the one that goes.
    const session = useGlobalSessions.getState().entityById.get(id)
    if (deletions.running > 0 || !session || isLong(session)) return false
    const state = getChildStoreRegistry()?.getState(directory)
    const held = state && getSessionRenderability(state, id)
    return !(held?.hasMessages && held.renderable)
  },
  load: async ({ id, directory }) => getMessageLoader()?.prefetch({ directory, sessionID: id }),
})
