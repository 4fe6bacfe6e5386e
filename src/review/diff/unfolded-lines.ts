import type { ExpandedHunksMap } from '@pierre/diffs'
import { followLine } from './follow-line'
import type { ParsedFileDiff } from './patch-file-diff'

/** Lines of the newer version, the last one not included. */
type Range = { start: number; end: number }

/** Gaps of up to this many lines between unfolded ones are shown, too: after several changes at once lines are followed with less certainty. */
const fewLines = 10

/** What somebody has unfolded between the hunks of a file, in another version of it. Both must know all lines. */
export function carryUnfolded(before: ParsedFileDiff, after: ParsedFileDiff, expanded: ExpandedHunksMap): ExpandedHunksMap {
  const follow = (line: number) => followLine(before, after, 'additions', line)
  const unfolded = listGaps(before)
    .flatMap((gap, index): Range[] => {
      const { fromStart = 0, fromEnd = 0 } = expanded.get(index) ?? {}
      if (fromStart + fromEnd >= gap.end - gap.start) return [gap]
      return [
        { start: gap.start, end: gap.start + fromStart },
        { start: gap.end - fromEnd, end: gap.end },
      ]
    })
    .filter(({ start, end }) => start < end)
    .map(({ start, end }): Range => ({ start: follow(start), end: follow(end - 1) + 1 }))

  const carried: ExpandedHunksMap = new Map()
  for (const [index, gap] of listGaps(after).entries()) {
    let [fromStart, fromEnd] = [0, 0]
    for (const range of unfolded) {
      const [start, end] = [Math.max(range.start, gap.start), Math.min(range.end, gap.end)]
      if (start >= end) continue
      // Only lines next to a hunk can be shown: the shorter way there is.
      if (end - gap.start <= gap.end - start) fromStart = Math.max(fromStart, end - gap.start)
      else fromEnd = Math.max(fromEnd, gap.end - start)
    }
    if (fromStart + fromEnd === 0) continue
    const size = gap.end - gap.start
    carried.set(index, size - fromStart - fromEnd <= fewLines ? { fromStart: size, fromEnd: 0 } : { fromStart, fromEnd })
  }
  return carried
}

/** The unchanged lines before each hunk, and those after the last one. */
function listGaps({ hunks, additionLines }: ParsedFileDiff): Range[] {
  let start = 1
  const gaps = hunks.map(({ additionStart, additionCount }) => {
    const end = additionCount === 0 ? additionStart + 1 : additionStart
    const gap = { start, end }
    start = end + additionCount
    return gap
  })
  return [...gaps, { start, end: additionLines.length + 1 }]
}
