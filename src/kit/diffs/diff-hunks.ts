/** A removed line has the number it had, every other the one it has now. */
export type DiffLine = { type: 'added' | 'removed' | 'context'; lineNumber: number; content: string }
export type DiffHunk = { file: string; oldStart: number; newStart: number; lines: DiffLine[] }

/** Old start, old count, new start, new count, and what follows. */
export const hunkHeader = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@(.*)$/s

/** Inside a hunk "--- " may also be the removed line "-- note". A header has its "+++ " line and a hunk behind it. */
export function startsNextFile(lines: readonly string[], index: number): boolean {
  const line = lines[index]!
  if (line.startsWith('diff --git') || line.startsWith('Index:')) return true
  return line.startsWith('--- ') && (lines[index + 1]?.startsWith('+++ ') ?? false) && (lines[index + 2]?.startsWith('@@') ?? false)
}

export function parseUnifiedDiffHunks(text: string): DiffHunk[] {
  const hunks: DiffHunk[] = []
  let file = ''
  let open: { lines: DiffLine[]; oldLine: number; newLine: number } | null = null
  const lines = text.split(/\r?\n/)
  for (const [index, line] of lines.entries()) {
    if (line.startsWith('@@')) {
      const [, oldStart = '0', , newStart = '0'] = hunkHeader.exec(line) ?? []
      open = { lines: [], oldLine: Number(oldStart), newLine: Number(newStart) }
      hunks.push({ file, oldStart: open.oldLine, newStart: open.newLine, lines: open.lines })
    } else if (startsNextFile(lines, index)) {
      if (line.startsWith('Index:')) file = line.slice('Index:'.length).trim().split('/').at(-1) || 'file'
      open = null
    } else if (open) {
      const content = line.slice(1)
      if (line[0] === '+') open.lines.push({ type: 'added', lineNumber: open.newLine++, content })
      else if (line[0] === '-') open.lines.push({ type: 'removed', lineNumber: open.oldLine++, content })
      else if (line[0] === ' ') {
        open.lines.push({ type: 'context', lineNumber: open.newLine++, content })
        open.oldLine += 1
      }
    }
  }
  return hunks
}
