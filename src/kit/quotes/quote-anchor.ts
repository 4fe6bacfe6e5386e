import type { QuoteAnchor } from '../../sync/comment-draft-storage'

// A quote finds its place again by its own words and by those around it, since the elements it was selected in come and go.

const mostOccurrences = 500
const surroundingLength = 32

/** For a quote of which only the words are known. */
export function quoteAnchorFromText(text: string): QuoteAnchor {
  return { text, prefix: '', suffix: '', start: 0 }
}

export function createQuoteAnchor(text: string, start: number, end: number): QuoteAnchor {
  const prefix = text.slice(Math.max(0, start - surroundingLength), start)
  return { text: text.slice(start, end), prefix, suffix: text.slice(end, end + surroundingLength), start }
}

/** Where the quote begins. Null when it is gone, or can't be told from its repetitions. */
export function locateQuoteAnchor(text: string, anchor: QuoteAnchor): number | null {
  if (!anchor.text) return null
  const occurrences: number[] = []
  for (let at = text.indexOf(anchor.text); at >= 0 && occurrences.length < mostOccurrences; at = text.indexOf(anchor.text, at + 1)) {
    occurrences.push(at)
  }
  if (occurrences.length <= 1) return occurrences[0] ?? null
  if (!anchor.prefix && !anchor.suffix) return null
  const fitting = occurrences.filter((at) => text.endsWith(anchor.prefix, at) && text.startsWith(anchor.suffix, at + anchor.text.length))
  const distance = (at: number) => Math.abs(at - anchor.start)
  return fitting.reduce<number | null>((nearest, at) => (nearest === null || distance(at) < distance(nearest) ? at : nearest), null)
}
