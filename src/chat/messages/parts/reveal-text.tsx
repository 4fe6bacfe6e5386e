/*
 * Plays a short entrance on a wrapper when it mounts or when `animate` turns true. The reading
 * direction is taken from the element itself, so the wipe, the slight shift and the mask all
 * mirror together. With reduced motion the content is simply there.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { isInRtlContext } from '../../../i18n/locales'
import { prefersReducedMotion } from '../../../ui/layout-transition'

/** Wipes a new row in, in the direction of reading. Nothing of it stays on the element afterwards. */
export function RevealText({ children, animate }: { children: ReactNode; animate: boolean }) {
  const ref = useRef<HTMLDivElement>(null)
  // A layout effect runs before the browser paints, so the row doesn't flash in full before it is
  // wiped in.
  useLayoutEffect(() => {
    const element = ref.current
    if (!element || !animate || prefersReducedMotion()) return undefined
    const isRtl = isInRtlContext(element)
    // The mask is 2.4 times as wide as the row. For a row of 100px it is 240px, opaque up to 108px
    // and clear from 144px, so one end covers the row fully and the other hides nearly all of it.
    const maskImage = `linear-gradient(to ${isRtl ? 'left' : 'right'}, #000 45%, transparent 60%)`
    const mask = { maskImage, maskSize: '240% 100%', maskRepeat: 'no-repeat' }
    // At 100% a left-to-right row lies under 140px to 240px of that mask and is hidden; at 0% it
    // lies under the first 100px and is opaque. Right to left the gradient is mirrored, so the two
    // positions swap.
    const [from, to] = isRtl ? ['0% 0%', '100% 0%'] : ['100% 0%', '0% 0%']
    const animation = element.animate(
      [
        { ...mask, opacity: 0, transform: `translateX(${isRtl ? 0.06 : -0.06}em)`, maskPosition: from },
        { ...mask, opacity: 1, transform: 'translateX(0)', maskPosition: to },
      ],
      { duration: 500, easing: 'cubic-bezier(0.22, 1, 0.36, 1)' },
    )
    // Ends the effect at once on unmount or when `animate` changes. A finished animation needs no
    // cleaning, as it has no fill.
    return () => animation.cancel()
  }, [animate])
  return <div ref={ref}>{children}</div>
}
