import { pause } from '../../lib/pause'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime } from '../../runtime/runtime-guard'
import { readSessionMessages } from '../../sync/sync-reads'
import { getDirectoryForSession } from '../directories/session-directory'
import { notify } from '../notify'
import { useSessionUiStore, type SessionAbortFlag } from '../session-ui-store'

/** The second press of a double click, or of an impatient Escape, must not stop the correction as well. */
const samePressTime = 1_000
/** On a line that doesn't answer the agent must be stopped all the same. In milliseconds. */
const longestDoubt = 2_000
/** The sessions whose agent is being let go on with a correction. */
const resuming = new Set<string>()

/**
 * Stops what the agent does for a session. The chat shows it as stopped at once, and as running again if that failed. `isByUser`: they
 * have pressed Stop. After a correction they mean the answer that it corrects, so the agent goes on with the correction.
 */
export function abortSessionRun(sessionId: string, { isByUser = false } = {}): void {
  if (!isByUser) return stop(sessionId)
  if (resuming.has(sessionId)) return
  resuming.add(sessionId)
  const runtime = captureRuntime()
  void isCorrected(sessionId).then((isMeant) => {
    setTimeout(() => resuming.delete(sessionId), isMeant ? samePressTime : 0)
    if (runtime.isCurrent()) stop(sessionId, isMeant)
  })
}

function stop(sessionId: string, resume = false): void {
  const flag: SessionAbortFlag = { timestamp: Date.now(), acknowledged: false }
  if (!resume) changeFlags((flags) => flags.set(sessionId, flag))
  opencodeClient.abortSession(sessionId, getDirectoryForSession(sessionId), { resume }).catch((error: unknown) => {
    console.error('Failed to stop the run of a session:', error)
    changeFlags((flags) => flags.get(sessionId) === flag && flags.delete(sessionId))
    notify('error', 'chat.toast.stopFailed')
  })
}

/** Whether one of the prompts since the last finished answer came in the middle of the next, and waits for the agent to read it. */
async function isCorrected(sessionId: string): Promise<boolean> {
  const messages = readSessionMessages(sessionId)
  const finished = messages.findLastIndex((message) => {
    return message.role === 'assistant' && (message.error || (message.finish && message.finish !== 'tool-calls'))
  })
  const prompts = messages.slice(finished + 1).flatMap(({ role, id }) => (role === 'user' ? id : []))
  if (prompts.length < 2) return false
  const waits = opencodeClient.isAnyWaiting(sessionId, prompts, getDirectoryForSession(sessionId)).catch(() => false)
  return Promise.race([waits, pause(longestDoubt).then(() => false)])
}

function changeFlags(change: (flags: Map<string, SessionAbortFlag>) => unknown): void {
  useSessionUiStore.setState((state) => {
    const sessionAbortFlags = new Map(state.sessionAbortFlags)
    change(sessionAbortFlags)
    return { sessionAbortFlags }
  })
}
