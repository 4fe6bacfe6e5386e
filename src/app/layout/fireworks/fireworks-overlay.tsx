/*
 * Draws bursts of sparks as plain elements and hands their places, colours and times to the style
 * sheet as CSS variables; no movement is computed here. Each burst takes its sparks from one
 * shared table of directions, which its radius scales to pixels. Once `isActive` turns false
 * nothing is drawn, and an effect reports the end to the caller.
 */
import { useEffect, useRef, type CSSProperties } from 'react'
import { mergeClassNames } from '../../../ui/class-names'
import './fireworks.css'

type Burst = {
  /**
   * Part of the React key, so it has to be unique within the list.
   */
  id: string
  /** Milliseconds after the start. */
  delay: number
  /** Percent of the overlay. */
  x: number
  y: number
  /**
   * Written with its two dashes, because it goes into `var(...)` as it is.
   */
  colorVar: `--${string}`
  /** Pixels that its sparks fly. */
  radius: number
}

/**
 * The last one starts at 1800 ms. With the default 900 ms of a burst and at most 60 ms of a
 * spark's own delay that adds up to 2760 ms, which fits into the 3400 ms that `useFireworks` stays
 * active by default.
 */
const defaultBursts: readonly Burst[] = [
  { id: 'first', delay: 0, x: 32, y: 36, colorVar: '--primary-base', radius: 110 },
  { id: 'second', delay: 350, x: 66, y: 28, colorVar: '--status-success', radius: 130 },
  { id: 'third', delay: 800, x: 50, y: 46, colorVar: '--status-info', radius: 150 },
  { id: 'fourth', delay: 1300, x: 24, y: 24, colorVar: '--status-success', radius: 100 },
  { id: 'last', delay: 1800, x: 74, y: 42, colorVar: '--primary-base', radius: 140 },
]

const sparkCount = 14
/**
 * Directions of length 1, spread evenly over the circle and computed once. Of 14 sparks, index 7
 * has the angle π, so x is -1 and y about 0; its delay is (7 % 3) * 30 = 30 ms.
 */
const sparks = Array.from({ length: sparkCount }, (_, index) => {
  const angle = (index / sparkCount) * 2 * Math.PI
  return { x: Math.cos(angle), y: Math.sin(angle), delay: (index % 3) * 30 }
})

type FireworksOverlayProps = {
  isActive: boolean
  /**
   * Another number changes the key of each burst, so React builds new elements and their
   * animations start over.
   */
  burstKey?: number
  /** Of each burst. */
  durationMs?: number
  bursts?: readonly Burst[]
  className?: string
  onComplete?: () => void
}

export function FireworksOverlay(props: FireworksOverlayProps) {
  const { isActive, burstKey = 0, durationMs = 900, bursts = defaultBursts, className, onComplete } = props
  const wasActive = useRef(false)
  useEffect(() => {
    // Only the change from active to inactive counts. A first render that is inactive reports
    // nothing, nor does an unmount while active.
    if (wasActive.current && !isActive) onComplete?.()
    wasActive.current = isActive
  }, [isActive, onComplete])
  if (!isActive) return null
  return (
    <div aria-hidden="true" data-burst-key={burstKey} className={mergeClassNames('fireworks-overlay pointer-events-none', className)}>
      {bursts.map(({ id, delay, x, y, colorVar, radius }) => (
        <div
          key={`${id}:${burstKey}`}
          className="firework-burst"
          style={
            {
              '--burst-delay': `${delay}ms`,
              '--burst-x': `${x}%`,
              '--burst-y': `${y}%`,
              '--firework-color': `var(${colorVar})`,
              '--firework-duration': `${durationMs}ms`,
            } as CSSProperties
          }
        >
          {sparks.map((spark, index) => (
            <span
              key={index}
              className="firework-particle"
              style={
                {
                  '--translate-x': `${Math.round(spark.x * radius)}px`,
                  '--translate-y': `${Math.round(spark.y * radius)}px`,
                  '--particle-delay': `${spark.delay}ms`,
                  color: `var(${colorVar})`,
                } as CSSProperties
              }
            />
          ))}
        </div>
      ))}
    </div>
  )
}
