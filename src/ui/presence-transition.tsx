/*
 * Plays short browser animations on a wrapper as it comes and goes. Each change of presence
 * cancels the running ones and starts new ones, and only when the way out has finished may
 * `AnimatePresence` remove the element.
 */
import { usePresence } from 'motion/react'
import { type ComponentProps, useEffectEvent, useLayoutEffect, useRef } from 'react'

const easing = 'cubic-bezier(0.2, 0, 0, 1)'
const away = 'translateY(6px) scale(0.99)'

/** Fades its content in; below an `AnimatePresence` also out. What is leaving takes neither clicks nor keys. */
export function PresenceTransition(props: ComponentProps<'div'>) {
  const ref = useRef<HTMLDivElement>(null)
  const [isPresent, safeToRemove] = usePresence()
  const remove = useEffectEvent(() => safeToRemove?.())

  useLayoutEffect(() => {
    const animations = ref.current ? animate(ref.current, isPresent) : []
    const finished = Promise.all(animations.map((animation) => animation.finished))
    finished.then(
      () => isPresent || remove(),
      () => {},
    )
    // Cancelling rejects `finished`, which the empty handler above swallows. Content that comes
    // back halfway out is therefore not removed.
    return () => animations.forEach((animation) => animation.cancel())
  }, [isPresent])

  return <div ref={ref} inert={!isPresent} {...props} />
}

function animate(element: HTMLElement, isEntering: boolean): Animation[] {
  // The way out plays the same frames backwards, and `forwards` holds the last one so that nothing
  // flashes up before the removal.
  const timing: KeyframeAnimationOptions = isEntering
    ? { duration: 160, easing }
    : { duration: 120, easing, direction: 'reverse', fill: 'forwards' }
  const isMoved = !matchMedia('(prefers-reduced-motion: reduce)').matches
  // With reduced motion and no child element the list is empty; `Promise.all` then resolves
  // without waiting, and removal still happens.
  return [
    isMoved ? element.animate({ transform: [away, 'none'] }, timing) : undefined,
    element.firstElementChild?.animate({ opacity: [0, 1] }, timing),
  ].filter((animation) => animation !== undefined)
}
