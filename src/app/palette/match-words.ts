import { foldText } from '../../lib/fold-text'

/** Splitting costs more than comparing, and thousands of titles are compared with each letter typed. */
const knownWords = new Map<string, readonly string[]>()
const mostKnown = 20_000

/** The words of a text as they are compared: without letter case, accents and whatever stands between them. */
function wordsOf(text: string): readonly string[] {
  const known = knownWords.get(text)
  if (known) return known
  const words = foldText(text).match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}]*/gu) ?? []
  if (knownWords.size >= mostKnown) knownWords.clear()
  knownWords.set(text, words)
  return words
}

/**
 * How well a text fits a query, the lowest number best; null: not at all. Each word of the query must begin some word of the
 * text. 0: the query is the whole text. 1: the text begins with it. 2: it fits elsewhere. 3: only together with `detail`.
 */
export function scoreWords(text: string, query: string, detail = ''): 0 | 1 | 2 | 3 | null {
  const wanted = wordsOf(query)
  const words = wordsOf(text)
  const isIn = (start: string, list: readonly string[]) => list.some((word) => word.startsWith(start))
  if (!wanted.every((start) => isIn(start, words))) {
    return detail && wanted.every((start) => isIn(start, words) || isIn(start, wordsOf(detail))) ? 3 : null
  }
  const [line, wantedLine] = [words.join(' '), wanted.join(' ')]
  if (line === wantedLine) return 0
  return line.startsWith(wantedLine) ? 1 : 2
}

/** Whether each word of the query stands anywhere in the text, also within a word, or begins one of `detail`. */
export function holdsParts(text: string, query: string, detail = ''): boolean {
  const words = wordsOf(text)
  return wordsOf(query).every((part) => {
    // In an alphabet, one or two letters are in almost any word. Elsewhere they are a word.
    const isAnyPart = !/^[\p{Ll}\p{N}]{1,2}$/u.test(part)
    return (
      words.some((word) => (isAnyPart ? word.includes(part) : word.startsWith(part))) ||
      wordsOf(detail).some((word) => word.startsWith(part))
    )
  })
}
