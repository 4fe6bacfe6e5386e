/*
 * Decides what the main button does now: send while the session is idle, stop while it runs.
 * During a run with something to send, a second button appears above the stop button and goes
 * through `queueComposerMessage`. Whether sending is possible comes from the text, attachments,
 * quotes, awaited text and the queue. After the two roles change places, the main button ignores
 * the pointer for a short time.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { abortSessionRun } from '../../../sessions/sending/abort-session-run'
import { sendableOf, useSessionQueue } from '../../../sessions/queue/message-queue-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { useRevertMarker } from '../../../sessions/sending/revert-marker'
import { useSessionBusy, useSessionStatus } from '../../../sync/sync-hooks'
import { readingTime } from '../../../ui/deliberate-press'
import { Icon } from '../../../ui/icons/icon'
import { Spinner } from '../../../ui/spinner'
import type { Composer } from '../composer-types'
import { useComposerText } from '../content/composer-texts'
import { useHasContent } from '../content/use-has-content'
import { useStartingMessage } from '../../outbox/outbox'
import { useIsTextAwaited } from '../submit/awaited-text'
import { useSendMode } from '../submit/send-mode'
import { queueComposerMessage, submitComposer } from '../submit/submit-composer'
import { FooterButton } from './footer-button'

const mainLook = 'size-7.5 rounded-lg'
/**
 * A button with `disabled` can't be pressed, but one with only `aria-disabled` keeps its pointer
 * events, so its tooltip can still explain what is missing. Both look the same.
 */
const unavailableLook =
  'disabled:bg-active disabled:text-faint-foreground disabled:opacity-100 ' +
  'aria-disabled:pointer-events-auto aria-disabled:bg-active aria-disabled:text-faint-foreground aria-disabled:opacity-100'
/** In a row without the agent and the model, which take one of their own when the text is large. */
const atEnd = '@max-[17rem]/footer:ms-auto'

/** Send; while the agent works, stop, and above it the way into the queue. */
export function ComposerSendControl({ composer }: { composer: Composer }) {
  const { t } = useI18n()
  const { target } = composer
  // Stopping and the busy state follow the side conversation while it is active; the queue and the
  // revert marker below stay with the main session.
  const sessionId = target.side?.isActive ? target.side.sessionId : target.sessionId
  const isSending = useSessionStatus(sessionId, target.directory)?.type === 'busy'
  const canAbort = useSessionBusy(sessionId) || isSending
  const isTextAwaited = useIsTextAwaited(target)
  // Text that is still on its way counts as content, so the button can be used before it has
  // arrived.
  const hasContent = useHasContent(target) || isTextAwaited
  // Compared with false on purpose: a session without a flag gives undefined and isn't stopping,
  // nor is one whose abort has been acknowledged.
  const isStopping = useSessionUiStore(({ sessionAbortFlags }) => sessionAbortFlags.get(sessionId ?? '')?.acknowledged === false)
  const isShell = useComposerText(target.identity, ({ inputMode }) => inputMode === 'shell')
  const queue = useSessionQueue(target.queueTarget)
  const isReverted = useRevertMarker(target.sessionId, target.directory) !== undefined
  const isStarting = useStartingMessage(target.draftId) !== undefined
  const hasReceiver = target.sessionId !== null || target.draftId !== null
  // An empty composer can still send what is queued: with two sendable messages the button works,
  // unless the queue is held or the session is reverted. Without a session or a draft to receive
  // it, nothing can be sent.
  const canSend = hasReceiver && (hasContent || (sendableOf(queue).length > 0 && !queue.held && !isReverted))
  const mode = useSendMode(target)
  const sendLabel = mode?.label ?? t('chat.chatInput.actions.sendMessageAria')
  // Null means that nothing is missing, which also holds without a send mode. A gap doesn't set
  // `disabled`, so a press still reaches `submitComposer`.
  const gap = useComposerText(target.identity, ({ text }) => mode?.describeGap(text) ?? null)
  const look = useHasChangedPlaces(canAbort) ? `${mainLook} pointer-events-none` : mainLook

  // A draft without a session has nothing to abort, so it gets the send button even if it counts
  // as busy. The check also narrows `sessionId` to a string for the abort call below.
  if (!canAbort || !sessionId) {
    return (
      <FooterButton
        variant="default"
        label={sendLabel}
        hint={gap}
        disabled={!canSend}
        // The button still says what is missing to whoever points at it or presses it.
        aria-disabled={gap !== null || undefined}
        className={`${look} ${atEnd} ${unavailableLook}`}
        onClick={() => void submitComposer(composer)}
      >
        {isStarting && !hasContent ? <Spinner /> : <Icon name="arrow-up" />}
      </FooterButton>
    )
  }
  // The upper button is positioned absolutely, so it takes no room and the stop button stays put
  // when content comes or goes. It is exempt from the short pointer lock, having changed places
  // with nothing.
  return (
    <div className={`relative flex shrink-0 ${atEnd}`}>
      {hasContent && (
        <FooterButton
          variant="default"
          label={target.queueTarget && !isShell ? t('chat.chatInput.actions.queueMessageAria') : sendLabel}
          className={`${mainLook} absolute bottom-full z-10 mb-1.5 pointer-coarse:mb-3`}
          onClick={() => void queueComposerMessage(composer)}
        >
          <Icon name="arrow-up" />
        </FooterButton>
      )}
      <FooterButton
        variant="secondary"
        label={t('chat.chatInput.actions.stopGeneratingAria')}
        className={`${look} text-error in-data-keeps-running:pointer-events-none hover:text-error`}
        onClick={() => abortSessionRun(sessionId, { isByUser: true })}
      >
        {isStopping ? <Spinner /> : <span className="size-2.5 rounded-[2px] bg-current" />}
      </FooterButton>
    </div>
  )
}

/** A press that comes too soon after sending and stopping have changed places was meant for the other. */
function useHasChangedPlaces(canAbort: boolean): boolean {
  // Starts out equal to `canAbort`, so a newly mounted button can be pressed at once.
  const [settled, setSettled] = useState(canAbort)
  useEffect(() => {
    // The third argument is handed to `setSettled` when the time is up.
    const timer = setTimeout(setSettled, readingTime, canAbort)
    return () => clearTimeout(timer)
  }, [canAbort])
  // When `canAbort` turns true, `settled` is still false, so the lock holds from that very render
  // and ends after `readingTime`. If it turns back sooner, the two are equal again and the lock
  // ends at once, with the timer cleared.
  return settled !== canAbort
}
