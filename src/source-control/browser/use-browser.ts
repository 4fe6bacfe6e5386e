import { useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import type { RepositoryReference } from '../../contract/trackers'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import { referenceKey, useReferences, type ReferenceFilter } from '../data/references'

export type ItemKind = RepositoryReference['kind']
type KindFilter = Pick<ReferenceFilter, 'state' | 'people'>

const defaultFilter: KindFilter = { state: 'open', people: 'any' }

/** What was looked for last, for the next look on this page. */
const remembered = { kind: 'issue' as ItemKind, filters: { issue: defaultFilter, pull: defaultFilter } }

/** In milliseconds: typing asks no host for every letter. */
const typingPause = 250

/** For a page that one leaves and comes back to: where one was. */
export type BrowserMemory = { query: string; chosen: RepositoryReference | null }

/** The issues and pull requests of a repository: which of them show, and which one is highlighted. */
export function useBrowser(context: SourceControlContext | null, memory: BrowserMemory = { query: '', chosen: null }) {
  const [kind, setKind] = useState(remembered.kind)
  const [filter, setFilter] = useState(remembered.filters[kind])
  const [query, setQuery] = useState(memory.query)
  const settledQuery = useDebouncedValue(query.trim(), typingPause)
  /** It stays in sight when the list is another one by now. */
  const [chosen, setChosen] = useState(memory.chosen)
  const highlight = (item: RepositoryReference | null) => {
    memory.chosen = item
    setChosen(item)
  }
  const list = useReferences(context, { kind, ...filter, query: settledQuery })
  const items = list.value?.items ?? []
  const highlighted = (chosen && items.find((item) => referenceKey(item) === referenceKey(chosen))) ?? chosen ?? items[0] ?? null
  return {
    kind, filter, query, list, items, highlighted, highlight,
    /** What shows is what was asked for: no longer the list of the letters before. */
    isSettled: settledQuery === query.trim() && !(list.isLoading && list.loadedAt === 0),
    chooseKind(next: ItemKind) {
      remembered.kind = next
      setKind(next)
      setFilter(remembered.filters[next])
      highlight(null)
    },
    changeFilter(change: Partial<KindFilter>) {
      const next = { ...filter, ...change }
      remembered.filters[kind] = next
      setFilter(next)
      highlight(null)
    },
    search(text: string) {
      memory.query = text
      setQuery(text)
      highlight(null)
    },
    /** Up or down the list. */
    step(by: 1 | -1) {
      const index = highlighted ? items.findIndex((item) => referenceKey(item) === referenceKey(highlighted)) : -1
      const next = items[Math.min(items.length - 1, Math.max(0, index + by))]
      if (next) highlight(next)
      if (by > 0 && index >= items.length - 3) void list.loadMore()
    },
  }
}

export type Browser = ReturnType<typeof useBrowser>
