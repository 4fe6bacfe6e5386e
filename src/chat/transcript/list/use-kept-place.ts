import { useEffect, useLayoutEffect } from 'react'
import { registerPageHideFlush } from '../../../runtime/storage'
import { alignToAnchor } from '../scroll/anchor-alignment'
import { rememberPlace, type ReadingPlace } from '../scroll/reading-places'
import type { TranscriptScroller } from '../scroll/transcript-scroller'

/** Remembers where the reader leaves the session. To be called before the effect in which the scroller loses its elements. */
export function useKeptPlace(sessionId: string, scroller: TranscriptScroller): void {
  useLayoutEffect(() => {
    const keep = () => {
      const place = scroller.describePlace()
      if (place !== undefined) rememberPlace(sessionId, place)
    }
    const stopWatching = registerPageHideFlush(keep)
    // Another window beside this one opens at the same place.
    window.addEventListener('blur', keep)
    return () => {
      stopWatching()
      window.removeEventListener('blur', keep)
      keep()
    }
  }, [sessionId, scroller])
}

/** Holds on to the place at which the session was opened while the rows around it are drawn. */
export function useHoldOpeningPlace(
  place: ReadingPlace | null,
  scroller: TranscriptScroller,
  drawer: { update(urgency: 'now'): void },
): void {
  useEffect(() => {
    if (!place) return
    void alignToAnchor(scroller, () => {
      const hasMoved = scroller.returnTo(place)
      drawer.update('now')
      return hasMoved === null ? 'missing' : hasMoved ? 'moved' : 'aligned'
    })
  }, [place, scroller, drawer])
}
