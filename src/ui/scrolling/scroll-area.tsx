import { useRef, type ComponentProps, type CSSProperties, type ElementType, type Ref } from 'react'
import { mergeClassNames } from '../class-names'
import { OverlayScrollbar } from './overlay-scrollbar'
import { ScrollShadow } from './scroll-shadow'
import { useSharedRef } from '../shared-ref'

export type ScrollableOverlayOptions = {
  /** Classes of the frame around the scroll element: its size belongs here. */
  outerClassName?: string
  scrollbarClassName?: string
  minThumbSize?: number
  hideDelayMs?: number
  disableHorizontal?: boolean
  /** Measure when children come and go. Switch it off beside text that streams in. */
  observeMutations?: boolean
  /** The scrollbars stay hidden while only the program scrolls. */
  userIntentOnly?: boolean
  /** Pixels at the top that something else covers: the scrollbar begins below. */
  verticalTrackStart?: number
  /** False: the scroll element is as high as its content, up to the frame's maximum height. */
  fillContainer?: boolean
  /** Scrolling past the end moves nothing around it. */
  preventOverscroll?: boolean
  /** Edges fade where there is more to see. */
  useScrollShadow?: boolean
  scrollShadowSize?: number
  hideTopScrollShadow?: boolean
  hideBottomScrollShadow?: boolean
}

type ScrollableOverlayProps<Tag extends ElementType> = Omit<
  ComponentProps<Tag>,
  keyof ScrollableOverlayOptions | 'as' | 'className' | 'style'
> &
  ScrollableOverlayOptions & {
    /** What the scroll element is: a `div`, unless a text area or a list of a headless widget scrolls by itself. */
    as?: Tag
    className?: string
    style?: CSSProperties
  }

/** A container with the application's own scrollbars. The reference and all other properties go to the element that scrolls. */
export function ScrollableOverlay<Tag extends ElementType = 'div'>(props: ScrollableOverlayProps<Tag>) {
  const { as, ref, className, outerClassName, scrollbarClassName, fillContainer = true, preventOverscroll = false, ...more } = props
  const {
    minThumbSize,
    hideDelayMs,
    disableHorizontal = false,
    observeMutations = true,
    userIntentOnly,
    verticalTrackStart,
    ...others
  } = more
  const { useScrollShadow: hasShadow = false, scrollShadowSize, hideTopScrollShadow, hideBottomScrollShadow, ...elementProps } = others
  const containerRef = useRef<HTMLElement>(null)
  const Element: ElementType = hasShadow ? ScrollShadow : (as ?? 'div')
  const shadowProps = hasShadow && {
    as,
    size: scrollShadowSize,
    hideTopShadow: hideTopScrollShadow,
    hideBottomShadow: hideBottomScrollShadow,
    observeMutations,
  }
  return (
    <div className={mergeClassNames('overlay-scrollbar-wrapper', preventOverscroll && 'overscroll-none', outerClassName)}>
      <Element
        ref={useSharedRef(containerRef, ref as Ref<HTMLElement>)}
        className={mergeClassNames(
          'overlay-scrollbar-target overlay-scrollbar-container min-h-0',
          disableHorizontal ? 'overflow-x-hidden overflow-y-auto' : 'overflow-auto',
          fillContainer && 'flex-1',
          preventOverscroll && 'overscroll-none',
          className,
        )}
        {...shadowProps}
        {...elementProps}
      />
      <OverlayScrollbar
        containerRef={containerRef}
        className={scrollbarClassName}
        {...{ minThumbSize, hideDelayMs, disableHorizontal, observeMutations, userIntentOnly, verticalTrackStart }}
      />
    </div>
  )
}
