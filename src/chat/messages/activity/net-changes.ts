import { type DiffLine, parseUnifiedDiffHunks } from '../../../kit/diffs/diff-hunks'
import { findFirst } from '../../../lib/find-first'
import type { LineCounts } from './count-patch-lines'

/** What patches that followed each other leave of their changes: a line that one brought or took away and a later one put right is none. */
export function countNetChanges(patches: readonly string[]): LineCounts {
  /** New lines, with their numbers in the file as it is by then. */
  let brought: DiffLine[] = []
  /** Old lines, with the number of the line that has come in their place. */
  let gone: DiffLine[] = []
  for (const patch of patches) {
    const lines = parseUnifiedDiffHunks(withLineEnds(patch)).flatMap((hunk) => hunk.lines)
    const added = lines.filter(({ type }) => type === 'added')
    const removed = lines.filter(({ type }) => type === 'removed')
    gone = moveLines(inOrder([...gone, ...without(removed, brought)]), added, removed)
    brought = inOrder([...moveLines(without(brought, removed), added, removed), ...added])
  }
  /** Equal for the same text between the same two lines that have stayed. */
  const nameOf = ({ lineNumber, content }: DiffLine) =>
    `${lineNumber - findFirst(brought, (line) => line.lineNumber >= lineNumber)} ${content}`
  const unchanged = countCommon(gone.map(nameOf), brought.map(nameOf))
  return { additions: brought.length - unchanged, deletions: gone.length - unchanged }
}

/** Lines that differ only in their ends are others, but the ends aren't read. */
const withLineEnds = (patch: string) => patch.replaceAll('\r\n', '\r\r\n').replace(/\n\\ .*/g, '\\')

function without(lines: readonly DiffLine[], others: readonly DiffLine[]): DiffLine[] {
  const numbers = new Set(others.map(({ lineNumber }) => lineNumber))
  return lines.filter(({ lineNumber }) => !numbers.has(lineNumber))
}

const inOrder = (lines: readonly DiffLine[]) => lines.toSorted((one, other) => one.lineNumber - other.lineNumber)

/** The length of the longest row of texts that both have in the same order. */
function countCommon(some: readonly string[], others: readonly string[]): number {
  // A file that was written anew has mostly the same lines, and many that are alike.
  let start = 0
  while (start < some.length && some[start] === others[start]) start += 1
  if (start > 0) return start + countCommon(some.slice(start), others.slice(start))
  if (some.length > 0 && some.at(-1) === others.at(-1)) return countCommon(some.toReversed(), others.toReversed())
  const places = new Map<string, number[]>()
  for (let place = others.length; place-- > 0;) {
    const known = places.get(others[place]!)
    if (known) known.push(place)
    else places.set(others[place]!, [place])
  }
  /** For each length the first place at which such a row ends. */
  const ends: number[] = []
  for (const text of some) for (const place of places.get(text) ?? []) ends[findFirst(ends, (end) => end >= place)] = place
  return ends.length
}

/** Where lines stand once others are taken out and put in above them. All in rising order. */
function moveLines(lines: readonly DiffLine[], added: readonly DiffLine[], removed: readonly DiffLine[]): DiffLine[] {
  let [above, gone] = [0, 0]
  return lines.map((line) => {
    while (removed[gone] && removed[gone]!.lineNumber < line.lineNumber) gone += 1
    while (added[above] && added[above]!.lineNumber <= line.lineNumber - gone + above) above += 1
    return { ...line, lineNumber: line.lineNumber - gone + above }
  })
}
