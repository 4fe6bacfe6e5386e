import type { ContextZone } from '../../../shell/context-panel/context-surfaces'

export type Rectangle = { left: number; top: number; width: number; height: number }
export type Point = { x: number; y: number }
export type ZoneRectangles = Record<ContextZone, Rectangle>

/** Where a surface can be dropped while its zone is closed: a band along the edge, so high or wide at most. */
const bottomBand = { most: 260, share: 0.35 }
const sideBand = { most: 320, share: 0.25 }

/**
 * Where each zone takes a surface that is dragged. An open side panel does so all over; the three never overlap.
 * `row` holds panels and chat, `chat` is the column in the middle with the open `bottom` panel.
 */
export function computeDropTargets(row: Rectangle, chat: Rectangle, bottom: Rectangle | null): ZoneRectangles {
  const rowEnd = row.left + row.width
  const chatEnd = chat.left + chat.width
  const chatBottom = chat.top + chat.height
  const bottomTop = bottom ? bottom.top : chatBottom - Math.min(bottomBand.most, chat.height * bottomBand.share)
  const band = Math.min(sideBand.most, row.width * sideBand.share, chat.width / 4)
  const isLeftOpen = chat.left - row.left >= 1
  const isRightOpen = rowEnd - chatEnd >= 1
  const upperHeight = Math.max(0, bottomTop - row.top)

  const leftEnd = isLeftOpen ? chat.left : row.left + band
  const rightStart = isRightOpen ? chatEnd : rowEnd - band
  return {
    left: { left: row.left, top: row.top, width: leftEnd - row.left, height: isLeftOpen ? row.height : upperHeight },
    right: { left: rightStart, top: row.top, width: rowEnd - rightStart, height: isRightOpen ? row.height : upperHeight },
    bottom: { left: chat.left, top: bottomTop, width: chat.width, height: Math.max(0, chatBottom - bottomTop) },
  }
}

export function contains({ left, top, width, height }: Rectangle, { x, y }: Point): boolean {
  return x >= left && x < left + width && y >= top && y < top + height
}

/** The same rectangle seen in a mirror. Where text runs from right to left, the left zone is on the right. */
export function mirror(rectangle: Rectangle): Rectangle {
  return { ...rectangle, left: -(rectangle.left + rectangle.width) }
}
