import { readSubagentRun } from '../../runtime/opencode/background-reports'
import type { MessageRecord, PartRecord } from '../../runtime/opencode/records'
import { readPrompt } from '../../sessions/sending/prompt-messages'
import type { ChildStoreState } from '../../sync/directories/child-store'
import { findMessageIndex } from '../../sync/messages/message-order'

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
  return reverted.map((message) => ({ id: message.id, text: describe(message, parts[message.id]) }))
}

function describe(message: MessageRecord, parts: readonly PartRecord[] | undefined): string {
  if (message.role === 'synthetic') return message.description?.trim() ?? ''
  const { text, files: [file] } = readPrompt(parts)
  // One line shows, however long the prompt is.
  return text.slice(0, 1_000).replace(/\s+/g, ' ') || (file?.filename ? `[${file.filename}]` : '')
}
