import { type ComponentProps, type ReactNode, useLayoutEffect, useRef } from 'react'
import { useExpandedInput } from '../../sessions/chat-scope'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { useAvailablePopoverHeight } from '../../ui/popups/popover-sizing'
import { PresenceTransition } from '../../ui/presence-transition'

type ComposerFloatingPanelProps = Omit<ComponentProps<'div'>, 'ref' | 'className' | 'aria-label'> & {
  header: ReactNode
  /** Only the header shows. */
  compact?: boolean
  ariaLabel?: string
}

/** Where the dots of its steps don't fit beside the title, they and what follows get a line of their own. */
const headerClasses = 'flex shrink-0 items-center gap-x-1 px-1.5 has-[[role=tablist]]:flex-wrap'

/**
 * In a window as low as that of a page enlarged four times, or of a phone held sideways, nothing fits above the composer. Only its
 * last row stays free, with the button that stops the agent.
 */
const lowWindowClasses = '[@media(max-height:26rem)]:bottom-10'

/** For what is between the panel and that in it which scrolls. In a low window, and with very large text, the panel scrolls as a whole. */
export const panelColumnClasses = 'flex min-h-0 flex-col @max-[13rem]:shrink-0 [@media(max-height:26rem)]:shrink-0'

/**
 * A card above the composer, which scrolls where it finds too little room. It tells the chat how much it takes, so that the
 * transcript keeps clear of it.
 */
export function ComposerFloatingPanel({ header, compact = false, ariaLabel, children, ...props }: ComposerFloatingPanelProps) {
  const ref = useRef<HTMLDivElement>(null)
  const floats = usePanelFloats()
  useLayoutEffect(() => (ref.current ? enterPanel(ref.current, floats) : undefined), [floats])
  const maxHeight = useAvailablePopoverHeight(ref, floats, Infinity)
  const place = floats ? `absolute inset-x-0 bottom-full z-20 ${compact ? '' : lowWindowClasses}` : 'shrink-0'
  return (
    <div ref={ref} aria-label={ariaLabel} data-composer-panel="" className={`${place} mb-2 rounded-xl outline-none`} {...props}>
      <PresenceTransition className="origin-bottom">
        <div
          style={{ maxHeight }}
          className="@container flex flex-col overflow-x-hidden overflow-y-auto overscroll-contain rounded-xl border border-border-strong bg-elevated text-elevated-foreground"
        >
          <div className={mergeClassNames(headerClasses, compact ? 'min-h-8' : 'py-1.5')}>{header}</div>
          {children}
        </div>
      </PresenceTransition>
    </div>
  )
}

/** A composer that fills the chat has nothing above it to float over, so it makes room. */
export function usePanelFloats(): boolean {
  const isMobile = useUIStore((state) => state.isMobile)
  return !useExpandedInput().expanded || isMobile
}

const clearanceProperty = '--chat-floating-panel-clearance'

/** By the element that bounds a composer: the height that each of its panels takes above it. */
const clearances = new WeakMap<HTMLElement, Map<HTMLElement, number>>()

/**
 * Tells the chat around it of the panel, by an attribute and by the room it takes. Styles that looked for the panel themselves, with
 * `:has()`, would make the browser style the whole chat anew with every word that streams into it. Answers how to leave again.
 */
function enterPanel(panel: HTMLElement, floats: boolean): (() => void) | undefined {
  const bound = panel.closest<HTMLElement>('[data-composer-bound]')
  if (!bound) return undefined
  const heights = clearances.get(bound) ?? new Map<HTMLElement, number>()
  clearances.set(bound, heights)

  const publish = () => {
    bound.toggleAttribute('data-has-composer-panel', heights.size > 0)
    const tallest = Math.max(0, ...heights.values())
    if (tallest === 0) bound.style.removeProperty(clearanceProperty)
    else bound.style.setProperty(clearanceProperty, `${tallest}px`)
  }
  const measure = () => {
    const { height } = panel.getBoundingClientRect()
    heights.set(panel, floats ? Math.ceil(height + (parseFloat(getComputedStyle(panel).marginBottom) || 0)) : 0)
    publish()
  }
  // What the new room changes in the transcript belongs to the next frame.
  let frame = 0
  const observer = new ResizeObserver(() => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(measure)
  })
  measure()
  if (floats) observer.observe(panel, { box: 'border-box' })
  return () => {
    observer.disconnect()
    cancelAnimationFrame(frame)
    heights.delete(panel)
    publish()
  }
}
