import { renderToString } from 'katex'
import 'katex/dist/katex.min.css'
import { sanitizeDrawing } from './diagrams/sanitize-drawing'

// Big, and most texts have no formula: only formulas.ts loads it.

/** What a formula defines can stand for more each time it is used, so a few characters may ask for minutes. */
const definesCommands = /\\(?:[gex]?def|(?:re)?newcommand|providecommand)(?![a-zA-Z])/

/** In characters. A longer one can take most of a second. */
const usualLength = 1_000
/** In milliseconds. */
const usualTime = 100

/** In milliseconds, for all costly formulas together: one that defines much can take half a second, and a text may hold hundreds. */
const longestForCostly = 1_000
let spentOnCostly = 0

/** Null for a formula that can't be read, or takes too long. */
export function typesetFormula(tex: string, isDisplay: boolean): string | null {
  const hasDefinitions = definesCommands.test(tex)
  if ((hasDefinitions || tex.length > usualLength) && spentOnCostly > longestForCostly) return null
  const began = performance.now()
  try {
    const maxExpand = hasDefinitions ? Math.ceil(20_000 / tex.length) : 1000
    const markup = renderToString(tex, { displayMode: isDisplay, strict: 'ignore', trust: false, maxSize: 20, maxExpand })
    return sanitizeDrawing(markup)
  } catch {
    return null
  } finally {
    const time = performance.now() - began
    if (hasDefinitions || time > usualTime) spentOnCostly += time
  }
}
