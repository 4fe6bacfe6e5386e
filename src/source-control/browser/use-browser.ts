/*
 * Joins a kind, a filter and search words into one request for a list, and hands the result to a
 * view. Words reach the request after a typing pause; the list that comes back feeds both the
 * highlighting and the states used to describe its items. The kind and the filter of each kind are
 * also kept at module level, so a later mount begins with what was chosen last.
 */
import { useState } from 'react'
import type { Translate } from '../../i18n/translate'
import type { SourceControlContext } from '../../contract/source-control'
import type { RepositoryReference } from '../../contract/trackers'
import { referenceKey, useReferences, type ReferenceFilter } from '../data/references'
import { describeItem } from './describe-item'
import { useListedStates } from './use-listed-states'
import { type ListMemory, useListBrowser, useSearchWords } from './use-list-browser'

export type ItemKind = RepositoryReference['kind']
type KindFilter = Pick<ReferenceFilter, 'state' | 'people'>

const defaultFilter: KindFilter = { state: 'open', people: 'any' }

/** What was looked for last, for the next look on this page. */
const remembered = { kind: 'issue' as ItemKind, filters: { issue: defaultFilter, pull: defaultFilter } }

/** What the next look begins with. */
export const rememberKind = (kind: ItemKind) => void (remembered.kind = kind)

/** The issues and pull requests of a repository: which of them show, and which one is highlighted. */
export function useBrowser(context: SourceControlContext | null, memory?: ListMemory<RepositoryReference, ItemKind>) {
  // A memory that holds no kind yet falls back to the one chosen last on this page.
  const [kind, setKind] = useState(() => memory?.get().kind ?? remembered.kind)
  const [filter, setFilter] = useState(remembered.filters[kind])
  const words = useSearchWords(memory)
  const list = useReferences(context && { context, filter: { kind, ...filter, query: words.settled } })
  const browser = useListBrowser({ words, list, keyOf: referenceKey, memory })
  const states = useListedStates(context, list)
  return {
    ...browser,
    kind,
    filter,
    describe: (item: RepositoryReference, t: Translate) => describeItem(item, t, states[referenceKey(item)] ?? null),
    chooseKind(next: ItemKind) {
      rememberKind(next)
      memory?.set({ kind: next })
      setKind(next)
      setFilter(remembered.filters[next])
      // Without this the old item would stay highlighted, since `useListBrowser` keeps a chosen
      // item even when the new list lacks it.
      browser.highlight(null)
    },
    changeFilter(change: Partial<KindFilter>) {
      const next = { ...filter, ...change }
      // Stored under the current kind, so the other kind keeps its own filter.
      remembered.filters[kind] = next
      setFilter(next)
      browser.highlight(null)
    },
  }
}

export type Browser = ReturnType<typeof useBrowser>
