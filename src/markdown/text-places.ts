// Places in a text, counted in its letters: they stay true when its elements are made anew.

type TextPlace = { node: Text; start: number; end: number }

export function findRange(nodes: readonly TextPlace[], { start, end }: { start: number; end: number }): Range | null {
  const first = nodes.find((place) => start < place.end)
  const last = nodes.find((place) => end <= place.end)
  if (!first || !last) return null
  const range = document.createRange()
  range.setStart(first.node, start - first.start)
  range.setEnd(last.node, end - last.start)
  return range
}

export function textNodesIn(block: Element): TextPlace[] {
  const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT)
  const nodes: TextPlace[] = []
  let start = 0
  for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) {
    nodes.push({ node, start, end: start + node.length })
    start += node.length
  }
  return nodes
}

/** Null when nothing is selected there. Answers how to select the same words again, once the text has other elements. */
export function rememberSelection(block: Element): ((block: Element) => void) | null {
  const selection = getSelection()
  const selected = selection?.isCollapsed === false ? selection.getRangeAt(0) : null
  // Whoever selects a whole paragraph has its end in whatever follows.
  if (!selected || !block.contains(selected.startContainer)) return null
  const before = document.createRange()
  before.setStart(block, 0)
  before.setEnd(selected.startContainer, selected.startOffset)
  const start = before.toString().length
  const end = start + selected.toString().length
  return (again) => {
    const range = findRange(textNodesIn(again), { start, end })
    if (range) selection?.setBaseAndExtent(range.startContainer, range.startOffset, range.endContainer, range.endOffset)
  }
}
