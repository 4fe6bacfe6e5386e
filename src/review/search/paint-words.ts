import { paintMatches } from '../../ui/text/text-matches'
import type { SoughtLine } from './diff-search-bar'

/** Marks the words in all lines that are drawn. */
export function paintWords(containers: readonly Element[], sought: SoughtLine): void {
  const { query, line } = sought
  const marks = { all: [] as Range[], current: [] as Range[] }
  for (const container of containers) {
    const path = container.closest<HTMLElement>('[data-review-file]')?.dataset.reviewFile
    for (const row of container.shadowRoot?.querySelectorAll<HTMLElement>('[data-line]') ?? []) {
      const isCurrent =
        path === line?.path &&
        Number(row.dataset.line) === line?.lineNumber &&
        (row.dataset.lineType === 'change-deletion' || row.closest('[data-deletions]') !== null) === (line.side === 'deletions')
      for (const range of findWords(row, query)) marks[isCurrent ? 'current' : 'all'].push(range)
    }
  }
  paintMatches(sought, marks)
}

/** The colours of code cut a line into many pieces. */
export function findWords(row: Element, query: string): Range[] {
  const wanted = query.toLowerCase()
  const written = row.textContent
  const text = written.toLowerCase()
  // Some letters are longer in lower case, and the places would be wrong.
  if (text.length !== written.length || !text.includes(wanted)) return []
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
  const ranges: Range[] = []
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length)) {
    const range = new Range()
    range.setStart(...pointAt(at))
    const [last, offset] = pointAt(at + wanted.length - 1)
    range.setEnd(last, offset + 1)
    ranges.push(range)
  }
  return ranges
}
