const tokenName = 'data-md-path-token'
export const wrappedName = 'data-md-paths-found'

export type CodeToken = {
  /** Where it stands in the text of the block. */
  start: number
  end: number
  raw: string
  decorate(element: HTMLElement): void
}

/** Puts an element around each of these pieces of a code block. */
export function wrapCodeTokenReferences(block: Element, tokens: readonly CodeToken[]): void {
  block.setAttribute(wrappedName, '')
  if (tokens.length === 0) return
  const nodes = textNodesIn(block)
  const text = nodes.map(({ node }) => node.data).join('')
  const selectAgain = rememberSelection(block)
  // From the end, so that the places before stay true.
  for (const token of [...tokens].sort((one, other) => other.start - one.start)) {
    if (text.slice(token.start, token.end) !== token.raw) continue
    const range = findRange(nodes, token)
    if (!range) continue
    const element = document.createElement('span')
    element.setAttribute(tokenName, '')
    element.textContent = token.raw
    token.decorate(element)
    range.deleteContents()
    range.insertNode(element)
  }
  selectAgain()
}

/** Somebody may be about to copy one of the pieces. */
function rememberSelection(block: Element): () => void {
  const selection = getSelection()
  const selected = selection?.isCollapsed === false ? selection.getRangeAt(0) : null
  if (!selected || !block.contains(selected.commonAncestorContainer)) return () => {}
  const before = document.createRange()
  before.setStart(block, 0)
  before.setEnd(selected.startContainer, selected.startOffset)
  const start = before.toString().length
  const end = start + selected.toString().length
  return () => {
    const range = findRange(textNodesIn(block), { start, end })
    if (range) selection?.setBaseAndExtent(range.startContainer, range.startOffset, range.endContainer, range.endOffset)
  }
}

export function unwrapCodeTokens(container: Element): void {
  for (const token of container.querySelectorAll(`[${tokenName}]`)) {
    const parent = token.parentNode
    token.replaceWith(token.textContent ?? '')
    parent?.normalize()
  }
  for (const block of container.querySelectorAll(`[${wrappedName}]`)) block.removeAttribute(wrappedName)
}

type TextPlace = { node: Text; start: number; end: number }

function findRange(nodes: readonly TextPlace[], { start, end }: { start: number; end: number }): Range | null {
  const first = nodes.find((place) => start < place.end)
  const last = nodes.find((place) => end <= place.end)
  if (!first || !last) return null
  const range = document.createRange()
  range.setStart(first.node, start - first.start)
  range.setEnd(last.node, end - last.start)
  return range
}

function textNodesIn(block: Element): TextPlace[] {
  const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT)
  const nodes: TextPlace[] = []
  let start = 0
  for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) {
    nodes.push({ node, start, end: start + node.length })
    start += node.length
  }
  return nodes
}
