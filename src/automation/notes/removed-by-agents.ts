/*
 * Keeps one notice on screen for everything agents have removed, and offers to undo it. Removals
 * arrive by two ways, a request for the current list and live events, and `tell` merges both into
 * `shown`. The notice stays without limit until the user moves, presses or types; then it is shown
 * again under the same id with a time limit. Undo and dismissal empty `shown` and report to the
 * server, unless the runtime has changed since.
 */
import { useEffect } from 'react'
import { z } from 'zod'
import { knowledgeRemoval, type KnowledgeRemoval } from '../../contract/project-context'
import { formatList } from '../../i18n/format-list'
import { translateNow } from '../../i18n/translate-now'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream } from '../../sync/events/event-followers'
import { toast } from '../../ui/toast'

/** In milliseconds, from when the user is there. */
const timeToRegret = 60_000
const signsOfLife = ['pointermove', 'pointerdown', 'keydown'] as const
const address = '/api/knowledge-removals'
const noticeId = 'removed-by-agents'

/** Tells of the notes, to-dos, plans and memories that agents delete, also while nobody looked. They can still come back. */
export function RemovedByAgents(): null {
  useEffect(() => {
    // What the notice tells of now, and the runtime it belongs to. Both live in the effect because
    // a change to them must not redraw anything.
    let shown: readonly KnowledgeRemoval[] = []
    let runtime = captureRuntime()
    const tell = (removals: readonly KnowledgeRemoval[]) => {
      // Removals of another runtime can't be undone here, so the list starts afresh.
      if (!runtime.isCurrent()) [runtime, shown] = [captureRuntime(), []]
      // The same removal may come both as an event and in the fetched list.
      const added = removals.filter(({ id }) => shown.every((other) => other.id !== id))
      if (added.length === 0) return
      shown = [...shown, ...added]
      show(Infinity)
      // Adding the same listener again has no effect in the DOM, so repeated calls don't pile up.
      for (const type of signsOfLife) window.addEventListener(type, begin)
    }
    /** Somebody is there to read it. */
    const begin = () => {
      // Has to come off at the first sign, or each further movement would start the minute again.
      stopWaiting()
      if (shown.length > 0) show(timeToRegret)
    }
    const stopWaiting = () => signsOfLife.forEach((type) => window.removeEventListener(type, begin))
    const show = (duration: number) => {
      // Fixes what this notice stands for, as `shown` may grow later. If `a` was told and `b`
      // arrives, `shown` is a new array, and a late callback for `a` doesn't clear it.
      const [told, place] = [shown, runtime]
      const end = () => {
        if (shown === told) shown = []
      }
      toast.message(describe(told), {
        id: noticeId,
        duration,
        action: {
          label: translateNow('rightSidebar.contextNotesTodo.undo'),
          onClick: () => {
            end()
            if (place.isCurrent()) void bringBack(told)
          },
        },
        onDismiss: () => {
          end()
          if (place.isCurrent()) void noteSeen(told)
        },
      })
    }
    const look = () => {
      // An answer that arrives after a change of runtime is dropped. A failed request is passed
      // over silently, since the next `connected` asks again.
      const asked = captureRuntime()
      callServer(address, z.array(knowledgeRemoval)).then(
        (removals) => asked.isCurrent() && tell(removals),
        () => {},
      )
    }
    look()
    const stops = [
      subscribeAppEvents((event) => event.type === 'knowledge-removed' && tell([event])),
      followStream(({ type }) => type === 'connected' && look()),
      stopWaiting,
    ]
    return () => stops.forEach((stop) => stop())
  }, [])
  return null
}

function describe(removals: readonly KnowledgeRemoval[]): string {
  // Needs at least one removal; `tell` and `begin` both check that before they show anything.
  const [{ kind, title }] = removals as [KnowledgeRemoval]
  if (removals.length === 1) return translateNow(`rightSidebar.contextNotesTodo.deleted.byAgent.${kind}`, { title })
  // Names at most five: of seven removals the text gets the count 7 and the first five titles.
  const titles = formatList(
    removals.slice(0, 5).map((one) => translateNow('rightSidebar.contextNotesTodo.deleted.title', { title: one.title })),
  )
  return translateNow('rightSidebar.contextNotesTodo.deleted.byAgent.several', { count: removals.length, titles })
}

const done = z.object({ ok: z.literal(true) })

/** Other windows needn't tell it again. */
async function noteSeen(removals: readonly KnowledgeRemoval[]): Promise<void> {
  await callServer(`${address}/seen`, done, { method: 'POST', body: { ids: removals.map(({ id }) => id) } }).catch(() => {})
}

/**
 * One request at a time, as the order matters. The first failure ends the loop, and what was
 * restored before it stays restored.
 */
async function bringBack(removals: readonly KnowledgeRemoval[]): Promise<void> {
  try {
    // The last one first, so that each finds its place.
    for (const { id } of removals.toReversed()) await callServer(`${address}/${encodeURIComponent(id)}/undo`, done, { method: 'POST' })
  } catch (error) {
    toast.failure(translateNow('rightSidebar.contextNotesTodo.deleted.notBroughtBack'), error)
  }
}
