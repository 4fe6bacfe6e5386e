import type { SelectedLineRange } from '@pierre/diffs'
import type { ParsedFileDiff } from './patch-file-diff'

export type DiffSide = 'deletions' | 'additions'

/** The lines of one version, as far as the diff has them: without their ends, the first of each stretch by its number. */
export function readDiffSide(diff: ParsedFileDiff, side: DiffSide): { start: number; lines: string[] }[] {
  const lines = (side === 'additions' ? diff.additionLines : diff.deletionLines).map((line) => line.replace(/\r?\n$/, ''))
  if (!diff.isPartial) return [{ start: 1, lines }]
  return diff.hunks.map((hunk) => {
    const [start, index, count] =
      side === 'additions'
        ? [hunk.additionStart, hunk.additionLineIndex, hunk.additionCount]
        : [hunk.deletionStart, hunk.deletionLineIndex, hunk.deletionCount]
    return { start, lines: lines.slice(index, index + count) }
  })
}

/**
 * Lines of both versions can't be named together: then the new ones count, from where the old ones were replaced. Unchanged ones
 * always count as new: what stands at the left of them was not removed.
 */
export function toOneSide(diff: ParsedFileDiff, range: SelectedLineRange): { side: DiffSide; start: number; end: number } {
  const { start, end, side = 'additions', endSide = side } = range
  if (side === endSide) {
    const kept = side === 'deletions' ? findKeptLines(diff, Math.min(start, end), Math.max(start, end)) : null
    return kept ? { side: 'additions', ...kept } : { side, start, end }
  }
  const place = (line: number, of: DiffSide) => (of === 'additions' ? line : findReplacement(diff, line))
  return { side: 'additions', start: place(start, side), end: place(end, endSide) }
}

function findReplacement({ hunks }: ParsedFileDiff, removed: number): number {
  const hunk = hunks.findLast(({ deletionStart }) => deletionStart <= removed)
  if (!hunk) return removed
  const index = hunk.deletionLineIndex + removed - hunk.deletionStart
  const run = hunk.hunkContent.findLast(({ deletionLineIndex }) => deletionLineIndex <= index)
  if (!run) return removed
  const offset = run.type === 'context' ? index - run.deletionLineIndex : 0
  return hunk.additionStart + run.additionLineIndex - hunk.additionLineIndex + offset
}

/** The new numbers of old lines. Null when one of them was removed. */
function findKeptLines({ hunks }: ParsedFileDiff, start: number, end: number): { start: number; end: number } | null {
  const removed = hunks.flatMap(({ deletionStart, deletionLineIndex, hunkContent }) =>
    hunkContent.flatMap((run) => {
      return run.type === 'change' ? { first: deletionStart + run.deletionLineIndex - deletionLineIndex, ...run } : []
    }),
  )
  if (removed.some(({ first, deletions }) => first <= end && first + deletions > start)) return null
  const shift = (line: number) =>
    removed.reduce((sum, { first, deletions, additions }) => (first <= line ? sum + additions - deletions : sum), line)
  return { start: shift(start), end: shift(end) }
}
