import { type DiffLine, parseUnifiedDiffHunks } from '../../../kit/diffs/diff-hunks'
import type { LineCounts } from './count-patch-lines'

type Change = Record<'added' | 'removed', DiffLine[]>

/** What patches that followed each other leave of their changes: a line that one brought and the next took away is none. */
export function countNetChanges(patches: readonly string[]): LineCounts {
  /** The numbers of the new lines, in the file as it is by then. */
  let brought: number[] = []
  let deletions = 0
  for (const change of withoutUndone(patches.map(readChange))) {
    const [added, removed] = [numbersOf(change.added), numbersOf(change.removed)]
    const gone = new Set(removed)
    const kept = brought.filter((line) => !gone.has(line))
    deletions += removed.length - (brought.length - kept.length)
    brought = [...moveLines(kept, added, removed), ...added].toSorted((one, other) => one - other)
  }
  return { additions: brought.length, deletions }
}

const numbersOf = (lines: readonly DiffLine[]) => lines.map(({ lineNumber }) => lineNumber)

function readChange(patch: string): Change {
  const lines = parseUnifiedDiffHunks(patch).flatMap((hunk) => hunk.lines)
  return { added: lines.filter(({ type }) => type === 'added'), removed: lines.filter(({ type }) => type === 'removed') }
}

/** A change goes with a later one that brings back what was there. Those between them are right without it only where it moved no lines. */
function withoutUndone(changes: readonly Change[]): Change[] {
  const left: Change[] = []
  for (const change of changes) {
    const undone = left.findLastIndex(
      ({ added, removed }, index) =>
        (index === left.length - 1 || added.length === removed.length) &&
        hasSameLines(added, change.removed) &&
        hasSameLines(removed, change.added),
    )
    if (undone < 0) left.push(change)
    else left.splice(undone, 1)
  }
  return left
}

function hasSameLines(some: readonly DiffLine[], others: readonly DiffLine[]): boolean {
  return (
    some.length === others.length &&
    some.every(({ lineNumber, content }, index) => lineNumber === others[index]!.lineNumber && content === others[index]!.content)
  )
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
