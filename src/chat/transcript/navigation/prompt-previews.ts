import { foldText } from '../../../lib/fold-text'
import { summarizeMarkdown } from '../../../lib/markdown-summary'
import type { MessageWithParts, PartRecord } from '../../../runtime/opencode/records'
import { contextPayloadLabel } from '../../context/context-labels'
import { readContextPayload } from '../../context/context-payload'
import { partsToPlainText } from '../../context/plain-text'
import { isHiddenUserMessage } from '../turns/message-kinds'
import type { ChatTurn } from '../turns/turn-types'

/** `preview` is empty for a prompt that is only attachments. */
export type PromptItem = { turnId: string; createdAt: number; text: string; preview: string }

const previewLength = 160
const items = new WeakMap<MessageWithParts, PromptItem>()

/** The turns that begin with something the user sent. The same prompt is always the same object. */
export function listPrompts(turns: readonly ChatTurn[]): PromptItem[] {
  return turns.flatMap(({ turnId, userMessage: message }) => {
    if (message.info.role !== 'user' || isHiddenUserMessage(message)) return []
    const item = items.get(message) ?? { turnId, createdAt: message.info.time.created, ...describe(message.parts) }
    items.set(message, item)
    return item
  })
}

function describe(parts: readonly PartRecord[]): Pick<PromptItem, 'text' | 'preview'> {
  const text = partsToPlainText(parts, { user: true })
  // What the user typed says more than the quotes that came with it.
  const typed = partsToPlainText(parts.filter((part) => part.type === 'text' && !part.metadata)).trim()
  const attached = parts
    .flatMap((part) => readContextPayload(part) ?? [])
    .map(contextPayloadLabel)
    .join(' · ')
  return { text, preview: shorten(summarizeMarkdown(typed || attached || text)) }
}

function shorten(text: string): string {
  const line = text
    .slice(0, previewLength * 4)
    .replace(/\s+/g, ' ')
    .trim()
  return line.length > previewLength ? `${Array.from(line).slice(0, previewLength).join('')}…` : line
}

/** The text from a little before the first place where the query stands. */
export function excerptAround(text: string, query: string): string {
  const found = foldText(text).indexOf(foldText(query))
  // Some signs become several when they are folded.
  const added = foldText(text.slice(0, Math.max(0, found))).length - found
  const start = found - added - 24
  return start > 0 ? `…${shorten(text.slice(start))}` : shorten(text)
}

/** The prompt of that turn, else the nearest one before it; -1 when there is none. */
export function findActivePrompt(prompts: readonly PromptItem[], turnIds: readonly string[], activeTurnId: string | null): number {
  const indexes = new Map(prompts.map(({ turnId }, index) => [turnId, index]))
  for (let at = turnIds.indexOf(activeTurnId ?? ''); at >= 0; at--) {
    const index = indexes.get(turnIds[at]!)
    if (index !== undefined) return index
  }
  return -1
}
