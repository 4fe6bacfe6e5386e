import type { PopoverRequest } from '../frames/frame-messages'

type Side = PopoverRequest['side']
type Rectangle = { left: number; top: number; width: number; height: number }
export type PopoverPlace = Rectangle & { side: Side }

/** Between the popover and the edge of the window. */
const margin = 8
/** Between the popover and what it belongs to. */
const gap = 6

type Placement = Pick<PopoverRequest, 'anchor' | 'width' | 'height' | 'side'> & {
  /** On screen, and as large as its page believes it to be: a zoomed one differs. */
  frame: Rectangle & { clientWidth: number; clientHeight: number }
  viewport: { width: number; height: number }
}

/** Beside a place of the page, within the window. Null: nothing of that place can be seen. */
export function placePopover({ anchor, side, frame, viewport, ...wanted }: Placement): PopoverPlace | null {
  if (frame.clientWidth <= 0 || frame.clientHeight <= 0 || viewport.width <= 2 * margin || viewport.height <= 2 * margin) return null
  const [scaleX, scaleY] = [frame.width / frame.clientWidth, frame.height / frame.clientHeight]
  const left = Math.max(0, frame.left, frame.left + anchor.x * scaleX)
  const top = Math.max(0, frame.top, frame.top + anchor.y * scaleY)
  const right = Math.min(viewport.width, frame.left + frame.width, frame.left + (anchor.x + anchor.width) * scaleX)
  const bottom = Math.min(viewport.height, frame.top + frame.height, frame.top + (anchor.y + anchor.height) * scaleY)
  if (right <= left || bottom <= top) return null

  const width = Math.min(wanted.width, viewport.width - 2 * margin)
  const height = Math.min(wanted.height, viewport.height - 2 * margin)
  const room: Record<Side, number> = {
    left: left - gap - margin - width,
    right: viewport.width - margin - right - gap - width,
    top: top - gap - margin - height,
    bottom: viewport.height - margin - bottom - gap - height,
  }
  const opposite = { left: 'right', right: 'left', top: 'bottom', bottom: 'top' } as const
  const chosen = room[side] < 0 && room[opposite[side]] >= 0 ? opposite[side] : side
  const [middleX, middleY] = [(left + right - width) / 2, (top + bottom - height) / 2]
  const x = { left: left - gap - width, right: right + gap, top: middleX, bottom: middleX }[chosen]
  const y = { left: middleY, right: middleY, top: top - gap - height, bottom: bottom + gap }[chosen]
  const within = (value: number, most: number) => Math.max(margin, Math.min(value, most - margin))
  return { left: within(x, viewport.width - width), top: within(y, viewport.height - height), width, height, side: chosen }
}
