/*
 * Shows the skill sources as a grid of cards, ending with a button to add one. Clicking a card
 * sets the selected source in the shared catalog store, from which catalog-skills.tsx takes the
 * list it shows. Each card's parts get just an id and read their own piece of the store, so news
 * about one source needn't draw the whole grid again. Errors, counts and loading flags are kept
 * apart in the store and are put in order of importance here.
 */
import { useSkillsCatalogStore } from '../../../config/catalogues/skills-catalog-store'
import type { SkillCatalogSource } from '../../../contract/config'
import { formatDate } from '../../../i18n/format-date'
import { useI18n } from '../../../i18n/i18n-provider'
import { byCount } from '../../../i18n/plural-forms'
import { formatTokenCount } from '../../../i18n/token-count'
import type { Translate } from '../../../i18n/translate'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon } from '../../../ui/icons/icon'
import { Spinner } from '../../../ui/spinner'
import { hideCredentials } from './repository-names'

/**
 * Shared by the source cards and the button for adding, so that they have the same size and shape
 * in the grid.
 */
const tile =
  'flex min-h-14 flex-col justify-center gap-0.5 rounded-lg border px-3 py-2 text-start hover:border-border-strong active:bg-active'

/** The repositories, one of which is shown below. */
export function CatalogSources({ onAdd }: { onAdd(): void }) {
  const { t } = useI18n()
  const sources = useSkillsCatalogStore((state) => state.sources)
  // The tile comes with those before it, which would push it aside. Some catalogs are always there.
  const isKnown = useSkillsCatalogStore((state) => state.sources.length > 0 || state.lastCatalogError !== null)
  // While nothing is known the button is `invisible` rather than left out: it keeps its place in
  // the layout but can't be seen, clicked or focused.
  return (
    <section data-settings-item="skills.catalog.source" className="flex flex-col gap-2.5 pt-6">
      <h2 className="text-ui font-semibold">{t('settings.skills.catalog.page.section.sources')}</h2>
      <div className="grid grid-cols-[repeat(auto-fill,minmax(13rem,1fr))] gap-2">
        {sources.map((source) => (
          <SourceCard key={source.id} source={source} />
        ))}
        <button
          type="button"
          data-settings-item="skills.catalog.add-catalog"
          className={mergeClassNames(
            tile,
            'border-dashed border-border-strong text-muted-foreground hover:text-foreground',
            !isKnown && 'invisible',
          )}
          onClick={onAdd}
        >
          <span className="flex items-center gap-1.5 text-ui font-medium">
            <Icon name="add" />
            {t('settings.skills.catalog.page.source.addOwnTitle')}
          </span>
          <span className="text-meta">{t('settings.skills.catalog.page.source.addOwnDescription')}</span>
        </button>
      </div>
    </section>
  )
}

function SourceCard({ source: { id, label, source } }: { source: SkillCatalogSource }) {
  // Selects a boolean instead of the selected id, so choosing another source redraws only the two
  // cards whose answer changes.
  const isActive = useSkillsCatalogStore((state) => state.selectedSourceId === id)
  return (
    <button
      type="button"
      aria-pressed={isActive}
      className={mergeClassNames(tile, isActive ? 'border-border-strong bg-selection' : 'border-border bg-elevated')}
      onClick={() => useSkillsCatalogStore.getState().setSelectedSource(id)}
    >
      <span className="flex items-center gap-2 text-ui">
        <bdi className="truncate font-medium">{label}</bdi>
        <SourceState id={id} />
      </span>
      <bdi dir="ltr" className="truncate font-mono text-meta text-muted-foreground">
        {hideCredentials(source)}
      </bdi>
      <SourceFacts id={id} />
    </button>
  )
}

/** Every catalog that can be read has some: their line is there before. */
function SourceFacts({ id }: { id: string }) {
  const { t } = useI18n()
  // The empty default stands outside the selector. Inside, it would be a new object each time,
  // which the store's hook would take for a change.
  const { stars, repoUpdatedAt } = useSkillsCatalogStore((state) => state.factsBySource[id]) ?? {}
  // The minimum height of one line keeps the card from growing when the facts arrive. Stars are
  // compared with undefined, so a repository with 0 stars still shows its number.
  return (
    <span className="flex min-h-[1lh] items-center gap-2 text-meta text-muted-foreground">
      {stars !== undefined && (
        <span
          role="img"
          aria-label={t('settings.skills.catalog.page.source.stars', { count: stars })}
          className="flex items-center gap-1 tabular-nums"
        >
          <Icon name="star" className="size-3" />
          {formatTokenCount(stars)}
        </span>
      )}
      {repoUpdatedAt && (
        <span className="truncate">
          {t('settings.skills.catalog.page.source.updated', { date: formatDate(Date.parse(repoUpdatedAt), { dateStyle: 'medium' }) })}
        </span>
      )}
    </span>
  )
}

/**
 * Also used for the number of matches in the header of catalog-skills.tsx. The count goes in
 * twice: once to pick the key, once to fill in the text.
 */
export function countSkills(count: number, t: Translate): string {
  return t(byCount(count, 'settings.skills.catalog.page.source.skillsCount.one', 'settings.skills.catalog.page.source.skillsCount'), {
    count,
  })
}

/**
 * Shows one state at most, in this order: failure, loading, number of skills, nothing.
 */
function SourceState({ id }: { id: string }) {
  const { t } = useI18n()
  // Undefined means that no list has been stored; an empty list gives 0 and is shown as a count.
  const count = useSkillsCatalogStore((state) => state.itemsBySource[id]?.length)
  const isLoaded = useSkillsCatalogStore((state) => state.loadedSourceIds[id] === true)
  const hasFailed = useSkillsCatalogStore((state) => id in state.sourceErrors)
  // The store's flag doesn't say which source is loading, so those that are done or have failed
  // are ruled out. If A is loaded and B isn't while the flag is set, only B counts as loading.
  const isLoading = useSkillsCatalogStore((state) => state.isLoadingSource) && !isLoaded && !hasFailed
  const place = 'ms-auto shrink-0 text-meta'
  // A failure hides the count, even if an earlier list is still stored.
  if (hasFailed) return <span className={mergeClassNames(place, 'text-error')}>{t('settings.skills.catalog.page.source.failed')}</span>
  // The spinner is only for a source without a list; where a count is known, it stays visible
  // during loading.
  if (isLoading && count === undefined) {
    return (
      <span className={place}>
        <Spinner className="text-muted-foreground" />
        <span className="sr-only">{t('settings.skills.catalog.page.source.loading')}</span>
      </span>
    )
  }
  // Not loading, not failed and without a list: there is nothing to report yet.
  if (count === undefined) return null
  return <span className={mergeClassNames(place, 'text-muted-foreground tabular-nums')}>{countSkills(count, t)}</span>
}
