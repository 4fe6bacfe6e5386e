import { trimLinkTrailingPunctuation } from '../core/link-punctuation'

/** A file, and the place in it that is meant. */
export type FilePlace = { path: string; line?: number; column?: number }

/** With where it stands in the text; `end` is behind it. */
export type NamedPlace = FilePlace & { start: number; end: number }

/** No name of a file is longer. A line of output may have any length. */
const longest = 1_000

/** `'my file.ts'`, and `"x.py", line 12` */
const quoted = /(?<!\w)(["'])([^"']+)\1(?:, line (\d+))?/g
const word = /[^\s"'`<>|=│┃]+/g
const openingBracket = /^[([{]/
/** "(group)/page.ts" and "[id].ts" are names; other brackets stand around one. */
const bracketsOfName = /^(?:\([^()]*\)|\[[^[\]]*\])[\w./-]/
/** "a.ts:12", "a.ts:12:5", "a.ts(12,5)". "a(1).ts" is a name. */
const withLine = /^(.+?)(?::(\d+)(?::(\d+))?|\((\d+)(?:,(\d+))?\))(?![\w/]|\.\w)/

/**
 * What may be the file that the text names at `index`, the likeliest first. Almost any word may: only the server knows which
 * files there are.
 */
export function findFilePlaces(line: string, index: number): NamedPlace[] {
  const from = Math.max(0, index - longest)
  const text = line.slice(from, index + longest)
  const findAround = (pattern: RegExp) =>
    [...text.matchAll(pattern)].find((match) => from + match.index <= index && index < from + match.index + match[0].length)
  const places = [readQuoted(findAround(quoted)), readWord(findAround(word))]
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
  const [all, , path = '', line] = match
  const start = match.index + 1
  if (line) return { path, line: Number(line), start, end: match.index + all.length }
  return /\S\s+\S/.test(path) ? readPlace(path, start) : null
}

function readWord(match: Match): NamedPlace | null {
  if (!match) return null
  let [text] = match
  while (openingBracket.test(text) && !bracketsOfName.test(text)) text = text.slice(1)
  return readPlace(text, match.index + match[0].length - text.length)
}

function readPlace(text: string, start: number): NamedPlace {
  const [all, path, line, column, otherLine, otherColumn] = withLine.exec(text) ?? []
  if (!all || !path) {
    // "a.ts:found text", "test_a.py::test_b"
    const name = trimLinkTrailingPunctuation(text.split(/(?<!^file):/)[0] ?? '')
    return { path: name, start, end: start + name.length }
  }
  const place = { line: Number(line ?? otherLine), column: Number(column ?? otherColumn ?? 1) }
  return { path, ...place, start, end: start + all.length }
}
