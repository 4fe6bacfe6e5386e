import { useEffect, useState } from 'react'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import type { PagedList } from '../data/paged-lists'

/** In milliseconds: typing asks no host for every letter. */
const typingPause = 250

type ListPlace<Item, Kind> = { query: string; chosen: Item | null; kind?: Kind }

/** For a page that one leaves and comes back to: where one was. */
export type ListMemory<Item, Kind = never> = { get(): ListPlace<Item, Kind>; set(change: Partial<ListPlace<Item, Kind>>): void }

export function createListMemory<Item, Kind = never>(): ListMemory<Item, Kind> {
  let held: ListPlace<Item, Kind> = { query: '', chosen: null }
  return {
    get: () => held,
    set(change) {
      held = { ...held, ...change }
    },
  }
}

/** What is typed into the search, and what of it is to be looked for. */
export function useSearchWords(memory?: { get(): { query: string } }) {
  const [query, setQuery] = useState(() => memory?.get().query ?? '')
  const settled = useDebouncedValue(query.trim(), typingPause)
  return { query, setQuery, settled }
}

type ListBrowserParts<Item> = {
  words: ReturnType<typeof useSearchWords>
  /** The list that these words find. */
  list: PagedList<Item>
  keyOf(item: NoInfer<Item>): string
  memory?: { get(): { chosen: NoInfer<Item> | null }; set(change: { query?: string; chosen?: NoInfer<Item> | null }): void }
}

/** A list that can be searched, with one highlighted item. */
export function useListBrowser<Item extends object>({ words: { query, setQuery, settled }, list, keyOf, memory }: ListBrowserParts<Item>) {
  /** The chosen item stays in sight when the list is another one by now. */
  const [chosen, setChosen] = useState<Item | null>(() => memory?.get().chosen ?? null)
  const items = list.value?.items ?? []
  const highlighted = (chosen && items.find((item) => keyOf(item) === keyOf(chosen))) ?? chosen ?? items[0] ?? null
  const isSettled = settled === query.trim() && !(list.isLoading && list.loadedAt === 0)
  // The first of the list is shown unasked. It stays, too, when another one takes its place: somebody may be writing below it.
  if (isSettled && chosen === null && highlighted !== null) setChosen(highlighted)
  useEffect(() => memory?.set({ chosen }), [memory, chosen])
  return {
    query,
    list,
    items,
    highlighted,
    highlight: setChosen,
    keyOf,
    /** What shows is what was asked for: no longer the list of the letters before. */
    isSettled,
    search(text: string) {
      memory?.set({ query: text })
      setQuery(text)
      setChosen(null)
    },
    /** Up or down the list. */
    step(by: 1 | -1) {
      const index = highlighted ? items.findIndex((item) => keyOf(item) === keyOf(highlighted)) : -1
      const next = items[Math.min(items.length - 1, Math.max(0, index + by))]
      if (next) setChosen(next)
      if (by > 0 && index >= items.length - 3) void list.loadMore()
    },
  }
}

export type ListBrowser<Item extends object> = ReturnType<typeof useListBrowser<Item>>
