import { fileLimits } from '../../../src/contract/files'

// git grep prints "path NUL line number NUL text LF", and colours the matches. A colour of our own marks them for us.

export const matchColor = '#010203'
const matchStart = Buffer.from('\x1b[38;2;1;2;3m')
const matchEnd = '\x1b[m'

/** Of a longer line only this much around the first match is kept: a line may be as long as its file. */
const keptBefore = 4 * 1024
const keptAfter = 32 * 1024

export type FoundLine = { path: string; line: number; text: string; cutStart?: true; ranges: { start: number; end: number }[] }

/** Takes the output in pieces as they come, and hands over each line that is complete. */
export function createGrepReader(onLine: (line: FoundLine) => void): (chunk: Buffer) => void {
  let rest: Buffer = Buffer.alloc(0)
  /** The line in `rest` has been shortened: it begins later than it did, or what still comes of it is not needed. */
  let cut = { start: false, end: false }

  return (chunk) => {
    if (cut.end) {
      const end = chunk.indexOf(10)
      if (end < 0) return
      chunk = chunk.subarray(end)
    }
    rest = rest.length > 0 ? Buffer.concat([rest, chunk]) : chunk
    for (let header = readHeader(rest); header; header = readHeader(rest)) {
      const end = rest.indexOf(10, header.length)
      const { text, cutStart, isComplete } = keepAroundMatch(rest.subarray(header.length, end < 0 ? undefined : end))
      if (end < 0) {
        if (text.length === rest.length - header.length) return
        rest = Buffer.concat([rest.subarray(0, header.length), text])
        cut = { start: cut.start || cutStart, end: isComplete }
        return
      }
      onLine({ path: header.path, line: header.line, ...cutLine(text.toString(), cut.start || cutStart) })
      rest = rest.subarray(end + 1)
      cut = { start: false, end: false }
    }
  }
}

function readHeader(bytes: Buffer): { path: string; line: number; length: number } | null {
  const pathEnd = bytes.indexOf(0)
  const lineEnd = pathEnd < 0 ? -1 : bytes.indexOf(0, pathEnd + 1)
  if (lineEnd < 0) return null
  return { path: bytes.toString('utf8', 0, pathEnd), line: Number(bytes.toString('latin1', pathEnd + 1, lineEnd)), length: lineEnd + 1 }
}

/** `isComplete`: what follows is of no interest any more. */
function keepAroundMatch(text: Buffer): { text: Buffer; cutStart: boolean; isComplete: boolean } {
  if (text.length <= keptAfter) return { text, cutStart: false, isComplete: false }
  const match = text.indexOf(matchStart)
  const start = Math.max(0, (match < 0 ? text.length : match) - keptBefore)
  const end = match < 0 ? text.length : Math.min(text.length, match + keptAfter)
  return { text: text.subarray(start, end), cutStart: start > 0, isComplete: end < text.length }
}

function cutLine(marked: string, cutBefore: boolean): Omit<FoundLine, 'path' | 'line'> {
  const { text, ranges } = readMarks(marked.replace(/\r$/, ''))
  const length = fileLimits.contentSearchLine
  const first = ranges[0]?.start ?? 0
  const wanted = text.length <= length ? 0 : Math.max(0, Math.min(first - length / 4, text.length - length))
  const start = splitsPair(text, wanted) ? wanted + 1 : wanted
  const end = Math.min(text.length, start + length)
  const shown = text.slice(start, splitsPair(text, end) ? end - 1 : end)
  return {
    text: shown,
    ...(cutBefore || start > 0 ? { cutStart: true } : {}),
    ranges: ranges
      .map((range) => ({ start: range.start - start, end: Math.min(range.end - start, shown.length) }))
      .filter((range) => range.start < range.end),
  }
}

/** The text without the marks, and where the marked spans lie in it. */
function readMarks(marked: string): Pick<FoundLine, 'text' | 'ranges'> {
  const [before = '', ...matches] = marked.split(matchStart.toString())
  const ranges: FoundLine['ranges'] = []
  let text = before
  for (const match of matches) {
    const end = match.indexOf(matchEnd)
    const found = end < 0 ? match : match.slice(0, end)
    ranges.push({ start: text.length, end: text.length + found.length })
    text += end < 0 ? match : found + match.slice(end + matchEnd.length)
  }
  return { text, ranges }
}

function splitsPair(text: string, index: number): boolean {
  return /[\uDC00-\uDFFF]/.test(text.charAt(index)) && /[\uD800-\uDBFF]/.test(text.charAt(index - 1))
}
