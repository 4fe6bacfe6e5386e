import { useEffect } from 'react'
import { markSessionNotificationsViewed } from './session-notification-store'
import { setExternalSessionView } from './viewed-sessions'

/** The mark of a session that is looked at runs out by itself, in case this window dies. */
const repeatTime = 10_000

/** For whoever shows another session than the window's: while the window is looked at and nothing covers it, so is that session. */
export function useViewedSession(directory: string, sessionId: string, isCovered: boolean): void {
  useEffect(() => {
    const report = () => {
      const isViewed = !isCovered && document.visibilityState === 'visible' && document.hasFocus()
      if (isViewed) markSessionNotificationsViewed(sessionId)
      setExternalSessionView(directory, sessionId, isViewed)
    }
    report()
    const timer = setInterval(report, repeatTime)
    window.addEventListener('focus', report)
    window.addEventListener('blur', report)
    document.addEventListener('visibilitychange', report)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', report)
      window.removeEventListener('blur', report)
      document.removeEventListener('visibilitychange', report)
      setExternalSessionView(directory, sessionId, false)
    }
  }, [directory, sessionId, isCovered])
}
