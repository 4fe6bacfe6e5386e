import { Component, type ReactNode, type RefObject } from 'react'
import { useUIStore } from '../../../shell/ui-store'
import { prefersReducedMotion } from '../../../ui/layout-transition'
import { findDisclosureChange, type DisclosureChange } from '../../model/disclosure-change'
import type { SidebarRow } from '../../model/sidebar-row'
import { copyRowFrame, makeGhost } from './row-frames'

type Props = {
  rows: readonly SidebarRow[]
  /** Where each row begins, and where the list ends. */
  starts: Float64Array
  /** The header that sticks to the top. */
  stuckKey: string | undefined
  containerRef: RefObject<HTMLElement | null>
  scrollElement: HTMLElement | null
  children: ReactNode
}

type Placed = { element: HTMLElement; index: number; start: number }

type Disclosure = { change: DisclosureChange; placed: Map<string, Placed>; scrollTop: number; clientHeight: number }

/** The list just before it changes. */
type Snapshot = Disclosure | { stuck: HTMLElement } | null

/** In pixels: a row that begins further above the viewport does not reach into it. */
const highestRow = 64

const slide = { duration: 160, easing: 'cubic-bezier(0.2, 0, 0, 1)' }
const crossFade = { duration: 150, easing: 'ease-out' }

/**
 * Lets rows slide when a header opens or closes, and fades one stuck header into the next. What has left the list stays for a moment
 * as a ghost, so nothing is drawn for the motion's sake. A class, because only that can look at the page before React changes it.
 */
export class ListMotion extends Component<Props> {
  #animations: Animation[] = []

  override getSnapshotBeforeUpdate(previous: Props): Snapshot {
    const { rows, stuckKey, containerRef: { current: container }, scrollElement } = this.props
    if (!container || !scrollElement) return null
    const change = findDisclosureChange(previous.rows, rows)
    if (change) {
      const { scrollTop, clientHeight } = scrollElement
      return { change, placed: readPlaces(container), scrollTop, clientHeight }
    }
    const hasScrolledOn = rows === previous.rows && stuckKey && stuckKey !== previous.stuckKey
    const stuck = hasScrolledOn && container.querySelector<HTMLElement>('[data-sidebar-stuck]')
    return stuck ? { stuck } : null
  }

  override componentDidUpdate(_props: Props, _state: unknown, snapshot: Snapshot): void {
    const { rows, containerRef: { current: container }, scrollElement } = this.props
    if (!snapshot || !container || !scrollElement) return
    for (const animation of this.#animations.splice(0)) animation.cancel()
    const isAnimated = useUIStore.getState().layoutAnimations && !prefersReducedMotion()
    if ('stuck' in snapshot) {
      if (isAnimated) this.#fadeOut(snapshot.stuck, container)
      return
    }
    const header = snapshot.placed.get(rows[snapshot.change.nextHeaderIndex]!.key)
    // Closed while it was stuck: what the user looked at is gone, and the header is where they go on from.
    const wasStuck = header?.element.dataset.sidebarStuck !== undefined && header.start < snapshot.scrollTop
    if (wasStuck) scrollElement.scrollTop = header.start
    else if (header && isAnimated) this.#slide(snapshot, readPlaces(container), container)
  }

  override render(): ReactNode {
    return this.props.children
  }

  /** Asks the page for no size or position: it would have to be laid out once more. */
  #slide(snapshot: Disclosure, now: Map<string, Placed>, container: HTMLElement): void {
    const { change, placed: before, clientHeight } = snapshot
    const { starts } = this.props
    // A list that became shorter may have moved under the viewport.
    const scrollTop = Math.max(0, Math.min(snapshot.scrollTop, starts.at(-1)! - clientHeight))
    const scrolled = scrollTop - snapshot.scrollTop
    const isSeen = (...way: number[]) => Math.max(...way) > scrollTop - highestRow && Math.min(...way) < scrollTop + clientHeight
    const { opened, nextHeaderIndex, blockEnd } = change
    const following = opened ? blockEnd : nextHeaderIndex + 1
    const headerEnd = starts[nextHeaderIndex + 1]!
    // How far what follows the block moves. Where that is out of sight, the viewport's height is far enough.
    const [longer, followingInLonger] = opened ? [now, following] : [before, blockEnd]
    const far = [...longer.values()].find(({ index }) => index === followingInLonger)?.start ?? headerEnd + clientHeight
    const distance = (opened ? 1 : -1) * (far - headerEnd)
    const move = (element: HTMLElement, from: number, to: number, opacity?: number[]) => {
      return this.#run(element, { transform: [`translateY(${from}px)`, `translateY(${to}px)`], ...(opacity && { opacity }) }, slide)
    }

    for (const [key, { element, index, start }] of now) {
      if (element.dataset.sidebarStuck !== undefined) continue
      const old = before.get(key)?.start ?? (index >= following ? start - distance : start)
      const isRevealed = opened && index > nextHeaderIndex && index < following
      if (!isSeen(old + scrolled, start)) continue
      if (isRevealed || old + scrolled !== start) move(element, old + scrolled, start, isRevealed ? [0, 1] : undefined)
    }
    for (const [key, { element, index, start }] of before) {
      if (now.has(key) || index <= change.previousHeaderIndex || !isSeen(start + scrolled)) continue
      const ghost = makeGhost(element)
      // Rows that were hidden lie under those that slide over them; rows that are pushed out of sight lie over the new ones.
      container[opened ? 'append' : 'prepend'](ghost)
      removeAfter(ghost, opened ? move(ghost, start, start + distance) : move(ghost, start + scrolled, start, [1, 0]))
    }
  }

  #fadeOut(header: HTMLElement, container: HTMLElement): void {
    const layer = Object.assign(document.createElement('div'), { className: 'pointer-events-none sticky top-0 z-2 h-0' })
    layer.dataset.sidebarCrossfadeLayer = 'true'
    const ghost = copyRowFrame(header)
    ghost.style.transform = ''
    layer.append(ghost)
    container.prepend(layer)
    removeAfter(layer, this.#run(ghost, { opacity: [1, 0] }, crossFade))
  }

  #run(element: HTMLElement, keyframes: PropertyIndexedKeyframes, timing: KeyframeAnimationOptions): Animation {
    const animation = element.animate(keyframes, timing)
    this.#animations.push(animation)
    return animation
  }
}

function readPlaces(container: HTMLElement): Map<string, Placed> {
  return new Map([...container.querySelectorAll<HTMLElement>(':scope > [data-sidebar-row-key]')].map((element) => {
    const { sidebarRowKey, index, sidebarVirtualStart } = element.dataset
    return [sidebarRowKey!, { element, index: Number(index), start: Number(sidebarVirtualStart) }]
  }))
}

function removeAfter(element: HTMLElement, animation: Animation): void {
  const remove = () => element.remove()
  void animation.finished.then(remove, remove)
}
