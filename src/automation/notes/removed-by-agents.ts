import { useEffect } from 'react'
import { z } from 'zod'
import { translateNow } from '../../i18n/translate-now'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { toast } from '../../ui/toast'

/** The user may look elsewhere while an agent works. */
const timeToRegret = 60_000

/** Tells of the notes, to-dos, plans and memories that agents delete, which can still come back. */
export function RemovedByAgents(): null {
  useEffect(
    () =>
      subscribeAppEvents((event) => {
        if (event.type !== 'knowledge-removed') return
        const { id, kind, title } = event
        const runtime = captureRuntime()
        toast.message(translateNow(`rightSidebar.contextNotesTodo.deleted.byAgent.${kind}`, { title }), {
          duration: timeToRegret,
          action: { label: translateNow('rightSidebar.contextNotesTodo.undo'), onClick: () => runtime.isCurrent() && void bringBack(id) },
        })
      }),
    [],
  )
  return null
}

async function bringBack(id: string): Promise<void> {
  await callServer(`/api/knowledge-removals/${encodeURIComponent(id)}/undo`, z.object({ ok: z.literal(true) }), { method: 'POST' }).catch(
    (error: unknown) => toast.failure(translateNow('rightSidebar.contextNotesTodo.deleted.notBroughtBack'), error),
  )
}
