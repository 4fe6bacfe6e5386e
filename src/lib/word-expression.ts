import { foldText, omittedMarks } from './fold-text'

let alike: ReadonlyMap<string, string> | undefined

/**
 * The source of an expression that finds what is typed also where it is written with accents or other quotes, as `foldText` compares
 * them. For texts that are too many to be folded, and for the places of matches: folding moves them.
 */
export function expressionOf(words: string): string {
  alike ??= collectAlike()
  return Array.from(words, (letter, index) => {
    const plain = foldText(letter)
    // An accent of its own: in small letters, the Turkish "İ" is two.
    if (!plain && index > 0) return `${letter}?`
    const others = alike!.get(plain)
    // In names of files from a Mac, in Vietnamese, Hebrew and Arabic, marks are often written behind their letter.
    return others ? `[${others}${letter}]${omittedMarks.source}*` : letter.replace(/[\\^$.*+?()[\]{}|]/, '\\$&')
  }).join('')
}

/** By letter or quote, all that are taken for it. */
function collectAlike(): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  const add = (first: number, last: number) => {
    for (let code = first; code <= last; code += 1) {
      const letter = String.fromCharCode(code)
      const plain = foldText(letter)
      if (/^[\p{L}'"]$/u.test(plain)) found.set(plain, (found.get(plain) ?? plain) + letter)
    }
  }
  // From Latin to Arabic, then the letters with two accents, and the quotes.
  add(0xc0, 0x6ff)
  add(0x1e00, 0x201e)
  return found
}
