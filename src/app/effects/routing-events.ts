/*
 * Keeps the routing store in step with the server for as long as the UI store reports the feature
 * as available. It loads once at the start, then applies each notice of the app event stream as it
 * comes. A connection that missed events brings a full reload, and a changed runtime endpoint a
 * reset with a new load. All three subscriptions end together when the feature goes away or the
 * component unmounts.
 */
import { useEffect } from 'react'
import { translateNow } from '../../i18n/translate-now'
import { useRoutingStore } from '../../config/models/routing-store'
import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import type { AppEvent } from '../../sync/events/app-events'
import { followStream } from '../../sync/events/event-followers'
import { toast } from '../../ui/toast'

/** Follows what the server says of choosing models by itself, where it offers that. */
export function useRoutingEvents(): void {
  const isAvailable = useUIStore((state) => state.routingFeatureAvailable)
  useEffect(() => {
    if (!isAvailable) return
    const { load, reload, resetForRuntime } = useRoutingStore.getState()
    void load()
    const stops = [
      subscribeAppEvents(applyNotice),
      followStream((change) => {
        if (change.type !== 'connected') return
        // Notices tell of single changes, so a gap in them can only be closed by reading
        // everything again. Without a gap, loading is asked for just where the store isn't loaded
        // yet.
        if (change.eventsMissed) void reload()
        else if (!useRoutingStore.getState().loaded) void load()
      }),
      onRuntimeEndpointChanged(() => {
        // The reset comes before the load, so that it can't wipe out what the load brings.
        resetForRuntime()
        void load()
      }),
    ]
    return () => stops.forEach((stop) => stop())
  }, [isAvailable])
}

function applyNotice(notice: AppEvent): void {
  const { applyAvailability, recordDecision, forgetLentAgent, holdPermission } = useRoutingStore.getState()
  switch (notice.type) {
    case 'routing-updated':
      return applyAvailability(notice)
    case 'routing-decision':
      return recordDecision(notice.decision)
    case 'routing-agent-settled':
      return forgetLentAgent(notice.sessionId)
    case 'routing-permission-held': {
      const { permissionId, score, kind } = notice
      return holdPermission({ permissionId, score, kind })
    }
    case 'routing-safety-skipped':
      toast.warning(translateNow('routing.toast.safetySkipped'), { description: notice.error })
  }
}
