/*
 * Turns matches of the query into DOM ranges and hands them to `paintMatches`, those of the sought
 * line apart from the rest. `paintWords` collects the ranges from the drawn rows, and `findWords`
 * maps each match in a row's joined text back to the text nodes it spans.
 */
import { expressionOf } from '../../lib/word-expression'
import { paintMatches } from '../../ui/text/text-matches'
import type { SoughtLine } from './diff-search-bar'

/** Marks the words in all lines that are drawn. */
export function paintWords(containers: readonly Element[], sought: SoughtLine): void {
  const { query, line } = sought
  const words = new RegExp(expressionOf(query), 'giu')
  const marks = { all: [] as Range[], current: [] as Range[] }
  for (const container of containers) {
    const path = container.closest<HTMLElement>('[data-review-file]')?.dataset.reviewFile
    // Old and new lines can share a number, so the side must fit too, told by the row's type or an
    // ancestor with `data-deletions`.
    for (const row of container.shadowRoot?.querySelectorAll<HTMLElement>('[data-line]') ?? []) {
      const isCurrent =
        path === line?.path &&
        Number(row.dataset.line) === line?.lineNumber &&
        (row.dataset.lineType === 'change-deletion' || row.closest('[data-deletions]') !== null) === (line.side === 'deletions')
      for (const range of findWords(row, words)) marks[isCurrent ? 'current' : 'all'].push(range)
    }
  }
  paintMatches(sought, marks)
}

/** The colours of code cut a line into many pieces. */
export function findWords(row: Element, words: RegExp): Range[] {
  const matches = [...row.textContent.matchAll(words)]
  if (matches.length === 0) return []
  const nodes: { node: Node; start: number }[] = []
  const walker = document.createTreeWalker(row, NodeFilter.SHOW_TEXT)
  let length = 0
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    nodes.push({ node, start: length })
    length += node.nodeValue!.length
  }
  const pointAt = (place: number) => {
    const { node, start } = nodes.findLast(({ start: begin }) => begin <= place)!
    return [node, place - start] as const
  }
  return matches.map(({ index, 0: found }) => {
    const range = new Range()
    range.setStart(...pointAt(index))
    // The end is looked up by the last character, so it stays in that character's node. With the
    // nodes `con` and `st x`, `const` has its last character at place 4: second node, offset 1, so
    // the range ends at 2.
    const [last, offset] = pointAt(index + found.length - 1)
    range.setEnd(last, offset + 1)
    return range
  })
}
