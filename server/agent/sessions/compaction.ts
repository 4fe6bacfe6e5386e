/*
 * Sums up a session by plain string work, without asking a model, and emits the result as if it
 * were being written: a start, pieces, an end. Summaries of earlier compactions are put in whole
 * at the top, so what they hold is carried on.
 */
import type { SessionMessageInfo } from '@opencode/client'
import { setTimeout as pause } from 'node:timers/promises'
import { contextMessages } from './session-state'
import type { StoredSession } from './stored-session'

const longestQuote = 300
const pieceLength = 120

/** Replaces the conversation so far by a summary of it: what was asked, what came of it, which files were changed. */
export async function compactSession(
  session: StoredSession,
  reason: 'auto' | 'manual',
  inputID: string | undefined,
  signal: AbortSignal,
): Promise<void> {
  // Read before the start is emitted, because the projection of that event adds a running
  // compaction to the messages.
  const messages = contextMessages(session.state)
  session.emit('session.compaction.started', { reason, ...(inputID && { inputID }) })
  const text = summarize(messages)
  // A text of 250 characters goes out in pieces of 120, 120 and 10.
  for (let at = 0; at < text.length; at += pieceLength) {
    session.emit('session.compaction.delta', { text: text.slice(at, at + pieceLength) })
    // An aborted signal makes this throw, so the end is not emitted and the compaction stays open
    // until something like `closeOpenWork` fails it.
    await pause(20, undefined, { signal })
  }
  session.emit('session.compaction.ended', { reason, text })
}

function summarize(messages: SessionMessageInfo[]): string {
  const earlier = messages.flatMap((message) => (message.type === 'compaction' && message.status === 'completed' ? [message.summary] : []))
  const requests = messages.flatMap((message) => (message.type === 'user' && message.text.trim() ? [`- ${quote(message.text)}`] : []))
  const answer = lastAnswer(messages)
  // A set, so a file changed in several steps is listed once, where it first appeared.
  const files = new Set(messages.flatMap((message) => (message.type === 'assistant' ? (message.snapshot?.files ?? []) : [])))
  const sections = [
    ...earlier,
    requests.length > 0 && `## Requests\n${requests.join('\n')}`,
    files.size > 0 && `## Changed files\n${[...files].map((file) => `- ${file}`).join('\n')}`,
    answer && `## Where things stand\n${quote(answer)}`,
  ]
  // Sections without content are `false` or undefined and drop out here, which leaves no empty
  // headings.
  return sections.filter(Boolean).join('\n\n') || 'Nothing has happened in this conversation yet.'
}

function lastAnswer(messages: SessionMessageInfo[]): string | undefined {
  const texts = messages.flatMap((message) => (message.type === 'assistant' ? message.content : []))
  // Looks through the entries of all assistant messages from the end, so a last message with
  // nothing but tool calls does not hide the answer before it.
  const last = texts.findLast((entry) => entry.type === 'text' && entry.text.trim() !== '')
  return last?.type === 'text' ? last.text : undefined
}

function quote(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  // 300 characters pass unchanged; of 301, at most 300 stay, followed by an ellipsis.
  return line.length > longestQuote ? `${line.slice(0, longestQuote).trimEnd()}…` : line
}
