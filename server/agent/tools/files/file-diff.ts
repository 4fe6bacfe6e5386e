import type { FileDiffInfo } from '@opencode/client'

/** One changed file as tool calls report it: `file` is relative to the project folder. */
export type FileChange = FileDiffInfo & { movePath?: string }

type Edit = { mark: ' ' | '-' | '+'; line: string }

const contextLines = 3
/** Above this many line pairs a changed block is shown as replaced whole instead of compared line by line. */
const comparedPairs = 4_000_000

/** Null stands for a file that does not exist before or after. */
export function diffFile(file: string, before: string | null, after: string | null): FileChange {
  const edits = compareLines(splitLines(before ?? ''), splitLines(after ?? ''))
  const header = `--- ${before === null ? '/dev/null' : `a/${file}`}\n+++ ${after === null ? '/dev/null' : `b/${file}`}\n`
  return {
    file,
    patch: header + hunks(edits).join(''),
    additions: edits.filter((edit) => edit.mark === '+').length,
    deletions: edits.filter((edit) => edit.mark === '-').length,
    status: before === null ? 'added' : after === null ? 'deleted' : 'modified',
  }
}

/** Lines keep their line break, so that a missing one at the end of a file counts as a difference. */
function splitLines(text: string): string[] {
  return text === '' ? [] : text.split(/(?<=\n)/)
}

function compareLines(before: string[], after: string[]): Edit[] {
  let start = 0
  while (start < before.length && start < after.length && before[start] === after[start]) start++
  let end = 0
  while (end < before.length - start && end < after.length - start && before.at(-1 - end) === after.at(-1 - end)) end++
  const kept = (line: string): Edit => ({ mark: ' ', line })
  return [
    ...before.slice(0, start).map(kept),
    ...compareMiddle(before.slice(start, before.length - end), after.slice(start, after.length - end)),
    ...before.slice(before.length - end).map(kept),
  ]
}

/** The longest common subsequence, read from a table of lengths. */
function compareMiddle(before: string[], after: string[]): Edit[] {
  const removed = (line: string): Edit => ({ mark: '-', line })
  const added = (line: string): Edit => ({ mark: '+', line })
  if (before.length * after.length > comparedPairs) return [...before.map(removed), ...after.map(added)]

  const width = after.length + 1
  const common = new Uint32Array((before.length + 1) * width)
  for (let old = before.length - 1; old >= 0; old--) {
    for (let now = after.length - 1; now >= 0; now--) {
      const at = old * width + now
      common[at] = before[old] === after[now] ? common[at + width + 1]! + 1 : Math.max(common[at + width]!, common[at + 1]!)
    }
  }

  const edits: Edit[] = []
  let old = 0
  let now = 0
  while (old < before.length && now < after.length) {
    const at = old * width + now
    if (before[old] === after[now]) {
      edits.push({ mark: ' ', line: before[old]! })
      old++
      now++
    } else if (common[at + width]! >= common[at + 1]!) edits.push(removed(before[old++]!))
    else edits.push(added(after[now++]!))
  }
  return [...edits, ...before.slice(old).map(removed), ...after.slice(now).map(added)]
}

function hunks(edits: Edit[]): string[] {
  const texts: string[] = []
  let oldLine = 1
  let newLine = 1
  let index = 0
  while (index < edits.length) {
    const change = edits.findIndex((edit, at) => at >= index && edit.mark !== ' ')
    if (change === -1) break
    const start = Math.max(index, change - contextLines)
    oldLine += start - index
    newLine += start - index
    const end = endOfHunk(edits, change)
    const hunk = edits.slice(start, end)
    const oldCount = hunk.filter((edit) => edit.mark !== '+').length
    const newCount = hunk.filter((edit) => edit.mark !== '-').length
    texts.push(`@@ -${range(oldLine, oldCount)} +${range(newLine, newCount)} @@\n${hunk.map(formatLine).join('')}`)
    oldLine += oldCount
    newLine += newCount
    index = end
  }
  return texts
}

/** A hunk goes on while the next change is close enough to share its context lines. */
function endOfHunk(edits: Edit[], change: number): number {
  let last = change
  for (let at = change; at < edits.length && at <= last + contextLines * 2; at++) {
    if (edits[at]!.mark !== ' ') last = at
  }
  return Math.min(edits.length, last + 1 + contextLines)
}

/** An empty side starts at line 0 when the file has no lines there, as the unified format wants it. */
function range(line: number, count: number): string {
  return `${count === 0 ? line - 1 : line},${count}`
}

function formatLine({ mark, line }: Edit): string {
  return line.endsWith('\n') ? mark + line : `${mark}${line}\n\\ No newline at end of file\n`
}
