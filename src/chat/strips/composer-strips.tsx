/*
 * Stacks the strips above the composer for its current target. A worktree being set up and
 * messages of other drafts on their way can show for a draft as well as a session; the entered
 * strips, the queue and the hints need an open session and no draft. The box is keyed by the
 * session, so strips start afresh when it changes, and it hides itself when all of them draw
 * nothing.
 */
import { useWorktreeBootstrapPending } from '../../sessions/worktrees/worktree-bootstrap'
import { useI18n } from '../../i18n/i18n-provider'
import type { ContentPlace } from '../../sessions/drafts/content-place'
import { useSessionQueue } from '../../sessions/queue/message-queue-store'
import { sessionStrips } from '../../shell/chat/session-strips'
import { dropLostHalf } from '../../ui/double-click'
import { lateModule, useLateModule } from '../../ui/late-module'
import { LateView, leaveOut } from '../../ui/late-view'
import { Spinner } from '../../ui/spinner'
import type { ComposerTarget } from '../composer/composer-types'
import { useOutbox } from '../outbox/outbox'
import { StripRow } from '../../kit/panels/strip-row'
import { loadHintStrips } from '../session-views'

/**
 * Both modules are asked for only when there is something for them to show, and their strips are
 * left out until they have loaded.
 */
const lateQueueStrip = lateModule(() => import('./queued-message-strip'))
const lateStartingStrips = lateModule(() => import('./starting-strips'))

type ComposerStripsProps = {
  target: ComposerTarget
  /** The message has left the queue. `isLeft`: meanwhile the user has begun to write elsewhere. */
  onEditQueued(putInto: (place: ContentPlace) => void, isLeft: boolean): void
  onSendQueued(messageId: string): void
  onApplySuggestion(text: string): void
}

/** Thin rows at the top of the composer, each with a fact about the session and what can be done about it. */
export function ComposerStrips({ target, onEditQueued, onSendQueued, onApplySuggestion }: ComposerStripsProps) {
  const { sessionId, directory, queueTarget, draftId, side } = target
  const { t } = useI18n()
  const isSettingUp = useWorktreeBootstrapPending(directory)
  // Asked of the store here and not in the strip, because the answer decides whether the strip's
  // module is wanted.
  const hasQueue = useSessionQueue(queueTarget).messages.length > 0
  const queue = useLateModule(lateQueueStrip, hasQueue)
  // Counts messages that start a session from another draft than the one on screen. Without a
  // draft on screen this is false.
  const isAnyStarting = useOutbox(({ messages }) => draftId !== null && messages.some(({ draft }) => draft && draft.draftId !== draftId))
  const starting = useLateModule(lateStartingStrips, isAnyStarting)
  const entered = sessionStrips.useEntries()
  // An active side target has no strips. The check comes after the hooks, whose order must not
  // change between renders.
  if (side?.isActive) return null
  return (
    <div key={sessionId} className="shrink-0 divide-y border-b empty:hidden" onClickCapture={dropLostHalf}>
      {isSettingUp && (
        <StripRow role="status">
          <Spinner className="size-3.5" />
          {t('chat.worktreeSetup.running')}
        </StripRow>
      )}
      {isAnyStarting && starting && <starting.StartingStrips draftId={draftId} />}
      {sessionId && draftId === null && (
        <>
          {entered.map(({ id, part: Strip }) => (
            <Strip key={id} sessionId={sessionId} directory={directory} />
          ))}
          {queueTarget && queue && (
            <queue.QueuedMessageStrip target={queueTarget} onEditMessage={onEditQueued} onSendMessage={onSendQueued} />
          )}
          <LateView load={loadHintStrips} props={{ target, sessionId, directory, onApply: onApplySuggestion }} onFailure={leaveOut} />
        </>
      )}
    </div>
  )
}
