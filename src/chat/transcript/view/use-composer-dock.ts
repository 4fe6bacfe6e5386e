import { useLayoutEffect, useRef, type RefObject } from 'react'
import { layoutTransitionEasing, layoutTransitionMs, prefersReducedMotion } from '../../../ui/layout-transition'

/** "floating": over the end of the transcript. "centred": on the screen of a new session. */
export type DockPlace = 'floating' | 'centred' | 'expanded'

/** Tells the column how much room the floating composer takes, and lets it glide down when a draft has been sent. */
export function useComposerDock(dockRef: RefObject<HTMLElement | null>, place: DockPlace, wasDraftSent: boolean): void {
  useLayoutEffect(() => {
    const dock = dockRef.current
    if (!dock || place !== 'floating') return undefined
    const publish = () => {
      const suggestion = dock.querySelector<HTMLElement>('[data-suggestion]')
      dock.parentElement?.style.setProperty('--chat-composer-inset', `${dock.offsetHeight}px`)
      // With the line that parts it from the rest.
      dock.parentElement?.style.setProperty('--chat-suggestion-height', `${suggestion ? suggestion.offsetHeight + 1 : 0}px`)
    }
    publish()
    const observer = new ResizeObserver(publish)
    observer.observe(dock)
    return () => observer.disconnect()
  }, [dockRef, place])

  const centredPlace = useRef<DOMRect | null>(null)
  useLayoutEffect(() => {
    const dock = dockRef.current
    const from = centredPlace.current
    centredPlace.current = dock && place === 'centred' ? dock.getBoundingClientRect() : null
    if (!dock || from === null || place !== 'floating' || !wasDraftSent || prefersReducedMotion()) return
    // The work status has come in beside it.
    const to = dock.getBoundingClientRect()
    const way = `${from.x + from.width / 2 - to.x - to.width / 2}px ${from.y - to.y}px`
    dock.animate({ translate: [way, '0 0'] }, { duration: layoutTransitionMs, easing: layoutTransitionEasing })
  })
}
