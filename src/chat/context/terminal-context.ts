// Lines of a terminal, in the form in which they close a prompt's text.

export type TerminalContext = { terminalLabel: string; startLine: number; endLine: number; text: string }

const opening = '<terminal_context>'
const closing = '</terminal_context>'

/**
 * Entries that normalizeEntry refuses are left out, and if none remain the text comes back
 * untouched, not even trimmed.
 */
export function appendTerminalContext(text: string, entries: readonly TerminalContext[]): string {
  const written = entries.flatMap((entry) => normalizeEntry(entry) ?? []).map(writeEntry)
  if (written.length === 0) return text
  const block = `${opening}\n${written.join('\n\n')}\n${closing}`
  return text.trim() ? `${text.trim()}\n\n${block}` : block
}

/**
 * The label is forced onto one line because the parser reads each header from a single line.
 * Numbers are rounded down and kept in order: 0 to -3 becomes 1 to 1.
 */
function normalizeEntry(entry: TerminalContext): TerminalContext | null {
  const terminalLabel = entry.terminalLabel.replace(/\s+/g, ' ').trim()
  const text = entry.text.replace(/\r\n?/g, '\n').trimEnd()
  if (!terminalLabel || !text || !Number.isFinite(entry.startLine + entry.endLine)) return null
  const startLine = Math.max(1, Math.floor(entry.startLine))
  return { terminalLabel, startLine, endLine: Math.max(startLine, Math.floor(entry.endLine)), text }
}

function writeEntry({ terminalLabel, startLine, endLine, text }: TerminalContext): string {
  const lines = text.split('\n').map((line, index) => `  ${startLine + index} | ${line}`)
  return [`- ${terminalLabel} lines ${startLine}-${endLine}:`, ...lines].join('\n')
}

export function parseTerminalContextBlock(text: string): { visibleText: string; contexts: TerminalContext[] } {
  // Lines of output are indented, so a mark at the start of a line is never one of them.
  const start = text.trimEnd().endsWith(`\n${closing}`) ? `\n${text}`.lastIndexOf(`\n${opening}\n`) : -1
  // The newline put before the text in the search shifts positions by one, so the index found is
  // that of the opening mark in the text itself.
  if (start < 0) return { visibleText: text, contexts: [] }
  const entries: (Omit<TerminalContext, 'text'> & { lines: string[] })[] = []
  for (const line of text.slice(start).split('\n')) {
    const [, terminalLabel, first, last] = /^- (.+) lines (\d+)-(\d+):$/.exec(line) ?? []
    // Only one space after the bar is dropped, so the output keeps its own indentation.
    const content = /^\s{2}\d+ \| ?(.*)$/s.exec(line)?.[1]
    if (terminalLabel) entries.push({ terminalLabel, startLine: Number(first), endLine: Number(last), lines: [] })
    else if (content !== undefined) entries.at(-1)?.lines.push(content)
  }
  const contexts = entries.map(({ lines, ...place }) => ({ ...place, text: lines.join('\n') }))
  return { visibleText: text.slice(0, start).trimEnd(), contexts }
}
