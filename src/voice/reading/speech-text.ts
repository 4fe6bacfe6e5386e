import { longestSpokenText } from '../../contract/voice'

// What of an answer is spoken, and in which pieces.

/** Chinese and Japanese go on behind one without a blank. */
const addresses = / ?https?:\/\/[^\s"`\u3001-\u9fff\uff00-\uffef]*/g
/** The sentence still ends where it did. */
const endOf = (address: string) => /[.!?]?$/.exec(address)![0]

/** Numbers of requests and of commits, and times as machines count them. */
const codes = ['[\\da-f]{8}(?:-[\\da-f]{4}){3}-[\\da-f]{12}', '(?:0x)?(?=\\d*[a-f])(?=[a-f]*\\d)[\\da-f]{7,}', '\\d{12,}']
/** "Committed as 3e5a91c" says enough without the last two words. */
const codesWithLead = new RegExp(`(?: a[st](?= ))?(?:[ -]|\\.{2,3})?\\b(?:${codes.join('|')})\\b`, 'gi')

function readCode(code: string): string {
  // An expression for a search has hardly a word in it.
  const marks = code.replace(/[\p{L}\d\s./]/gu, '').length
  if (marks > 8 && marks > code.length / 2) return ''
  // Every slash is one of a path, and of that the last name says enough.
  const path = /(?<![\w.~@+%$*\\/-])(?:[a-z]:)?(?:[\w.~@+%$*-]*[\\/])+(?=[\w.@*-])/gi
  // But "main" is another branch than "origin/main".
  return code
    .replace(/^origin\//, 'origin ')
    .replace(addresses, endOf)
    .replace(path, '')
    .replace(/(?<=\w)\/$/, '')
    .replace(/[~_]/g, ' ')
}

/**
 * Markdown as a person would read it aloud: without code blocks, addresses, folders and marks, and without what a reader doesn't see.
 * Each expression looks at a character a few times at most: a line of a hundred thousand dashes must not stop the window.
 */
export function cleanTextForSpeech(text: string | null | undefined): string {
  return (
    (text ?? '')
      // Code that is only indented. What is indented below an entry of a list belongs to that.
      .replace(/^(?![ \t]|[-*+•] |\d+[.)] )(.+)\n(?:[ \t]*\n)+(?:(?: {4}|\t).*(?:\n|$)|[ \t]*\n)+/gm, '$1\n')
      .replace(/[\r\n\u2028\u2029]\s*/g, '\n')
      // Code blocks: they may hold shorter fences, and an answer that was stopped may end within one.
      .replace(/^[>*+ \d.)-]*(`{3,}(?![^`\n]*`)|~{3,})[^]*?(?:\n[> ]*\1[`~]*[ \t]*$|(?![^]))/gm, '')
      // In code they are words, elsewhere nobody sees them.
      .replace(
        /`([^`\n]*)`|<!--[\s\S]*?(?:-->|$)|<\/?(?:details|summary|br|p|div|span|a|img|kbd|su[bp]|h[1-6])(?:\s[^<>]*)?\/?>/gi,
        (_, code: string | undefined) => (code === undefined ? ' ' : readCode(code)),
      )
      // Where links lead, and the marks of notes and footnotes.
      .replace(/^\[[^[\]^\n]+\]: *https?:.*/gm, '')
      .replace(/\[(?:!(\w+)|\^[\w-]+)\]:?/g, '$1')
      // Voices call them by name, "party popper". What tells whether something went well stays.
      .replace(/ ?(?![✅❌✔✖⚠🔴🟡🟢])(?:\p{Emoji_Presentation}|\p{Extended_Pictographic}\uFE0F)[\uFE0F\u200D]*/gu, '')
      .replace(/!?(\[[^[\]\n]*\])\([^)\n]{0,2000}\)/g, '$1')
      // Lines that only draw: rules, and what is below the head of a table.
      .replace(/^[ \t|:=-]+$/gm, (line) => (/[-=]{3}/.test(line) ? '' : line))
      // Without a pause nobody hears where one cell of a table ends.
      .replace(/^\|.*/gm, (row) =>
        row
          .split('|')
          .map((cell) => cell.trim())
          .filter(Boolean)
          .join(', '),
      )
      // Some voices would say "minus".
      .replace(/^([ \t>]*)[-+•][ \t]+(?:\[[ x]\] )?/gim, '$1')
      // But C# and F# are languages.
      .replace(/[*_~`]|(?<!\b[A-Z])#/g, '')
      .replace(addresses, endOf)
      .replace(/\b[a-z]:\\(?:[^\\\s]+\\)*/gi, '')
      .replace(/(^|\s)(?:\/[\w.-]+)+\/?(?::\d[\d:,-]*)?/g, '$1')
      // Of a file its name says enough.
      .replace(/(?<![\w./@-])(?:\.{1,2}\/)*(?:[\w@-]+\/)+([\w-]+(?:\.[\w-]+)*\.[a-z]\w{0,5}\b)/gi, '$1')
      // Nobody finds a line by ear, or knows a commit by its number.
      .replace(/(\.[a-z]\w{0,5}):\d+(?:[-:,]\d+)*/gi, '$1')
      .replace(codesWithLead, '')
      .replace(/([\w.])\/([\w.])/g, '$1 slash $2')
      .replace(/^[^\S\n]*[$#>]\s*/gm, '')
      .replace(/\([-+]?\)/g, '')
      // What stands in brackets, or behind an arrow, is set off by a pause.
      .replace(/(?<=[^\s.,:!?]) \(([^()\n]*)\)( (?=\p{L}))?/gu, (all, aside: string, goesOn) => {
        return aside.includes(' ') ? `, ${aside}${goesOn ? ', ' : ''}` : all
      })
      .replace(/ ?(?:[-=]{1,3}>|[→⇒]) ?|;(?=\s)/g, ', ')
      .replace(/^(\w)\) /gm, '$1. ')
      .replace(/[\])}]+([.,:!?]?)/g, (_, mark: string) => mark || ' ')
      .replace(/[[{(<>|;]|&&|&[a-z]+;|(?<!\w)&(?=\w)/gi, ' ')
      .replaceAll('\\', '')
      .replace(/[^\S\n]+/g, ' ')
      .replace(/^ ?, | (?=[.,](?:\s|$)(?!slash))|,(?= ?[.,:!?])/gm, '')
      .replace(/ ?\n ?/g, '\n')
      .replace(/\n+/g, '\n')
      .trim()
  )
}

/** Voices make a pause at a full stop, and none at the end of a heading or of an entry of a list. */
function endLines(text: string): string {
  return text.replace(/([\p{L}\p{N}'"’”%✅❌])$/gmu, '$1.')
}

/** Browsers cut off what takes longer than about 15 seconds, and the first words come sooner. */
const longestPiece = 200
const shortestPiece = 80

/** Before a capital, the end of one of these looks like that of a sentence. */
const abbreviation = /(?:^|[\s(.])(?:\p{L}|bzw|ca|ggf|inkl|vgl|Nr|Dr|vs)\.\s*$/u

/** Whole sentences as far as possible. Of a long one at the beginning, the words up to a comma are heard sooner. */
export function splitForSpeech(text: string): string[] {
  const [first = '', ...rest] = splitAtSentences(text, longestPiece)
  const start = first.length > 120 && /^.{39,159}?(?:[,;:](?= )|[，、])/su.exec(first)?.[0]
  return [...(start ? [start, first.slice(start.length).trim()] : [first]), ...rest].filter(Boolean)
}

function splitAtSentences(text: string, longest: number): string[] {
  const sentences = new Intl.Segmenter(undefined, { granularity: 'sentence' }).segment(endLines(text))
  const pieces: string[] = []
  let piece = ''
  const end = () => {
    if (piece.trim()) pieces.push(piece.trim())
    piece = ''
  }
  for (const { segment } of sentences) {
    for (const part of cutText(segment.replace(/\s+/g, ' '), longest, pausesInSentences)) {
      if (piece.length + part.length > longest) end()
      piece += part
    }
    if ((pieces.length === 0 || piece.length >= shortestPiece) && !abbreviation.test(piece)) end()
  }
  end()
  return pieces
}

/** Slow voices take longer, and so do languages that write a syllable with one character. */
export function splitForBrowser(piece: string, rate: number): string[] {
  const isDense = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u.test(piece)
  const longest = longestPiece * Math.min(Math.max(rate, 0.5), 1) * (isDense ? 0.3 : 1)
  return piece.length > longest ? splitAtSentences(piece, longest) : [piece]
}

/** For services that want all at once, as far as they take it. */
export function splitForService(text: string): string[] {
  return cutText(text, longestSpokenText, ['\n', '. ', '。'])
}

const pausesInSentences = [', ', '; ', ': ', '，', '、']

/** At the last pause, else between words, and only within a word that has no end. */
function cutText(text: string, longest: number, pauses: string[]): string[] {
  const parts: string[] = []
  let rest = text
  while (rest.length > longest) {
    const start = rest.slice(0, longest)
    const pause = Math.max(...pauses.map((mark) => start.lastIndexOf(mark))) + 1
    const end = pause > longest * 0.4 ? pause : start.lastIndexOf(' ') + 1 || longest
    parts.push(rest.slice(0, end))
    rest = rest.slice(end)
  }
  return [...parts, rest]
}
