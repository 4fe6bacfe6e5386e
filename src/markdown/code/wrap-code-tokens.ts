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
  // From the end, so that the places before stay true.
  for (const token of [...tokens].sort((one, other) => other.start - one.start)) {
    if (text.slice(token.start, token.end) !== token.raw) continue
    const first = nodes.find(({ end }) => token.start < end)
    const last = nodes.find(({ end }) => token.end <= end)
    if (!first || !last) continue
    const range = document.createRange()
    range.setStart(first.node, token.start - first.start)
    range.setEnd(last.node, token.end - last.start)
    const element = document.createElement('span')
    element.setAttribute(tokenName, '')
    element.textContent = token.raw
    token.decorate(element)
    range.deleteContents()
    range.insertNode(element)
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

function textNodesIn(block: Element): { node: Text; start: number; end: number }[] {
  const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT)
  const nodes: { node: Text; start: number; end: number }[] = []
  let start = 0
  for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) {
    nodes.push({ node, start, end: start + node.length })
    start += node.length
  }
  return nodes
}
