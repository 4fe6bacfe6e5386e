import { foldText } from '../../../src/lib/fold-text'

/** The paths that hold every word of the query, best match first. A word may leave letters out: "usst" finds "use-store". */
export function rankPaths(paths: string[], query: string): string[] {
  const words = foldText(query).replaceAll('\\', '/').split(/\s+/).filter(Boolean)
  const ranked: { path: string; score: number }[] = []
  for (const path of paths) {
    const score = scorePath(foldText(path), words)
    if (score > 0) ranked.push({ path, score })
  }
  return ranked.sort((a, b) => b.score - a.score || a.path.length - b.path.length || (a.path < b.path ? -1 : 1)).map(({ path }) => path)
}

/** 0: at least one word is missing. */
function scorePath(path: string, words: string[]): number {
  const nameStart = path.lastIndexOf('/') + 1
  let sum = 0
  for (const word of words) {
    const score = scoreWord(path, nameStart, word)
    if (score === 0) return 0
    sum += score
  }
  return sum
}

function scoreWord(path: string, nameStart: number, word: string): number {
  const inName = path.indexOf(word, nameStart)
  if (inName === nameStart) {
    const rest = path.slice(nameStart + word.length)
    return rest === '' ? 100 : rest.startsWith('.') ? 95 : 90
  }
  if (inName > 0) return isWordStart(path, inName) ? 80 : 70
  const inPath = path.lastIndexOf(word)
  if (inPath >= 0) return isWordStart(path, inPath) ? 60 : 50
  return scoreLetters(path, nameStart, word) || scoreLetters(path, 0, word) / 2
}

/** Letters in order with gaps: up to 40, the fewer gaps the better. Mostly gaps is no match. */
function scoreLetters(path: string, start: number, word: string): number {
  let gaps = 0
  let next = start
  for (const letter of word) {
    const found = path.indexOf(letter, next)
    if (found < 0) return 0
    if (found > next && !isWordStart(path, found)) gaps++
    next = found + letter.length
  }
  return gaps > word.length / 2 ? 0 : 40 / (1 + gaps)
}

function isWordStart(path: string, index: number): boolean {
  return index === 0 || /[^\p{L}\p{N}]/u.test(path.charAt(index - 1))
}
