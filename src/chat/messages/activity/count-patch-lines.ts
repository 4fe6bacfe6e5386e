/**
 * Counts a unified patch's added and removed lines by walking its hunks: each header says how many
 * old and new lines are due, and the lines below it pay that off.
 */
export type LineCounts = { additions: number; deletions: number }

const hunkHeader = /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/

/** Nothing unless every hunk has exactly the lines that its header announces: a guess would be shown as a fact. */
export function countPatchLines(patch: string | undefined): LineCounts | undefined {
  let counts: LineCounts | undefined
  let oldLeft = 0
  let newLeft = 0
  for (const line of patch?.split('\n') ?? []) {
    const isInHunk = oldLeft > 0 || newLeft > 0
    const header = hunkHeader.exec(line)
    if (header && !isInHunk) {
      counts ??= { additions: 0, deletions: 0 }
      // A header without a length, as in `@@ -3 +3 @@`, announces one line on that side.
      oldLeft = Number(header[1] ?? 1)
      newLeft = Number(header[2] ?? 1)
    } else if (counts && isInHunk && !line.startsWith('\\ No newline')) {
      const [mark = ''] = line
      if (mark === '+') counts.additions++
      else if (mark === '-') counts.deletions++
      else if (mark !== ' ') return undefined
      if (mark !== '+') oldLeft--
      if (mark !== '-') newLeft--
      if (oldLeft < 0 || newLeft < 0) return undefined
    }
  }
  // A patch that breaks off inside a hunk gives undefined, as does one without headers.
  return oldLeft === 0 && newLeft === 0 ? counts : undefined
}
