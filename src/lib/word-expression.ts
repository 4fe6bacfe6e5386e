import { foldText, omittedMarks, spelled } from './fold-text'

let alike: ReadonlyMap<string, string> | undefined

/** Two letters on most keyboards, and one in many a text: "œ" in "cœur". */
const joined = new Map(Object.entries(spelled).flatMap(([letter, plain]) => (plain.length === 2 ? [[plain, letter] as const] : [])))
const joinedLetters = new RegExp([...joined.values()].join('|'), 'giu')
const pieces = new RegExp([...joined.keys(), '[^]'].join('|'), 'giu')

/**
 * The source of an expression that finds what is typed also where it is written with accents or other quotes, as `foldText` compares
 * them. For texts that are too many to be folded, and for the places of matches: folding moves them.
 */
export function expressionOf(words: string): string {
  const typed = words.replace(joinedLetters, foldText).match(pieces) ?? []
  return typed
    .map((piece, index) => {
      const letter = joined.get(piece.toLowerCase())
      return letter ? `(?:${letter}|${Array.from(piece, expressionOfLetter).join('')})` : expressionOfLetter(piece, index)
    })
    .join('')
}

function expressionOfLetter(letter: string, index: number): string {
  alike ??= collectAlike()
  // A line may end there, or be kept from it, as before the question mark in French.
  if (letter === ' ') return '\\s'
  const plain = foldText(letter)
  // An accent of its own: in small letters, the Turkish "İ" is two.
  if (!plain && index > 0) return `${letter}?`
  const others = alike.get(plain)
  // In names of files from a Mac, in Vietnamese, Hebrew and Arabic, marks are often written behind their letter.
  return others ? `[${others}${letter}]${omittedMarks.source}*` : letter.replace(/[\\^$.*+?()[\]{}|]/, '\\$&')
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
