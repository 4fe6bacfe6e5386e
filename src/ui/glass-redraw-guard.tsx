import { useLayoutEffect } from 'react'

let mountedGuards = 0

/** While one is on the page, the style sheet keeps translucent surfaces on layers of their own. */
export function GlassRedrawGuard() {
  useLayoutEffect(() => {
    mountedGuards += 1
    document.documentElement.setAttribute('data-glass-redraw-guard', '')
    return () => {
      mountedGuards -= 1
      if (mountedGuards === 0) document.documentElement.removeAttribute('data-glass-redraw-guard')
    }
  }, [])
  return null
}
