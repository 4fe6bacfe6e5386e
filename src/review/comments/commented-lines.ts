import type { InlineCommentDraft } from '../../sync/comment-draft-storage'

/** Consecutive lines of a file, without their ends. The first has the number `start`. */
export type Stretch = { start: number; lines: readonly string[] }

type CommentedLines = Pick<InlineCommentDraft, 'startLine' | 'endLine' | 'code' | 'around'>

/** Lines on each side by which the commented ones are told from others that say the same. */
const reach = 3

/** The range with its smaller line first. */
function normalizeLineRange<Range extends { start: number; end: number }>(range: Range): Range {
  return range.start <= range.end ? range : { ...range, start: range.end, end: range.start }
}

/** What a comment must know of its lines to find them again. It can't reach over lines that aren't shown. */
export function readCommentedLines(stretches: readonly Stretch[], range: { start: number; end: number }): CommentedLines | null {
  const { start, end } = normalizeLineRange(range)
  const stretch = stretches.findLast(({ start: first, lines }) => first <= end && first + lines.length > start)
  if (!stretch) return null
  const { lines, start: first } = stretch
  const from = Math.max(0, start - first)
  const to = Math.min(lines.length, end - first + 1)
  return {
    startLine: first + from,
    endLine: first + to - 1,
    code: lines.slice(from, to).join('\n'),
    around: { before: lines.slice(Math.max(0, from - reach), from), after: lines.slice(to, to + reach) },
  }
}

/** Where the lines of a comment stand by now. Null when they are gone, or can't be told from others. */
export function findCommentedLines(stretches: readonly Stretch[], comment: CommentedLines): { start: number; end: number } | null {
  const { startLine, around } = comment
  const code = comment.code.split('\n')
  const found = stretches.flatMap(({ start, lines }) => {
    return lines.flatMap((_line, index) =>
      standsAt(lines, index, code, around === undefined)
        ? { line: start + index, ...compareSurroundings(lines, index, code.length, around) }
        : [],
    )
  })
  const isTelling = code.some((line) => /\w{3}/.test(line))
  const likely = found.filter(
    ({ line, alike, differs }) => alike > 0 || (!differs && line === startLine) || (isTelling && found.length === 1),
  )
  const best = pickLikeliest(likely, startLine)
  return best ? { start: best.line, end: best.line + code.length - 1 } : null
}

/** Where lines stood that say something else now, by what is around them. Null when that can't be told. */
export function findEditedLines(
  stretches: readonly Stretch[],
  { startLine, endLine, around }: CommentedLines,
): { start: number; end: number } | null {
  if (!around) return null
  const length = endLine - startLine + 1
  const found = stretches.flatMap(({ start, lines }) =>
    lines.flatMap((_line, index) => {
      const [isBelow, isAbove] = [lines[index - 1] === around.before.at(-1), lines[index + length] === around.after[0]]
      // Most lines need no closer look.
      if (!isBelow && !isAbove) return []
      const { alike } = compareSurroundings(lines, index, length, around)
      // What follows on one side only may also stand elsewhere.
      const isTelling = alike >= (isBelow && isAbove ? 2 : reach)
      return isTelling ? { line: start + index, end: start + Math.min(index + length, lines.length) - 1, alike } : []
    }),
  )
  const best = pickLikeliest(found, startLine)
  return best ? { start: best.line, end: best.end } : null
}

function pickLikeliest<Place extends { line: number; alike: number }>(places: readonly Place[], formerLine: number): Place | undefined {
  const distance = ({ line }: Place) => Math.abs(line - formerLine)
  return places.toSorted((one, other) => other.alike - one.alike || distance(one) - distance(other))[0]
}

/** Quotes may begin and end within a line. */
function standsAt(lines: readonly string[], index: number, code: readonly string[], isQuote: boolean): boolean {
  if (index + code.length > lines.length) return false
  return code.every((line, offset) => {
    const own = lines[index + offset]!
    if (own === line) return true
    if (!isQuote || line === '') return false
    if (code.length === 1) return own.includes(line)
    return (offset === 0 && own.endsWith(line)) || (offset === code.length - 1 && own.startsWith(line))
  })
}

/** How many of the lines next to it are the same. Only those that say something count. */
function compareSurroundings(
  lines: readonly string[],
  index: number,
  length: number,
  { before, after }: NonNullable<CommentedLines['around']> = { before: [], after: [] },
) {
  let alike = 0
  let differs = false
  const compare = (known: readonly string[], own: readonly string[]) => {
    for (let place = 0; place < Math.min(known.length, own.length); place++) {
      if (known[place] !== own[place]) {
        differs = true
        return
      }
      if (/\w/.test(known[place]!)) alike += 1
    }
  }
  compare(before.toReversed(), lines.slice(Math.max(0, index - reach), index).toReversed())
  compare(after, lines.slice(index + length, index + length + reach))
  return { alike, differs }
}
