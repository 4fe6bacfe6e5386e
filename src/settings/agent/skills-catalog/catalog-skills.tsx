/*
 * Lists the skills of the chosen source or, while there is a query, the matches from the loaded
 * skills of all sources. Sources and items come from the shared catalog store; only the selected
 * keys are kept here, and the selection is worked out from them and the visible rows at each draw.
 * Rows and the bar above them report to the same state, while installing, deleting and editing go
 * up to the parent. When nothing is visible, the same place explains why: a failure, loading, no
 * matches or an empty source.
 */
import { type ReactNode, useCallback, useDeferredValue, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useSkillsCatalogStore } from '../../../config/catalogues/skills-catalog-store'
import type { SkillCatalogItem, SkillCatalogSource } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { Checkbox } from '../../../ui/checkbox'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { fuzzyFilter } from '../../../ui/fuzzy'
import { GradualChildren } from '../../../ui/gradual-children'
import { IconButton } from '../../../ui/icon-button'
import { TryAgainButton } from '../../../ui/load-failure'
import { Placeholder } from '../../../ui/placeholder'
import { Spinner } from '../../../ui/spinner'
import { toast } from '../../../ui/toast'
import { getSettingsDirectory } from '../kit/settings-directory'
import { CatalogItemRow } from './catalog-item-row'
import { countSkills } from './catalog-sources'
import { catalogSelectionKey, type ItemSelection, readSelection, toggleItem } from './item-selection'
import type { CatalogEditing } from './skill-catalog-dialog'
import { changeUserCatalogs, isUserCatalog } from './user-catalogs'

type CatalogSkillsProps = {
  /** Empty: the skills of the chosen source. */
  query: string
  onEditCatalog(editing: CatalogEditing): void
  onInstall(items: readonly SkillCatalogItem[]): void
  onDelete(items: readonly SkillCatalogItem[]): void
}

export function CatalogSkills({ query: typed, onEditCatalog, onInstall, onDelete }: CatalogSkillsProps) {
  const { t } = useI18n()
  // The list follows the typing at lower priority, so that filtering many skills doesn't hold up
  // the search field. Everything below uses the deferred value, so title, rows and selection
  // belong to the same query.
  const query = useDeferredValue(typed)
  const sources = useSkillsCatalogStore((state) => state.sources)
  // Null when nothing is chosen or when the chosen id is no longer among the sources.
  const source = useSkillsCatalogStore((state) => state.sources.find(({ id }) => id === state.selectedSourceId)) ?? null
  const visible = useVisibleItems(query, source)
  // Keys instead of items: a refresh replaces the item objects, and the keys can still be matched
  // with the new ones.
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set())
  // A search has no source given in advance, so null is passed and `activeSourceId` has to come
  // from the selection.
  const selection = readSelection(keys, visible, query ? null : (source?.id ?? null))
  const latestSelection = useRef(selection)
  // Runs after every draw, before the browser paints, so a click finds the selection that is on
  // screen. Writing to the ref during the draw could leave it with a selection from a draw that
  // React gave up.
  useLayoutEffect(() => {
    latestSelection.current = selection
  })
  // Reads the selection through the ref so that the function stays the same. If it depended on
  // `selection`, each click would give all rows a new `onToggle` and draw every one of them again,
  // in spite of their `memo`.
  const toggle = useCallback((item: SkillCatalogItem) => setKeys(toggleItem(latestSelection.current, item)), [])
  const title = query ? t('settings.skills.catalog.page.list.searchTitle') : source?.label
  // Stands after the hooks, since React needs them to run in the same order at every draw.
  if (sources.length === 0) return null
  // The row key joins source and folder because two sources can have a folder of the same name.
  // `GradualChildren` is keyed by the chosen source, so another source starts it afresh, while
  // typing a query leaves it mounted.
  return (
    <section className="flex flex-col gap-2.5 pt-7">
      <header className="flex min-h-7 items-center gap-1">
        <h2 className="truncate text-ui font-semibold">
          <bdi>{title}</bdi>
        </h2>
        <span role="status" className="me-auto ps-1 text-meta whitespace-nowrap text-muted-foreground tabular-nums">
          {query && visible.length > 0 && countSkills(visible.length, t)}
        </span>
        <SourceActions source={query ? null : source} onEdit={onEditCatalog} />
      </header>
      <div className="rounded-lg border border-border bg-elevated">
        {selection.all.length > 0 && (
          <SelectionBar
            selection={selection}
            sourceName={query ? sources.find(({ id }) => id === selection.activeSourceId)?.label : undefined}
            hasOthers={visible.some(({ sourceId }) => sourceId !== selection.activeSourceId)}
            onSelect={(items) => setKeys(new Set(items.map(catalogSelectionKey)))}
            onInstall={onInstall}
            onDelete={onDelete}
          />
        )}
        {visible.length > 0 ? (
          <ul className="divide-y divide-border">
            <GradualChildren key={source?.id}>
              {visible.map((item) => (
                <CatalogItemRow
                  key={`${item.sourceId}:${item.skillDir}`}
                  item={item}
                  isSelected={selection.isSelected(item)}
                  canSelect={selection.canSelect(item)}
                  showsRepository={query !== ''}
                  onToggle={toggle}
                  onInstall={onInstall}
                  onDelete={onDelete}
                />
              ))}
            </GradualChildren>
          </ul>
        ) : (
          <NoItems query={query} source={source} onEdit={onEditCatalog} />
        )}
      </div>
    </section>
  )
}

/**
 * Searching starts no loading: a source whose items aren't in the store yet adds nothing, and its
 * skills turn up once they arrive. The result is memoized, so it stays the same array until the
 * query, the source or the stored items change.
 */
function useVisibleItems(query: string, source: SkillCatalogSource | null): readonly SkillCatalogItem[] {
  const sources = useSkillsCatalogStore((state) => state.sources)
  const itemsBySource = useSkillsCatalogStore((state) => state.itemsBySource)
  return useMemo(() => {
    // No chosen source and a source without loaded items both give an empty list; `NoItems` then
    // tells the cases apart.
    if (!query) return (source && itemsBySource[source.id]) ?? []
    const all = sources.flatMap(({ id }) => itemsBySource[id] ?? [])
    // The optional texts default to empty strings, so each skill offers the filter three strings.
    return fuzzyFilter(all, query, ({ skillName, frontmatterName = '', description = '' }) => [skillName, frontmatterName, description])
  }, [query, source, sources, itemsBySource])
}

type SourceActionsProps = { /** Null: during a search. */ source: SkillCatalogSource | null; onEdit(editing: CatalogEditing): void }

/**
 * Acts on the given source, or on all of them when it is null. Editing and removing are offered
 * only for catalogs that the user has added.
 */
function SourceActions({ source, onEdit }: SourceActionsProps) {
  const { t } = useI18n()
  const isLoading = useSkillsCatalogStore((state) => state.isLoadingCatalog || state.isLoadingSource)
  // Actions are taken from the store without subscribing; only the loading flags make this draw
  // again.
  const { loadSource } = useSkillsCatalogStore.getState()
  const refresh = () => {
    const { sources } = useSkillsCatalogStore.getState()
    // The loads are started one after the other without waiting, so a slow source doesn't hold up
    // the rest. The sources are read at the click and not at the last draw.
    for (const { id } of source ? [source] : sources) void loadSource(id, { refresh: true })
  }
  // The order is to ask, save and then load the catalog again. Loading before the change is saved
  // could bring the removed source back into the list.
  const remove = async ({ id, label }: SkillCatalogSource) => {
    const isMeant = await confirmQuestion.ask({
      title: t('settings.skills.catalog.page.removeDialog.title', { name: label }),
      message: t('settings.skills.catalog.page.removeDialog.description'),
      action: t('settings.skills.catalog.page.actions.removeCatalog'),
      destructive: true,
    })
    if (!isMeant) return
    // Matches by id, as two catalogs may have the same label. If saving fails, nothing is loaded
    // again, the source stays listed and a message says so.
    const isSaved = await changeUserCatalogs((catalogs) => catalogs.filter((other) => other.id !== id))
    if (isSaved) await useSkillsCatalogStore.getState().loadCatalog({ refresh: true, directory: getSettingsDirectory() })
    else toast.error(t('settings.skills.catalog.add.saveFailed'))
  }
  return (
    <>
      <IconButton
        icon="refresh"
        label={t('settings.skills.catalog.page.actions.refreshTitle')}
        disabled={isLoading}
        iconClassName={isLoading ? 'animate-spin' : undefined}
        className="pointer-coarse:size-touch"
        onClick={refresh}
      />
      {source && isUserCatalog(source.id) && (
        <>
          <IconButton
            icon="edit"
            label={t('settings.skills.catalog.page.actions.editCatalog')}
            className="pointer-coarse:size-touch"
            onClick={() => onEdit({ catalogId: source.id })}
          />
          <IconButton
            icon="delete-bin"
            label={t('settings.skills.catalog.page.actions.removeCatalogTitle')}
            className="pointer-coarse:size-touch"
            onClick={() => void remove(source)}
          />
        </>
      )}
    </>
  )
}

/**
 * The bar works on an `ItemSelection`: `all` is what the checkbox would select, `items` is what is
 * selected now.
 */
type SelectionBarProps = Pick<CatalogSkillsProps, 'onInstall' | 'onDelete'> & {
  selection: ItemSelection
  /** Where it isn't said above. */
  sourceName?: string
  /** Skills of other sources are listed, too. */
  hasOthers: boolean
  /**
   * Replaces the whole selection instead of adding to it; an empty list clears it.
   */
  onSelect(items: readonly SkillCatalogItem[]): void
}

function SelectionBar({ selection: { items, all }, sourceName, hasOthers, onSelect, onInstall, onDelete }: SelectionBarProps) {
  const { t } = useI18n()
  // The bar is drawn only when `all` has entries, so two empty lists can't count as a whole
  // selection. With 3 of 5 selected the checkbox is indeterminate and a click selects all 5; with
  // 5 of 5 a click clears them.
  const isWhole = items.length === all.length
  const label = t(
    isWhole ? 'settings.skills.catalog.page.actions.deselectAll' : 'settings.skills.catalog.installFromRepo.actions.selectAll',
  )
  // Without a source name, filtering leaves the label alone, with no separator after it.
  const text = [label, sourceName].filter(Boolean).join(' · ')
  // A selection may mix both kinds, and each button gets only the skills it applies to. Of 3
  // selected with 1 installed, 2 go to installing and 1 to deleting; a button with nothing to do
  // isn't shown.
  const toInstall = items.filter(({ installed }) => !installed.isInstalled)
  const toDelete = items.filter(({ installed }) => installed.isInstalled)
  return (
    <div className="flex min-h-10 flex-wrap items-center gap-x-3 gap-y-1 border-b border-border px-3.5 py-1">
      <Checkbox
        checked={isWhole}
        indeterminate={!isWhole && items.length > 0}
        ariaLabel={text}
        onChange={() => onSelect(isWhole ? [] : all)}
      />
      <span aria-hidden className="text-ui text-muted-foreground">
        {text}
      </span>
      {items.length > 0 && (
        <span className="ms-auto flex flex-wrap items-center gap-2">
          <span role="status" className="text-meta text-muted-foreground tabular-nums">
            {t('settings.skills.catalog.installFromRepo.selectedCount', { selected: items.length, total: all.length })}
          </span>
          {toInstall.length > 0 && (
            <Button size="sm" onClick={() => onInstall(toInstall)}>
              {t('settings.skills.catalog.installFromRepo.actions.installSelected')}
            </Button>
          )}
          {toDelete.length > 0 && (
            <Button variant="destructive" size="sm" onClick={() => onDelete(toDelete)}>
              {t('settings.skills.catalog.page.actions.delete')}
            </Button>
          )}
        </span>
      )}
      {items.length > 0 && hasOthers && (
        <p className="basis-full text-meta text-muted-foreground">{t('settings.skills.catalog.page.oneCatalog')}</p>
      )}
    </div>
  )
}

type NoItemsProps = { query: string; source: SkillCatalogSource | null; onEdit(editing: CatalogEditing): void }

/** Why nothing is listed, and what can be done. */
function NoItems({ query, source, onEdit }: NoItemsProps) {
  const { t } = useI18n()
  // The chosen source is passed during a search, too, so this may hold its error then; the check
  // of `query` below keeps it from being shown.
  const error = useSkillsCatalogStore((state) => (source ? state.sourceErrors[source.id] : undefined))
  // A search covers all sources, so it waits for the common loading flag. Otherwise the chosen
  // source's own flag decides, and having no source counts as not loaded.
  const isLoaded = useSkillsCatalogStore((state) =>
    query ? !state.isLoadingSource : source !== null && state.loadedSourceIds[source.id] === true,
  )
  // Comes before the check for loading: a source that failed without ever being loaded would
  // otherwise show the spinner for good. Trying again asks for a refresh, and a catalog of the
  // user's can be edited here, for example to correct its address.
  if (!query && source && error) {
    return (
      <Notice isFailure title={t('settings.skills.catalog.page.error.sourceTitle', { name: source.label })}>
        <p>
          <bdi>{error.message}</bdi>
        </p>
        {error.kind === 'authRequired' && <p>{t('settings.skills.catalog.page.error.signIn')}</p>}
        <span className="flex flex-wrap justify-center gap-2 pt-2">
          <TryAgainButton onClick={() => void useSkillsCatalogStore.getState().loadSource(source.id, { refresh: true })} />
          {isUserCatalog(source.id) && (
            <Button variant="outline" size="sm" onClick={() => onEdit({ catalogId: source.id })}>
              {t('settings.skills.catalog.page.actions.editCatalog')}
            </Button>
          )}
        </span>
      </Notice>
    )
  }
  if (!isLoaded) {
    return (
      <p role="status" className="flex items-center justify-center gap-2 px-4 py-8 text-ui text-muted-foreground">
        <Spinner />
        {t('settings.skills.catalog.page.loading.skills')}
      </p>
    )
  }
  // Loading has ended by now, so no matches is a real result and not a passing state.
  if (query) return <Notice title={t('settings.skills.catalog.page.empty.noResults', { query })} />
  // Only a source that was loaded without an error and has no skills gets here.
  return (
    <Notice title={t('settings.skills.catalog.page.empty.noSkillsTitle')}>
      <p>{t('settings.skills.catalog.page.empty.noSkillsDescription')}</p>
    </Notice>
  )
}

function Notice({ title, isFailure = false, children }: { title: string; isFailure?: boolean; children?: ReactNode }) {
  return (
    <Placeholder isFailure={isFailure} title={title}>
      {children}
    </Placeholder>
  )
}
