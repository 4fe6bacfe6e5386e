import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime } from '../../runtime/runtime-guard'
import { readSessionMessages } from '../../sync/sync-reads'
import { getDirectoryForSession } from '../directories/session-directory'
import { notify } from '../notify'
import { useSessionUiStore, type SessionAbortFlag } from '../session-ui-store'

/** The second press of a double click, or of an impatient Escape, must not stop the correction as well. */
const samePressTime = 1_000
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

/** Whether a prompt came in the middle of an answer, which has not gone on since. */
async function isCorrected(sessionId: string): Promise<boolean> {
  const messages = readSessionMessages(sessionId)
  const newest = messages.findLast((message) => message.role === 'assistant')
  const answer = newest && !newest.error && (!newest.finish || newest.finish === 'tool-calls') ? newest : undefined
  if (answer && messages.findLastIndex(({ role }) => role === 'user') > messages.indexOf(answer)) return true
  // One that was sent before the answer began stands before it, beside the prompt that is answered.
  const former = messages.findLastIndex((message) => message.role === 'assistant' && message !== answer)
  const prompts = messages.slice(former + 1).filter(({ role }) => role === 'user')
  if (prompts.length < 2) return false
  const directory = getDirectoryForSession(sessionId)
  const waits = prompts.map(({ id }) => opencodeClient.isMessageWaiting(sessionId, id, directory).catch(() => false))
  return (await Promise.all(waits)).includes(true)
}

function changeFlags(change: (flags: Map<string, SessionAbortFlag>) => unknown): void {
  useSessionUiStore.setState((state) => {
    const sessionAbortFlags = new Map(state.sessionAbortFlags)
    change(sessionAbortFlags)
    return { sessionAbortFlags }
  })
}
