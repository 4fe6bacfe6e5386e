import { parseUnifiedDiffHunks } from '../../../kit/diffs/diff-hunks'
import type { LineCounts } from './count-patch-lines'

/** What patches that followed each other leave of their changes: a line that one brought and the next took away is none. */
export function countNetChanges(patches: readonly string[]): LineCounts {
  /** The numbers of the new lines, in the file as it is by then. */
  let brought: number[] = []
  let deletions = 0
  for (const patch of patches) {
    const lines = parseUnifiedDiffHunks(patch).flatMap((hunk) => hunk.lines)
    const numbersOf = (wanted: 'added' | 'removed') => lines.flatMap(({ type, lineNumber }) => (type === wanted ? lineNumber : []))
    const [added, removed] = [numbersOf('added'), numbersOf('removed')]
    const gone = new Set(removed)
    const kept = brought.filter((line) => !gone.has(line))
    deletions += removed.length - (brought.length - kept.length)
    brought = [...moveLines(kept, added, removed), ...added].toSorted((one, other) => one - other)
  }
  return { additions: brought.length, deletions }
}

/** Where lines stand once others are taken out and put in above them. All in rising order. */
function moveLines(lines: readonly number[], added: readonly number[], removed: readonly number[]): number[] {
  let [above, gone] = [0, 0]
  return lines.map((line) => {
    while (removed[gone]! < line) gone += 1
    while (added[above]! <= line - gone + above) above += 1
    return line - gone + above
  })
}
