import { useEffect } from 'react'

/** Only areas inside the page scroll. A browser that brings a field into view may move the page itself: it is put back. */
export function useRootScrollLock(): void {
  useEffect(() => {
    const roots = [document.documentElement, document.body, document.getElementById('root')]
    const putBack = () => {
      for (const root of roots) {
        if (root && (root.scrollTop !== 0 || root.scrollLeft !== 0)) root.scrollTo({ top: 0, left: 0, behavior: 'instant' })
      }
    }
    const onScroll = ({ target }: Event) => {
      if (target === document || roots.includes(target as HTMLElement)) putBack()
    }
    putBack()
    document.addEventListener('scroll', onScroll, { capture: true, passive: true })
    return () => document.removeEventListener('scroll', onScroll, { capture: true })
  }, [])
}
