import { findChanges, type TextChange } from '../../lib/text-changes'

/** Lines that two people have changed, each in their own way. */
export type Clash = {
  /** Where mine stand in the merged text. */
  from: number
  to: number
  theirs: string
  /** Where those that both began with stand in its `base`. */
  base: { from: number; to: number }
}

export type Merge = {
  /** Has the changes of both, and mine where they clash. */
  text: string
  /** What my changes are changes to from now on: their text, but for the lines that somebody has yet to decide about. */
  base: string
  clashes: Clash[]
}

/** What two people have made of one text. */
export function mergeTexts(base: string, mine: string, theirs: string): Merge {
  const merge: Merge = { text: '', base: '', clashes: [] }
  if (theirs === base) return { ...merge, text: mine, base }
  let end = 0
  for (const { from, to, own, others } of findChangedLines(base, findChanges(base, mine), findChanges(base, theirs))) {
    const unchanged = base.slice(end, from)
    end = to
    merge.text += unchanged
    merge.base += unchanged
    const [old, my, their] = [base.slice(from, to), change(base, from, to, own), change(base, from, to, others)]
    const isClash = my !== old && their !== old && my !== their
    if (isClash) {
      const [start, baseStart] = [merge.text.length, merge.base.length]
      merge.clashes.push({ from: start, to: start + my.length, theirs: their, base: { from: baseStart, to: baseStart + old.length } })
    }
    merge.text += my === old ? their : my
    merge.base += isClash ? old : their
  }
  return { ...merge, text: merge.text + base.slice(end), base: merge.base + base.slice(end) }
}

/** The same merge after somebody has decided about these lines: what `text` has there is now a change to theirs. */
export function settleClash(base: string, { base: { from, to }, theirs }: Clash): string {
  return base.slice(0, from) + theirs + base.slice(to)
}

type ChangedLines = { from: number; to: number; own: TextChange[]; others: TextChange[] }

/** Whole lines with what was changed in them. Changes that touch the same line are together. */
function findChangedLines(text: string, own: TextChange[], others: TextChange[]): ChangedLines[] {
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

function change(text: string, from: number, to: number, changes: TextChange[]): string {
  let [result, end] = ['', from]
  for (const one of changes) {
    result += text.slice(end, one.from) + one.insert
    end = one.to
  }
  return result + text.slice(end, to)
}
