/** Accents, the points of Hebrew and the marks of Arabic. In other scripts such signs are vowels, which nobody leaves out. */
export const omittedMarks = /[\u0300-\u036f\u0591-\u05bd\u05bf-\u05c7\u0610-\u061a\u064b-\u065f\u0670]/g

/** Letters of their own, which have no accent to leave out, and quotes, as people write them on other keyboards. */
export const spelled: Record<string, string> = {
  ł: 'l',
  ı: 'i',
  ß: 'ss',
  ø: 'o',
  æ: 'ae',
  œ: 'oe',
  đ: 'd',
  ð: 'd',
  þ: 'th',
  '‘': "'",
  '’': "'",
  '“': '"',
  '”': '"',
  '„': '"',
  '׳': "'",
  '״': '"',
}
const spelledLetters = new RegExp(`[${Object.keys(spelled).join('')}]`, 'g')

/**
 * For comparing what is typed with what is written. People leave accents out, and a Mac keeps "é" in the names of files as a letter and
 * its accent, where keyboards write one character.
 */
export function foldText(text: string): string {
  const letters = text.normalize('NFKD').toLowerCase().replace(omittedMarks, '').normalize('NFC')
  return letters.replace(spelledLetters, (letter) => spelled[letter]!)
}
