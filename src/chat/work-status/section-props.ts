import { getChatDirectory } from '../../sessions/directories/chat-directory'
import type { DiffScope } from '../../shell/context-panel/context-panel-tabs'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import type { ContextSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { hideFloatingWorkStatus } from '../../shell/work-status-view'

export type SectionProps = {
  sessionId: string
  /** The folder that the session works in. */
  directory: string
}

/** Shows a panel beside the chat, or over it on a phone, with the changes of one kind if it is about those. Undefined where there is none. */
export function useSurfaceOpener(mode: ContextSurfaceMode, diffScope?: DiffScope): (() => void) | undefined {
  const isOffered = useContextSurfaceViews(({ surfaces }) => surfaces[mode] !== undefined)
  if (!isOffered) return undefined
  return () => {
    hideFloatingWorkStatus()
    const directory = getChatDirectory()
    const { showContextSurface, openContextPanelTab } = useUIStore.getState()
    if (directory && diffScope) openContextPanelTab(directory, { mode, diffScope })
    else if (directory) showContextSurface(directory, mode)
  }
}
