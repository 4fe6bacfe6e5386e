/*
 * Takes the selected text as a quote into the drafts of the main composer, then moves the focus to
 * the chat input.
 */
import { focusChatInput } from '../../sessions/chat-scope'
import { findMainComposer } from '../../sessions/drafts/content-place'
import { addQuoteDraft, type ChatQuote } from '../../kit/quotes/chat-quote-store'
import { readSelectedQuote, takeTextControlSelection } from '../../kit/quotes/read-selection'
import { SelectionOfferStore } from './selection-offer-store'

/** Quotes what is selected, anywhere in the window, in the next message. */
export function addSelectionToChat({ focusWhenEmpty = true }: { focusWhenEmpty?: boolean } = {}): void {
  // Once the offer store has taken it, a second quote must not follow.
  if (SelectionOfferStore.addToChat()) return
  const { contextTarget } = findMainComposer()
  // Without a folder the selection isn't read at all, and so stays as it is.
  const quote = contextTarget.directory ? takeSelection() : null
  if (quote) addQuoteDraft(contextTarget, quote)
  if (quote || focusWhenEmpty) focusChatInput()
}

/**
 * A text field that has the focus goes first, the selection of the page second.
 */
function takeSelection(): ChatQuote | null {
  const markdownText = takeTextControlSelection(document.activeElement)
  if (markdownText) return { markdownText }
  const selected = readSelectedQuote(document.body)
  if (selected) getSelection()?.removeAllRanges()
  return selected?.quote ?? null
}
