import { trimLinkTrailingPunctuation } from '../../terminal/core/link-punctuation'

/** A file, and the place in it that is meant. */
export type FilePlace = { path: string; line?: number; column?: number }

/** With where it stands in the text; `end` is behind it. */
type NamedPlace = FilePlace & { start: number; end: number }

/** No name of a file is longer. A line of output may have any length. */
const longest = 1_000

/** `"x.py", line 12`, "x.sh: line 3", "x.php on line 4", "x.cs:line 5", `"x y.ts":6:7` */
const lineBehind = String.raw`(?::(\d+)(?::(\d+))?|[:,]?(?: on)? ?line (\d+))`
const startsWithLine = new RegExp(`^${lineBehind}`)
const quoted = new RegExp(`(?<!\\w)["'‘“]([^"'‘’“”]+)["'’”]${lineBehind}?`, 'g')
const word = /[^\s"'`‘’“”<>|=│┃]+/g
/** Somebody's whole work may lie in "/home/me/My Projects". Only what stands before a line number is so clear without quotes. */
const withSpaces = /(?:^(?=\w)|(?<![\w/])(?:~|\.{1,2})?\/)[^:()"'<>|]+:\d+(?::\d+)?/g
const openingBracket = /^[([{]/
/** "(group)/page.ts" and "[id].ts" are names; other brackets stand around one. */
const bracketsOfName = /^(?:\([^()]*\)|\[[^[\]]*\])[\w./-]/
/** "a.ts:12", "a.ts:12:5", "a.ts(12,5)", "a.ts#L12". "a(1).ts" is a name. */
const withLine = /^(.+?)(?::(\d+)(?::(\d+))?|\((\d+)(?:,(\d+))?\)|#L(\d+))(?![\w/]|\.\w)/

/**
 * What may be the file that the text names at `index`, the likeliest first. Almost any word may: only the server knows which
 * files there are.
 */
export function findFilePlaces(line: string, index: number): NamedPlace[] {
  const from = Math.max(0, index - longest)
  const text = line.slice(from, index + longest)
  const findAround = (pattern: RegExp) =>
    [...text.matchAll(pattern)].find((match) => from + match.index <= index && index < from + match.index + match[0].length)
  const places = [readQuoted(findAround(quoted)), readWord(findAround(word), text), readSpaced(findAround(withSpaces))]
  return places.flatMap((place) => {
    if (!place) return []
    const [start, end] = [from + place.start, from + place.end]
    return start <= index && index < end ? { ...place, start, end } : []
  })
}

type Match = RegExpExecArray | undefined

/** Only what is more than a word. */
function readQuoted(match: Match): NamedPlace | null {
  if (!match) return null
  const [all, path = '', line, column, writtenLine] = match
  const start = match.index + 1
  if (line || writtenLine) return { path, ...readLine(line ?? writtenLine, column), start, end: match.index + all.length }
  return /\S\s+\S/.test(path) ? readPlace(path, start) : null
}

function readWord(match: Match, line: string): NamedPlace | null {
  if (!match) return null
  let [text] = match
  while (openingBracket.test(text) && !bracketsOfName.test(text)) text = text.slice(1)
  const place = readPlace(text, match.index + match[0].length - text.length)
  const [all, , , writtenLine] = (place.line === undefined && startsWithLine.exec(line.slice(place.end))) || []
  return all && writtenLine ? { ...place, ...readLine(writtenLine), end: place.end + all.length } : place
}

function readSpaced(match: Match): NamedPlace | null {
  return match && /\S\s/.test(match[0]) ? readPlace(match[0], match.index) : null
}

function readLine(line: string | undefined, column = '1'): Pick<FilePlace, 'line' | 'column'> {
  return { line: Number(line), column: Number(column) }
}

function readPlace(text: string, start: number): NamedPlace {
  const [all, path, line, column, bracketLine, bracketColumn, anchorLine] = withLine.exec(text) ?? []
  if (!all || !path) {
    // "a.ts:found text", "test_a.py::test_b"
    const name = trimLinkTrailingPunctuation(text.split(/(?<!^file):/)[0] ?? '')
    return { path: name, start, end: start + name.length }
  }
  return { path, ...readLine(line ?? bracketLine ?? anchorLine, column ?? bracketColumn), start, end: start + all.length }
}
