/*
 * Reports whether the window is in front: at once on each event, and "active" again every 30 s
 * while it holds. The phone app and the web page have their own sources of events and share one
 * heartbeat, and the function they return is the effect's cleanup. In other runtimes nothing is
 * sent.
 */
import { useEffect } from 'react'
import { callPhone, followPhone } from '../../runtime/phone-plugins'
import { isPhoneShell, isWebRuntime } from '../../runtime/platform'
import { getActivityReport } from '../../shell/activity-report'

type ReportActivity = (isActive: boolean) => void

/** An installation counts as inactive 75 s after it last said otherwise. */
const period = 30_000

/** Tells the server whether the user has this window before them. */
export function useAppActiveHeartbeat({ enabled = true }: { enabled?: boolean } = {}): void {
  useEffect(() => {
    const report = getActivityReport()
    if (!enabled || !report) return
    if (isPhoneShell()) return followApp(report)
    if (isWebRuntime()) return followPage(report)
  }, [enabled])
}

/** Repeats "active" for as long as it holds. */
function createHeartbeat(send: ReportActivity) {
  let isActive = false
  // Inactivity is sent when told and not repeated. At 30 s, two beats fit into the 75 s.
  const timer = setInterval(() => isActive && send(true), period)
  return {
    tell(next: boolean) {
      isActive = next
      send(next)
    },
    stop: () => clearInterval(timer),
  }
}

function followPage(send: ReportActivity): () => void {
  const { tell, stop } = createHeartbeat(send)
  const update = () => tell(document.visibilityState === 'visible')
  const stopped = new AbortController()
  const { signal } = stopped
  document.addEventListener('visibilitychange', update, { signal })
  // Blur only prompts another look: a window that lost focus but is still visible stays active.
  for (const event of ['pageshow', 'focus', 'blur']) window.addEventListener(event, update, { signal })
  // Says false outright, since the page may still count as visible at this moment.
  window.addEventListener('pagehide', () => tell(false), { signal })
  update()
  return () => {
    stopped.abort()
    stop()
  }
}

type AppState = { isActive: boolean }

function followApp(send: ReportActivity): () => void {
  const { tell, stop } = createHeartbeat(send)
  // `getState` may answer after the cleanup; this flag keeps that answer from being sent.
  let isStopped = false
  const update = ({ isActive }: AppState) => !isStopped && tell(isActive)
  tell(true)
  callPhone('App', 'getState').then(
    (state) => update(state as AppState),
    () => {},
  )
  const stopFollowing = followPhone('App', 'appStateChange', update)
  return () => {
    isStopped = true
    stop()
    stopFollowing()
  }
}
