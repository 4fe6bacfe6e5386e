import { getMarkdownSelectionText } from '../../markdown/selection-to-markdown'
import { writesCharacter } from '../../shell/shortcuts/character-key'
import { isTextEntryTarget } from '../../ui/text-entry'
import type { ChatQuote } from './chat-quote-store'
import { anchorOfRange, messageAround, tightenRange } from './quote-ranges'

export type SelectedQuote = { quote: ChatQuote; range: Range }

/** What is selected within the container, as markdown where it was that. Of a single message also its place. */
export function readSelectedQuote(container: Element): SelectedQuote | null {
  const selection = getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return null
  const range = tightenRange(selection.getRangeAt(0))
  if (!range || !container.contains(range.commonAncestorContainer) || isTextEntryTarget(range.startContainer.parentElement)) return null
  const markdownText = (getMarkdownSelectionText(range) ?? String(selection)).trim()
  const message = messageAround(range.commonAncestorContainer)
  const anchor = message && anchorOfRange(range, message)
  return markdownText ? { range, quote: { markdownText, ...(anchor && { anchor, messageId: message.dataset.messageId }) } } : null
}

const quotableInputs = new Set(['text', 'search', 'url', 'tel'])

/** The text selected in a field, which is then no longer selected. Passwords stay where they are. */
export function takeTextControlSelection(element: Element | null): string | null {
  if (!(element instanceof HTMLTextAreaElement || (element instanceof HTMLInputElement && quotableInputs.has(element.type)))) return null
  const end = element.selectionEnd ?? 0
  const text = element.value.slice(element.selectionStart ?? 0, end).trim()
  if (text) element.setSelectionRange(end, end)
  return text || null
}

/** The character with which a key press begins a comment on selected text; null for every other key. */
export function selectionCommentKeyText(event: KeyboardEvent): string | null {
  return writesCharacter(event) && /\S/.test(event.key) && !isTextEntryTarget(event.target) ? event.key : null
}
