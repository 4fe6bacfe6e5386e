import { findChanges, type TextChange } from '../../lib/text-changes'
import { changeText, findChangedLines, type Part } from './changed-lines'
import { takeOverForm } from './take-over-form'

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

/** In characters. More would take too long between two keys. */
const longestFormed = 1_000_000

/** What two people have made of one text. */
export function mergeTexts(base: string, mine: string, theirs: string): Merge {
  if (theirs === base || base.length > longestFormed) return mergeLines(base, mine, theirs)
  const formed = takeOverForm(base, mine, theirs)
  return mergeLines(formed.base, formed.mine, theirs, formed.unsure)
}

function mergeLines(base: string, mine: string, theirs: string, unsure: readonly Part[] = []): Merge {
  const merge: Merge = { text: '', base: '', clashes: [] }
  if (theirs === base) return { ...merge, text: mine, base }
  let end = 0
  const theirChanges = findChanges(base, theirs)
  // What a line belongs to is told by those above and below it: with other ones it could mean something else.
  const inseparable = unsure.filter((part) =>
    theirChanges.some((one) => one.from < part.to && one.to >= part.from && isOfIndents(base, one)),
  )
  for (const { from, to, own, others } of findChangedLines(base, findChanges(base, mine), theirChanges, inseparable)) {
    const unchanged = base.slice(end, from)
    end = to
    merge.text += unchanged
    merge.base += unchanged
    const [old, my, their] = [base.slice(from, to), changeText(base, from, to, own), changeText(base, from, to, others)]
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

/** Whether lines come, go or are indented in another way. */
function isOfIndents(text: string, { from, to, insert }: TextChange): boolean {
  const start = text.lastIndexOf('\n', from - 1) + 1
  const indentsOf = (lines: string) => lines.match(/^[ \t]*/gm)?.join('\n')
  return indentsOf(text.slice(start, to)) !== indentsOf(text.slice(start, from) + insert)
}

/** The same merge after somebody has decided about these lines: what `text` has there is now a change to theirs. */
export function settleClash(base: string, { base: { from, to }, theirs }: Clash): string {
  return base.slice(0, from) + theirs + base.slice(to)
}

/** In notes, what both have only added at one place can stand one below the other. In code it may be the same thing twice. */
export function keepAdditions({ text, base, clashes }: Merge): Merge {
  const kept: Merge = { text, base, clashes: [] }
  for (const clash of clashes.toReversed()) {
    const { from, to, theirs, base: old } = clash
    const joined = joinAdditions(base.slice(old.from, old.to), theirs, text.slice(from, to))
    if (joined === null) {
      kept.clashes.unshift(clash)
      continue
    }
    kept.text = kept.text.slice(0, from) + joined + kept.text.slice(to)
    kept.base = settleClash(kept.base, clash)
    const [moved, movedBase] = [joined.length - (to - from), theirs.length - (old.to - old.from)]
    kept.clashes = kept.clashes.map((later) => ({
      ...later,
      from: later.from + moved,
      to: later.to + moved,
      base: { from: later.base.from + movedBase, to: later.base.to + movedBase },
    }))
  }
  return kept
}

/** Null: one of them has changed what was there. */
function joinAdditions(old: string, theirs: string, mine: string): string | null {
  if (!theirs.startsWith(old) || !mine.startsWith(old)) return null
  // One goes on with the other, as when a page was left while it saved the first half of a word.
  if (theirs.startsWith(mine)) return theirs
  if (mine.startsWith(theirs)) return mine
  const [their, my] = [theirs.slice(old.length), mine.slice(old.length)]
  // The last line may have no end yet.
  const isOpen = old !== '' && !old.endsWith('\n')
  if (isOpen && !(their.startsWith('\n') && my.startsWith('\n'))) return null
  const own = isOpen ? my.slice(1) : my
  return old + their + (their.endsWith('\n') ? '' : '\n') + own
}
