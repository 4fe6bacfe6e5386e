/*
 * Boils a queued message down to one line: the first non-blank text among its content, context
 * preview, context entries and first attachment's name, or an empty string.
 */
import type { QueuedMessage } from '../../sessions/queue/message-queue-store'
import { contextPayloadLabel } from '../context/context-labels'
import { readContextPayload } from '../context/context-payload'

const longestPreview = 100

/** One line that tells a queued message from the others. */
export function queuedMessagePreview(message: Pick<QueuedMessage, 'content' | 'contextPreview' | 'context' | 'attachments'>): string {
  const { content, contextPreview = '', context = [], attachments = [] } = message
  const entries = context
    .filter(({ kind }) => kind !== 'instruction')
    .map((entry) => {
      const payload = entry.kind === 'context' && readContextPayload(entry)
      return payload ? contextPayloadLabel(payload) : entry.text
    })
  const text = [content, contextPreview, ...entries, attachments[0]?.filename ?? ''].map((one) => one.trim()).find(Boolean) ?? ''
  // The length is compared with the whole trimmed text, so either cut adds dots: '\none\ntwo' is
  // trimmed to 7 characters, its first line has 3, and the result is 'one...'.
  const line = text.slice(0, longestPreview).split(/\r?\n/)[0]!
  return line.length < text.length ? `${line}...` : line
}
