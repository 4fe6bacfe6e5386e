// What of an answer is spoken, and in which pieces.

/**
 * Markdown as a person would read it aloud: without code blocks, addresses, paths and marks, and without what a reader doesn't see.
 * Each expression looks at a character a few times at most: a line of a hundred thousand dashes must not stop the window.
 */
export function cleanTextForSpeech(text: string | null | undefined): string {
  return (text ?? '')
    .replace(/[\r\n\u2028\u2029]\s*/g, '\n')
    // An answer that was stopped may end within its code.
    .replace(/(```|~~~)[\s\S]*?(?:\1|$)/g, '')
    // In code they are words, elsewhere nobody sees them.
    .replace(
      /`([^`\n]*)`|<!--[\s\S]*?(?:-->|$)|<\/?(?:details|summary|br|p|div|span|a|img|kbd|su[bp]|h[1-6])(?:\s[^<>]*)?\/?>/gi,
      (_, code: string | undefined) => code?.replaceAll('_', ' ') ?? ' ',
    )
    .replace(/!?(\[[^[\]\n]*\])\([^)\n]{0,2000}\)/g, '$1')
    // Lines that only draw: rules, and what is below the head of a table.
    .replace(/^[ \t|:=-]+$/gm, (line) => (/[-=]{3}/.test(line) ? '' : line))
    // Without a pause nobody hears where one cell of a table ends.
    .replace(/^\|.*/gm, (row) => row.split('|').map((cell) => cell.trim()).filter(Boolean).join(', '))
    // Some voices would say "minus".
    .replace(/^([ \t>]*)[-+•][ \t]+(?:\[[ x]\] )?/gim, '$1')
    .replace(/[*_~#]/g, '')
    .replace(/https?:\/\/\S*/g, '')
    .replace(/(^|\s)(?:\/[\w.-]+)+\/?/g, '$1')
    // Of a file its name says enough.
    .replace(/(?<![\w./@-])(?:\.{1,2}\/)*(?:[\w@-]+\/)+([\w-]+(?:\.[\w-]+)*\.[a-z]\w{0,5}\b)/gi, '$1')
    .replace(/([\w.])\/([\w.])/g, '$1 slash $2')
    .replace(/^\s*[$#>]\s*/gm, '')
    .replaceAll('()', '')
    .replace(/[\])}]+([.,:!?]?)/g, (_, mark: string) => mark || ' ')
    .replace(/[[{(<>|&;]/g, ' ')
    .replaceAll('\\', '')
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n+/g, '\n')
    .trim()
}

/** Voices make a pause at a full stop, and none at the end of a heading or of an entry of a list. */
function endLines(text: string): string {
  return text.replace(/([\p{L}\p{N}'"’”%])$/gmu, '$1.')
}

/** Browsers cut off what takes longer than about 15 seconds, and the first words come sooner. */
const longestPiece = 200
const shortestPiece = 80

/** Whole sentences as far as possible. */
export function splitForSpeech(text: string): string[] {
  const sentences = new Intl.Segmenter(undefined, { granularity: 'sentence' }).segment(endLines(text))
  const pieces: string[] = []
  let piece = ''
  const end = () => {
    if (piece.trim()) pieces.push(piece.trim())
    piece = ''
  }
  for (const { segment } of sentences) {
    for (const part of cutLongSentence(segment.replace(/\s+/g, ' '))) {
      if (piece.length + part.length > longestPiece) end()
      piece += part
    }
    if (pieces.length === 0 || piece.length >= shortestPiece) end()
  }
  end()
  return pieces
}

/** At a comma, else between words, and only within a word that has no end. */
function cutLongSentence(sentence: string): string[] {
  const parts: string[] = []
  let rest = sentence
  while (rest.length > longestPiece) {
    const start = rest.slice(0, longestPiece)
    const comma = Math.max(...[', ', '; ', ': ', '，', '、'].map((mark) => start.lastIndexOf(mark))) + 1
    const end = comma > shortestPiece ? comma : start.lastIndexOf(' ') + 1 || longestPiece
    parts.push(rest.slice(0, end))
    rest = rest.slice(end)
  }
  return [...parts, rest]
}
