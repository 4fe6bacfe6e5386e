import { useSyncExternalStore } from 'react'
import { isSeen } from '../../ui/in-sight'
import { rectOfRange, watchLayout } from './anchored-layer'

const watchNothing = () => () => {}

/** Whether some of the selected text can be seen. Whoever has closed or scrolled it away means something else by the next key. */
export function useInSight(range: Range | undefined | null): boolean {
  return useSyncExternalStore(range ? watchLayout : watchNothing, () => !!range && isRangeSeen(range))
}

/** A page lies over the chat, and in narrow windows a panel. What floats above its words goes with them, and comes back. */
export function useIsCovered(range: Range | undefined): boolean {
  return useSyncExternalStore(range ? watchLayout : watchNothing, () => !!range?.startContainer.parentElement?.closest('[inert]'))
}

function isRangeSeen(range: Range): boolean {
  const rect = rectOfRange(range)
  // Words that were drawn anew are selected again. Lines of a long change that are scrolled away leave the page.
  if (!rect) return getSelection()?.isCollapsed === false
  const root = range.startContainer.getRootNode()
  const around = root instanceof ShadowRoot ? root.host : range.commonAncestorContainer
  return isSeen(around instanceof Element ? around : around.parentElement!, rect)
}
