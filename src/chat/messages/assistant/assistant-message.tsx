/*
 * Renders one answer of a turn: its rows, then a notice if it failed or ended early, then the
 * changed files and the footer. Everything below the rows hangs on a few values derived in order
 * from the message, its stream phase and its place in the turn: the cause of an error, whether the
 * turn goes on, and whether it has ended. Those that come later rely on the earlier ones, so their
 * order matters.
 */
import { memo, useRef, useState } from 'react'
import { formatAgentLabel } from '../../../config/agent-labels'
import { useI18n } from '../../../i18n/i18n-provider'
import { countStreamMetric } from '../../../lib/stream-metrics'
import type { AssistantMessage as AssistantRecord, PartRecord } from '../../../runtime/opencode/records'
import { messageTextOfParts } from '../../context/plain-text'
import { useShowPopup } from '../../tools/dialog/popup-provider'
import type { StreamPhase, TurnChangedFile } from '../../transcript/turns/turn-types'
import { WhenAtRest } from '../actions/when-at-rest'
import { MessageAnimationTracker } from '../message-animation'
import { describeEarlyEnd, describeMessageError, findRetryReason } from '../message-error'
import { isHiddenPart } from '../message-parts'
import { RevealOnMount } from '../parts/reveal-on-mount'
import { AnswerFooter } from './answer-footer'
import { AssistantRows } from './assistant-rows'
import { ChangedFilesList } from './changed-files-list'
import { MessageErrorNotice } from './message-error-notice'

/**
 * What the component doesn't take out by name travels on as `turn`, which is spread into the
 * footer. A new prop for the footer therefore needs no more than an entry here.
 */
type AssistantMessageProps = {
  info: AssistantRecord
  parts: readonly PartRecord[]
  streamPhase: StreamPhase
  /** No other answer of the turn follows. What comes below is told only then. */
  endsTurn: boolean
  isLatestTurn?: boolean
  /** Nobody works on the turn any more. */
  isOver?: boolean
  earlierAssistantText?: string
  changedFiles?: readonly TurnChangedFile[]
  userMessageCreatedAt?: number
  assistantVariant?: string
}

/**
 * Memoized by shallow comparison: `parts` and `changedFiles` have to be new arrays for a change in
 * them to show.
 */
export const AssistantMessage = memo(function AssistantMessage(props: AssistantMessageProps) {
  const { info, parts, streamPhase, endsTurn, isOver, ...turn } = props
  countStreamMetric('ui.chat_message.render')
  if (streamPhase !== 'completed') countStreamMetric('ui.chat_message.render.streaming')
  const { t } = useI18n()
  const rowRef = useRef<HTMLDivElement>(null)
  const showPopup = useShowPopup()
  // What is seen growing needs no entrance.
  const [arrivedWhole] = useState(
    () => MessageAnimationTracker.getInstance().shouldAnimateMessage(info, info.sessionID) && streamPhase === 'completed',
  )

  // An error on the message itself comes first. A reason for a retry is looked for only during
  // streaming, so none is shown once the answer is completed.
  const cause = info.error ?? (streamPhase === 'streaming' && findRetryReason(info, parts))
  // An answer that others follow in its turn shows no error, whatever its own record says.
  const error = endsTurn ? describeMessageError(cause, t) : null
  // After its tool calls, and after a refusal that OpenCode answers by trying again, the turn goes on.
  const goesOn = !isOver && (error ? error.kind === 'retry' : info.finish === 'tool-calls')
  // For example, a completed last answer with finish `tool-calls` and no error has no footer yet,
  // since the turn goes on. Once `isOver` is true the same record counts as ended and gets it. An
  // error of any kind but `retry` ends the turn even after `tool-calls`.
  const hasEnded = endsTurn && streamPhase === 'completed' && !goesOn
  // Looked for only without an error, so the two notices never stand together. Whether the answer
  // has any text is part of what decides it.
  const earlyEnd = hasEnded && !error && describeEarlyEnd(info.finish, messageTextOfParts(parts) !== '', t)
  // A text is followed by a tool's row or by the footer, which are equally high: with their room kept, nothing moves when they come.
  const keepsRoom = endsTurn && streamPhase !== 'completed' && !error && parts.findLast((part) => !isHiddenPart(part))?.type === 'text'

  return (
    <div
      ref={rowRef}
      id={`message-${info.id}`}
      data-message-id={info.id}
      role="article"
      aria-label={info.agent ? formatAgentLabel([], info.agent) : t('chat.message.agent')}
      aria-busy={streamPhase === 'streaming'}
      className="group/message w-full"
    >
      <RevealOnMount forceAnimation={arrivedWhole} className="chat-message-column">
        <AssistantRows messageId={info.id} parts={parts} isStreaming={streamPhase === 'streaming'} onShowPopup={showPopup} />
        {error && <MessageErrorNotice error={error} providerId={info.providerID} isLatestTurn={turn.isLatestTurn} />}
        {earlyEnd && <MessageErrorNotice error={earlyEnd} />}
        {hasEnded && <ChangedFilesList files={turn.changedFiles} answer={info.id} isLatestTurn={turn.isLatestTurn} />}
        {hasEnded && (
          <WhenAtRest>
            <AnswerFooter {...{ info, error, ...turn }} answerText={messageTextOfParts(parts)} getRow={() => rowRef.current} />
          </WhenAtRest>
        )}
        {keepsRoom && <div className="h-7" />}
      </RevealOnMount>
    </div>
  )
})
