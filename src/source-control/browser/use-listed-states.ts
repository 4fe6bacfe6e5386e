import { useEffect, useRef, useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import { itemStatesSchema, type ItemState, type ItemStatesRequest, type RepositoryReference } from '../../contract/trackers'
import { callServer } from '../../runtime/call-server'
import { placeOfItem } from '../data/host-place'
import { referenceKey } from '../data/references'

const mostAtOnce = 300

/** How the open pull requests of a list stand. Each page is asked for once, and an item again when it has changed. */
export function useListedStates(
  context: SourceControlContext | null,
  items: readonly RepositoryReference[],
): Readonly<Record<string, ItemState | null>> {
  const [states, setStates] = useState<Readonly<Record<string, ItemState | null>>>({})
  const asked = useRef(new Map<string, string | null>())
  useEffect(() => {
    if (!context) return
    const due = items
      .filter((item) => item.kind === 'pull' && item.state === 'open' && asked.current.get(referenceKey(item)) !== item.updatedAt)
      .slice(0, mostAtOnce)
    if (due.length === 0) return
    for (const item of due) asked.current.set(referenceKey(item), item.updatedAt)
    const body: ItemStatesRequest = {
      items: due.map(({ kind, number, sourceRepo }) => ({ ...placeOfItem(context, sourceRepo), kind, number })),
    }
    callServer('/api/source-control/item-states', itemStatesSchema, { method: 'POST', body }).then(
      ({ states: found }) =>
        setStates((held) => ({ ...held, ...Object.fromEntries(due.map((item, index) => [referenceKey(item), found[index] ?? null])) })),
      // The list is useful without.
      () => {},
    )
  }, [context, items])
  return states
}
