/** In characters. Shorter pieces stand in too many places. */
const shortestPiece = 8

/** The line of `text` that stands in the middle of its rendered form, from 1. Undefined for somebody who has not scrolled yet. */
export function findReadLine(preview: Element, text: string): number | undefined {
  const { scrollTop, clientHeight, scrollHeight } = preview
  if (scrollTop === 0) return undefined
  const middle = preview.getBoundingClientRect().top + clientHeight / 2
  const near = Math.round((text.length * (scrollTop + clientHeight / 2)) / scrollHeight)
  const piece = findPieceBelow(preview, middle)
  const before = piece ? text.lastIndexOf(piece, near) : -1
  const behind = piece ? text.indexOf(piece, near) : -1
  // The same words may stand elsewhere, too.
  const isBehindNearer = behind >= 0 && (before < 0 || behind - near < near - before)
  const index = isBehindNearer ? behind : before < 0 ? near : before
  return text.slice(0, index).split('\n').length
}

/** Between two signs of formatting, words stand as they are written. */
function findPieceBelow(preview: Element, height: number): string | undefined {
  const walker = document.createTreeWalker(preview, NodeFilter.SHOW_TEXT)
  const range = new Range()
  while (walker.nextNode()) {
    const piece = walker.currentNode.textContent!.trim().split('\n')[0]!
    if (piece.length < shortestPiece) continue
    range.selectNodeContents(walker.currentNode)
    if (range.getBoundingClientRect().bottom > height) return piece
  }
  return undefined
}
