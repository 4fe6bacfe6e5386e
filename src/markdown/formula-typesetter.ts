import { renderToString } from 'katex'
import 'katex/dist/katex.min.css'
import { sanitizeDrawing } from './diagrams/sanitize-drawing'

// Big, and most texts have no formula: only formulas.ts loads it.

/** What a formula defines can stand for more each time it is used, so a few characters may ask for minutes. */
const definesCommands = /\\(?:[gex]?def|(?:re)?newcommand|providecommand)(?![a-zA-Z])/

/** Null for a formula that can't be read. */
export function typesetFormula(tex: string, isDisplay: boolean): string | null {
  try {
    const maxExpand = definesCommands.test(tex) ? Math.ceil(20_000 / tex.length) : 1000
    const markup = renderToString(tex, { displayMode: isDisplay, strict: 'ignore', trust: false, maxSize: 20, maxExpand })
    return sanitizeDrawing(markup)
  } catch {
    return null
  }
}
