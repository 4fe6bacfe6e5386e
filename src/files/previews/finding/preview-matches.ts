import '../../../chat/search/search.css'

const names = { all: 'mv-search-match', current: 'mv-search-current' }

/** Where the words stand in the text that can be read. */
export function findPreviewMatches(container: Element, query: string): Range[] {
  const wanted = query.toLowerCase()
  const ranges: Range[] = []
  const walker = document.createTreeWalker(container, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const written = node.nodeValue ?? ''
    const text = written.toLowerCase()
    // Some letters are longer in lower case, and the places would be wrong.
    if (text.length !== written.length || !text.includes(wanted) || node.parentElement?.closest('svg, script, style')) continue
    for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length)) {
      const range = new Range()
      range.setStart(node, at)
      range.setEnd(node, at + wanted.length)
      ranges.push(range)
    }
  }
  return ranges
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
