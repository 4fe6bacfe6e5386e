import { memo } from 'react'
import { registerSessionLinkOpener } from '../../markdown/links/link-policy'
import type { MessageWithParts } from '../../runtime/opencode/records'
import { openSessionTarget } from '../../sessions/open-session-target'
import { isSameContent } from '../../sync/same-content'
import type { StreamPhase, TurnGroupingContext } from '../transcript/turns/turn-types'
import { AssistantMessage } from './assistant/assistant-message'
import { parseMessageLink } from './message-link'
import './messages.css'
import { UserMessage } from './user/user-message'
import { isSameMessage, useThrottledMessage } from './use-throttled-message'

export type ChatMessageProps = {
  message: MessageWithParts
  nextMessage?: MessageWithParts
  /** Given to the answers of a turn. */
  turnGroupingContext?: TurnGroupingContext
  /** The agent is writing this message. */
  isInActiveTurn?: boolean
  activeStreamingPhase?: StreamPhase | null
  /** The prompt has just been sent. */
  animateUserOnMount?: boolean
  onUserAnimationConsumed?(messageId: string): void
}

/** A prompt or an answer as a row of the transcript. */
export const ChatMessage = memo(function ChatMessage(props: ChatMessageProps) {
  const { message, isInActiveTurn = false, activeStreamingPhase, animateUserOnMount, onUserAnimationConsumed } = props
  const { info } = message
  const streamPhase = info.time.completed || !isInActiveTurn ? 'completed' : (activeStreamingPhase ?? 'streaming')
  const shown = useThrottledMessage(message, streamPhase === 'streaming')

  if (info.role === 'user') {
    return <UserMessage key={info.id} message={message} animateOnMount={animateUserOnMount} onAnimationConsumed={onUserAnimationConsumed} />
  }
  if (info.role !== 'assistant') return null
  return <AssistantMessage key={info.id} info={info} parts={shown.parts} streamPhase={streamPhase} {...readPlace(props)} />
}, areSameProps)

/** What an answer shows of its turn. Only the last one shows anything. */
function readPlace({ nextMessage, turnGroupingContext: turn }: ChatMessageProps) {
  const endsTurn = turn ? turn.isLastAssistantInTurn : nextMessage?.info.role !== 'assistant'
  if (!endsTurn || !turn) return { endsTurn }
  const { isLatestTurn, isOver, earlierAssistantText, changedFiles, userMessageCreatedAt, assistantVariant } = turn
  return { endsTurn, isLatestTurn, isOver, earlierAssistantText, changedFiles, userMessageCreatedAt, assistantVariant }
}

/** While one answer of a turn grows, the others are given new records that say the same. */
function areSameProps(one: ChatMessageProps, other: ChatMessageProps): boolean {
  const plainKeys = ['isInActiveTurn', 'activeStreamingPhase', 'animateUserOnMount', 'onUserAnimationConsumed'] as const
  if (plainKeys.some((key) => one[key] !== other[key])) return false
  return isSameMessage(one.message, other.message) && isSameContent(readPlace(one), readPlace(other))
}

registerSessionLinkOpener((url, ownOrigins) => {
  const link = parseMessageLink(url, ownOrigins)
  if (link) void openSessionTarget(link.sessionId, link.messageId)
  return link !== null
})
