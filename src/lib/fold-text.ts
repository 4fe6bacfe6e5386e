/** Accents, the points of Hebrew and the marks of Arabic. In other scripts such signs are vowels, which nobody leaves out. */
const omittedMarks = /[\u0300-\u036f\u0591-\u05bd\u05bf-\u05c7\u0610-\u061a\u064b-\u065f\u0670]/g

/**
 * For comparing what is typed with what is written. People leave accents out, and a Mac keeps "é" in the names of files as a letter and
 * its accent, where keyboards write one character. Unicode counts neither the stroke of "ł" nor the missing dot of "ı" as an accent. In
 * Switzerland "ß" is "ss".
 */
export function foldText(text: string): string {
  const letters = text.toLowerCase().normalize('NFD').replace(omittedMarks, '').normalize('NFC')
  return letters.replaceAll('ł', 'l').replaceAll('ı', 'i').replaceAll('ß', 'ss')
}
