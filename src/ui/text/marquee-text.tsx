import { type ComponentProps, useEffect, useRef } from 'react'
import { mergeClassNames } from '../class-names'
import { useTextOverflow } from './use-text-overflow'

const pixelsPerSecond = 110
const leastOverflow = 8

/** One line that is cut at its end. While active, a longer one moves to and fro so that all of it can be read. */
export function MarqueeText({ text, isActive, className, ...props }: ComponentProps<'span'> & { text: string; isActive: boolean }) {
  const ref = useRef<HTMLSpanElement>(null)
  const overflow = useTextOverflow(ref, text, isActive)
  const isMoving = overflow > leastOverflow && !matchMedia('(prefers-reduced-motion: reduce)').matches

  useEffect(() => {
    const line = ref.current?.firstElementChild
    if (!isMoving || !line) return
    const end = `${line.matches(':dir(rtl)') ? overflow : -overflow}px`
    // The text rests at both ends for as long as it moves.
    const duration = 2000 * Math.max(0.6, overflow / pixelsPerSecond)
    const animation = line.animate(
      { translate: ['0', '0', end, end], offset: [0, 0.25, 0.75, 1] },
      { duration, direction: 'alternate', iterations: Infinity },
    )
    return () => animation.cancel()
  }, [isMoving, overflow])

  return (
    <span ref={ref} className={mergeClassNames('min-w-0 truncate', isMoving && 'text-clip', className)} {...props}>
      <span className={isMoving ? 'inline-block' : undefined}>{text}</span>
    </span>
  )
}
