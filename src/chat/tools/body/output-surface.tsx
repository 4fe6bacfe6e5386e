import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { mergeClassNames } from '../../../ui/class-names'
import { ScrollableOverlay } from '../../../ui/scrolling/scroll-area'
import { CornerControls } from '../../../ui/small-icon-button'

type ToolOutputSurfaceProps = {
  /** The name of the box for those who scroll it with the keyboard. */
  label: string
  maxHeightClass?: string
  className?: string
  /** While there is one, the box shows its end after each change of it, unless the reader has gone up. */
  followKey?: unknown
  /** For an output that tells its result in its last lines. */
  beginsAtEnd?: boolean
  /** Buttons that stay in the corner while the content scrolls. */
  controls?: ReactNode
  children: ReactNode
}

/** A box of limited height, so that no output takes over the transcript. */
export function ToolOutputSurface(props: ToolOutputSurfaceProps) {
  const { label, maxHeightClass = 'max-h-[60vh]', className, followKey, beginsAtEnd = false, controls, children } = props
  const scroller = useRef<HTMLDivElement>(null)
  const follow = useRef({ isOn: true, top: 0, wasFollowing: beginsAtEnd })

  useLayoutEffect(() => {
    const box = scroller.current
    const { isOn, wasFollowing } = follow.current
    const isFollowing = followKey !== undefined
    // The last of the text comes together with the end of the stream.
    if (box && isOn && (isFollowing || wasFollowing)) box.scrollTop = box.scrollHeight
    follow.current = { isOn: isOn || !isFollowing, top: isFollowing ? (box?.scrollTop ?? 0) : 0, wasFollowing: isFollowing }
  }, [followKey])

  const watchReader = followKey !== undefined && {
    onWheel: ({ deltaY }: { deltaY: number }) => {
      if (deltaY < 0 && follow.current.top > 0) follow.current.isOn = false
    },
    onScroll: () => {
      const { scrollTop, scrollHeight, clientHeight } = scroller.current!
      if (scrollHeight - scrollTop - clientHeight <= 2) follow.current.isOn = true
      else if (scrollTop < follow.current.top - 1) follow.current.isOn = false
      follow.current.top = scrollTop
    },
  }
  return (
    <div className="group/corner relative">
      <ScrollableOverlay
        ref={scroller}
        role="group"
        aria-label={label}
        tabIndex={0}
        data-scrollable="true"
        className={mergeClassNames('tool-output-surface -outline-offset-2', maxHeightClass, className)}
        fillContainer={false}
        disableHorizontal
        userIntentOnly
        observeMutations={followKey === undefined}
        {...watchReader}
      >
        {children}
      </ScrollableOverlay>
      {controls && <CornerControls>{controls}</CornerControls>}
    </div>
  )
}
