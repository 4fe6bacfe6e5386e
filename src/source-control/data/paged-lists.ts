import { createLoadCache } from './load-cache'

export type ItemPage<Item> = {
  items: Item[]
  /** For the next page; null: there is none. */
  cursor: string | null
  /** Why some are missing. */
  problem?: string
}

/**
 * Pages that were scrolled to stay when the first one is read again. What stood among its items before and is missing now has left the
 * list, such as an issue that was closed.
 */
export function joinPages<Item>(first: ItemPage<Item>, held: ItemPage<Item> | undefined, keyOf: (item: Item) => string): ItemPage<Item> {
  if (!held || held.items.length <= first.items.length || first.cursor === null) return first
  const former = new Map(held.items.map((item, place) => [keyOf(item), place]))
  const keys = first.items.map(keyOf)
  // What has changed comes first, and the others follow as they stood: where the page ends with two of these, it ended there before.
  const [last = -1, before = last] = keys
    .flatMap((key) => former.get(key) ?? [])
    .slice(-2)
    .reverse()
  const rest = held.items.slice(before < last ? last + 1 : 0).filter((item) => !keys.includes(keyOf(item)))
  return { ...first, items: [...first.items, ...rest], cursor: held.cursor }
}

/** Lists that grow as one scrolls. `read` without a cursor reads the first page. */
export function createPagedLists<Question, Item>(
  read: (question: Question, options: { cursor?: string; isFresh?: boolean }) => Promise<ItemPage<Item>>,
  keyOf: (item: Item) => string,
) {
  const withoutThose = (known: readonly Item[], items: readonly Item[]) => {
    const keys = new Set(known.map(keyOf))
    return items.filter((item) => !keys.has(keyOf(item)))
  }
  const lists = createLoadCache<Question, ItemPage<Item>>(async (question, { held, isFresh }) =>
    joinPages(await read(question, { isFresh }), held, keyOf),
  )

  /** Null: there is nothing to ask yet. */
  function usePagedList(question: Question | null) {
    const loaded = lists.useLoaded(question)
    const loadMore = async () => {
      const cursor = loaded.value?.cursor
      if (!question || !cursor || loaded.isLoading) return
      await lists.change(question, async (held) => {
        if (held?.cursor !== cursor) return held!
        const next = await read(question, { cursor })
        return { ...held, items: [...held.items, ...withoutThose(held.items, next.items)], cursor: next.cursor }
      })
    }
    return { ...loaded, loadMore }
  }
  return usePagedList
}

export type PagedList<Item> = ReturnType<ReturnType<typeof createPagedLists<unknown, Item>>>
