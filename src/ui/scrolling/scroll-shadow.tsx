import { useLayoutEffect, useRef, type ComponentProps, type CSSProperties, type ElementType, type Ref, type RefObject } from 'react'
import { cancelLayoutTransitionWait, isLayoutTransitionActive, whenLayoutTransitionEnds } from '../layout-transition'
import './scroll-area.css'
import { useSharedRef } from '../shared-ref'

type Side = 'top' | 'bottom' | 'left' | 'right'
type Orientation = 'vertical' | 'horizontal'

/** Where there is more to see than shows. */
export type ScrollShadowVisibility = Side | 'both' | 'none'

export type ScrollShadowOptions = {
  orientation?: Orientation
  /** Pixels that may be scrolled away before an edge fades. */
  offset?: number
  isEnabled?: boolean
  hideTopShadow?: boolean
  hideBottomShadow?: boolean
  /** Look again whenever something inside changes. Switch it off where text streams in. */
  observeMutations?: boolean
  onVisibilityChange?: (visibility: ScrollShadowVisibility) => void
}

const sides: Record<Orientation, [start: Side, end: Side]> = { vertical: ['top', 'bottom'], horizontal: ['left', 'right'] }

/** Pixels of content beyond the top or left edge, and beyond the opposite one. */
function readHiddenContent(element: HTMLElement, orientation: Orientation): [start: number, end: number] {
  if (orientation === 'vertical') {
    return [element.scrollTop, element.scrollHeight - element.clientHeight - element.scrollTop]
  }
  const hidden = element.scrollWidth - element.clientWidth
  // From right to left the scroll position counts from 0 down, so the content lies beyond the left edge at first.
  const start = getComputedStyle(element).direction === 'rtl' ? hidden + element.scrollLeft : element.scrollLeft
  return [start, hidden - start]
}

/** Marks on a scroll container at which edges it can scroll on; the style sheet fades those. */
export function useScrollShadow(ref: RefObject<HTMLElement | null>, options: ScrollShadowOptions): void {
  const { orientation = 'vertical', offset = 0, isEnabled = true, hideTopShadow = false, hideBottomShadow = false } = options
  const { observeMutations = true, onVisibilityChange } = options
  const callbackRef = useRef(onVisibilityChange)
  const reportedRef = useRef<ScrollShadowVisibility>('none')

  useLayoutEffect(() => {
    callbackRef.current = onVisibilityChange
  })

  useLayoutEffect(() => {
    const element = ref.current
    if (!element) return
    const [start, end] = sides[orientation]
    const mark = (side: Side, isShown: boolean) => element.toggleAttribute(`data-shadow-${side}`, isShown)
    const clear = () => {
      mark(start, false)
      mark(end, false)
    }
    if (!isEnabled) return clear()

    const compute = () => {
      const [beforeStart, beyondEnd] = readHiddenContent(element, orientation)
      const isVertical = orientation === 'vertical'
      const atStart = beforeStart > offset + 1 && !(isVertical && hideTopShadow)
      const atEnd = beyondEnd > offset + 1 && !(isVertical && hideBottomShadow)
      mark(start, atStart)
      mark(end, atEnd)
      const visibility = atStart && atEnd ? 'both' : atStart ? start : atEnd ? end : 'none'
      if (visibility === reportedRef.current) return
      reportedRef.current = visibility
      callbackRef.current?.(visibility)
    }

    let frame = 0
    const computeInNextFrame = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        compute()
      })
    }
    const schedule = () => {
      if (isLayoutTransitionActive()) whenLayoutTransitionEnds(computeInNextFrame)
      else computeInNextFrame()
    }

    const sizes = new ResizeObserver(schedule)
    const content = new MutationObserver(schedule)
    compute()
    element.addEventListener('scroll', compute, { passive: true })
    sizes.observe(element)
    if (observeMutations) content.observe(element, { childList: true, subtree: true, characterData: true })
    return () => {
      cancelAnimationFrame(frame)
      cancelLayoutTransitionWait(computeInNextFrame)
      element.removeEventListener('scroll', compute)
      sizes.disconnect()
      content.disconnect()
      clear()
    }
  }, [ref, orientation, offset, isEnabled, hideTopShadow, hideBottomShadow, observeMutations])
}

type ScrollShadowProps<Tag extends ElementType> = Omit<ComponentProps<Tag>, keyof ScrollShadowOptions | 'as' | 'size' | 'style'> &
  ScrollShadowOptions & {
    as?: Tag
    /** Length of the fading edge in pixels. */
    size?: number
    style?: CSSProperties
  }

/** A scroll container whose edges fade where it can scroll on. */
export function ScrollShadow<Tag extends ElementType = 'div'>(props: ScrollShadowProps<Tag>) {
  const { as, ref, size = 48, style, orientation = 'vertical', offset, isEnabled, hideTopShadow, hideBottomShadow, ...rest } = props
  const { observeMutations, onVisibilityChange, ...elementProps } = rest
  const Element: ElementType = as ?? 'div'
  const ownRef = useRef<HTMLElement>(null)
  useScrollShadow(ownRef, { orientation, offset, isEnabled, hideTopShadow, hideBottomShadow, observeMutations, onVisibilityChange })
  return (
    <Element
      ref={useSharedRef(ownRef, ref as Ref<HTMLElement>)}
      data-orientation={orientation}
      data-scroll-shadow
      style={{ '--scroll-shadow-size': `${size}px`, ...style }}
      {...elementProps}
    />
  )
}
