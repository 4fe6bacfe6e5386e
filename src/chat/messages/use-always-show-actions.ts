import { useSyncExternalStore } from 'react'
import { followMediaQueries } from '../../runtime/media-queries'
import { useUIStore } from '../../shell/ui-store'

const noHover = '(hover: none)'
const subscribe = (wake: () => void) => followMediaQueries([noHover], wake, [])

/** Where nothing can hover, what would appear on hovering is always there. */
export function useAlwaysShowActions(): boolean {
  const isMobile = useUIStore((state) => state.isMobile)
  return useSyncExternalStore(subscribe, () => matchMedia(noHover).matches) || isMobile
}
