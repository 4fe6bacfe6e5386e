import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import type { ContextSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { useUIStore } from '../../shell/ui-store'

export type SectionProps = {
  sessionId: string
  /** The folder that the session works in. */
  directory: string
}

/** Shows a panel beside the chat. Undefined where there is none. */
export function useSurfaceOpener(mode: ContextSurfaceMode): (() => void) | undefined {
  const isOffered = useContextSurfaceViews(({ surfaces }) => surfaces[mode] !== undefined)
  const isMobile = useUIStore((state) => state.isMobile)
  if (!isOffered || isMobile) return undefined
  return () => {
    const directory = getChatDirectory()
    if (directory) useUIStore.getState().showContextSurface(directory, mode)
  }
}
