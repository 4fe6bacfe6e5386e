/*
 * Splits each run of changes by pairing old and new lines that are equal without white space,
 * regroups the runs into hunks, and then counts all rows anew. Runs point into the line lists of
 * the given diff until the last step, which builds shorter lists if the diff is partial. The given
 * record is never written to, and its result is remembered by identity, so it must not be changed
 * afterwards.
 */
import type { HunkContentRun, ParsedFileDiff, ParsedHunk } from './patch-file-diff'

// Lines that differ only in white space become unchanged ones, and the hunks close up around what is left.

type ContextRun = Extract<HunkContentRun, { type: 'context' }>
type ChangeRun = Extract<HunkContentRun, { type: 'change' }>

/** Unchanged lines around a change. */
const contextLines = 3
/** Of the table that compares all lines of a change with all others. */
const mostCells = 1_000_000

const results = new WeakMap<ParsedFileDiff, ParsedFileDiff>()

/** The same record when nothing was hidden. */
export function hideWhitespaceChanges(diff: ParsedFileDiff): ParsedFileDiff {
  const known = results.get(diff)
  if (known) return known
  // Set only when a change gave up a line. Otherwise the given record is returned, and the hunks
  // built here are dropped.
  let isChanged = false
  const hunks = diff.hunks.flatMap((hunk) => {
    const runs: HunkContentRun[] = []
    for (const run of hunk.hunkContent) {
      const parts = run.type === 'context' ? [run] : splitChangeRun(diff, run)
      if (run.type === 'change' && parts.some(({ type }) => type === 'context')) isChanged = true
      for (const part of parts) appendRun(runs, part)
    }
    // A hunk without any change left gives no group and so vanishes from the list.
    return regroupRuns(runs).map((group) => buildHunk(hunk, group))
  })
  const result = isChanged ? layOutAgain(diff, hunks) : diff
  results.set(diff, result)
  return result
}

function appendRun(runs: HunkContentRun[], run: HunkContentRun): void {
  const last = runs.at(-1)
  // Replaced, not added to in place: the run may still belong to the given diff. Joining them
  // relies on both runs being neighbours in both line lists.
  if (last?.type === 'context' && run.type === 'context') runs[runs.length - 1] = { ...last, lines: last.lines + run.lines }
  else runs.push(run)
}

function splitChangeRun({ deletionLines, additionLines }: ParsedFileDiff, run: ChangeRun): HunkContentRun[] {
  const { deletions, additions, deletionLineIndex: oldStart, additionLineIndex: newStart } = run
  // With lines on one side only there is nothing to pair.
  if (deletions === 0 || additions === 0) return [run]
  // Takes line ends away too, so `a\r\n` equals `a\n`. Blank lines all become empty and equal each
  // other.
  const bare = (line: string) => line.replaceAll(/\s/g, '')
  const pairs = pairLines(
    deletionLines.slice(oldStart, oldStart + deletions).map(bare),
    additionLines.slice(newStart, newStart + additions).map(bare),
  )
  const runs: HunkContentRun[] = []
  let [oldAt, newAt] = [0, 0]
  // Puts what lies between two pairs into a change. For a, b, c against a, B, c the pairs are 0-0
  // and 2-2: nothing before the first, one old and one new line before the second, nothing after
  // it.
  const addChange = (oldEnd: number, newEnd: number) => {
    if (oldEnd === oldAt && newEnd === newAt) return
    const places = { deletionLineIndex: oldStart + oldAt, additionLineIndex: newStart + newAt }
    runs.push({ type: 'change', deletions: oldEnd - oldAt, additions: newEnd - newAt, ...places })
  }
  for (const [oldLine, newLine] of pairs) {
    addChange(oldLine, newLine)
    appendRun(runs, { type: 'context', lines: 1, deletionLineIndex: oldStart + oldLine, additionLineIndex: newStart + newLine })
    oldAt = oldLine + 1
    newAt = newLine + 1
  }
  addChange(deletions, additions)
  return runs
}

/** Equal lines of both lists, as many as can stand in one order. */
function pairLines(old: readonly string[], fresh: readonly string[]): [number, number][] {
  // Equal lines at both ends are paired directly, which keeps the table down to the part that
  // differs.
  const shorter = Math.min(old.length, fresh.length)
  let start = 0
  while (start < shorter && old[start] === fresh[start]) start += 1
  let end = 0
  // The bound keeps the end from taking lines that the start has paired: with `a` against `a`, `a`
  // the start takes the only old line and the end gets none.
  while (end < shorter - start && old.at(-1 - end) === fresh.at(-1 - end)) end += 1
  return [
    ...Array.from({ length: start }, (_, index): [number, number] => [index, index]),
    ...pairMiddle(old.slice(start, old.length - end), fresh.slice(start, fresh.length - end)).map(([one, other]): [number, number] => [
      start + one,
      start + other,
    ]),
    ...Array.from({ length: end }, (_, index): [number, number] => [old.length - end + index, fresh.length - end + index]),
  ]
}

function pairMiddle(old: readonly string[], fresh: readonly string[]): [number, number][] {
  const width = fresh.length + 1
  // A middle too large for the table stays a change as a whole, even where lines differ only in
  // white space. 999 lines against 999 just fit, 1000 against 1000 do not.
  if (old.length === 0 || fresh.length === 0 || (old.length + 1) * width > mostCells) return []
  // One row and one column more than there are lines: they stay zero and are what the last lines
  // build on.
  const table = new Uint32Array((old.length + 1) * width)
  const longestFrom = (row: number, column: number) => table[row * width + column]!
  // Backwards, as each cell needs those below and to the right of it. It holds the most pairs
  // possible from its two lines on.
  for (let row = old.length - 1; row >= 0; row--) {
    for (let column = fresh.length - 1; column >= 0; column--) {
      table[row * width + column] =
        old[row] === fresh[column]
          ? longestFrom(row + 1, column + 1) + 1
          : Math.max(longestFrom(row + 1, column), longestFrom(row, column + 1))
    }
  }
  const pairs: [number, number][] = []
  for (let row = 0, column = 0; row < old.length && column < fresh.length;) {
    if (old[row] === fresh[column]) pairs.push([row++, column++])
    else if (longestFrom(row + 1, column) >= longestFrom(row, column + 1)) row += 1
    else column += 1
  }
  return pairs
}

/** Long stretches without a change part a hunk, and those without any leave it. */
function regroupRuns(runs: readonly HunkContentRun[]): HunkContentRun[][] {
  const groups: HunkContentRun[][] = []
  let open: HunkContentRun[] | null = null
  for (const [index, run] of runs.entries()) {
    if (run.type === 'change') {
      if (!open) {
        // The unchanged run before a change was either skipped or has closed the last group. In
        // the second case it is longer than six lines, so the three at its start and the three at
        // its end never overlap.
        const before = runs[index - 1]
        groups.push((open = before?.type === 'context' ? [lastLines(before)] : []))
      }
      open.push(run)
    } else if (open) {
      // The last run is always cut, as no change follows that it could lead to.
      const goesOn = index < runs.length - 1 && run.lines <= 2 * contextLines
      open.push(goesOn ? run : { ...run, lines: Math.min(run.lines, contextLines) })
      if (!goesOn) open = null
    }
  }
  return groups
}

function lastLines(run: ContextRun): ContextRun {
  // Of seven lines the first four are left out, and both indexes move on by four.
  const left = Math.max(0, run.lines - contextLines)
  return {
    ...run,
    lines: run.lines - left,
    deletionLineIndex: run.deletionLineIndex + left,
    additionLineIndex: run.additionLineIndex + left,
  }
}

/** Headers count from 1, but name the line before where a side has no lines. */
const indexOfStart = (start: number, count: number) => (count === 0 ? start : start - 1)
const startOfIndex = (index: number, count: number) => (count === 0 ? index : index + 1)

function buildHunk(source: ParsedHunk, runs: HunkContentRun[]): ParsedHunk {
  const sum = (count: (run: HunkContentRun) => number) => runs.reduce((total, run) => total + count(run), 0)
  const unchanged = sum((run) => (run.type === 'context' ? run.lines : 0))
  // On a hunk this is a number, while the field of the same name on a diff is the list of lines.
  const deletionLines = sum((run) => (run.type === 'change' ? run.deletions : 0))
  const additionLines = sum((run) => (run.type === 'change' ? run.additions : 0))
  const deletionCount = unchanged + deletionLines
  const additionCount = unchanged + additionLines
  // Every group holds at least one change, so there is a first run.
  const { deletionLineIndex, additionLineIndex } = runs[0]!
  // Only the distance within the source hunk counts, so this also holds for partial diffs, whose
  // indexes are not line numbers. A group six lines into a hunk that starts at 1 starts at 7.
  const oldFirst = indexOfStart(source.deletionStart, source.deletionCount) + deletionLineIndex - source.deletionLineIndex
  const newFirst = indexOfStart(source.additionStart, source.additionCount) + additionLineIndex - source.additionLineIndex
  const deletionStart = startOfIndex(oldFirst, deletionCount)
  const additionStart = startOfIndex(newFirst, additionCount)
  const isFirst = deletionLineIndex === source.deletionLineIndex && additionLineIndex === source.additionLineIndex
  const hunkContext = isFirst ? source.hunkContext : undefined
  // Both sides have to reach the end of the source hunk; a group that stops earlier must not take
  // over the flags for its end.
  const isLast =
    deletionLineIndex + deletionCount === source.deletionLineIndex + source.deletionCount &&
    additionLineIndex + additionCount === source.additionLineIndex + source.additionCount
  // The places among all rows still come from the source here, and are right only after
  // `layOutAgain`.
  return {
    ...source,
    deletionStart,
    deletionCount,
    deletionLines,
    deletionLineIndex,
    additionStart,
    additionCount,
    additionLines,
    additionLineIndex,
    hunkContent: runs,
    hunkContext,
    hunkSpecs: `@@ -${deletionStart},${deletionCount} +${additionStart},${additionCount} @@${hunkContext ? ` ${hunkContext}` : ''}\n`,
    splitLineCount: unchanged + sum((run) => (run.type === 'change' ? Math.max(run.deletions, run.additions) : 0)),
    unifiedLineCount: unchanged + deletionLines + additionLines,
    noEOFCRDeletions: isLast && source.noEOFCRDeletions,
    noEOFCRAdditions: isLast && source.noEOFCRAdditions,
  }
}

function layOutAgain(diff: ParsedFileDiff, hunks: readonly ParsedHunk[]): ParsedFileDiff {
  // `next` is the index of the new line right after the last hunk.
  let [splitLineCount, unifiedLineCount, next] = [0, 0, 0]
  const placed = hunks.map((hunk): ParsedHunk => {
    const first = indexOfStart(hunk.additionStart, hunk.additionCount)
    const collapsedBefore = Math.max(0, first - next)
    const splitLineStart = splitLineCount + collapsedBefore
    const unifiedLineStart = unifiedLineCount + collapsedBefore
    splitLineCount = splitLineStart + hunk.splitLineCount
    unifiedLineCount = unifiedLineStart + hunk.unifiedLineCount
    next = first + hunk.additionCount
    return { ...hunk, collapsedBefore, splitLineStart, unifiedLineStart }
  })
  // Lines below the last hunk count as rows only if the whole file is known and both sides have
  // lines.
  if (hunks.length > 0 && !diff.isPartial && diff.deletionLines.length > 0 && diff.additionLines.length > 0) {
    const after = Math.max(0, diff.additionLines.length - next)
    splitLineCount += after
    unifiedLineCount += after
  }
  // A key of its own, since the same key would stand for two different contents. Without a key
  // there is none here either.
  const cacheKey = diff.cacheKey && `${diff.cacheKey}:hide-whitespace`
  const result = { ...diff, cacheKey, splitLineCount, unifiedLineCount }
  return diff.isPartial ? { ...result, ...keepShownLines(diff, placed) } : { ...result, hunks: placed }
}

/** Where only the lines of the hunks are known, the lists hold no others. */
function keepShownLines(diff: ParsedFileDiff, hunks: readonly ParsedHunk[]) {
  const deletionLines: string[] = []
  const additionLines: string[] = []
  // Fills the lists while it goes through the hunks, so their order decides the new indexes. If a
  // hunk of one line went before it, a hunk at index 1 moves to 0, while the line numbers in its
  // header stay.
  const moved = hunks.map((hunk): ParsedHunk => {
    // Has to be read before the runs add their lines.
    const start = { deletionLineIndex: deletionLines.length, additionLineIndex: additionLines.length }
    const hunkContent = hunk.hunkContent.map((run): HunkContentRun => {
      // An unchanged run takes its lines from both lists, as their white space may differ.
      const [old, fresh] = run.type === 'context' ? [run.lines, run.lines] : [run.deletions, run.additions]
      const place = { deletionLineIndex: deletionLines.length, additionLineIndex: additionLines.length }
      for (const line of diff.deletionLines.slice(run.deletionLineIndex, run.deletionLineIndex + old)) deletionLines.push(line)
      for (const line of diff.additionLines.slice(run.additionLineIndex, run.additionLineIndex + fresh)) additionLines.push(line)
      return { ...run, ...place }
    })
    return { ...hunk, ...start, hunkContent }
  })
  const count = (lines: readonly string[]) => lines.reduce((sum, line) => sum + line.length, 0)
  return {
    hunks: moved,
    deletionLines,
    additionLines,
    deletionCharacterCount: count(deletionLines),
    additionCharacterCount: count(additionLines),
  }
}
