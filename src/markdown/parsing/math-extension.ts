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
/** Without a command or an exponent these are brackets: "see \[1\]". */
const displayBracketsInText = /^\\\[(?:(?!\\\]|\\[a-z]{2}|[\w)}]\^|\n\s*\n)[\s\S])*(?:\\[a-z]{2}|[\w)}]\^)(?:(?!\\\]|\n\s*\n)[\s\S])*\\\]/i
const displayBlock = /^ {0,3}(?:\$\$([\s\S]+?)\$\$|\\\[([\s\S]+?)\\\])[ \t]*(?:\n+|$)/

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
    const display = displayInText.exec(source) ?? displayBracketsInText.exec(source)
    if (!display && dollarOfPrice.test(source) && /\d$/.test(before.at(-1)?.raw ?? '')) return undefined
    const found = display ?? inlineDollars.exec(source) ?? dollarsBesideWord.exec(source) ?? inlineBrackets.exec(source)
    return found ? { type: 'mathInline', raw: found[0], text: found[0], display: display !== null } : undefined
  },
  renderer: ({ text, display }) => markFormula(text, display ? 'display' : 'inline'),
}

function markFormula(source: string, place: 'inline' | 'display'): string {
  return `<span data-md-math="${place}">${escapeHtml(source)}</span>`
}
