import { type ReactNode, useId, useState } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import { matchesFuzzyQuery } from '../../../../ui/fuzzy'
import { IconButton } from '../../../../ui/icon-button'
import { Icon, type IconName } from '../../../../ui/icons/icon'
import { TryAgainButton } from '../../../../ui/load-failure'
import { Placeholder } from '../../../../ui/placeholder'
import { moveThroughRows } from '../../../../ui/row-keys'
import { ScrollableOverlay } from '../../../../ui/scrolling/scroll-area'
import { SearchInput } from '../../../../ui/search-input'
import { returnToNewItem } from '../editing/draft-actions'
import { toggleSection, useFoldedSections } from './folded-sections'
import { ItemRow, type ListedItem } from './item-row'

// The list beside a page of items: agents, commands, snippets, skills. Who uses it says what there is, and it does the rest: searching,
// menus, and the loading, failed and empty state.
//
//   <ItemList
//     title={t('settings.agents.sidebar.title')}
//     add={{ label, onAdd }}                          // makes a draft in the store, selects it, and calls `onItemSelect`
//     header={<SettingsProjectSelector />}            // for items that projects have, too; the pages read `useSettingsDirectory()`
//     sections={[{ items: [draft] }, { title, items }]} // a draft is a row like any other, with `isDraft`
//     selected={selectedName}
//     onSelect={(name) => ...}                        // sets it in the store and calls `onItemSelect`
//     isLoading={...} hasFailed={...} onRetry={...}
//     empty={{ icon, title, description }}
//   />
//
// Names for new items and copies are in `item-names.ts`, the dialogs to rename and delete in `item-dialogs.tsx`, and how the page of an
// item saves itself in `use-item-edits.ts`.

export type ItemSection = {
  id?: string
  title?: string
  items: readonly ListedItem[]
  /** The user can fold it up, which is kept under this key. */
  foldKey?: string
}

type ItemListProps = {
  title: string
  add?: { label: string; onAdd(): void }
  header?: ReactNode
  sections: readonly ItemSection[]
  /** The `name` of the selected item. */
  selected: string | null
  onSelect(name: string): void
  /** Shows only as long as there is nothing else to show. */
  isLoading?: boolean
  hasFailed?: boolean
  /** Why it has. */
  problem?: string | null
  onRetry?(): void
  /** Left out where the page beside the list says it. */
  empty?: { icon: IconName; title: string; description: string }
}

/** Below that one sees them all. */
const leastToSearch = 8

export function ItemList(props: ItemListProps) {
  const { title, add, header, sections, selected, onSelect, isLoading = false, hasFailed = false, problem, onRetry, empty } = props
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  const count = sections.reduce((sum, { items }) => sum + items.length, 0)
  const found = sections
    .map((section) => ({
      ...section,
      items: section.items.filter(({ label, name, description = '' }) => matchesFuzzyQuery([label ?? '', name, description], query)),
    }))
    .filter(({ items }) => items.length > 0)
  return (
    <nav aria-label={title} className="flex h-full flex-col">
      <div className="flex h-12 shrink-0 items-center gap-2 ps-4 pe-2">
        <bdi className="truncate text-ui font-semibold">{title}</bdi>
        {count > 0 && <span className="grow text-meta text-faint-foreground tabular-nums">{count}</span>}
        {add && (
          <IconButton
            icon="add"
            label={add.label}
            className="ms-auto pointer-coarse:size-touch"
            onClick={({ currentTarget }) => {
              add.onAdd()
              returnToNewItem(currentTarget)
            }}
          />
        )}
      </div>
      <div className="flex shrink-0 flex-col gap-2 px-2 pb-2 empty:hidden">
        {header}
        {(count >= leastToSearch || query !== '') && (
          <SearchInput value={query} label={t('settings.item.list.search')} onValueChange={setQuery} />
        )}
      </div>
      <ScrollableOverlay outerClassName="min-h-0 grow" className="flex flex-col gap-4 px-2 pb-4" onKeyDown={moveThroughRows}>
        {found.map((section, index) => (
          <Section
            key={section.id ?? section.title ?? index}
            section={section}
            // What was searched for shows in any case.
            isFoldable={section.foldKey !== undefined && query === ''}
            selected={selected}
            onSelect={onSelect}
          />
        ))}
        {hasFailed && (
          <Placeholder
            isFailure
            className="h-auto px-3"
            title={t('settings.item.list.loadFailed')}
            action={onRetry && <TryAgainButton onClick={onRetry} />}
          >
            {problem}
          </Placeholder>
        )}
        {count === 0 && !hasFailed && isLoading && <Placeholder isBusy className="h-auto" />}
        {count === 0 && !hasFailed && !isLoading && empty && (
          <Placeholder className="h-auto px-3" icon={empty.icon} title={empty.title}>
            {empty.description}
          </Placeholder>
        )}
        {count > 0 && found.length === 0 && (
          <p role="status" className="px-2 text-meta text-muted-foreground">
            {t('settings.item.list.noResults', { query })}
          </p>
        )}
      </ScrollableOverlay>
    </nav>
  )
}

type SectionProps = Pick<ItemListProps, 'selected' | 'onSelect'> & { section: ItemSection; isFoldable: boolean }

function Section({ section: { title, items, foldKey = '' }, isFoldable, selected, onSelect }: SectionProps) {
  const titleId = useId()
  const isFolded = useFoldedSections(({ folded }) => folded.includes(foldKey)) && isFoldable
  return (
    <section aria-labelledby={title && titleId}>
      {title && !isFoldable && (
        <h2 id={titleId} className="px-2 pb-1 text-meta font-medium text-faint-foreground">
          {title}
        </h2>
      )}
      {title && isFoldable && (
        <h2 className="pb-1 text-meta font-medium text-faint-foreground">
          <button
            type="button"
            aria-expanded={!isFolded}
            className="flex w-full items-center gap-1 rounded-md px-2 py-0.5 text-start hover:bg-hover active:bg-active pointer-coarse:min-h-touch"
            onClick={() => toggleSection(foldKey)}
          >
            <bdi id={titleId} className="truncate">
              {title}
            </bdi>
            <span className="tabular-nums">{items.length}</span>
            <Icon name={isFolded ? 'arrow-down-s' : 'arrow-up-s'} className="ms-auto size-3.5" />
          </button>
        </h2>
      )}
      <ul hidden={isFolded}>
        {items.map((item) => (
          <li key={item.id ?? item.name}>
            <ItemRow
              item={item}
              isSelected={item.isSelected ?? item.name === selected}
              onSelect={item.onSelect ?? (() => onSelect(item.name))}
            />
          </li>
        ))}
      </ul>
    </section>
  )
}
