import { getRuntimeKey } from '../../runtime/endpoint'
import { queueConfigRequest } from '../../runtime/opencode/request-limiter'
import type { ChildStore } from '../directories/child-store'
import { isStatusOutdated, refreshSessionStatuses } from './session-statuses'

// A message has ended, and its session still counts as at work.

/** The session's own events follow within this time, as a rule. */
const completionCheckDelay = 5_000

const completionChecks = new Set<string>()
/** Folders whose statuses are being read: one reading at a time is enough. */
export const directoriesBeingChecked = new Set<string>()

export function scheduleCompletionStatusCheck(directory: string, store: ChildStore, sessionID: string): void {
  const isAtWork = () => (store.getState().session_status[sessionID]?.type ?? 'idle') !== 'idle'
  const key = `${directory}\0${sessionID}`
  if (!directory || directory === 'global' || !sessionID || !isAtWork() || completionChecks.has(key)) return
  completionChecks.add(key)
  const runtimeKey = getRuntimeKey()
  setTimeout(() => {
    completionChecks.delete(key)
    if (runtimeKey !== getRuntimeKey() || !isAtWork() || directoriesBeingChecked.has(directory)) return
    directoriesBeingChecked.add(directory)
    checkStatus()
      .catch(() => {})
      .finally(() => directoriesBeingChecked.delete(directory))
  }, completionCheckDelay)

  async function checkStatus(): Promise<void> {
    const isStale = () => runtimeKey !== getRuntimeKey()
    const read = (mode: 'monotonic' | 'authoritative') => {
      return queueConfigRequest(() => refreshSessionStatuses(directory, store, [sessionID], mode, isStale), 'active-session')
    }
    const fetched = await read('monotonic')
    const held = store.getState().session_status[sessionID]
    if (fetched && isStatusOutdated(held, fetched[sessionID])) await read('authoritative')
  }
}
