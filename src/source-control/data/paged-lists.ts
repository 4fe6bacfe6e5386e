import { createLoadCache } from './load-cache'

export type ItemPage<Item> = {
  items: Item[]
  /** For the next page; null: there is none. */
  cursor: string | null
  /** Why some are missing. */
  problem?: string
}

type Dated = { updatedAt: string | null }

/**
 * Pages that were scrolled to stay when the first one is read again: they follow behind the last item that is what it was. What stood
 * before that and is missing now has left the list, such as an issue that was closed. Where nothing is as it was, nobody knows what lies
 * between.
 */
export function joinPages<Item extends Dated>(
  first: ItemPage<Item>,
  held: ItemPage<Item> | undefined,
  keyOf: (item: Item) => string,
): ItemPage<Item> {
  if (!held || held.items.length <= first.items.length || first.cursor === null) return first
  const keys = first.items.map(keyOf)
  const places = first.items.map(({ updatedAt }, index) => {
    return held.items.findIndex((item) => keyOf(item) === keys[index] && item.updatedAt === updatedAt)
  })
  const last = places.findLast((place) => place >= 0)
  if (last === undefined) return first
  const rest = held.items.slice(last + 1).filter((item) => !keys.includes(keyOf(item)))
  return { ...first, items: [...first.items, ...rest], cursor: held.cursor }
}

/** Lists that grow as one scrolls. `read` without a cursor reads the first page. */
export function createPagedLists<Question, Item extends Dated>(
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

export type PagedList<Item> = ReturnType<ReturnType<typeof createPagedLists<unknown, Item & Dated>>>
