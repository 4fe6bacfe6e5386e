import { type ComponentProps, useLayoutEffect, useRef, useState } from 'react'
import { mergeClassNames } from '../../../ui/class-names'
import { prefersReducedMotion } from '../../../ui/layout-transition'

export const foldTiming = { duration: 180, easing: 'cubic-bezier(0.16, 1, 0.3, 1)' }

export type CollapsibleBlockProps = ComponentProps<'div'> & {
  expanded: boolean
  /** A block that appears closed is seen closing. */
  animateOnMount?: boolean
  /** Told before the block closes. It may do that at once by calling `close`, and then answers how to undo what it began. */
  closeInPlace?(block: HTMLElement, close: () => void): (() => void) | null
}

/** Opens and closes by its height. Its content exists only while it can be seen. */
export function CollapsibleBlock({ expanded, animateOnMount = false, closeInPlace, className, children, ...props }: CollapsibleBlockProps) {
  const ref = useRef<HTMLDivElement>(null)
  const [hasContent, setHasContent] = useState(expanded || animateOnMount)
  const wasExpanded = useRef(expanded || animateOnMount)
  if (expanded && !hasContent) setHasContent(true)

  useLayoutEffect(() => {
    const block = ref.current
    const hasChanged = wasExpanded.current !== expanded
    wasExpanded.current = expanded
    if (!block) return undefined
    const finish = () => {
      block.style.height = expanded ? '' : '0'
      block.style.overflow = expanded ? '' : 'hidden'
      if (!expanded) setHasContent(false)
    }
    if (!hasChanged) return finish()
    const undo = expanded ? null : closeInPlace?.(block, finish)
    if (undo) return undo
    if (prefersReducedMotion()) return finish()

    const frames = [
      { height: '0px', opacity: 0 },
      { height: `${block.scrollHeight}px`, opacity: 1 },
    ]
    block.style.overflow = 'hidden'
    const animation = block.animate(expanded ? frames : frames.toReversed(), foldTiming)
    animation.addEventListener('finish', finish)
    return () => animation.cancel()
  }, [expanded, closeInPlace])

  return (
    <div ref={ref} inert={!expanded} aria-hidden={!expanded} className={mergeClassNames('[overflow-anchor:none]', className)} {...props}>
      {hasContent && children}
    </div>
  )
}
