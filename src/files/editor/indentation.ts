const mostLines = 1_000
const longestLine = 400

/** One step of indentation as the text has it: a tab, or the fewest spaces that a line begins with. */
export function findIndentation(text: string): string {
  let fewest = Infinity
  let start = 0
  for (let line = 0; line < mostLines && start < text.length; line++) {
    const next = text.indexOf('\n', start)
    const end = next < 0 ? text.length : next
    const [, space = ''] = /^(\t| +)[^\s*]/.exec(text.slice(start, Math.min(end, start + longestLine))) ?? []
    if (space === '\t') return '\t'
    // A single space is no step, but belongs to a comment or a list.
    if (space.length > 1) fewest = Math.min(fewest, space.length)
    start = end + 1
  }
  return ' '.repeat(fewest <= 8 ? fewest : 2)
}
