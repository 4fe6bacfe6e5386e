// Two patches of one file, made one after the other, become the one patch that both together amount to.
//
// Patches show only the lines around changes. So both are laid along the lines of the version between them: the first
// tells where these lines came from, the second what became of them.

type Mark = ' ' | '-' | '+'
type Line = { mark: Mark; text: string }
type Hunk = { oldStart: number; newStart: number; lines: Line[] }

/** What a patch tells about a line of the middle version. */
type Place = {
  /** Lines in front of it that only the outer version has. */
  foreign: string[]
  /** Undefined: the patch does not show this line. */
  text?: string
  /** The outer version does not have it. */
  isOwn: boolean
}

/**
 * Answers hunks without the lines that name the file. Null: the second patch does not fit what the first one left,
 * because something else changed the file in between.
 */
export function joinPatches(first: string, second: string): string | null {
  const made = layAlong(parseHunks(first), '+')
  const changed = layAlong(parseHunks(second), '-')
  const numbers = [...new Set([...made.keys(), ...changed.keys()])].toSorted((a, b) => a - b)

  const hunks: Hunk[] = []
  let oldShift = 0
  let newShift = 0
  let previous = -1
  for (const number of numbers) {
    const before = made.get(number)
    const after = changed.get(number)
    if (before?.text !== undefined && after?.text !== undefined && before.text !== after.text) return null

    if (number !== previous + 1) hunks.push({ oldStart: number + oldShift, newStart: number + newShift, lines: [] })
    const lines = hunks.at(-1)?.lines ?? []
    for (const text of before?.foreign ?? []) lines.push({ mark: '-', text })
    for (const text of after?.foreign ?? []) lines.push({ mark: '+', text })
    oldShift += (before?.foreign.length ?? 0) - (before?.isOwn ? 1 : 0)
    newShift += (after?.foreign.length ?? 0) - (after?.isOwn ? 1 : 0)

    const text = before?.text ?? after?.text
    // Behind a line that neither patch shows begins another hunk.
    previous = text === undefined ? -1 : number
    // A line that came with the first patch and went with the second is in neither outer version.
    if (text === undefined || (before?.isOwn && after?.isOwn)) continue
    lines.push({ mark: before?.isOwn ? '+' : after?.isOwn ? '-' : ' ', text })
  }
  return writeHunks(hunks.map(settle))
}

/** The hunks of a patch with at most this many unchanged lines around its changes. */
export function limitContext(patch: string, context: number): string {
  return writeHunks(parseHunks(patch).flatMap((hunk) => cutToChanges(hunk, context)))
}

export function countChanges(patch: string): { additions: number; deletions: number } {
  const lines = parseHunks(patch).flatMap((hunk) => hunk.lines)
  const count = (mark: Mark) => lines.filter((line) => line.mark === mark).length
  return { additions: count('+'), deletions: count('-') }
}

function parseHunks(patch: string): Hunk[] {
  const hunks: Hunk[] = []
  let oldLeft = 0
  let newLeft = 0
  for (const row of patch.split('\n')) {
    const lines = hunks.at(-1)?.lines
    const last = lines?.at(-1)
    const mark = (row[0] ?? ' ') as Mark
    if (oldLeft > 0 || newLeft > 0) {
      if (row.startsWith('\\') && last) {
        last.text += `\n${row}`
        continue
      }
      lines?.push({ mark, text: row.slice(1) })
      if (mark !== '+') oldLeft--
      if (mark !== '-') newLeft--
      continue
    }
    // The last line of a hunk may also lack its line break.
    if (row.startsWith('\\') && last) last.text += `\n${row}`
    const header = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/.exec(row)
    if (!header) continue
    oldLeft = Number(header[2] ?? 1)
    newLeft = Number(header[4] ?? 1)
    // A side without lines names the line in front of it.
    const oldStart = Number(header[1]) + (oldLeft === 0 ? 1 : 0)
    const newStart = Number(header[3]) + (newLeft === 0 ? 1 : 0)
    hunks.push({ oldStart, newStart, lines: [] })
  }
  return hunks
}

function layAlong(hunks: Hunk[], own: '+' | '-'): Map<number, Place> {
  const places = new Map<number, Place>()
  for (const hunk of hunks) {
    let number = own === '+' ? hunk.newStart : hunk.oldStart
    for (const { mark, text } of hunk.lines) {
      const place = places.get(number) ?? { foreign: [], isOwn: false }
      places.set(number, place)
      if (mark !== ' ' && mark !== own) {
        place.foreign.push(text)
        continue
      }
      place.text = text
      place.isOwn = mark === own
      number++
    }
  }
  return places
}

/** Removed lines stand before added ones, and what was changed and changed back counts as unchanged. */
function settle(hunk: Hunk): Hunk {
  const lines: Line[] = []
  let removed: string[] = []
  let added: string[] = []
  const close = () => {
    const shorter = Math.min(removed.length, added.length)
    let start = 0
    while (start < shorter && removed[start] === added[start]) start++
    let end = 0
    while (end < shorter - start && removed.at(-1 - end) === added.at(-1 - end)) end++
    const mark = (texts: string[], sign: Mark) => lines.push(...texts.map((text) => ({ mark: sign, text })))
    mark(removed.slice(0, start), ' ')
    mark(removed.slice(start, removed.length - end), '-')
    mark(added.slice(start, added.length - end), '+')
    mark(added.slice(added.length - end), ' ')
    removed = []
    added = []
  }
  for (const line of hunk.lines) {
    if (line.mark === '-') removed.push(line.text)
    else if (line.mark === '+') added.push(line.text)
    else {
      close()
      lines.push(line)
    }
  }
  close()
  return { ...hunk, lines }
}

function cutToChanges({ oldStart, newStart, lines }: Hunk, context: number): Hunk[] {
  const isShown = new Uint8Array(lines.length)
  lines.forEach(({ mark }, index) => {
    if (mark !== ' ') isShown.fill(1, Math.max(0, index - context), index + context + 1)
  })
  const cut: Hunk[] = []
  lines.forEach((line, index) => {
    if (isShown[index] && !isShown[index - 1]) cut.push({ oldStart, newStart, lines: [] })
    if (isShown[index]) cut.at(-1)?.lines.push(line)
    if (line.mark !== '+') oldStart++
    if (line.mark !== '-') newStart++
  })
  return cut
}

function writeHunks(hunks: Hunk[]): string {
  const changed = hunks.filter(({ lines }) => lines.some(({ mark }) => mark !== ' '))
  return changed.map(({ oldStart, newStart, lines }) => {
    const range = (start: number, other: Mark) => {
      const count = lines.filter(({ mark }) => mark !== other).length
      return `${count === 0 ? start - 1 : start},${count}`
    }
    const rows = lines.map(({ mark, text }) => `${mark}${text}\n`)
    return `@@ -${range(oldStart, '+')} +${range(newStart, '-')} @@\n${rows.join('')}`
  }).join('')
}
