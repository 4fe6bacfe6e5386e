import { useLayoutEffect, useRef } from 'react'
import { showReadLine } from './read-line'

/** Begins at a line of the text, once that is drawn. */
export function useSoughtLine(area: HTMLElement | null, text: string, line: number | undefined): void {
  const sought = useRef(line)
  useLayoutEffect(() => {
    // Where a document was closed Firefox has scrolled it already, as far as it is drawn by now.
    if (sought.current) area?.scrollTo(0, 0)
  }, [area])
  useLayoutEffect(() => {
    if (!area || !sought.current) return
    const seek = () => {
      // Whoever has scrolled meanwhile reads elsewhere.
      if (!sought.current || (area.scrollTop === 0 && !showReadLine(area, text, sought.current))) return
      sought.current = undefined
      observer.disconnect()
    }
    const observer = new MutationObserver(seek)
    observer.observe(area, { childList: true, subtree: true })
    seek()
    return () => observer.disconnect()
  }, [area, text])
}
