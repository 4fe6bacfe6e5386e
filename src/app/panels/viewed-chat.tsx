import { useEffect, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { markSessionNotificationsViewed } from '../../sync/session-notification-store'
import { setExternalSessionView } from '../../sync/viewed-sessions'

/** The mark of a session that is looked at runs out by itself, in case this window dies. */
const repeatTime = 10_000

type ViewedChatProps = { directory: string; sessionId: string; children: ReactNode }

/** Around the chat of another session in a panel: while the window is looked at, so is that session. */
export function ViewedChat({ directory, sessionId, children }: ViewedChatProps) {
  const { t } = useI18n()
  useEffect(() => {
    const report = () => {
      const isViewed = document.visibilityState === 'visible' && document.hasFocus()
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
  }, [directory, sessionId])
  return (
    <section aria-label={t('contextPanel.iframe.sessionChatTitle', { sessionID: sessionId })} className="flex min-h-0 grow flex-col">
      {children}
    </section>
  )
}
