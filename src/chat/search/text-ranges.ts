export const hitElements = '[data-message-id], [data-reasoning-message-id]'
/** Only what was searched is marked: no labels, no tool calls. */
const searchedText = '[data-searched-text], [data-message-text-export-source], [data-reasoning-message-id] [data-markdown-content]'

/** Where the terms stand in a message or a thought, from the first paragraph to the last. */
export function findTextRanges(element: Element, terms: readonly string[]): Range[] {
  const ranges: Range[] = []
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const written = node.nodeValue ?? ''
    const text = written.toLowerCase()
    // Some letters are longer in lower case, and the places would be wrong.
    if (text.length !== written.length || !terms.some((term) => text.includes(term))) continue
    if (node.parentElement?.closest(hitElements) !== element || !node.parentElement.closest(searchedText)) continue
    for (const term of terms) {
      for (let at = text.indexOf(term); at >= 0; at = text.indexOf(term, at + term.length)) {
        const range = new Range()
        range.setStart(node, at)
        range.setEnd(node, at + term.length)
        ranges.push(range)
      }
    }
  }
  return ranges
}

/** The match that tells best why the message was found: the first of the term that it has least often. */
export function findTellingRange(element: Element, terms: readonly string[]): Range | undefined {
  const found = terms.map((term) => findTextRanges(element, [term])).filter((ranges) => ranges.length > 0)
  return found.sort((one, other) => one.length - other.length)[0]?.[0]
}
