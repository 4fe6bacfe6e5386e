import { useState } from 'react'
import type { MessageWithParts, PartRecord } from '../../runtime/opencode/records'
import { useThrottledText } from '../tools/use-throttled-text'

/** Often enough to read along, and seldom enough to leave time for typing. */
export const streamedTextInterval = 60
/** At each step the browser goes through all of the text. So a long one grows in larger steps: beyond each of these lengths. */
const longTexts = [6_000, 16_000]

/** The message with its growing text held back: the same record until an interval has passed or something else has changed. */
export function useThrottledMessage(message: MessageWithParts, isStreaming: boolean): MessageWithParts {
  const last = message.parts.at(-1)
  const growing = isStreaming && (last?.type === 'text' || last?.type === 'reasoning') && last.time.end === undefined ? last : null
  const text = useThrottledText({
    text: growing?.text ?? '',
    isStreaming: growing !== null,
    throttleMs: streamedTextInterval * (1 + longTexts.filter((length) => growing && growing.text.length > length).length),
    identityKey: growing?.id,
    allowTextReplacement: true,
  })
  const current = growing ? { info: message.info, parts: message.parts.with(-1, { ...growing, text }) } : message
  const [shown, setShown] = useState(current)
  if (isSameMessage(shown, current)) return shown
  setShown(current)
  return current
}

export function isSameMessage(one: MessageWithParts, other: MessageWithParts): boolean {
  if (one.info !== other.info || one.parts.length !== other.parts.length) return false
  return one.parts.every((part, index) => isSamePart(part, other.parts[index]!))
}

function isSamePart(one: PartRecord, other: PartRecord): boolean {
  if (one === other) return true
  return 'text' in one && 'text' in other && one.id === other.id && one.text === other.text && one.time.end === other.time.end
}
