import { SessionChatPane } from '../../chat/transcript/session-chat-pane'
import { useI18n } from '../../i18n/i18n-provider'
import { AppSurfaceContext, useChatScope } from '../../sessions/chat-scope'
import { describeMissingSession } from '../../sessions/describe-failure'
import { useSessionHistorySnapshot } from '../../sync/sync-hooks'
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
          {isMissing ? (
            <Placeholder title={t('miniChat.unavailable.title')}>{t('miniChat.unavailable.description')}</Placeholder>
          ) : (
            <SessionChatPane active />
          )}
        </main>
      </div>
    </AppSurfaceContext>
  )
}

/** The window was opened for a session that the server doesn't have. The chat would offer to load it again. */
function useIsMissing(): boolean {
  const { sessionId, directory } = useChatScope()
  const { error, resolved } = useSessionHistorySnapshot(sessionId, directory ?? undefined)
  return sessionId !== null && !resolved && error !== null && describeMissingSession(error) !== undefined
}
