import { Component, type ReactNode } from 'react'
import { type DiffScroller, useDiffScroller } from './diff-scroller'

type Anchor = { element: Element; top: number }

/** By scroll area: several parts of it may change in one step, and each corrects only what it has added. */
const anchors = new WeakMap<HTMLElement, Anchor>()

/** From the top of the content, wherever it is scrolled. */
function placeOf(element: Element, scroller: HTMLElement): number {
  return element.getBoundingClientRect().top + scroller.scrollTop
}

/** The file at the upper edge of the screen. There may be many. */
function findAnchor(scroller: HTMLElement): Anchor | null {
  const edge = scroller.getBoundingClientRect().top
  const sections = scroller.querySelectorAll('[data-review-file]')
  let [first, last] = [0, sections.length - 1]
  while (first < last) {
    const middle = (first + last) >> 1
    if (sections[middle]!.getBoundingClientRect().bottom > edge) last = middle
    else first = middle + 1
  }
  const element = sections[first]
  return element ? { element, top: placeOf(element, scroller) } : null
}

/** Around what grows and shrinks by itself: the reader's file stays where it is. */
class SteadyContent extends Component<{ scroller: DiffScroller; children: ReactNode }> {
  override getSnapshotBeforeUpdate(): null {
    const scroller = this.props.scroller.element.current
    const anchor = scroller && findAnchor(scroller)
    if (scroller && anchor) anchors.set(scroller, anchor)
    return null
  }

  override componentDidUpdate(): void {
    const scroller = this.props.scroller.element.current
    const anchor = scroller && anchors.get(scroller)
    if (!scroller || !anchor?.element.isConnected) return
    const top = placeOf(anchor.element, scroller)
    if (top !== anchor.top) scroller.scrollTop += top - anchor.top
    anchor.top = top
  }

  override render(): ReactNode {
    return this.props.children
  }
}

export function SteadyScroll({ children }: { children: ReactNode }) {
  return <SteadyContent scroller={useDiffScroller()}>{children}</SteadyContent>
}
