import type { ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useViewedSession } from '../../../sync/activity/use-viewed-session'
import { useSessionFolder } from '../../../sync/sync-hooks'

type ViewedChatProps = { directory: string; sessionId: string; children: ReactNode }

/** Around the chat of another session in a panel: while the window is looked at, so is that session. */
export function ViewedChat({ directory, sessionId, children }: ViewedChatProps) {
  const { t } = useI18n()
  useViewedSession(useSessionFolder(sessionId, directory), sessionId)
  return (
    <section aria-label={t('contextPanel.iframe.sessionChatTitle', { sessionID: sessionId })} className="flex min-h-0 grow flex-col">
      {children}
    </section>
  )
}
