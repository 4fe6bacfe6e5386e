import { splitFrontmatter } from '../../../markdown/parsing/split-frontmatter'
import { planMarkdownBlocks } from '../../../markdown/plan-blocks'

/** In characters. Shorter pieces stand in too many places. */
const shortestPiece = 8

/** The line of `text` that stands in the middle of its rendered form, from 1. Undefined for somebody who has not scrolled yet. */
export function findReadLine(preview: Element, text: string): number | undefined {
  if (preview.scrollTop === 0) return undefined
  const middle = preview.getBoundingClientRect().top + preview.clientHeight / 2
  const blocks = [...preview.querySelectorAll('[data-md-block]')]
  const found = blocks.findIndex((block) => placeOf(block).bottom > middle)
  const index = found < 0 ? blocks.length - 1 : found
  const written = text.replaceAll('\r\n', '\n')
  const { body } = splitFrontmatter(written)
  // Each block is drawn by itself, in this order.
  const block = planMarkdownBlocks(body, false, 'sanitize')[index]
  if (!block) return undefined
  const start = written.length - body.length + (block.segment?.start ?? 0)
  return written.slice(0, start + findOffset(blocks[index]!, middle, block.raw.trimEnd())).split('\n').length
}

/** Where in the text of a block stands what is drawn at this height. */
function findOffset(block: Element, height: number, text: string): number {
  const place = placeOf(block)
  const near = Math.round((text.length * Math.max(0, height - place.top)) / place.height)
  const piece = findPieceBelow(block, height)
  const before = piece ? text.lastIndexOf(piece, near) : -1
  const behind = piece ? text.indexOf(piece, near) : -1
  // The same words may stand elsewhere, too.
  const isBehindNearer = behind >= 0 && (before < 0 || behind - near < near - before)
  return isBehindNearer ? behind : before < 0 ? near : before
}

/** Between two signs of formatting, words stand as they are written. */
function findPieceBelow(block: Element, height: number): string | undefined {
  const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    const piece = walker.currentNode.textContent!.trim().split('\n')[0]!
    if (piece.length >= shortestPiece && placeOf(walker.currentNode).bottom > height) return piece
  }
  return undefined
}

/** Also of an element without a box of its own. */
export function placeOf(node: Node): DOMRect {
  const range = new Range()
  range.selectNodeContents(node)
  return range.getBoundingClientRect()
}
