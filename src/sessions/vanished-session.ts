import { opencodeClient } from '../runtime/opencode/client'
import { OpenCodeApiError } from '../runtime/opencode/errors'
import type { SessionRecord } from '../runtime/opencode/records'
import { captureRuntime } from '../runtime/runtime-guard'
import { notify } from './notify'
import { getDirectoryForSession } from './directories/session-directory'
import { useSessionUiStore } from './session-ui-store'
import { lateModule } from '../ui/late-module'

const sessionRemoval = lateModule(() => import('./operations/session-removal'))

/**
 * Asks OpenCode for a session that no list names. One that was deleted unheard is "gone": the window says so and leaves it.
 * Null: nobody knows now.
 */
export async function lookUpUnlistedSession(sessionId: string): Promise<SessionRecord | 'gone' | null> {
  const runtime = captureRuntime()
  try {
    const session = await opencodeClient.getSession(sessionId)
    return runtime.isCurrent() ? session : null
  } catch (error) {
    const removal = await sessionRemoval.load()
    // Not any 404: that of a proxy on the way says nothing about the session.
    if (!runtime.isCurrent() || !(error instanceof OpenCodeApiError) || error.tag !== 'SessionNotFoundError') return null
    const directory = getDirectoryForSession(sessionId)
    // Where its folder is known, whoever saves what was being written there says it.
    if (!directory && useSessionUiStore.getState().currentSessionId === sessionId) notify('info', 'chat.toast.sessionGone')
    removal?.finishSessionDeletion(sessionId, directory, runtime.runtimeKey)
    return 'gone'
  }
}
