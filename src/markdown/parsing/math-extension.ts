import type { TokenizerAndRendererExtension } from 'marked'
import { findLineStart } from './disclosure-extension'
import { escapeHtml } from './escape-html'

// Finds formulas: $x$ and \(x\) in a line, $$x$$ and \[x\] by themselves. Here they stay as they are written, inside an element
// that marks them; formulas.ts typesets them in the finished markup.

/**
 * A price is no formula, and neither are "$A" "$B", $FOO/$BAR and ${name}-${id}: nothing blank inside the dollar signs, and behind them
 * nothing that a variable begins with, but for the end of a word, as in "the $n$th".
 */
const inlineDollars = /^\$(?![\s$/),;])((?:\\[\s\S]|[^\\$\n]|\n(?!\s*\n))+?)(?<!\s)\$(?!(?!(?:s|st|nd|rd|th)\b)[a-z]|[\d_@#${(])/i
/**
 * What begins with a command or a small sign is neither price nor variable: "5 $\mu$m", "H$_2$O", "k$_B$T", "$10^6$cells". Nor is the sign
 * in "$<$5".
 */
const dollarsBesideWord =
  /^\$(?!\s)(?=[_^](?:\{|-?\d|[a-z]\$)|[\d.]+\^|[<>]\$\d|[-\d .,;^{}\\]*\\[a-z]{2})((?:\\[\s\S]|[^\\$\n])+)(?<!\s)\$(?!\$)/i
/** Some write the dollar sign behind their prices: "100$/month or 200$/year", "5$-10$". */
const dollarOfPrice = /^\$[^a-z\\^_{(|]/i
/** Nor is the group of a pattern, as in `grep '\(a\|b\)'`. */
const inlineBrackets = /^\\\(((?:(?!\\\))(?:[^\n]|\n(?!\s*\n)))+)\\\)(?![\\'/*])/
const displayInText = /^\$\$((?:\\[\s\S]|[^\\$])+?)\$\$/
const displayBracketsInText = /^\\\[((?:(?!\\\]|\n\s*\n)[\s\S])+)\\\]/
/** Without a command, a power, an index or an equation these are brackets: "see \[1\]", "\[--name=value\]". */
const signOfFormula = /\\[a-z]{2}|[\w)}] ?\^|(?:\b[a-z\d]|\)) ?[=_]/i
const displayBlock = /^ {0,3}(?:\$\$([\s\S]+?)\$\$|\\\[([\s\S]+?)\\\])[ \t]*(?:\n+|$)/

const codeOrFormula = new RegExp(
  `(?<!\`)(\`+)(?!\`)[^\\n]*?[^\`\\n]\\1(?!\`)|${inlineDollars.source.slice(1)}|${inlineBrackets.source.slice(1)}`,
  'gi',
)
const countCells = (row: string) =>
  row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/).length

/** Each "|" that is not escaped divides cells. Where that makes more of them than the table has columns, some stand in formulas or code. */
export function escapeBarsInCells(table: string): string {
  const columns = countCells(table.split('\n', 2)[1] ?? '')
  const escapeBars = (found: string) => found.replace(/\\?\|/g, '\\|')
  return table.replace(/.+/g, (row) => {
    if (countCells(row) <= columns) return row
    const escaped = row.replace(codeOrFormula, escapeBars)
    return countCells(escaped) === columns ? escaped : row
  })
}

export const mathBlockExtension: TokenizerAndRendererExtension = {
  name: 'mathBlock',
  level: 'block',
  start: (source) => findLineStart(source, /\n {0,3}(?:\$\$|\\\[)/),
  tokenizer(source) {
    const found = displayBlock.exec(source)
    const isFormula = found && (found[1] ?? found[2] ?? '').trim() && !/\n[ \t]*\n/.test(found[0].trimEnd())
    return isFormula ? { type: 'mathBlock', raw: found[0], text: found[0].trim() } : undefined
  },
  renderer: ({ text }) => `${markFormula(text, 'display')}\n`,
}

export const mathInlineExtension: TokenizerAndRendererExtension = {
  name: 'mathInline',
  level: 'inline',
  start: (source) => /\$|\\[([]/.exec(source)?.index,
  tokenizer(source, before) {
    const brackets = displayBracketsInText.exec(source)
    const display = displayInText.exec(source) ?? (signOfFormula.test(brackets?.[1] ?? '') ? brackets : null)
    if (!display && dollarOfPrice.test(source) && /\d$/.test(before.at(-1)?.raw ?? '')) return undefined
    const found = display ?? inlineDollars.exec(source) ?? dollarsBesideWord.exec(source) ?? inlineBrackets.exec(source)
    return found ? { type: 'mathInline', raw: found[0], text: found[0], display: display !== null } : undefined
  },
  renderer: ({ text, display }) => markFormula(text, display ? 'display' : 'inline'),
}

function markFormula(source: string, place: 'inline' | 'display'): string {
  return `<span data-md-math="${place}">${escapeHtml(source)}</span>`
}
