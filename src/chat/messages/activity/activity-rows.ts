import type { MessageWithParts, PartRecord } from '../../../runtime/opencode/records'
import { countsAsActivityRow } from '../../tools/tool-placement'
import { retryNoticeType } from '../../transcript/turns/retry-notice'
import { isHiddenPart } from '../message-parts'

/** How many rows a turn shows while it runs. */
const liveRowCount = 8

export function isActivityRow(part: PartRecord, showReasoningTraces: boolean): boolean {
  return countsAsActivityRow(part) && (showReasoningTraces || part.type !== 'reasoning')
}

/** Whether a turn has something to fold away. A single thought is folded already. */
export function hasTurnActivity(
  { assistantMessages }: { assistantMessages: readonly MessageWithParts[] },
  showReasoningTraces: boolean,
): boolean {
  const rows = assistantMessages.flatMap(({ parts }) => parts.filter((part) => isActivityRow(part, showReasoningTraces)))
  return rows.length > 1 || rows[0]?.type === 'tool'
}

/** The message with which the turn has ended, well or badly. `isOver`: nobody works on it any more. */
export function findFinalAnswer(messages: readonly MessageWithParts[], isOver = false): MessageWithParts | undefined {
  const last = messages.at(-1)
  if (last?.info.role !== 'assistant') return undefined
  const { error, finish, time } = last.info
  return (error ? error.type !== retryNoticeType : !!time.completed && (isOver || finish !== 'tool-calls')) ? last : undefined
}

/** How many parts of a final answer fold away with the turn's work. From its first text on, each keeps its place. */
export function countFoldedParts(parts: readonly PartRecord[]): number {
  const firstText = parts.findIndex((part) => part.type === 'text' && !isHiddenPart(part))
  return firstText < 0 ? parts.length : firstText
}

/** A message that says something and calls no tool may turn out to be the final answer. */
export function mayBecomeFinalAnswer({ parts }: MessageWithParts): boolean {
  return parts.some((part) => part.type === 'text' && !isHiddenPart(part)) && parts.every((part) => part.type !== 'tool')
}

export type RowBudget = {
  /** The number of messages at the front that are left out, and of rows of the next one. */
  hiddenMessages: number
  skippedRows: number
  hiddenRows: number
}

/** What must be left out so that only the last `budget` rows show, or without the first `hidden` ones. */
export function applyRowBudget(
  messages: readonly MessageWithParts[],
  showReasoningTraces: boolean,
  { budget = liveRowCount, hidden }: { budget?: number; hidden?: number } = {},
): RowBudget {
  const counts = messages.map(({ parts }) => parts.filter((part) => isActivityRow(part, showReasoningTraces)).length)
  const total = counts.reduce((sum, count) => sum + count, 0)
  const hiddenRows = Math.min(total, hidden ?? Math.max(0, total - budget))
  let hiddenMessages = 0
  let skippedRows = hiddenRows
  while (skippedRows > 0 && counts[hiddenMessages]! <= skippedRows) skippedRows -= counts[hiddenMessages++]!
  return { hiddenMessages, skippedRows, hiddenRows }
}
