/** Highlighted code: each line, and the markup around them all. */
export type HighlightedLines = { open: string; lines: string[]; close: string }

/**
 * Cuts at the first opening code tag and the last closing one, so open, the lines joined by
 * newlines and close give back the same html. Empty code still makes one empty line.
 */
export function splitHighlightedHtml(html: string): HighlightedLines | null {
  const opening = /<code[^>]*>/.exec(html)
  const start = opening ? opening.index + opening[0].length : 0
  const end = html.lastIndexOf('</code>')
  // Without a closing tag `end` is -1, which is below any start.
  if (!opening || end < start) return null
  return { open: html.slice(0, start), lines: html.slice(start, end).split('\n'), close: html.slice(end) }
}

export function joinHighlightedHtml({ open, lines, close }: HighlightedLines): string {
  return open + lines.join('\n') + close
}
