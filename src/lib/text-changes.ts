export type TextChange = { from: number; to: number; insert: string }

/** How many lines may differ in one place before the rest of the text counts as another one. */
const farthestMeeting = 400
/** A blank line or a bracket that both texts have says nothing; so many lines in a row do, or so many characters. */
const linesInCommon = 3
const charactersInCommon = 12
const wordsInCommon = 2
/** In characters. To look at the words of more takes too long between two keys. */
const longestInWords = 1_000_000

/**
 * What turns one text into another, in the order of the text. Only what differs is in it, so that whatever an editor keeps about the
 * other lines stays true: the cursor, folds, the place in sight.
 */
export function findChanges(text: string, newText: string): TextChange[] {
  return findChangedLines(text, newText).map(({ from, old, now }) => withoutCommonEnds(from, old, now))
}

/**
 * The same word by word. Who formats a text changes the white space of every line, and the words keep their places all the same: a
 * cursor beside them, and what can be undone there.
 */
export function findWordChanges(text: string, newText: string): TextChange[] {
  return findChangedLines(text, newText).flatMap(({ from, old, now }) => {
    if (old.length > longestInWords) return withoutCommonEnds(from, old, now)
    const [words, newWords] = [splitWords(old), splitWords(now)]
    const bare = (some: string[]) => some.map((word) => word.trimStart())
    const changes: TextChange[] = []
    let [offset, done, newDone] = [from, 0, 0]
    const passSameWords = (end: number) => {
      for (; done < end; done++, newDone++) {
        const [word, newWord] = [words[done]!, newWords[newDone]!]
        if (word !== newWord) changes.push(withoutCommonEnds(offset, word, newWord, { isEndFirst: true }))
        offset += word.length
      }
    }
    for (const difference of findDifferences(bare(words), bare(newWords), wordsInCommon)) {
      passSameWords(difference.from)
      const replaced = words.slice(done, difference.to).join('')
      changes.push(withoutCommonEnds(offset, replaced, newWords.slice(newDone, difference.newTo).join('')))
      offset += replaced.length
      done = difference.to
      newDone = difference.newTo
    }
    passSameWords(words.length)
    return changes
  })
}

const quickStretch = 65_536

/** Where a line begins before which both are the same. It makes long texts cheap, and need not be the last such line. */
function skipCommonStart(text: string, newText: string): number {
  let start = 0
  const isSame = (from: number) => text.slice(from, from + quickStretch) === newText.slice(from, from + quickStretch)
  while (start + quickStretch <= Math.min(text.length, newText.length) && isSame(start)) start += quickStretch
  return start === 0 ? 0 : text.lastIndexOf('\n', start - 1) + 1
}

/** How many characters both have in the same whole lines at their end, counted as roughly. */
function countCommonEnd(text: string, newText: string, from: number): number {
  const most = Math.min(text.length, newText.length) - from
  const endOf = (one: string, count: number) => one.slice(one.length - count - quickStretch, one.length - count)
  let count = 0
  while (count + quickStretch <= most && endOf(text, count) === endOf(newText, count)) count += quickStretch
  const start = count === 0 ? 0 : text.indexOf('\n', text.length - count) + 1
  return start === 0 ? 0 : text.length - start
}

/** Each with its line break. */
export function splitLines(text: string): string[] {
  const lines: string[] = []
  for (let start = 0; start < text.length;) {
    const end = text.indexOf('\n', start) + 1 || text.length
    lines.push(text.slice(start, end))
    start = end
  }
  return lines
}

type ChangedLines = { from: number; old: string; now: string }

function findChangedLines(text: string, newText: string): ChangedLines[] {
  const start = skipCommonStart(text, newText)
  const sameEnd = countCommonEnd(text, newText, start)
  const [lines, newLines] = [text, newText].map((one) => splitLines(one.slice(start, one.length - sameEnd))) as [string[], string[]]
  let [offset, done] = [start, 0]
  return findDifferences(lines, newLines).map(({ from, to, newFrom, newTo }) => {
    for (; done < from; done++) offset += lines[done]!.length
    const changed = { from: offset, old: lines.slice(from, to).join(''), now: newLines.slice(newFrom, newTo).join('') }
    offset += changed.old.length
    done = to
    return changed
  })
}

/** Each with the white space before it. */
function splitWords(text: string): string[] {
  return text.match(/\s*(?:[\p{L}\p{N}_]+|\S)|\s+$/gu) ?? []
}

type Difference = { from: number; to: number; newFrom: number; newTo: number }

/** Which lines, words or other pieces took the place of which. The longer a piece is, the more it says that both have it. */
export function findDifferences(lines: readonly string[], newLines: readonly string[], inCommon = linesInCommon): Difference[] {
  let [end, newEnd] = [lines.length, newLines.length]
  while (end > 0 && newEnd > 0 && lines[end - 1] === newLines[newEnd - 1]) [end, newEnd] = [end - 1, newEnd - 1]

  const differences: Difference[] = []
  for (let line = 0, newLine = 0; line < end || newLine < newEnd;) {
    if (line < end && newLine < newEnd && lines[line] === newLines[newLine]) {
      line += 1
      newLine += 1
      continue
    }
    const near = farthestMeeting + inCommon
    const meeting = findMeeting(
      lines.slice(line, Math.min(end, line + near)),
      newLines.slice(newLine, Math.min(newEnd, newLine + near)),
      inCommon,
    )
    const [next, newNext] = meeting ?? [end - line, newEnd - newLine]
    differences.push({ from: line, to: line + next, newFrom: newLine, newTo: newLine + newNext })
    line += next
    newLine += newNext
  }
  return differences
}

/** How many lines of each to leave out until both go on with the same ones, as few as possible. */
function findMeeting(lines: string[], newLines: string[], inCommon: number): [number, number] | null {
  const isSame = (line: number, newLine: number) => line < lines.length && lines[line] === newLines[newLine]
  const farthest = Math.min(farthestMeeting, lines.length + newLines.length)
  for (let distance = 1; distance <= farthest; distance++) {
    for (let line = 0; line <= distance; line++) {
      const newLine = distance - line
      let characters = 0
      for (let count = 0; isSame(line + count, newLine + count);) {
        characters += lines[line + count]!.trim().length
        count += 1
        if (count === inCommon || characters >= charactersInCommon) return [line, newLine]
      }
    }
  }
  return null
}

/** `isEndFirst`: where the same characters come again and again, those at the end are taken for the old ones. */
function withoutCommonEnds(from: number, text: string, newText: string, { isEndFirst = false } = {}): TextChange {
  const shorter = Math.min(text.length, newText.length)
  let [start, end] = [0, 0]
  const skipStart = () => {
    while (start < shorter - end && text[start] === newText[start]) start += 1
  }
  if (!isEndFirst) skipStart()
  while (end < shorter - start && text.at(-1 - end) === newText.at(-1 - end)) end += 1
  if (isEndFirst) skipStart()
  return { from: from + start, to: from + text.length - end, insert: newText.slice(start, newText.length - end) }
}
