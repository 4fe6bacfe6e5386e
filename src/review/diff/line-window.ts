import type { VirtualizedFileDiff, Virtualizer } from '@pierre/diffs'
import type { NearWatch } from './near-watch'

/** In pixels from the beginning of the scroll area's content. */
type Span = { top: number; bottom: number }

/** What a diff asks and tells of the lines around the screen. */
type DiffWindow = Pick<
  Virtualizer,
  'type' | 'config' | 'getWindowSpecs' | 'isInstanceVisible' | 'getOffsetInScrollContainer' | 'markDOMDirty' | 'disconnect'
> & {
  connect(container: HTMLElement, diff: Diff): void
  instanceChanged(diff: Diff): void
  requestHeightReconcile(diff: Diff): void
}
type Diff = VirtualizedFileDiff<undefined>

export type LineWindow = {
  begin(scroller: HTMLElement): void
  end(): void
  /** For one diff. It draws only those of its lines that are in there. */
  open(): Virtualizer
}

/** In pixels: less than this is never drawn above and below the screen, once there was time for it. */
const least = 1_000
/** In pixels: more is taken away again. */
const most = 4_000
/** In pixels. So much is drawn in one frame. */
const piece = 500

/**
 * Lines exist only around the screen. While somebody scrolls, a few are added and removed at a time, so that no frame gets lost.
 * Nothing here moves what is being read: that is up to `steady-scroll.ts`.
 */
export function createLineWindow(nearWatch: NearWatch): LineWindow {
  const near = new Set<Diff>()
  const left = new Set<Diff>()
  const changed = new Set<Diff>()
  const unmeasured = new Set<Diff>()
  let area: HTMLElement | null = null
  let span: Span = { top: 0, bottom: 0 }
  let hasMoved = false
  let drawnAt = 0
  let frame = 0
  let resizes: ResizeObserver | null = null

  const plan = () => {
    frame ||= requestAnimationFrame(draw)
  }
  const draw = () => {
    frame = 0
    if (!area) return
    clear(area)
    const next = approach(span, area, area.scrollTop - drawnAt)
    drawnAt = area.scrollTop
    const isSame = next.top === span.top && next.bottom === span.bottom
    span = next
    if (isSame && !hasMoved && changed.size + unmeasured.size === 0) return
    const touched = [...new Set([...near, ...changed])]
    // First all places are read, then all lines are written. Scrolling changes none of them.
    for (const diff of hasMoved ? touched : changed) diff.syncVirtualizedTop()
    hasMoved = false
    changed.clear()
    for (const diff of touched) if (diff.onRender(false)) unmeasured.add(diff)
    const drawn = [...unmeasured]
    unmeasured.clear()
    for (const diff of drawn) if (diff.reconcileHeights()) hasMoved = true
    if (hasMoved || !isSame || changed.size > 0) plan()
  }
  const onResize = () => {
    hasMoved = true
    plan()
  }
  const setNear = (diff: Diff, isNear: boolean) => {
    if (!isNear) return void left.add(diff)
    left.delete(diff)
    if (near.has(diff)) return
    near.add(diff)
    diff.setVisibility(true)
    changed.add(diff)
    plan()
  }
  /** Whoever scrolls back a little finds them as they were. */
  const clear = ({ scrollTop, clientHeight }: HTMLElement) => {
    for (const diff of left) {
      const { top = 0, height } = diff
      if (top + height > scrollTop - most && top < scrollTop + clientHeight + most) continue
      left.delete(diff)
      near.delete(diff)
      diff.setVisibility(false)
    }
  }

  const open = () => {
    let own: Diff | null = null
    let forget = () => {}
    const view: DiffWindow = {
      type: 'simple',
      config: { overscrollSize: 0, intersectionObserverMargin: 0, resizeDebugging: false },
      getWindowSpecs() {
        if (area && span.bottom === 0) span = approach(span, area, 0)
        // Without this a diff would draw as many lines as fit into the whole span.
        const { top = 0, height = 0 } = own ?? {}
        const [first, last] = [Math.max(span.top, top), Math.min(span.bottom, top + height)]
        return first < last ? { top: first, bottom: last } : span
      },
      isInstanceVisible: () => own !== null && near.has(own),
      getOffsetInScrollContainer(container) {
        return area ? area.scrollTop + container.getBoundingClientRect().top - area.getBoundingClientRect().top : 0
      },
      connect(container, diff) {
        own = diff
        // To measure what the browser leaves out far from the screen would make it lay that out.
        forget = nearWatch.watch(container.closest('[data-review-file]') ?? container, (isNear) => setNear(diff, isNear))
      },
      disconnect() {
        forget()
        for (const set of [near, left, changed, unmeasured]) if (own) set.delete(own)
      },
      instanceChanged(diff) {
        changed.add(diff)
        plan()
      },
      requestHeightReconcile(diff) {
        unmeasured.add(diff)
        plan()
      },
      markDOMDirty() {
        hasMoved = true
      },
    }
    return view as unknown as Virtualizer
  }

  return {
    open,
    begin(scroller) {
      area = scroller
      area.addEventListener('scroll', plan, { passive: true })
      resizes = new ResizeObserver(onResize)
      for (const element of [scroller, scroller.firstElementChild!]) resizes.observe(element)
    },
    end() {
      cancelAnimationFrame(frame)
      frame = 0
      area?.removeEventListener('scroll', plan)
      resizes?.disconnect()
      area = resizes = null
    },
  }
}

/**
 * What is on screen comes at once, what is around it piece by piece: first where somebody scrolls to. The browser scrolls on
 * meanwhile, by the next frame about as far as since the last one.
 */
function approach(now: Span, { scrollTop: top, clientHeight }: HTMLElement, moved: number): Span {
  const bottom = top + clientHeight
  if (now.bottom <= top || now.top >= bottom) return { top, bottom }
  const next = { top: Math.min(now.top, Math.max(0, top + Math.min(0, moved))), bottom: Math.max(now.bottom, bottom + Math.max(0, moved)) }
  if (next.bottom < bottom + least) next.bottom += piece
  else if (next.top > Math.max(0, top - least)) next.top -= piece
  if (next.top < top - most) next.top = top - least - piece
  if (next.bottom > bottom + most) next.bottom = bottom + least + piece
  return next
}
