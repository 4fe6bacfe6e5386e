import { findTextMatches, matchNames as names } from '../../../ui/text/text-matches'

/** Where the words stand in the text that can be read. */
export function findPreviewMatches(container: Element, query: string): Range[] {
  return findTextMatches(container, [query.toLowerCase()], (parent) => !parent.closest('svg, script, style'))
}

/** Answers how to take the colours away. */
export function paintPreviewMatches(matches: readonly Range[], current: Range | undefined): () => void {
  if (typeof Highlight === 'undefined' || !current) return () => {}
  const [all, chosen] = [new Highlight(...matches.filter((range) => range !== current)), new Highlight(current)]
  CSS.highlights.set(names.all, all).set(names.current, chosen)
  return () => {
    // WebKit goes on painting one that was only deleted.
    all.clear()
    chosen.clear()
    if (CSS.highlights.get(names.all) === all) CSS.highlights.delete(names.all)
    if (CSS.highlights.get(names.current) === chosen) CSS.highlights.delete(names.current)
  }
}
