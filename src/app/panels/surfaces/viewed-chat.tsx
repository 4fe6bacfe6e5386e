import type { ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useUIStore } from '../../../shell/ui-store'
import { useViewedSession } from '../../../sync/activity/use-viewed-session'
import { useSessionFolder } from '../../../sync/sync-hooks'

type ViewedChatProps = { directory: string; sessionId: string; children: ReactNode }

/** Around the chat of another session in a panel: while that is looked at, so is the session. */
export function ViewedChat({ directory, sessionId, children }: ViewedChatProps) {
  const { t } = useI18n()
  const isCovered = useUIStore((state) => state.isSettingsDialogOpen)
  useViewedSession(useSessionFolder(sessionId, directory), sessionId, isCovered)
  return (
    <section aria-label={t('contextPanel.iframe.sessionChatTitle', { sessionID: sessionId })} className="flex min-h-0 grow flex-col">
      {children}
    </section>
  )
}
