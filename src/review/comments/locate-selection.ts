/** Shorter pieces stand in too many places. */
const shortestPiece = 8

/** The lines of a file from which a selected piece of its rendered content comes, from 1. Null when they can't be told. */
export function locateSelection(content: string, selected: string): { start: number; end: number } | null {
  const lineAt = (index: number) => content.slice(0, index).split('\n').length
  const whole = selected.length >= shortestPiece ? content.indexOf(selected) : -1
  if (whole >= 0) return { start: lineAt(whole), end: lineAt(whole + selected.length) }
  const lines = selected
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  const first = lines.length > 0 ? findPiece(content, lines[0]!, 0) : -1
  if (first < 0) return null
  const start = lineAt(first)
  if (lines.length === 1) return { start, end: start }
  const last = findPiece(content, lines.at(-1)!, first)
  return last < 0 ? null : { start, end: Math.max(start, lineAt(last)) }
}

/** Rendering takes away signs within a line: its beginning is looked for, too. */
function findPiece(content: string, line: string, from: number): number {
  for (const piece of [line, line.slice(0, 32), line.split(' ').slice(0, 4).join(' ')]) {
    const index = piece.length >= shortestPiece ? content.indexOf(piece, from) : -1
    if (index >= 0) return index
  }
  return -1
}
