import { escapeHtml } from '../../../markdown/parsing/escape-html'
import { copyText } from '../../../ui/copy-text'

// Of a long table only the rows in sight are in the page, and the browser copies no others.

function findRow(node: Node | null | undefined): Element | null {
  return (node instanceof Element ? node : node?.parentElement)?.closest('tr[aria-rowindex]') ?? null
}

/** Counted from the heading. */
function indexOf(row: Element): number {
  return Number(row.getAttribute('aria-rowindex')) - 1
}

/** The rows in which the marked text begins and ends: with one of them it would lose its end. */
export function findMarkedEnds(area: HTMLElement | null): number[] {
  const selection = getSelection()
  const rows = [selection?.anchorNode, selection?.focusNode].map(findRow)
  return rows.flatMap((row) => (row && area?.contains(row) ? [indexOf(row)] : []))
}

/**
 * Copies rows from the table itself as soon as more than one is marked. They are whole, so that their columns stay below each other.
 * `readAll` answers also those that a long table doesn't show.
 */
export function copyRowsFrom(records: readonly string[][], readAll: () => readonly string[][], area: HTMLElement): () => void {
  const readMarked = (): readonly string[][] => {
    const selection = getSelection()
    const range = selection?.rangeCount === 1 && !selection.isCollapsed ? selection.getRangeAt(0) : null
    if (!range || !area.contains(range.commonAncestorContainer)) return []
    const [start, end] = findMarkedRows(range)
    return (end === undefined ? readAll() : records).slice(start, end)
  }
  const copy = (event: ClipboardEvent) => {
    const marked = readMarked()
    if (marked.length < 2 || !event.clipboardData) return
    event.preventDefault()
    event.clipboardData.setData('text/plain', writeText(marked))
    event.clipboardData.setData('text/html', writeTable(marked))
  }
  /** From a menu of the desktop. */
  const copyForMenu = (event: Event) => {
    const marked = readMarked()
    if (marked.length < 2) return
    event.preventDefault()
    void copyText(writeText(marked))
  }
  area.addEventListener('copy', copy)
  window.addEventListener('morvalen:copy', copyForMenu)
  return () => {
    area.removeEventListener('copy', copy)
    window.removeEventListener('morvalen:copy', copyForMenu)
  }
}

/** Where no row has the beginning or the end, all of the table is marked as far as there. */
function findMarkedRows(range: Range): [start: number, end?: number] {
  const [first, last] = [findRow(range.startContainer), findRow(range.endContainer)]
  const [inFirst, inLast] = [range.cloneRange(), range.cloneRange()]
  if (first) inFirst.setEndAfter(first)
  if (last) inLast.setStartBefore(last)
  // Who begins behind the last letter of a row, or ends before the first one, sees it unmarked.
  const start = first ? indexOf(first) + (String(inFirst) ? 0 : 1) : 0
  return last ? [start, indexOf(last) + (String(inLast) ? 1 : 0)] : [start]
}

function writeText(records: readonly string[][]): string {
  return records.map((fields) => fields.map((field) => field.replace(/[\t\r\n]+/g, ' ')).join('\t')).join('\n')
}

function writeTable(records: readonly string[][]): string {
  const rows = records.map((fields) => `<tr>${fields.map((field) => `<td>${escapeHtml(field)}</td>`).join('')}</tr>`)
  return `<table>${rows.join('')}</table>`
}
