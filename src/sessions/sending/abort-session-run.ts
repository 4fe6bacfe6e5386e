import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageRecord } from '../../runtime/opencode/records'
import { readSessionMessages } from '../../sync/sync-reads'
import { getDirectoryForSession } from '../directories/session-directory'
import { notify } from '../notify'
import { useSessionUiStore, type SessionAbortFlag } from '../session-ui-store'

/** The second press of a double click, or of an impatient Escape, must not stop the correction as well. */
const samePressTime = 1_000
/** The sessions whose agent has just been let go on with a correction. */
const justResumed = new Set<string>()

/**
 * Stops what the agent does for a session. The chat shows it as stopped at once, and as running again if that failed. `isByUser`: they
 * have pressed Stop. After a correction they mean the answer that it corrects, so the agent goes on with the correction.
 */
export function abortSessionRun(sessionId: string, { isByUser = false } = {}): void {
  if (isByUser && justResumed.has(sessionId)) return
  const resume = isByUser && isCorrected(readSessionMessages(sessionId))
  if (resume) {
    justResumed.add(sessionId)
    setTimeout(() => justResumed.delete(sessionId), samePressTime)
  }
  const flag: SessionAbortFlag = { timestamp: Date.now(), acknowledged: false }
  if (!resume) changeFlags((flags) => flags.set(sessionId, flag))
  opencodeClient.abortSession(sessionId, getDirectoryForSession(sessionId), { resume }).catch((error: unknown) => {
    console.error('Failed to stop the run of a session:', error)
    changeFlags((flags) => flags.get(sessionId) === flag && flags.delete(sessionId))
    notify('error', 'chat.toast.stopFailed')
  })
}

/** Whether the newest prompt came in the middle of an answer, which has not gone on since. */
function isCorrected(messages: readonly MessageRecord[]): boolean {
  const answer = messages.findLast((message) => message.role === 'assistant')
  const isOpen = answer !== undefined && !answer.error && (!answer.finish || answer.finish === 'tool-calls')
  return isOpen && messages.findLastIndex(({ role }) => role === 'user') > messages.indexOf(answer)
}

function changeFlags(change: (flags: Map<string, SessionAbortFlag>) => unknown): void {
  useSessionUiStore.setState((state) => {
    const sessionAbortFlags = new Map(state.sessionAbortFlags)
    change(sessionAbortFlags)
    return { sessionAbortFlags }
  })
}
