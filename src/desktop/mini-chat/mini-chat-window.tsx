import { useEffect, useState } from 'react'
import { SessionChatPane } from '../../chat/transcript/session-chat-pane'
import { useConfigStore } from '../../config/config-store'
import { useI18n } from '../../i18n/i18n-provider'
import { AppSurfaceContext } from '../../sessions/chat-scope'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { Placeholder } from '../../ui/placeholder'
import { MiniChatHeader } from './mini-chat-header'
import { useReportViewed } from './report-viewed'

/** One chat in a window of its own. */
export function MiniChatWindow() {
  const { t } = useI18n()
  const isMissing = useIsMissing()
  useReportViewed()
  return (
    <AppSurfaceContext value="mini-chat">
      <div className="flex h-dvh flex-col bg-background text-foreground">
        <MiniChatHeader />
        <main className="relative flex min-h-0 flex-1 flex-col">
          {isMissing
            ? <Placeholder title={t('miniChat.unavailable.title')}>{t('miniChat.unavailable.description')}</Placeholder>
            : <SessionChatPane active />}
        </main>
      </div>
    </AppSurfaceContext>
  )
}

const patience = 5_000

/** The window was opened for a session that the server doesn't name. */
function useIsMissing(): boolean {
  const isConnected = useConfigStore((state) => state.isInitialized && state.isConnected)
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  // Until all are listed, nobody knows that one is missing.
  const isKnown = useGlobalSessions(({ entityById, hasLoaded }) => sessionId === null || !hasLoaded || entityById.has(sessionId))
  const [missingId, setMissingId] = useState<string | null>(null)
  useEffect(() => {
    if (isKnown || !isConnected) return
    const timer = setTimeout(() => setMissingId(sessionId), patience)
    return () => clearTimeout(timer)
  }, [isKnown, isConnected, sessionId])
  return !isKnown && missingId === sessionId
}
