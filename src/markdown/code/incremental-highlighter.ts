import type { GrammarState } from 'shiki/core'
import { longestIncrementalCode } from './highlight-protocol'
import { type HighlightedLines, joinHighlightedHtml, splitHighlightedHtml } from './highlighted-lines'

// Highlights code that grows: what stood there before is not looked at again, only the lines since.

type Rendering = { html: string; grammarState: GrammarState | undefined }
type Render = (code: string, lang: string, grammarState: GrammarState | undefined) => Rendering

/** A text as far as its lines were complete, what they look like, and where the grammar stood after them. */
type Lineage = HighlightedLines & { lang: string; stable: string; grammarState: GrammarState | undefined }

/** Highlighting these takes no grammar, so there is no state to go on from and none is needed. */
const plainNames = new Set(['text', 'plaintext', 'txt', 'plain'])

type Options = { render: Render; maxLineages?: number; maxLineageChars?: number }
export type IncrementalHighlighter = ReturnType<typeof createIncrementalHighlighter>

export function createIncrementalHighlighter({ render, maxLineages = 8, maxLineageChars = longestIncrementalCode }: Options) {
  /** The one used last comes first. */
  let lineages: Lineage[] = []

  function findBase(stable: string, lang: string): Lineage {
    let best: Lineage | undefined
    for (const lineage of lineages) {
      const isLonger = lineage.stable.length > (best?.stable.length ?? -1)
      if (isLonger && lineage.lang === lang && stable.startsWith(lineage.stable)) best = lineage
    }
    return best ?? { lang, stable: '', lines: [], open: '', close: '', grammarState: undefined }
  }

  /** Adds lines that are complete now. Answers false, and changes nothing, when their rendering can't be continued. */
  function extend(lineage: Lineage, stable: string): boolean {
    const added = stable.slice(lineage.stable.length)
    if (added === '') return true
    const { html, grammarState } = render(added.slice(0, -1), lineage.lang, lineage.grammarState)
    const rendered = splitHighlightedHtml(html)
    if (!rendered || (!grammarState && !plainNames.has(lineage.lang))) return false
    for (const line of rendered.lines) lineage.lines.push(line)
    lineage.open = rendered.open
    lineage.close = rendered.close
    lineage.grammarState = grammarState
    lineage.stable = stable
    return true
  }

  function highlightLines(code: string, lang: string, fromLine = 0): HighlightedLines | null {
    if (lang === 'ansi' || code.length > maxLineageChars) return null
    const end = code.lastIndexOf('\n') + 1
    const lineage = findBase(code.slice(0, end), lang)
    if (!extend(lineage, code.slice(0, end))) return null
    // The last line may still change, so it is never kept.
    const tail = splitHighlightedHtml(render(code.slice(end), lang, lineage.grammarState).html)
    if (!tail) return null
    if (lineage.stable !== '') lineages = [lineage, ...lineages.filter((other) => other !== lineage)].slice(0, maxLineages)
    const known = lineage.lines.length
    const lines = fromLine < known ? [...lineage.lines.slice(fromLine), ...tail.lines] : tail.lines.slice(fromLine - known)
    return { open: tail.open, lines, close: tail.close }
  }

  return {
    highlightLines,
    highlight(code: string, lang: string): string | null {
      const highlighted = highlightLines(code, lang)
      return highlighted && joinHighlightedHtml(highlighted)
    },
    /** Forgets everything: a grammar that was loaded anew can't go on from an old state. */
    reset(): void {
      lineages = []
    },
  }
}
