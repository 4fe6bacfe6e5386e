import { useEffect } from 'react'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { SessionAuthState } from '../../runtime/session-auth-store'
import { endStartStep } from '../../runtime/start-order'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { loadNewestSessions, loadSessions } from '../../sessions/lists/load-sessions'
import { catchUpWithSessions } from '../../sessions/lists/session-catch-up'
import { subscribeRuntimeReady } from '../../sync/sync-reads'

const firstPauses = [1000, 2000, 4000]
const period = 45_000
/** Events tell of every change, except for those that another program makes in OpenCode's data. */
const listingPeriod = 10 * 60_000

const areSessionsListed = () => useGlobalSessions.getState().status === 'ready'

/**
 * Lists the sessions of the window's server, and compares with it which of them are at work, again and again: events tell of
 * changes, this finds what they missed. Answers how to stop.
 */
export function followSessionStatuses(): () => void {
  const runtime = captureRuntime()
  let timer: ReturnType<typeof setTimeout> | undefined
  let isStopped = false
  let isRunning = false
  let hasSucceeded = false
  let runs = 0
  let listedAt = Date.now()
  /** Something calls for another run right after the one under way, or once the page is looked at again. */
  let isOverdue = false

  async function run(): Promise<void> {
    clearTimeout(timer)
    isOverdue = false
    isRunning = true
    if (!areSessionsListed() || Date.now() - listedAt > listingPeriod) {
      await loadSessions()
      listedAt = Date.now()
    } else if (runs > 0) await loadNewestSessions()
    isRunning = false
    if (isStopped || !runtime.isCurrent()) return
    void catchUpWithSessions()
    hasSucceeded ||= areSessionsListed()
    const pause = hasSucceeded ? period : (firstPauses[runs] ?? period)
    runs += 1
    if (isOverdue && !hasSucceeded) void run()
    else timer = setTimeout(runIfVisible, pause)
  }

  function runIfVisible(): void {
    if (document.visibilityState === 'visible') void run()
    else isOverdue = true
  }
  function onVisibilityChange(): void {
    if (isOverdue && !isRunning) runIfVisible()
  }

  const stopListening = subscribeRuntimeReady((runtimeKey) => {
    if (hasSucceeded || runtimeKey !== getRuntimeKey()) return
    if (isRunning) isOverdue = true
    else void run()
  })
  document.addEventListener('visibilitychange', onVisibilityChange)
  // What waits for the user is known long before all sessions are listed.
  void catchUpWithSessions().then(() => endStartStep('requests'))
  void run()
  return () => {
    isStopped = true
    clearTimeout(timer)
    stopListening()
    document.removeEventListener('visibilitychange', onVisibilityChange)
  }
}

/** Begins anew with every server, and when somebody has signed in there. */
export function useHostSessionStatusReconcile(runtimeGeneration: number): void {
  const isLocked = SessionAuthState(({ state }) => state !== 'ok')
  useEffect(() => (isLocked ? undefined : followSessionStatuses()), [isLocked, runtimeGeneration])
}
