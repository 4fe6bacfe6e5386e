/** For comparing what is typed with the names of files: a Mac keeps "é" as a letter and its accent, where keyboards write one character. */
export function foldText(text: string): string {
  return text.normalize('NFC').toLowerCase()
}
