import { findTextMatches, paintMatches } from '../../../ui/text/text-matches'

/** Where the words stand in the text that can be read. */
export function findPreviewMatches(container: Element, query: string): Range[] {
  return findTextMatches(container, [query], (parent) => !parent.closest('svg, script, style'))
}

/** Answers how to take the colours away. */
export function paintPreviewMatches(matches: readonly Range[], current: Range | undefined): () => void {
  if (!current) return () => {}
  paintMatches(matches, { all: matches.filter((range) => range !== current), current: [current] })
  return () => paintMatches(matches, null)
}
