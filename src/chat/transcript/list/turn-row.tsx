/*
 * Renders one turn: a heading and the prompt, then a heading with the agent's name and the
 * answers. The answers go either to LiveTurnActivity, which can fold them, or to
 * TurnMessageWindow, which draws part of a long turn. Both call the same renderMessage, so a
 * message looks alike in either. It marks the message being written and takes from describePlace
 * what the turn's last message needs to know about the whole turn.
 */
import { useMemo } from 'react'
import { formatAgentLabel } from '../../../config/agent-labels'
import { useI18n } from '../../../i18n/i18n-provider'
import type { MessageWithParts } from '../../../runtime/opencode/records'
import { useUIStore } from '../../../shell/ui-store'
import { messageTextOfParts } from '../../context/plain-text'
import { hasTurnActivity } from '../../messages/activity/activity-rows'
import { withoutOldPlans } from '../../messages/activity/current-plan'
import { LiveTurnActivity } from '../../messages/activity/live-turn-activity'
import { ChatMessage } from '../../messages/chat-message'
import { MessageHeading } from '../../messages/message-heading'
import { SpecialMessageRow } from '../../messages/special/special-message-row'
import { listPrompts } from '../navigation/prompt-previews'
import { isOpenAnswer } from '../turns/message-kinds'
import type { ChatTurn, TurnEntry, TurnGroupingContext } from '../turns/turn-types'
import type { RowContext } from './row-context'
import { TurnMessageWindow } from './turn-message-window'

type TurnRowProps = {
  entry: TurnEntry
  context: RowContext
  /**
   * Counts only for a grouped turn; the plain window does not read it.
   */
  isExpanded: boolean
  /**
   * Stands for this turn rather than the whole session, so its negation is passed on as the turn
   * being over.
   */
  sessionIsWorking: boolean
  activeStreamingMessageId: string | null
}

/** A prompt and the messages that answer it, as they are or folded into one group. */
export function TurnRow({ entry, context, isExpanded, sessionIsWorking, activeStreamingMessageId }: TurnRowProps) {
  const { turn, isLastTurn, hasLaterAssistant } = entry
  const { turnId, userMessage } = turn
  const assistantMessages = useMemo(() => withoutOldPlans(turn.assistantMessages), [turn.assistantMessages])
  const { t } = useI18n()
  const [prompt] = listPrompts([turn])
  const showReasoningTraces = useUIStore((state) => state.showReasoningTraces)
  // The store hook comes first in the chain because hooks must run in each render, and one placed
  // after && could be skipped.
  const isGrouped =
    useUIStore((state) => state.groupTurnActivity) && context.groupsActivity && hasTurnActivity({ assistantMessages }, showReasoningTraces)
  // An answer that was never finished, in a session at rest, is as finished as it will ever be.
  const activeId = activeStreamingMessageId ?? (sessionIsWorking ? assistantMessages.findLast(isOpenAnswer)?.info.id : undefined)

  const renderMessage = (message: MessageWithParts) => {
    const { id } = message.info
    // With no streaming id and a session at rest activeId is undefined, so no message counts as
    // active.
    const isActive = id === activeId
    return (
      <ChatMessage
        key={id}
        message={message}
        turnGroupingContext={describePlace(turn, id, isLastTurn, !sessionIsWorking)}
        isInActiveTurn={isActive}
        activeStreamingPhase={isActive ? 'streaming' : null}
      />
    )
  }

  // A turn may start with something other than a user's prompt. It is then drawn as a special row,
  // unless it is also the first of the answers, where it would appear twice. The row carries the
  // turnId as its data-message-id, by which findMessageElement can find it.
  return (
    <section id={`turn-${turnId}`} data-turn-id={turnId}>
      {prompt && (
        <MessageHeading
          label={t('common.labelled', { label: t('chat.message.you'), value: prompt.preview || t('chat.timeline.noTextContent') })}
        />
      )}
      {userMessage.info.role === 'user' && (
        <ChatMessage
          message={userMessage}
          animateUserOnMount={context.shouldAnimateUserMessage(userMessage)}
          onUserAnimationConsumed={context.onUserAnimationConsumed}
        />
      )}
      {userMessage.info.role !== 'user' && userMessage !== assistantMessages[0] && (
        <div id={`message-${turnId}`} data-message-id={turnId}>
          <SpecialMessageRow message={userMessage.info} />
        </div>
      )}
      {assistantMessages.length > 0 && <MessageHeading label={nameAgent(assistantMessages[0]!) ?? t('chat.message.agent')} />}
      {isGrouped ? (
        <LiveTurnActivity
          turnId={turnId}
          messages={turn.assistantMessages}
          scroller={context.scroller}
          hasLaterAssistant={hasLaterAssistant}
          isOver={!sessionIsWorking}
          expanded={isExpanded}
          onToggle={() => context.onToggleTurnActivity(turnId)}
          renderMessage={renderMessage}
        />
      ) : (
        <TurnMessageWindow turnId={turnId} messages={assistantMessages} renderMessage={renderMessage} />
      )}
    </section>
  )
}

/**
 * Undefined when the first message names no agent, and the heading then falls back to the general
 * label.
 */
const nameAgent = ({ info }: MessageWithParts) => (info.role === 'assistant' && info.agent ? formatAgentLabel([], info.agent) : undefined)

/**
 * Gathers facts about the whole turn for its last message alone; the others get two flags, which
 * spares joining the texts for each of them.
 */
function describePlace(turn: ChatTurn, messageId: string, isLatestTurn: boolean, isOver: boolean): TurnGroupingContext {
  const { assistantMessages } = turn
  if (messageId !== assistantMessages.at(-1)?.info.id) return { isLastAssistantInTurn: false, isLatestTurn }
  // Texts of 'A', blank and 'B' before the last message become 'A' and 'B' with an empty line
  // between them. If nothing is left, the result is undefined rather than an empty string.
  const earlier = assistantMessages.slice(0, -1).map(({ parts }) => messageTextOfParts(parts)?.trim())
  // The last message is included here, and the first variant that is not blank wins: undefined, ''
  // and 'high' give 'high'.
  const variants = assistantMessages.map(({ info }) => (info.role === 'assistant' ? info.variant?.trim() : undefined))
  return {
    isLastAssistantInTurn: true,
    isLatestTurn,
    isOver,
    earlierAssistantText: earlier.filter(Boolean).join('\n\n') || undefined,
    changedFiles: turn.changedFiles,
    userMessageCreatedAt: turn.userMessage.info.time.created,
    assistantVariant: variants.find(Boolean),
  }
}
