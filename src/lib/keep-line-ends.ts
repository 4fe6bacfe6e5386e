import { withPlainLineEnds } from './line-ends'
import { findChanges } from './text-changes'

/**
 * Fields of a browser know plain line ends only: with those of the present text nothing else changes than what was typed. A text may
 * have both kinds, so each line keeps its own.
 */
export function withLineEndsOf(present: string | null, text: string): string {
  if (!present?.includes('\r\n')) return text
  const ends = present.match(/\r?\n/g)!
  const plain = withPlainLineEnds(present)
  let line = 0
  const passed = (stretch: string) => stretch.replaceAll('\n', () => ends[line++] ?? '\n')
  let done = 0
  let written = ''
  for (const { from, to, insert } of findChanges(plain, withPlainLineEnds(text))) {
    written += passed(plain.slice(done, from))
    const next = line + plain.slice(from, to).split('\n').length - 1
    // New lines end as the one in which they begin.
    written += insert.replaceAll('\n', () => ends[line < next ? line++ : Math.min(next, ends.length - 1)]!)
    line = next
    done = to
  }
  return written + passed(plain.slice(done))
}
