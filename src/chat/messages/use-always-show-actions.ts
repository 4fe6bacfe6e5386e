import { useSyncExternalStore } from 'react'
import { followMediaQueries } from '../../runtime/media-queries'
import { useUIStore } from '../../shell/ui-store'

const noHover = '(hover: none)'
const subscribe = (wake: () => void) => followMediaQueries([noHover], wake, [])

/** Every message asks, several times: the query is parsed once. */
let noHoverList: MediaQueryList | undefined
const hasNoHover = () => (noHoverList ??= matchMedia(noHover)).matches

/** Where nothing can hover, what would appear on hovering is always there. */
export function useAlwaysShowActions(): boolean {
  const isMobile = useUIStore((state) => state.isMobile)
  return useSyncExternalStore(subscribe, hasNoHover) || isMobile
}
