import type { Token, TokenizerAndRendererExtension, Tokens } from 'marked'

// <details><summary>Title</summary> ... </details>: the one piece of HTML that answers may use everywhere.

type DisclosureToken = Tokens.Generic & { type: 'disclosure'; open: boolean; summary: Token[]; tokens: Token[] }

const head = /^ {0,3}<details(\s+open(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=<>`]+))?)?\s*>\s*<summary>([\s\S]*?)<\/summary>/i

export const disclosureExtension: TokenizerAndRendererExtension = {
  name: 'disclosure',
  level: 'block',
  childTokens: ['summary', 'tokens'],
  start: (source) => findLineStart(source, /\n {0,3}<details[\s>]/i),
  tokenizer(source): DisclosureToken | undefined {
    const opening = head.exec(source)
    if (!opening) return undefined
    const bodyStart = opening[0].length
    const { bodyEnd, end } = findDisclosureEnd(source, bodyStart)
    return {
      type: 'disclosure',
      raw: source.slice(0, end),
      open: opening[1] !== undefined,
      summary: this.lexer.inline(opening[2]?.trim() ?? ''),
      tokens: this.lexer.blockTokens(source.slice(bodyStart, bodyEnd)),
    }
  },
  renderer(token) {
    const { open, summary, tokens } = token as DisclosureToken
    const summaryMarkup = `<summary>${this.parser.parseInline(summary)}</summary>`
    return `<details data-md-details=""${open ? ' open=""' : ''}>${summaryMarkup}\n${this.parser.parse(tokens)}</details>\n`
  },
}

/** Where a block may cut a paragraph short. The parser asks from the paragraph's second character on, so only a line break counts. */
export function findLineStart(source: string, pattern: RegExp): number | undefined {
  // `source` is all the rest of the text, and it is asked for every paragraph. None goes on behind an empty line.
  const end = source.search(/\n[ \t]*\n/)
  const found = pattern.exec(end < 0 ? source : source.slice(0, end))
  return found ? found.index + 1 : undefined
}

/**
 * What counts on the way to the end of a disclosure. In an indented code line, in a quote or behind a backslash a tag is only text. All
 * are found in one go: whoever looked back from each tag would need minutes for a file that has hundreds of them in one line.
 */
const marksOfBody = /^ {0,3}(`{3,}(?![^\n]*`)|~{3,})[^\n]*|^(?: {4}| {0,3}[\t>])[^\n]*|\\[\s\S]|(`+)|<(\/?)details(?=[\s>])[^>]*>/gim

/** Where the body of a disclosure ends and where its closing tag does; one that never closes takes the rest of the text. */
function findDisclosureEnd(source: string, bodyStart: number): { bodyEnd: number; end: number } {
  const marks = new RegExp(marksOfBody)
  marks.lastIndex = bodyStart
  let depth = 1
  for (let mark = marks.exec(source); mark; mark = marks.exec(source)) {
    const [text, fence, ticks, slash] = mark
    if (fence) {
      const close = new RegExp(`^ {0,3}\\${fence[0]}{${fence.length},}[ \\t]*$`, 'gm')
      close.lastIndex = marks.lastIndex
      if (!close.exec(source)) break
      marks.lastIndex = close.lastIndex
    } else if (ticks) {
      marks.lastIndex = findClosingTicks(source, marks.lastIndex, ticks.length) ?? marks.lastIndex
    } else if (slash !== undefined) {
      depth += slash ? -1 : 1
      if (depth === 0) return { bodyEnd: mark.index, end: mark.index + text.length }
    }
  }
  return { bodyEnd: source.length, end: source.length }
}

function findClosingTicks(source: string, from: number, count: number): number | null {
  const runs = /`+/g
  runs.lastIndex = from
  for (let run = runs.exec(source); run; run = runs.exec(source)) {
    if (run[0].length === count) return runs.lastIndex
  }
  return null
}
