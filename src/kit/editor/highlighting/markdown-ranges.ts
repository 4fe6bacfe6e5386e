/*
 * Finds the stretches of a text that light markdown styles, as ranges with offsets into the whole
 * text. Lines are read in order, and the only state carried from one to the next is the open
 * fence. A line outside of a fence is tried for one block mark at its start, and what is left is
 * scanned for code, links and emphasis, where the inside of an emphasis is scanned again as a text
 * of its own. Ranges may overlap, and settling that is left to whoever merges them.
 */
import type { HighlightRange, HighlightStyle } from './highlight-ranges'

// Light markdown, line by line. This runs with every key press: nothing here may search the same stretch again and again.

export type Fence = { marker: string; language: string }

/**
 * Backticks with another backtick after them on the line are inline code, not a fence. Of 'ts {1}'
 * only 'ts' is the language, and without a word it is empty.
 */
export function openingFence(line: string): Fence | null {
  const [, marker, info = ''] = /^\s*(`{3,}|~{3,})(.*)$/.exec(line) ?? []
  if (!marker || (marker[0] === '`' && info.includes('`'))) return null
  return { marker, language: /^\s*([\w+#.-]*)/.exec(info)?.[1] ?? '' }
}

/**
 * The closing line must be at least as long as the opening marker and hold nothing else: '````'
 * closes '```', but '```ts' does not.
 */
export function closesFence(line: string, { marker }: Fence): boolean {
  const trimmed = line.trim()
  return trimmed.startsWith(marker) && /^(?:`+|~+)$/.test(trimmed)
}

/**
 * The first pattern that fits wins. The space after '*' is required, so '* item' is a list and
 * '*a*' is left to the inline scan.
 */
const blocks: { pattern: RegExp; marker: HighlightStyle; rest?: HighlightStyle }[] = [
  { pattern: /^(\s*)(!!!)\s+/, marker: 'marker', rest: 'attention' },
  { pattern: /^(\s*)(#{1,6})\s+/, marker: 'marker', rest: 'heading' },
  { pattern: /^(\s*)(>+)\s?/, marker: 'marker', rest: 'blockquote' },
  { pattern: /^(\s*)([-*+]|\d{1,9}[.)])\s+/, marker: 'listMarker' },
]

/**
 * A fence that is never closed runs to the end of the text. The fence lines themselves count as
 * code too.
 */
export function computeMarkdownRanges(text: string): HighlightRange[] {
  const ranges: HighlightRange[] = []
  let fence: Fence | null = null
  let start = 0
  for (const line of text.split('\n')) {
    const opened: Fence | null = fence ? null : openingFence(line)
    if (fence || opened) {
      ranges.push({ start, end: start + line.length, style: 'codeFence' })
      fence = fence && closesFence(line, fence) ? null : (fence ?? opened)
    } else scanLine(line, start, ranges)
    start += line.length + 1
  }
  return ranges
}

function scanLine(line: string, offset: number, out: HighlightRange[]): void {
  for (const { pattern, marker, rest } of blocks) {
    const [lead, indent = '', mark = ''] = pattern.exec(line) ?? []
    if (lead === undefined) continue
    out.push({ start: offset + indent.length, end: offset + indent.length + mark.length, style: marker })
    if (rest && lead.length < line.length) out.push({ start: offset + lead.length, end: offset + line.length, style: rest })
    return scanInlineMarkdown(line.slice(lead.length), offset + lead.length, out)
  }
  scanInlineMarkdown(line, offset, out)
}

/**
 * Both are sticky and shared, so lastIndex is set before each use. The bounded lengths keep a row
 * of open brackets from reading the whole line each time.
 */
const link = /\[([^\]\n]{0,300})\]\(([^)\n]{0,2000})\)/y
const backticks = /`{1,32}/y

function scanInlineMarkdown(fragment: string, offset: number, out: HighlightRange[]): void {
  const add = (from: number, to: number, style: HighlightStyle) => to > from && out.push({ start: offset + from, end: offset + to, style })
  const unclosed = new Set<string>()
  // It must be new for each call: the scan calls itself for the inside of an emphasis, which would
  // move the place of a shared one.
  const special = fragment.includes('](') && fragment.includes(')') ? /[`[*_]/g : /[`*_]/g
  for (let match = special.exec(fragment); match; match = special.exec(fragment)) {
    const at = match.index
    if (match[0] === '`') {
      backticks.lastIndex = at
      const run = backticks.exec(fragment)?.[0] ?? '`'
      const closing = fragment.indexOf(run, at + run.length)
      // The search goes on one character later, so the rest of a run gets its own try: in '``a`'
      // the code is '`a`'.
      if (closing < 0) continue
      special.lastIndex = closing + run.length
      add(at, special.lastIndex, 'code')
    } else if (match[0] === '[') {
      link.lastIndex = at
      const [whole, label = ''] = link.exec(fragment) ?? []
      if (!whole) continue
      // For '[a](b)' labelEnd is 2 and end is 6: the label is 1 to 2, the address 4 to 5, and the
      // rest is markers.
      const [labelEnd, end] = [at + 1 + label.length, at + whole.length]
      add(at, at + 1, 'marker')
      add(at + 1, labelEnd, 'link')
      add(labelEnd, labelEnd + 2, 'marker')
      add(labelEnd + 2, end - 1, 'linkUrl')
      add(end - 1, end, 'marker')
      special.lastIndex = end
    } else {
      const pair = findEmphasisRun(fragment, at, unclosed)
      if (!pair) continue
      const [from, to] = [at + pair.runLength, pair.end - pair.runLength]
      add(at, from, 'marker')
      // One mark is emphasis, two are strong, three are both.
      if (pair.runLength > 1) add(from, to, 'strong')
      if (pair.runLength !== 2) add(from, to, 'emphasis')
      add(to, pair.end, 'marker')
      scanInlineMarkdown(fragment.slice(from, to), offset + from, out)
      special.lastIndex = pair.end
    }
  }
}

const isWordCharacter = (character: string) => /[\p{L}\p{N}]/u.test(character)

/** Names such as snake_case and products such as a * b stay plain. `unclosed` remembers the runs that nothing further on closes. */
function findEmphasisRun(text: string, position: number, unclosed = new Set<string>()): { end: number; runLength: number } | null {
  const mark = text.charAt(position)
  const run = /^(?:\*+|_+)/.exec(text.slice(position, position + 3))?.[0]
  if (!run || unclosed.has(run)) return null
  // A run opens nothing before a space or the end of the text, nor from the middle of a longer
  // run.
  const [before, after] = [text.charAt(position - 1), text.charAt(position + run.length)]
  if (!after.trim() || before === mark || (mark === '_' && isWordCharacter(before))) return null

  for (let at = text.indexOf(run, position + run.length + 1); at >= 0;) {
    const end = at + run.length
    const [inner, outer] = [text.charAt(at - 1), text.charAt(end)]
    if (outer !== mark && inner.trim() && !(mark === '_' && isWordCharacter(outer))) return { end, runLength: run.length }
    // A longer run does not close a shorter one and is stepped over: in '*a **b** c*' the first
    // asterisk passes both pairs and closes at the last.
    at = text.indexOf(run, outer === mark ? end + 1 : end)
  }
  unclosed.add(run)
  return null
}
