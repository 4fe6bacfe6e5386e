import { createLoadCache } from './load-cache'

export type ItemPage<Item> = {
  items: Item[]
  /** For the next page; null: there is none. */
  cursor: string | null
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
  /** Pages that were scrolled to stay when the first one is read again. */
  const joinPages = (first: ItemPage<Item>, held: ItemPage<Item> | undefined): ItemPage<Item> => {
    if (!held || held.items.length <= first.items.length || first.cursor === null) return first
    return { items: [...first.items, ...withoutThose(first.items, held.items)], cursor: held.cursor }
  }
  const lists = createLoadCache<Question, ItemPage<Item>>(async (question, { held, isFresh }) => joinPages(await read(question, { isFresh }), held))

  /** Null: there is nothing to ask yet. */
  function usePagedList(question: Question | null) {
    const loaded = lists.useLoaded(question)
    const loadMore = async () => {
      const cursor = loaded.value?.cursor
      if (!question || !cursor || loaded.isLoading) return
      await lists.change(question, async (held) => {
        if (held?.cursor !== cursor) return held!
        const next = await read(question, { cursor })
        return { items: [...held.items, ...withoutThose(held.items, next.items)], cursor: next.cursor }
      })
    }
    return { ...loaded, loadMore }
  }
  return usePagedList
}

export type PagedList<Item> = ReturnType<ReturnType<typeof createPagedLists<unknown, Item>>>
