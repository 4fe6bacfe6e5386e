import { useEffect, useMemo } from 'react'
import { isMobileSurface } from '../../../runtime/surface'
import { useSyncContext } from '../../../sync/sync-context'
import { createHistoryPager, type HistoryPager } from './history-pager'
import type { TranscriptScroller } from './transcript-scroller'

/** In heights of the view. Early enough for the next page to be there before the reader is. */
const nearTop = 4

/** Loads older messages as the reader nears the top, and while those at hand do not fill the view. */
export function useHistoryPaging(sessionID: string, directory: string, scroller: TranscriptScroller, messageCount: number): HistoryPager {
  const { messageLoader } = useSyncContext()
  const pager = useMemo(() => {
    const target = { directory, sessionID }
    return createHistoryPager({ getSnapshot: () => messageLoader.getSnapshot(target), loadOlder: () => messageLoader.loadOlder(target) })
  }, [messageLoader, directory, sessionID])

  // On a phone, rows that arrive above would end the swing of the finger. There the button loads them.
  useEffect(() => {
    if (isMobileSurface()) return undefined
    return scroller.on('read-back', () => {
      if (scroller.isNearStart(nearTop)) pager.loadAhead()
    })
  }, [scroller, pager])

  useEffect(() => {
    if (isMobileSurface()) return undefined
    const frame = requestAnimationFrame(() => {
      const { node } = scroller.state.getState()
      if (node && node.clientHeight > 0 && node.scrollHeight <= node.clientHeight + 1) pager.loadAhead()
    })
    return () => cancelAnimationFrame(frame)
  }, [scroller, pager, messageCount])
  return pager
}
