/*
 * Says why there is no composer and offers what can still be done: opening the parent session and
 * stopping a run. The parent id picks both the wording and the link, and a pinned column leaves
 * the link out.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { abortSessionRun } from '../../../sessions/sending/abort-session-run'
import { useChatActions } from '../../../sessions/chat-scope'
import { useSessionBusy } from '../../../sync/sync-hooks'
import { IconButton } from '../../../ui/icon-button'
import { LinkButton } from '../../../ui/link-button'

type ChatNoticeBannerProps = { sessionId: string; directory: string | null; parentId: string | undefined }

/** Stands in the composer's place where nothing can be sent. */
export function ChatNoticeBanner({ sessionId, directory, parentId }: ChatNoticeBannerProps) {
  const { t } = useI18n()
  const { pinned, openSession } = useChatActions()
  // Follows the run, so the stop button comes and goes with it. With no composer in the dock, this
  // is how the column still lets a run be stopped.
  const isBusy = useSessionBusy(sessionId)
  return (
    <div className="chat-input-column flex min-h-11 items-center gap-2 rounded-xl border bg-background py-1.5 ps-3.5 pe-2">
      <p className="grow text-center text-balance text-muted-foreground">
        {t(parentId ? 'chat.notice.subagent' : 'chat.notice.readOnly')}{' '}
        {parentId && !pinned && <LinkButton onClick={() => openSession(parentId, directory)}>{t('chat.notice.openParent')}</LinkButton>}
      </p>
      {isBusy && (
        <IconButton
          icon="stop"
          label={t('chat.notice.stop')}
          iconClassName="text-error"
          onClick={() => abortSessionRun(sessionId, { isByUser: true })}
        />
      )}
    </div>
  )
}
