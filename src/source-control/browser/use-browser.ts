import { useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import type { RepositoryReference } from '../../contract/trackers'
import { referenceKey, useReferences, type ReferenceFilter } from '../data/references'
import { type ListMemory, useListBrowser, useSearchWords } from './use-list-browser'

export type ItemKind = RepositoryReference['kind']
type KindFilter = Pick<ReferenceFilter, 'state' | 'people'>

const defaultFilter: KindFilter = { state: 'open', people: 'any' }

/** What was looked for last, for the next look on this page. */
const remembered = { kind: 'issue' as ItemKind, filters: { issue: defaultFilter, pull: defaultFilter } }

/** The issues and pull requests of a repository: which of them show, and which one is highlighted. */
export function useBrowser(context: SourceControlContext | null, memory?: ListMemory<RepositoryReference>) {
  const [kind, setKind] = useState(remembered.kind)
  const [filter, setFilter] = useState(remembered.filters[kind])
  const words = useSearchWords(memory)
  const list = useReferences(context && { context, filter: { kind, ...filter, query: words.settled } })
  const browser = useListBrowser({ words, list, keyOf: referenceKey, memory })
  return {
    ...browser, kind, filter,
    chooseKind(next: ItemKind) {
      remembered.kind = next
      setKind(next)
      setFilter(remembered.filters[next])
      browser.highlight(null)
    },
    changeFilter(change: Partial<KindFilter>) {
      const next = { ...filter, ...change }
      remembered.filters[kind] = next
      setFilter(next)
      browser.highlight(null)
    },
  }
}

export type Browser = ReturnType<typeof useBrowser>
