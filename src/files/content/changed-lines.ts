import type { TextChange } from '../../lib/text-changes'

export type ChangedLines = { from: number; to: number; own: TextChange[]; others: TextChange[] }

/** Whole lines with what was changed in them. Changes that touch the same line are together. */
export function findChangedLines(text: string, own: TextChange[], others: TextChange[]): ChangedLines[] {
  const found: ChangedLines[] = []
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
    if (!lines || (start >= lines.to && !isBesideNewOnes && !isInLastLine)) found.push((lines = { from: start, to: end, own: [], others: [] }))
    lines.to = Math.max(lines.to, end)
    lines[ownOnes.has(one) ? 'own' : 'others'].push(one)
    changedTo = Math.max(changedTo, one.to)
  }
  return found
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
