import { useSyncExternalStore } from 'react'
import { isSeen } from '../../ui/in-sight'
import { rectOfRange, watchLayout } from './anchored-layer'

const watchNothing = () => () => {}

/** Whether some of the selected text can be seen. Whoever has closed or scrolled it away means something else by the next key. */
export function useInSight(range: Range | undefined | null): boolean {
  return useSyncExternalStore(range ? watchLayout : watchNothing, () => !!range && isRangeSeen(range))
}

function isRangeSeen(range: Range): boolean {
  const rect = rectOfRange(range)
  // Words that are being drawn anew will be selected again.
  if (!rect) return true
  const root = range.startContainer.getRootNode()
  const around = root instanceof ShadowRoot ? root.host : range.commonAncestorContainer
  return isSeen(around instanceof Element ? around : around.parentElement!, rect)
}
