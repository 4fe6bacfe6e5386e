import type { TextChange } from '../../lib/text-changes'

export type Part = { from: number; to: number }
export type ChangedLines = { from: number; to: number; own: TextChange[]; others: TextChange[] }

/**
 * Whole lines with what was changed in them. Changes that touch the same line are together, and so are all in one of the
 * `inseparable` parts, which are whole lines in the order of the text.
 */
export function findChangedLines(text: string, own: TextChange[], others: TextChange[], inseparable: readonly Part[] = []): ChangedLines[] {
  const found: ChangedLines[] = []
  let part = 0
  const ownOnes = new Set(own)
  let changedTo = 0
  for (const one of [...own, ...others].toSorted((first, second) => first.from - second.from || first.to - second.to)) {
    const start = one.from === 0 ? 0 : text.lastIndexOf('\n', one.from - 1) + 1
    const isWhole = isLineEnd(text, one.from) && isLineEnd(text, one.to) && isLineEnd(one.insert, one.insert.length)
    const end = isWhole ? one.to : text.indexOf('\n', one.to) + 1 || text.length
    let lines = found.at(-1)
    const isBesideNewOnes = lines?.from === start && end === start
    // The empty line at the end of a text has no length, and is one all the same.
    const isInLastLine = start === text.length && changedTo === start
    while (part < inseparable.length && inseparable[part]!.to <= start) part += 1
    const isInSamePart = lines !== undefined && part < inseparable.length && reaches(lines, inseparable[part]!)
    if (!lines || (start >= lines.to && !isBesideNewOnes && !isInLastLine && !isInSamePart))
      found.push((lines = { from: start, to: end, own: [], others: [] }))
    lines.to = Math.max(lines.to, end)
    lines[ownOnes.has(one) ? 'own' : 'others'].push(one)
    changedTo = Math.max(changedTo, one.to)
  }
  return found
}

function reaches({ from, to }: Part, later: Part): boolean {
  return to > later.from || from === later.from
}

function isLineEnd(text: string, place: number): boolean {
  return place === 0 || text[place - 1] === '\n'
}

/** This part of the text as the changes make it. */
export function changeText(text: string, from: number, to: number, changes: TextChange[]): string {
  let [result, end] = ['', from]
  for (const one of changes) {
    result += text.slice(end, one.from) + one.insert
    end = one.to
  }
  return result + text.slice(end, to)
}
