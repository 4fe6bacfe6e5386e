import { findTextMatches } from '../../ui/text/text-matches'

export const hitElements = '[data-message-id], [data-reasoning-message-id]'
/** Only what was searched is marked: no labels, no tool calls. */
const searchedText = '[data-searched-text], [data-message-text-export-source], [data-reasoning-message-id] [data-markdown-content]'

/** Where the terms stand in a message or a thought, from the first paragraph to the last. */
export function findTextRanges(element: Element, terms: readonly string[]): Range[] {
  return findTextMatches(element, terms, (parent) => parent.closest(hitElements) === element && parent.closest(searchedText) !== null)
}

/** The match that tells best why the message was found: the first of what it has least often, all words together or one of them. */
export function findTellingRange(element: Element, terms: readonly string[]): Range | undefined {
  const found = [terms.join(' '), ...terms].map((term) => findTextRanges(element, [term])).filter((ranges) => ranges.length > 0)
  return found.sort((one, other) => one.length - other.length)[0]?.[0]
}
