// What a finger means that moves in from the side of the screen. Code blocks and tabs scroll sideways, too, and come first.

export type Edge = 'left' | 'right'

/** "at-end": it touched something that scrolls sideways and can't go on that way. */
export type EdgeTouch = 'free' | 'scrolls' | 'at-end'

export type Scroller = { scrollLeft: number; least: number; most: number }

/** In pixels. Android takes the outermost part of a screen for itself. */
const edgeWidths = { android: 80, other: 32 }

/** Less than this is a rounding. */
const slack = 1

/** In pixels, and how steep the way may be. */
const limits = { free: { distance: 64, slope: 0.7 }, 'at-end': { distance: 140, slope: 0.4 } }

export function findEdge(x: number, width: number, isAndroid: boolean): Edge | null {
  const edgeWidth = isAndroid ? edgeWidths.android : edgeWidths.other
  if (x <= edgeWidth) return 'left'
  return x >= width - edgeWidth ? 'right' : null
}

/** `scrollers`: what scrolls sideways below the finger. */
export function classifyEdgeTouch(scrollers: readonly Scroller[], edge: Edge): EdgeTouch {
  const canScroll = ({ scrollLeft, least, most }: Scroller) => (edge === 'left' ? scrollLeft > least + slack : scrollLeft < most - slack)
  if (scrollers.some(canScroll)) return 'scrolls'
  return scrollers.length > 0 ? 'at-end' : 'free'
}

export function isSwipe(edge: Edge, touch: EdgeTouch, way: { x: number; y: number }): boolean {
  if (touch === 'scrolls') return false
  const { distance, slope } = limits[touch]
  const inward = edge === 'left' ? way.x : -way.x
  return inward >= distance && Math.abs(way.y) <= inward * slope
}

/** The element and what lies around it, up to `end`. */
export function listScrollers(target: Element | null, end: Element): Scroller[] {
  const found: Scroller[] = []
  for (let element = target; element && element !== end; element = element.parentElement) {
    const hidden = element.scrollWidth - element.clientWidth
    if (hidden <= slack) continue
    const { overflowX, direction } = getComputedStyle(element)
    if (overflowX !== 'auto' && overflowX !== 'scroll') continue
    const [least, most] = direction === 'rtl' ? [-hidden, 0] : [0, hidden]
    found.push({ scrollLeft: element.scrollLeft, least, most })
  }
  return found
}
