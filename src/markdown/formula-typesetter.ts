import { renderToString } from 'katex'
import 'katex/dist/katex.min.css'
import { sanitizeDrawing } from './diagrams/sanitize-drawing'

// Big, and most texts have no formula: only formulas.ts loads it.

/** Null for a formula that can't be read. */
export function typesetFormula(tex: string, isDisplay: boolean): string | null {
  try {
    const markup = renderToString(tex, { displayMode: isDisplay, strict: 'ignore', trust: false, maxSize: 20, maxExpand: 1000 })
    return sanitizeDrawing(markup)
  } catch {
    return null
  }
}
