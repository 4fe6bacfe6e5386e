import { memo } from 'react'
import { useWorktreeBootstrapPending } from '../../git/worktrees/worktree-setup'
import { useI18n } from '../../i18n/i18n-provider'
import { type QueuedMessage, type QueueTarget, useSessionQueue } from '../../sessions/queue/message-queue-store'
import { sessionStrips } from '../../shell/chat/session-strips'
import { lateModule, useLateModule } from '../../ui/late-module'
import { Spinner } from '../../ui/spinner'
import { SessionDoneHintRow, SessionRecapRow, SessionSuggestionChip } from './hint-strips'
import { StripRow } from '../../kit/panels/strip-parts'

const lateQueueStrip = lateModule(() => import('./queued-message-strip'))

type ComposerStripsProps = {
  sessionId: string | null
  directory: string | null
  queueTarget: QueueTarget | null
  isDraft: boolean
  isSideConversation: boolean
  isSuggestionHidden: boolean
  /** The message has left the queue, and its attachments are back in the composer. */
  onEditQueued(message: QueuedMessage): void
  onSendQueued(messageId: string): void
  onApplySuggestion(text: string): void
}

/** Thin rows at the top of the composer, each with a fact about the session and what can be done about it. */
export const ComposerStrips = memo(function ComposerStrips(props: ComposerStripsProps) {
  const { sessionId, directory, queueTarget, isDraft, isSideConversation, isSuggestionHidden } = props
  const { t } = useI18n()
  const isSettingUp = useWorktreeBootstrapPending(directory)
  const hasQueue = useSessionQueue(queueTarget).messages.length > 0
  const queue = useLateModule(lateQueueStrip, hasQueue)
  const entered = sessionStrips.useEntries()
  if (isSideConversation) return null
  return (
    <div key={sessionId} className="shrink-0 divide-y border-b empty:hidden">
      {isSettingUp && (
        <StripRow role="status">
          <Spinner className="size-3.5" />
          {t('chat.worktreeSetup.running')}
        </StripRow>
      )}
      {sessionId && !isDraft && (
        <>
          {entered.map(({ id, part: Strip }) => (
            <Strip key={id} sessionId={sessionId} directory={directory} />
          ))}
          {queueTarget && queue && (
            <queue.QueuedMessageStrip target={queueTarget} onEditMessage={props.onEditQueued} onSendMessage={props.onSendQueued} />
          )}
          <SessionDoneHintRow sessionId={sessionId} directory={directory} />
          {!isSuggestionHidden && (
            <>
              <SessionRecapRow sessionId={sessionId} directory={directory} />
              <SessionSuggestionChip sessionId={sessionId} directory={directory} onApply={props.onApplySuggestion} />
            </>
          )}
        </>
      )}
    </div>
  )
})
