/** With it a reviewer says that nothing is left to mend. Only as the last line: a review may speak of it. */
export const endMark = '[REVIEW COMPLETE]'

const lastLine = /(?:^|\n)[ \t*_`]*\[REVIEW COMPLETE\][ \t*_`.]*$/i

export function hasEndMark(text: string): boolean {
  return lastLine.test(text.trimEnd())
}

export function withoutEndMark(text: string): string {
  return text.trimEnd().replace(lastLine, '').trimEnd()
}
