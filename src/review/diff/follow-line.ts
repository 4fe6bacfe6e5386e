/*
 * Compares the line lists of one side from the top, then from the bottom, and turns to the search
 * for commented lines only when both fail. Line numbers become list indexes first and are turned
 * back by the hunks of the later diff, because a partial diff lists only the lines of its hunks.
 */
import { findCommentedLines, findEditedLines, readCommentedLines } from '../comments/commented-lines'
import { readDiffSide } from './diff-lines'
import type { ParsedFileDiff } from './patch-file-diff'

type Side = 'deletions' | 'additions'

/** The number that a line has after a change of the file above, below or around it. */
export function followLine(before: ParsedFileDiff, after: ParsedFileDiff, side: Side, lineNumber: number): number {
  const index = indexOf(before, side, lineNumber)
  // A line outside the known hunks cannot be compared, so it keeps its number.
  if (index === null) return lineNumber
  const [old, fresh] = side === 'additions' ? [before.additionLines, after.additionLines] : [before.deletionLines, after.deletionLines]
  const grown = fresh.length - old.length
  let same = 0
  while (same <= index && same < fresh.length && old[same] === fresh[same]) same += 1
  if (same > index) return numberOf(after, side, index)
  let rest = 0
  while (rest < old.length - index && rest < fresh.length && old.at(-1 - rest) === fresh.at(-1 - rest)) rest += 1
  if (rest === old.length - index) return numberOf(after, side, index + grown)
  // Changed above and below at once: then it is where a comment on it would be.
  const known = readCommentedLines(readDiffSide(before, side), { start: lineNumber, end: lineNumber })
  const stretches = readDiffSide(after, side)
  const found = known && (findCommentedLines(stretches, known) ?? findEditedLines(stretches, known))
  // If nothing is found the old number stays, but never beyond the last line known afterwards.
  return found?.start ?? Math.min(lineNumber, numberOf(after, side, fresh.length - 1))
}

function rangesOf({ hunks }: ParsedFileDiff, side: Side) {
  return hunks.map((hunk) =>
    side === 'additions'
      ? { start: hunk.additionStart, count: hunk.additionCount, index: hunk.additionLineIndex }
      : { start: hunk.deletionStart, count: hunk.deletionCount, index: hunk.deletionLineIndex },
  )
}

function indexOf(diff: ParsedFileDiff, side: Side, lineNumber: number): number | null {
  if (!diff.isPartial) return lineNumber - 1
  const range = rangesOf(diff, side).find(({ start, count }) => lineNumber >= start && lineNumber < start + count)
  return range ? range.index + lineNumber - range.start : null
}

function numberOf(diff: ParsedFileDiff, side: Side, index: number): number {
  // The last hunk that begins at or before the index holds it, which relies on hunks in ascending
  // order. A hunk without lines on this side shares its index with the next one, and the later one
  // wins.
  const range = diff.isPartial ? rangesOf(diff, side).findLast((one) => one.index <= index) : undefined
  return range ? range.start + index - range.index : index + 1
}
