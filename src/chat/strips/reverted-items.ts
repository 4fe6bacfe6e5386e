import type { MessageRecord, PartRecord, SessionRecord } from '../../runtime/opencode/records'
import { readSubagentRun } from '../../runtime/opencode/tool-calls/background-reports'
import { readTypedPrompt } from '../../sessions/sending/typed-prompt'
import type { ChildStoreState } from '../../sync/directories/child-store'
import { findMessageIndex } from '../../sync/messages/message-order'
import { readPromptRemarks } from '../context/prompt-remarks'

/** `text` is empty for a message without words or files. */
export type RevertedItem = { id: string; text: string }

/** The prompts and subagent runs that a revert has set aside. None while its first message is not loaded. */
export function listRevertedItems(
  messages: readonly MessageRecord[],
  parts: ChildStoreState['part'],
  revertMessageID: string,
): RevertedItem[] {
  const start = findMessageIndex(messages, revertMessageID)
  if (start < 0) return []
  const reverted = messages.slice(start).filter((message) => message.role === 'user' || readSubagentRun(message))
  return reverted.map((message) => ({ id: message.id, text: describe(message, parts[message.id], messages) }))
}

/**
 * What a revert did to files. `elsewhere`: the folder in which changes stay, as the session made them there and then moved.
 * Only a revert in the session's present folder puts files back.
 */
export function readFileOutcome(
  messages: readonly MessageRecord[],
  { messageID, files = [] }: NonNullable<SessionRecord['revert']>,
): { count: number; elsewhere?: string } {
  const reverted = messages.slice(Math.max(0, findMessageIndex(messages, messageID)))
  const lastMove = reverted.findLastIndex(({ role }) => role === 'location-switched')
  const lastChange = reverted.slice(0, Math.max(0, lastMove)).findLastIndex((message) => {
    return message.role === 'assistant' && (message.snapshot?.files?.length ?? 0) > 0
  })
  const move = lastChange < 0 ? undefined : reverted.slice(lastChange).find((message) => message.role === 'location-switched')
  return { count: files.length, elsewhere: move?.previous }
}

function describe(message: MessageRecord, parts: readonly PartRecord[] | undefined, messages: readonly MessageRecord[]): string {
  if (message.role === 'synthetic') return message.description?.trim() ?? ''
  const {
    text: typed,
    files: [file],
  } = readTypedPrompt(message, parts)
  const text = typed || readPromptRemarks(messages, message.id)
  // One line shows, however long the prompt is.
  return text.slice(0, 1_000).replace(/\s+/g, ' ') || (file?.filename ? `[${file.filename}]` : '')
}
