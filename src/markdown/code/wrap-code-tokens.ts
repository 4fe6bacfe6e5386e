import { findRange, rememberSelection, textNodesIn } from '../text-places'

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
  // Somebody may be about to copy one of the pieces.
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
  selectAgain?.(block)
}

export function unwrapCodeTokens(container: Element): void {
  for (const token of container.querySelectorAll(`[${tokenName}]`)) {
    const parent = token.parentNode
    token.replaceWith(token.textContent ?? '')
    parent?.normalize()
  }
  for (const block of container.querySelectorAll(`[${wrappedName}]`)) block.removeAttribute(wrappedName)
}
