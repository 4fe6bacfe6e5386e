import { Component, type ReactNode, type RefObject } from 'react'
import { useUIStore } from '../../../shell/ui-store'
import { lateModule } from '../../../ui/late-module'
import { prefersReducedMotion } from '../../../ui/layout-transition'
import { findDisclosureChange } from '../../model/disclosure-change'
import type { SidebarRow } from '../../model/sidebar-row'
import type { Disclosure, Placed } from './row-slides'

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

/** The list just before it changes. */
type Snapshot = Disclosure | { stuck: HTMLElement } | null

/** Without it nothing moves, which nobody misses in the first moments. */
const rowSlides = lateModule(() => import('./row-slides'))

/**
 * Lets rows slide when a header opens or closes, and fades one stuck header into the next. What has left the list stays for a moment
 * as a ghost, so nothing is drawn for the motion's sake. A class, because only that can look at the page before React changes it.
 */
export class ListMotion extends Component<Props> {
  #animations: Animation[] = []

  override getSnapshotBeforeUpdate(previous: Props): Snapshot {
    const {
      rows,
      stuckKey,
      containerRef: { current: container },
      scrollElement,
    } = this.props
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
    const {
      rows,
      containerRef: { current: container },
      scrollElement,
    } = this.props
    if (!snapshot || !container || !scrollElement) return
    for (const animation of this.#animations.splice(0)) animation.cancel()
    const slides = useUIStore.getState().layoutAnimations && !prefersReducedMotion() ? rowSlides.get() : null
    if ('stuck' in snapshot) {
      slides?.fadeOutHeader(snapshot.stuck, container, this.#run)
      return
    }
    const header = snapshot.placed.get(rows[snapshot.change.nextHeaderIndex]!.key)
    // Closed while it was stuck: what the user looked at is gone, and the header is where they go on from.
    const wasStuck = header?.element.dataset.sidebarStuck !== undefined && header.start < snapshot.scrollTop
    if (wasStuck) scrollElement.scrollTop = header.start
    else if (header) slides?.slideRows(snapshot, readPlaces(container), this.props.starts, container, this.#run)
  }

  override render(): ReactNode {
    return this.props.children
  }

  readonly #run = (element: HTMLElement, keyframes: PropertyIndexedKeyframes, timing: KeyframeAnimationOptions): Animation => {
    const animation = element.animate(keyframes, timing)
    this.#animations.push(animation)
    return animation
  }
}

function readPlaces(container: HTMLElement): Map<string, Placed> {
  return new Map(
    [...container.querySelectorAll<HTMLElement>(':scope > [data-sidebar-row-key]')].map((element) => {
      const { sidebarRowKey, index, sidebarVirtualStart } = element.dataset
      return [sidebarRowKey!, { element, index: Number(index), start: Number(sidebarVirtualStart) }]
    }),
  )
}
