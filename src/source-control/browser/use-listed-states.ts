import { useEffect, useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import { itemStatesSchema, type ItemState, type ItemStatesRequest, type RepositoryReference } from '../../contract/trackers'
import { callServer } from '../../runtime/call-server'
import { placeOfItem } from '../data/host-place'
import type { Loaded } from '../data/load-cache'
import { referenceKey } from '../data/references'

const mostAtOnce = 300

/** How the open pull requests of a list stand. They are asked for with each reading of it: what checks find changes no item of the list. */
export function useListedStates(
  context: SourceControlContext | null,
  { value, loadedAt, isFresh = false }: Pick<Loaded<{ items: readonly RepositoryReference[] }>, 'value' | 'loadedAt' | 'isFresh'>,
): Readonly<Record<string, ItemState | null>> {
  const [states, setStates] = useState<Readonly<Record<string, ItemState | null>>>({})
  const items = value?.items
  useEffect(() => {
    const due = (items ?? []).filter(({ kind, state }) => kind === 'pull' && state === 'open').slice(0, mostAtOnce)
    if (!context || due.length === 0) return undefined
    let isNewest = true
    const body: ItemStatesRequest = {
      items: due.map(({ kind, number, sourceRepo }) => ({ ...placeOfItem(context, sourceRepo), kind, number })),
      isFresh,
    }
    callServer('/api/source-control/item-states', itemStatesSchema, { method: 'POST', body }).then(
      ({ states: found }) => {
        // What could not be read stays as it was.
        const news = due.flatMap((item, index) => (found[index] ? [[referenceKey(item), found[index]] as const] : []))
        if (isNewest) setStates((held) => ({ ...held, ...Object.fromEntries(news) }))
      },
      // The list is useful without.
      () => {},
    )
    return () => {
      isNewest = false
    }
  }, [context, items, loadedAt, isFresh])
  return states
}
