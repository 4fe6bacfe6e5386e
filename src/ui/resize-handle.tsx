import { useEffect, useRef, type KeyboardEvent, type PointerEvent } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { mergeClassNames } from './class-names'

type ResizeHandleProps = {
  label: string
  /** The side on which the handle lies in the element that it resizes. */
  edge: 'start' | 'end' | 'top'
  size: number
  least: number
  /** How large it may get. Asked when a movement begins, for it may depend on the window. */
  most: () => number
  /** Follows the pointer, many times a second: for styles, not for stores. */
  onMove: (size: number) => void
  /** The movement is over; the size is worth keeping. */
  onEnd: (size: number) => void
  /** A double click. */
  onReset?: () => void
  className?: string
}

type Movement = { pointerId: number; start: number; startSize: number; size: number; most: number }

const keyStep = 24

/** A line of 3 px that can be taken a little beside it, too. */
const edgeClasses = {
  start: 'inset-y-0 start-0 w-[3px] cursor-col-resize before:inset-y-0 before:-inset-x-1',
  end: 'inset-y-0 end-0 w-[3px] cursor-col-resize before:inset-y-0 before:-inset-x-1',
  top: 'inset-x-0 top-0 h-[3px] cursor-row-resize before:inset-x-0 before:-inset-y-1',
}

/** The edge between two areas, moved with the pointer or the arrow keys. */
export function ResizeHandle(props: ResizeHandleProps) {
  const { label, edge, size, least, most, onMove, onEnd, onReset, className } = props
  const { direction } = useI18n()
  const movementRef = useRef<Movement | null>(null)
  const isVertical = edge !== 'top'
  /** Which way along the screen makes it larger. */
  const sign = edge === 'end' ? (direction === 'rtl' ? -1 : 1) : edge === 'start' ? (direction === 'rtl' ? 1 : -1) : -1
  const limit = (value: number, upper: number) => Math.round(Math.min(Math.max(upper, least), Math.max(least, value)))
  const placeOf = (event: PointerEvent) => (isVertical ? event.clientX : event.clientY)
  /** A narrow window may show less than the size that is kept. */
  const measure = (handle: HTMLElement) => {
    const { width, height } = handle.parentElement!.getBoundingClientRect()
    return Math.round(isVertical ? width : height)
  }

  const start = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    try {
      event.currentTarget.setPointerCapture(event.pointerId)
    } catch {
      // Without it the movement ends where the pointer leaves the handle.
    }
    const startSize = measure(event.currentTarget)
    movementRef.current = { pointerId: event.pointerId, start: placeOf(event), startSize, size: startSize, most: most() }
    document.documentElement.classList.add('mv-resizing')
  }
  const move = (event: PointerEvent) => {
    const movement = movementRef.current
    if (movement?.pointerId !== event.pointerId) return
    const next = limit(movement.startSize + sign * (placeOf(event) - movement.start), movement.most)
    if (next === movement.size) return
    movement.size = next
    onMove(next)
  }
  const end = (event: PointerEvent) => {
    const movement = movementRef.current
    if (movement?.pointerId !== event.pointerId) return
    movementRef.current = null
    document.documentElement.classList.remove('mv-resizing')
    if (movement.size !== movement.startSize) onEnd(movement.size)
  }
  useEffect(() => () => document.documentElement.classList.remove('mv-resizing'), [])

  const handleKeys = (event: KeyboardEvent<HTMLElement>) => {
    if (event.altKey || event.ctrlKey || event.metaKey) return
    const [less, more] = isVertical ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
    const upper = most()
    const shown = measure(event.currentTarget)
    const sizes: Record<string, number> = { [less!]: shown - sign * keyStep, [more!]: shown + sign * keyStep, Home: least, End: upper }
    const next = sizes[event.key]
    if (next === undefined) return
    event.preventDefault()
    onEnd(limit(next, upper))
  }

  return (
    <div
      role="separator"
      tabIndex={0}
      aria-label={label}
      aria-orientation={isVertical ? 'vertical' : 'horizontal'}
      aria-valuenow={size}
      aria-valuemin={least}
      aria-valuemax={Math.max(size, 10_000)}
      className={mergeClassNames(
        'mv-resize-handle absolute z-10 touch-none outline-none before:absolute',
        'hover:bg-border-strong focus-visible:bg-focus active:bg-primary',
        edgeClasses[edge],
        className,
      )}
      onPointerDown={start}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onDoubleClick={onReset}
      onKeyDown={handleKeys}
    />
  )
}
