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
  const { written, plans } = planBlocks(text)
  const plan = plans[index]
  if (!plan) return undefined
  return written.slice(0, plan.start + findOffset(blocks[index]!, middle, plan.raw)).split('\n').length
}

/** Where documents were read whose tabs have gone, or show another file. */
const lastReadLines = new Map<string, number | undefined>()

export function noteReadLine(path: string, preview: Element | null, text: string): void {
  lastReadLines.set(path, preview ? findReadLine(preview, text) : undefined)
}

export function findLastReadLine(path: string): number | undefined {
  return lastReadLines.get(path)
}

/** Scrolls to what is drawn of a line. Answers false as long as that isn't there. */
export function showReadLine(preview: Element, text: string, line: number): boolean {
  const { written, plans } = planBlocks(text)
  const lines = written.split('\n')
  if (line > lines.length) return false
  const offset = lines.slice(0, line - 1).join('\n').length
  const index = plans.findLastIndex(({ start }) => start <= offset)
  const block = preview.querySelectorAll('[data-md-block]')[index]
  if (!block) return false
  const { start, raw } = plans[index]!
  const place = placeOf(block)
  const height = place.height * Math.min(1, (offset - start) / Math.max(1, raw.length))
  preview.scrollTop += place.top + height - preview.getBoundingClientRect().top - preview.clientHeight / 2
  return true
}

/** Each block is drawn by itself, in this order. */
function planBlocks(text: string) {
  const written = text.replaceAll('\r\n', '\n')
  const { body } = splitFrontmatter(written)
  const plans = planMarkdownBlocks(body, false, 'sanitize').map(({ raw, segment }) => {
    return { start: written.length - body.length + (segment?.start ?? 0), raw: raw.trimEnd() }
  })
  return { written, plans }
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
