import { isHiddenContext } from '../../contract/message-queue'
import { isRecord } from '../../lib/is-record'
import type { FilePart, MessageRecord, PartRecord } from '../../runtime/opencode/records'
import { findMessageIndex } from '../../sync/messages/message-order'

/**
 * Whether a message holds something that the user attached to a prompt. The agent also gets reports and notes of the same
 * role; those say by their metadata what they are.
 */
export function isContextMessage(message: MessageRecord | undefined): boolean {
  if (message?.role !== 'synthetic') return false
  const { metadata = {} } = message
  return isRecord(metadata.morvalenContext) || Object.keys(metadata).length === 0
}

/** A prompt begins with what was attached to it: there a session is cut that shall lose the prompt. */
export function findPromptStart(messages: readonly MessageRecord[], messageID: string): string {
  let index = findMessageIndex(messages, messageID)
  if (messages[index]?.role !== 'user') return messageID
  while (isContextMessage(messages[index - 1])) index -= 1
  return messages[index]!.id
}

/**
 * The messages that come and go with a prompt, its own last. What was attached and the agent has read in a step before it stays in the
 * session, where the next prompt has it: given back as well, it would be there twice.
 */
export function listPromptMessages(messages: readonly MessageRecord[], messageID: string): MessageRecord[] {
  const start = findMessageIndex(messages, findPromptStart(messages, messageID))
  return start < 0 ? [] : messages.slice(start, findMessageIndex(messages, messageID) + 1)
}

/** What the agent read with the prompt's words, and the user didn't see. */
export function readHiddenTexts(messages: readonly MessageRecord[]): string[] {
  return messages.flatMap((message) => (message.role === 'synthetic' && isHiddenContext(message.metadata) ? message.text : []))
}

/** What the user typed and attached. */
export function readPrompt(parts: readonly PartRecord[] = []): { text: string; files: FilePart[] } {
  const texts = parts.flatMap((part) => (part.type === 'text' ? part.text : []))
  return { text: texts.join('\n').trim(), files: parts.filter((part) => part.type === 'file') }
}
