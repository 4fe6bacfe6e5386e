import { listColumns } from './diff-columns'
import { lineSelector, readLine } from './line-keys'
import { holdsLine, type ParsedHunk } from './patch-file-diff'

/** Frames all lines that a hunk changes: its buttons stand at the last of them, and may take others far above. Null: none. */
export function frameHunk(container: HTMLElement, hunk: ParsedHunk | null): void {
  for (const { lines } of listColumns(container)) {
    for (const row of lines.children) {
      if (row instanceof HTMLElement && row.matches(lineSelector))
        row.toggleAttribute('data-framed', hunk !== null && isChangedBy(hunk, row))
    }
  }
}

function isChangedBy(hunk: ParsedHunk, row: HTMLElement): boolean {
  if (!row.dataset.lineType?.startsWith('change-')) return false
  const { side, lineNumber } = readLine(row)
  return holdsLine(hunk, side, lineNumber)
}
