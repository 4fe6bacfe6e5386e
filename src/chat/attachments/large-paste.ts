const leastCharacters = 4000
const leastLines = 60

/** Whether a pasted text is better sent as a file. */
export function isLargePastedText(text: string): boolean {
  return text.length >= leastCharacters || text.split('\n', leastLines).length >= leastLines
}
