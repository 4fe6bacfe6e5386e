import type { ReactNode } from 'react'
import type { MessageWithParts } from '../../../runtime/opencode/records'

export type TurnChangedFile = { file: string; additions?: number; deletions?: number }

/** Which messages make up a turn. */
export type TurnMembers = {
  /** The id of the message that opened it. */
  turnId: string
  /** Normally a prompt. A report or a compaction takes its place when the agent went on after one; an answer that had none is its own. */
  userMessage: MessageWithParts
  /** All of them in order, with the empty prompts that joined it. */
  messages: MessageWithParts[]
  assistantMessages: MessageWithParts[]
}

/** A prompt with all that answers it. */
export type ChatTurn = TurnMembers & {
  /** Only once the answer has ended normally. Worked out when it is first read. */
  readonly changedFiles: readonly TurnChangedFile[] | undefined
}

export type TurnProjection = {
  turns: readonly ChatTurn[]
  turnById: ReadonlyMap<string, ChatTurn>
  /** Messages that belong to no turn and get a row of their own. */
  ungroupedMessageIds: ReadonlySet<string>
}

export type TurnEntry = {
  kind: 'turn'
  key: string
  turn: ChatTurn
  isLastTurn: boolean
  hasLaterAssistant: boolean
}

export type UngroupedEntry = { kind: 'ungrouped'; key: string; message: MessageWithParts }

/** One row of the message list. */
export type MessageListEntry = TurnEntry | UngroupedEntry

export type StreamPhase = 'streaming' | 'cooldown' | 'completed'

export type RenderMessage = (message: MessageWithParts) => ReactNode

/** What an assistant message is told of its place in the turn. */
export type TurnGroupingContext = {
  isLastAssistantInTurn: boolean
  isLatestTurn: boolean
  // Only on the last assistant message.
  /** Nobody works on the turn any more, however its last answer has ended. */
  isOver?: boolean
  earlierAssistantText?: string
  changedFiles?: readonly TurnChangedFile[]
  userMessageCreatedAt?: number
  assistantVariant?: string
}
