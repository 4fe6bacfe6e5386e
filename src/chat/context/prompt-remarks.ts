import type { MessageRecord } from '../../runtime/opencode/records'
import { listPromptMessages } from '../../sessions/sending/prompt-messages'
import { readContextPayload } from './context-payload'

/** What the user says about the things that are attached to a prompt: some prompts, such as a review, say nothing else. */
export function readPromptRemarks(messages: readonly MessageRecord[], messageId: string): string {
  const payloads = listPromptMessages(messages, messageId).map(({ metadata }) => readContextPayload({ metadata }))
  return payloads.flatMap((payload) => (payload && 'text' in payload ? payload.text.trim() || [] : [])).join(' ')
}
