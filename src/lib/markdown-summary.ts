const longestSummary = 240

/** How a text begins, in one line and without the marks of markdown. */
export function summarizeMarkdown(text: string): string {
  const words = text
    .trimStart()
    .slice(0, longestSummary * 2)
    .replace(/^\s*(?:```.*|#{1,6} |[-*+>] |\d+\. )/gm, '')
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\*\*|`/g, '')
    .replace(/(?<=^|[\s("'])([*_])(?=\S)([^*_]*[^*_\s])\1(?!\w)/g, '$2')
    .replace(/\s+/g, ' ')
    .trim()
  return words.length > longestSummary ? `${words.slice(0, longestSummary)}…` : words
}
