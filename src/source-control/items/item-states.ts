import { useEffect, useMemo, useState } from 'react'
import { itemStatesSchema, type ItemState, type ItemStatesRequest, type TrackedItem } from '../../contract/trackers'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'

/** In milliseconds. The server asks the hosts less often. */
const interval = 30_000

/** How these issues and pull requests stand, in their order, for as long as a view shows them. Null: nobody knows. */
export function useItemStates(items: readonly TrackedItem[]): readonly (ItemState | null)[] {
  // Views make the list anew each time.
  const question = JSON.stringify(items)
  const [answer, setAnswer] = useState<{ question: string; states: readonly (ItemState | null)[] }>({ question: '', states: [] })
  useEffect(() => {
    const asked = JSON.parse(question) as TrackedItem[]
    if (asked.length === 0) return undefined
    const runtime = captureRuntime()
    let isShown = true
    const ask = async (isFresh = false) => {
      if (document.visibilityState === 'hidden') return
      const body: ItemStatesRequest = { items: asked, isFresh }
      const call = { method: 'POST', body, failure: 'Failed to read the issues' }
      // What is known stays.
      const found = await callServer('/api/source-control/item-states', itemStatesSchema, call).catch(() => null)
      if (found && isShown && runtime.isCurrent()) setAnswer({ question, states: found.states })
    }
    void ask()
    const timer = setInterval(() => void ask(), interval)
    const stopListening = subscribeAppEvents(({ type }) => type === 'source-control-activity' && void ask(true))
    return () => {
      isShown = false
      clearInterval(timer)
      stopListening()
    }
  }, [question])
  return useMemo(() => (answer.question === question ? answer.states : []), [answer, question])
}
