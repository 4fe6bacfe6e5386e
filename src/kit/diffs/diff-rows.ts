import { type DiffLine, parseUnifiedDiffHunks } from './diff-hunks'

/** `index`: its place among the lines of its side, which are highlighted as one text. Context counts as new. */
export type DiffCell = Pick<DiffLine, 'type' | 'content'> & { oldNumber?: number; newNumber?: number; index: number }

/** Between hunks stands the number of lines that are not shown. */
export type UnifiedRow = DiffCell | { type: 'gap'; count: number }
export type SplitRow = { type: 'pair'; before?: DiffCell; after?: DiffCell } | { type: 'gap'; count: number }

export type DiffRows = { rows: UnifiedRow[]; oldText: string; newText: string; digits: number }

export function buildDiffRows(patch: string): DiffRows {
  const rows: UnifiedRow[] = []
  const oldLines: string[] = []
  const newLines: string[] = []
  let oldNumber = 0
  let greatest = 0
  for (const { oldStart, lines } of parseUnifiedDiffHunks(patch)) {
    if (rows.length > 0) rows.push({ type: 'gap', count: Math.max(0, oldStart - oldNumber) })
    oldNumber = oldStart
    for (const { type, content, lineNumber } of lines) {
      const cell: DiffCell = { type, content, index: type === 'removed' ? oldLines.length : newLines.length }
      if (type !== 'added') {
        cell.oldNumber = oldNumber++
        oldLines.push(content)
      }
      if (type !== 'removed') {
        cell.newNumber = lineNumber
        newLines.push(content)
      }
      greatest = Math.max(greatest, lineNumber, cell.oldNumber ?? 0)
      rows.push(cell)
    }
  }
  return { rows, oldText: oldLines.join('\n'), newText: newLines.join('\n'), digits: String(greatest).length }
}

/** Each added line comes beside the first removed one of its change that has no partner yet. */
export function pairDiffRows(rows: readonly UnifiedRow[]): SplitRow[] {
  const paired: SplitRow[] = []
  let free = 0
  for (const row of rows) {
    const partner = paired[free]
    if (row.type === 'removed') paired.push({ type: 'pair', before: row })
    else if (row.type === 'added' && partner?.type === 'pair') paired[free++] = { ...partner, after: row }
    else free = paired.push(row.type === 'gap' ? row : { type: 'pair', before: row.type === 'context' ? row : undefined, after: row })
  }
  return paired
}
