import { useEffect } from 'react'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { pluginSurfaceMode } from '../../shell/context-panel/context-surfaces'
import type { SurfacePlace } from '../../shell/context-panel/context-surface-views'
import { setSurfaceNotices } from '../../shell/context-panel/rail-facts-store'
import { useUIStore } from '../../shell/ui-store'
import { ExtensionFrame } from '../frames/extension-frame'
import { useHandedItem } from '../state/handed-items'

/** The panel of an extension beside the chat. */
export function ExtensionPanel({ guestId, directory, tab, visible }: SurfacePlace & { guestId: string }) {
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const item = useHandedItem(guestId, directory)
  useEffect(() => {
    if (visible) setSurfaceNotices(pluginSurfaceMode(guestId), 0)
  }, [guestId, visible])
  return (
    <div className="size-full" inert={!visible}>
      <ExtensionFrame
        guestId={guestId}
        surface="panel"
        directory={directory}
        sessionId={sessionId}
        item={item}
        onDismiss={() => useUIStore.getState().closeContextPanelTab(directory, tab.id)}
      />
    </div>
  )
}
