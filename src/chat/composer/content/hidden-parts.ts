import type { SyntheticPart } from '../../../sessions/attachments/attached-file'

/** What the agent reads with a stretch of the text, and the user doesn't see. It goes with these words, wherever they go. */
export type HiddenParts = { parts: readonly SyntheticPart[]; start: number; end: number }

export const hideBehind = (text: string, parts: readonly SyntheticPart[]): HiddenParts[] =>
  parts.length > 0 ? [{ parts, start: 0, end: text.length }] : []

/** Whoever writes something else over the words may begin with the same letters. */
const fewLetters = 4

/** What is left after an edit: of words that were deleted or replaced the agent must not hear either. */
export function keepHiddenParts(hidden: readonly HiddenParts[], before: string, after: string): readonly HiddenParts[] {
  if (before === after || hidden.length === 0) return hidden
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before[from] === after[from]) from += 1
  let rest = 0
  while (rest < shorter - from && before[before.length - 1 - rest] === after[after.length - 1 - rest]) rest += 1
  const [to, grown] = [before.length - rest, after.length - before.length]
  return hidden.flatMap(({ parts, start, end }) => {
    const kept = {
      parts,
      start: start < from ? start : Math.max(start, to) + grown,
      end: end <= from ? end : end < to ? from : end + grown,
    }
    const left = kept.end - kept.start
    return left < fewLetters && left < end - start ? [] : kept
  })
}

/** The text now stands behind another one. */
export const shiftHiddenParts = (hidden: readonly HiddenParts[], by: number) =>
  hidden.map(({ parts, start, end }) => ({ parts, start: start + by, end: end + by }))
