import type { FileDiffRenderer, LinePlace, ReadLine } from './file-diff-renderer'
import { findFirst } from '../../lib/find-first'

type ReadPlace = { section: Element; line: ({ renderer: FileDiffRenderer } & ReadLine) | null }

/** What somebody reads at the upper edge of a scroll area, or writes about. */
type Anchor = ReadPlace & {
  /** Where it belongs, from the top of the area. */
  top: number
  /** Where it was last. */
  seen: number
  /** Where it was when it was chosen. */
  found: number
  /** How far the area was scrolled then. */
  scrolled: number
  scrollTop: number
  /** Takes its place when it goes. */
  next: Element | null
}

/** In pixels: so far somebody scrolls before another line is chosen. */
const tolerance = 200
/** In milliseconds without scrolling, after which the line at the edge counts again. */
const restingTime = 100

/** An area in which buttons must not move: somebody points at it, writes in it, or has a menu of it open. */
const inUse = ':hover, :focus-within, :has([data-popup-open])'

/** In pixels: so much of a file is its name, which stays at the top for as long as anything of it is seen. */
export const nameHeight = 36

export type SteadyScroll = {
  begin(scroller: HTMLElement): void
  end(): void
  /** The lines of each diff are known by this. */
  renderers: Map<Element, FileDiffRenderer>
  /** Lets what it is given scroll somewhere else. */
  leave(scroll: () => void): void
  /** Before a diff is drawn for another reason than scrolling. */
  followReader(): void
  /** After lines were drawn. `isOther`: of another diff than before. */
  noteDrawing(isOther: boolean): void
  /** Tells whenever that has happened. Answers how to stop that. */
  onDrawn(listener: () => void): () => void
}

/**
 * Files come, go, grow and shrink all the time. What is being read stays where it is, whatever happens around it.
 * The browser's own way to do that needs elements that last, and the lines of a diff are drawn anew all the time.
 */
export function createSteadyScroll(): SteadyScroll {
  const renderers = new Map<Element, FileDiffRenderer>()
  const listeners = new Set<() => void>()
  let area: HTMLElement | null = null
  let anchor: Anchor | null = null
  let observer: ResizeObserver | null = null
  /** Until they scroll back to the top. */
  let wasLed = false
  const isShown = () => area !== null && area.clientHeight > 0

  let resting: ReturnType<typeof setTimeout> | undefined
  const remember = () => {
    clearTimeout(resting)
    if (area && isShown()) anchor = findAnchor(area, renderers)
  }
  const followReader = () => {
    if (!area || !anchor || !isShown()) return
    const { scrollTop, scrollHeight, clientHeight } = area
    const seen = anchor.seen + anchor.scrollTop - scrollTop
    // Where the text has become too short, the browser scrolls back on its own.
    const isCutOff = scrollTop < anchor.scrollTop && scrollTop + clientHeight >= scrollHeight - 1
    const isStill = isCutOff || scrollTop === anchor.scrollTop
    const top = isStill ? anchor.top : seen
    wasLed &&= isStill || scrollTop > 0
    anchor = { ...anchor, top, seen, scrollTop }
  }
  const settle = (isScrolling = false) => {
    if (!area || !isShown()) return
    const place = anchor && findPlace(anchor, area)
    if (!anchor || !place) {
      // The file was closed, or it has gone: it or the next one stands at the top.
      const isClosed = anchor?.line && ![...renderers.values()].includes(anchor.line.renderer)
      const rest = !anchor?.section.isConnected ? anchor?.next : isClosed ? anchor.section : null
      if (rest?.isConnected) area.scrollTop += Math.min(0, rest.getBoundingClientRect().top - area.getBoundingClientRect().top)
      return remember()
    }
    const before = area.scrollTop
    // Whoever only watches, from the very top, sees what comes above. A file that somebody came for stays in sight.
    if (!wasLed && before === 0 && anchor.scrolled === 0 && !area.matches(inUse)) return remember()
    const { top, element } = place
    if (Math.abs(top - anchor.top) >= 1) area.scrollTop += top - anchor.top
    const seen = top + before - area.scrollTop
    // There may be too little below to scroll that far, until a file is drawn anew.
    const isSteady = Math.abs(seen - anchor.top) < 1
    if (isSteady && isScrolling && Math.abs(seen - anchor.found) < tolerance) {
      clearTimeout(resting)
      resting = setTimeout(() => {
        // Something may have moved it since the last frame.
        followReader()
        settle()
      }, restingTime)
      anchor = { ...anchor, seen, scrollTop: area.scrollTop }
    } else if (isSteady && (element || isScrolling)) remember()
    else anchor = { ...anchor, seen, scrollTop: area.scrollTop }
  }
  // In each frame this comes first. Whatever scrolls after it only puts right what it has moved itself.
  const onScroll = () => {
    followReader()
    settle(true)
  }
  const onFocus = () => {
    followReader()
    settle()
  }

  return {
    renderers,
    noteDrawing(isOther) {
      // Until the lines are there that somebody has jumped to, only their file is held.
      if (isOther || (anchor && !anchor.line && anchor.found < -tolerance)) settle()
      for (const listener of listeners) listener()
    },
    onDrawn(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    followReader,
    leave(scroll) {
      wasLed = true
      scroll()
      remember()
    },
    begin(scroller) {
      area = scroller
      area.addEventListener('scroll', onScroll, { passive: true })
      area.addEventListener('focusin', onFocus)
      // What is pressed stays, also where there was too little below to keep the place before.
      area.addEventListener('pointerdown', remember)
      observer = new ResizeObserver(() => settle())
      observer.observe(scroller.firstElementChild!)
    },
    end() {
      clearTimeout(resting)
      observer?.disconnect()
      area?.removeEventListener('scroll', onScroll)
      area?.removeEventListener('focusin', onFocus)
      area?.removeEventListener('pointerdown', remember)
      area = anchor = observer = null
    },
  }
}

function findAnchor(area: HTMLElement, renderers: ReadonlyMap<Element, FileDiffRenderer>): Anchor | null {
  const edge = findReadEdge(area)
  const endsBelow = (element: Element) => element.getBoundingClientRect().bottom > edge + nameHeight + 1
  /** Of an open file more than the name must be seen. */
  const isRead = (section: Element) => {
    const { height, bottom } = section.getBoundingClientRect()
    return bottom > edge + (height > nameHeight + 2 ? nameHeight + 1 : 1)
  }
  const sections = area.querySelectorAll('[data-review-file]')
  const place = Math.min(findFirst(sections, isRead), sections.length - 1)
  const section = sections[place]
  if (!section) return null
  const container =
    section.getBoundingClientRect().top < edge ? [...section.querySelectorAll('diffs-container')].find(endsBelow) : undefined
  const renderer = container && renderers.get(container)
  const line = renderer?.findLine(edge + nameHeight)
  const anchor = { section, line: renderer && line && isAmongRows(line, edge + nameHeight) ? { ...line, renderer } : null }
  const top = findPlace(anchor, area)?.top ?? 0
  return { ...anchor, top, seen: top, found: top, scrolled: area.scrollTop, scrollTop: area.scrollTop, next: sections[place + 1] ?? null }
}

/** After a jump the only lines that are drawn may be far away. */
function isAmongRows({ row }: ReadLine, place: number): boolean {
  const { firstElementChild: first, lastElementChild: last } = row.parentElement!
  return first!.getBoundingClientRect().top < place + tolerance && last!.getBoundingClientRect().bottom > place - tolerance
}

/** Whoever writes a comment looks at its line, and not at the first one in sight. */
function findReadEdge(area: HTMLElement): number {
  const { top, bottom } = area.getBoundingClientRect()
  const field = area.contains(document.activeElement) ? document.activeElement!.closest('[data-comment-id]') : null
  const written = field?.getBoundingClientRect().top ?? top
  return written > top + nameHeight && written < bottom ? written - nameHeight : top
}

/** From the top of the area. Null: it isn't there any more. */
function findPlace({ section, line }: ReadPlace, area: HTMLElement): LinePlace | null {
  const place = line
    ? line.renderer.placeOf(line)
    : section.isConnected
      ? { top: section.getBoundingClientRect().top, element: section }
      : null
  return place && { ...place, top: place.top - area.getBoundingClientRect().top }
}
