import type { QuoteAnchor } from '../../sync/comment-draft-storage'
import { createQuoteAnchor, locateQuoteAnchor } from './quote-anchor'

// Between a quote's anchor, which is words, and the range of the page where those words stand now.

/** The words on controls change by themselves, and are not the message's. */
const controls = '[data-message-actions], button, [data-md-nocopy], [data-md-table-measure], [data-md-menu]'

export function findMessageElement(container: Element, messageId: string): Element | null {
  return container.querySelector(`[data-message-id="${CSS.escape(messageId)}"]`)
}

export function messageAround(node: Node): HTMLElement | null {
  return (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>('[data-message-id]') ?? null
}

function listTexts(root: Node): Text[] {
  if (root instanceof Text) return [root]
  const skipControls = (node: Node) =>
    node instanceof Element && node.matches(controls) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT, skipControls)
  const texts: Text[] = []
  while (walker.nextNode()) if (walker.currentNode instanceof Text) texts.push(walker.currentNode)
  return texts
}

/** The range from its first visible character to its last: a triple click also selects the beginning of what follows. */
export function tightenRange(range: Range): Range | null {
  const pieces = listTexts(range.commonAncestorContainer).flatMap((node) => {
    if (!range.intersectsNode(node)) return []
    const from = node === range.startContainer ? range.startOffset : 0
    const words = node.data.slice(from, node === range.endContainer ? range.endOffset : undefined)
    return words.trim() ? { node, start: from + words.search(/\S/), end: from + words.trimEnd().length } : []
  })
  // Up to the next text that can be selected there may be others, such as the names in a list of files.
  const isSelectable = ({ node }: { node: Text }) => getComputedStyle(node.parentElement!).webkitUserSelect !== 'none'
  const [first, last] = [pieces.find(isSelectable), pieces.findLast(isSelectable)]
  if (!first || !last) return null
  const tight = new Range()
  tight.setStart(first.node, first.start)
  tight.setEnd(last.node, last.end)
  return tight
}

/** For a range that begins and ends in texts of this message. */
export function anchorOfRange(range: Range, message: Element): QuoteAnchor | undefined {
  let text = ''
  let start = -1
  let end = -1
  for (const node of listTexts(message)) {
    if (node === range.startContainer) start = text.length + range.startOffset
    if (node === range.endContainer) end = text.length + range.endOffset
    text += node.data
  }
  return start >= 0 && end > start ? createQuoteAnchor(text, start, end) : undefined
}

export function resolveQuoteAnchorRange(anchor: QuoteAnchor, message: Element): Range | null {
  const texts = listTexts(message)
  const start = locateQuoteAnchor(texts.map(({ data }) => data).join(''), anchor)
  if (start === null) return null
  const end = start + anchor.text.length
  const range = new Range()
  let offset = 0
  for (const node of texts) {
    if (offset <= start && start < offset + node.length) range.setStart(node, start - offset)
    if (offset < end && end <= offset + node.length) range.setEnd(node, end - offset)
    offset += node.length
  }
  return range
}

export function isPointInRange(range: Range | undefined, { clientX: x, clientY: y }: MouseEvent): boolean {
  const lines = [...(range?.getClientRects() ?? [])]
  // The gaps between lines belong to the text.
  return lines.some(({ left, right, top, bottom }) => x >= left && x <= right && y >= top - 3 && y <= bottom + 3)
}
