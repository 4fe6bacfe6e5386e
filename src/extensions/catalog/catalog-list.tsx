/*
 * Narrows the catalog by a search text and a category and lays the result out as sections of
 * cards. The choice belongs to whoever renders the list: the controls hand a changed copy to
 * `onChoose`, and the next render filters anew. A card opens the page of its entry through the
 * catalog store; an absent entry also gets a button that installs it at once or, when answers are
 * still missing, leads to that page. The store's `installingId` ties these buttons together, so
 * that none of them starts a second installation while one runs.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { foldText } from '../../lib/fold-text'
import { IconButton } from '../../ui/icon-button'
import { SearchInput } from '../../ui/search-input'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { Spinner } from '../../ui/spinner'
import { catalogEntries, featuredEntries } from './catalog-entries'
import { catalogCategories, type CatalogCategory, type CatalogEntry } from './catalog-entry'
import { catalogInputsComplete } from './catalog-servers'
import { answersFor, openCatalogEntry, useCatalogStore } from './catalog-store'
import type { EntryState } from './entry-state'
import { EntryIcon } from './entry-icon'
import { EntryStatus, type StatusOfServers } from './entry-status'
import { installCatalogParts } from './install-entry'

type Choice = { query: string; category: CatalogCategory | 'all' }

/**
 * Only this combination, no words and no category, brings up the featured section.
 */
export const showsAll: Choice = { query: '', category: 'all' }

/**
 * Used for the outer grid and for the lists inside the sections, so a section with a single card
 * is one column wide. The inner `min(100%,20rem)` keeps a column from overflowing a container
 * narrower than 20rem.
 */
const columns = 'grid grid-cols-[repeat(auto-fill,minmax(min(100%,20rem),1fr))]'

type CatalogListProps = {
  choice: Choice
  onChoose(choice: Choice): void
  /**
   * Called during rendering, once per card: an entry that stands in two sections is asked about
   * twice.
   */
  stateOf(entry: CatalogEntry): EntryState
  servers: StatusOfServers
  directory: string | null
}

export function CatalogList({ choice, onChoose, stateOf, servers, directory }: CatalogListProps) {
  const { t } = useI18n()
  const { query, category } = choice
  // Trimmed for matching and for the message only. The field keeps the raw text, or a space typed
  // before the next word would vanish at once.
  const wanted = query.trim()
  const shown = catalogEntries.filter((entry) => (category === 'all' || entry.categories.includes(category)) && matches(entry, wanted, t))
  // Follows the order of `featuredEntries`, not that of the catalog. An id without an entry yields
  // an empty list and drops out.
  const featured =
    wanted === '' && category === 'all' ? featuredEntries.flatMap((id) => catalogEntries.filter((entry) => entry.id === id)) : []
  // An entry stands in each of its categories: one with 'code' and 'data' appears twice under
  // 'all', but once when 'data' is chosen. Featured ones are left out of the categories below.
  // `includes` compares by identity, which works because both lists hold the same objects from
  // `catalogEntries`.
  const sections = [
    { id: 'featured', entries: featured } as const,
    ...catalogCategories
      .filter((id) => category === 'all' || category === id)
      .map((id) => ({ id, entries: shown.filter((entry) => entry.categories.includes(id) && !featured.includes(entry)) })),
  ]
  return (
    <>
      <p className="mb-4 text-muted-foreground">{t('integrationsCatalog.page.description')}</p>
      <div className="flex flex-wrap items-center gap-2">
        <SearchInput
          value={query}
          label={t('integrationsCatalog.search')}
          className="min-w-48 flex-1"
          onValueChange={(query) => onChoose({ ...choice, query })}
        />
        <SettingsSegmentedControl
          className="max-sm:w-full max-sm:*:grow"
          aria-label={t('integrationsCatalog.info.category')}
          value={category}
          options={(['all', ...catalogCategories] as const).map((value) => ({ value, label: t(`integrationsCatalog.category.${value}`) }))}
          onChange={(category) => onChoose({ ...choice, category })}
        />
      </div>
      {shown.length === 0 && (
        <p role="status" className="pt-7 text-muted-foreground">
          {t('integrationsCatalog.empty.noMatches', { query: wanted })}
        </p>
      )}
      {/* Short categories share a row. */}
      <div className={`${columns} gap-x-2.5`}>
        {sections.map(
          ({ id, entries }) =>
            entries.length > 0 && (
              <section
                key={id}
                aria-label={t(`integrationsCatalog.category.${id}`)}
                className={`flex min-w-0 flex-col gap-2.5 pt-7 ${entries.length > 1 ? 'col-span-full' : ''}`}
              >
                <h2 className="font-semibold">{t(`integrationsCatalog.category.${id}`)}</h2>
                <ul className={`${columns} grow gap-2.5`}>
                  {entries.map((entry) => (
                    <CatalogCard key={entry.id} entry={entry} state={stateOf(entry)} servers={servers} directory={directory} />
                  ))}
                </ul>
              </section>
            ),
        )}
      </div>
    </>
  )
}

/** Each word has to stand in one of its texts. */
function matches({ name, publisher, descriptionKey, categories }: CatalogEntry, query: string, t: Translate): boolean {
  // Joined with line breaks so that a word can't match across the end of one text and the start of
  // the next; the words of the query hold no whitespace themselves. An empty query splits into one
  // empty word, which any text includes, so nothing is filtered out.
  const texts = [name, publisher, t(descriptionKey), ...categories.map((category) => t(`integrationsCatalog.category.${category}`))]
  const text = foldText(texts.join('\n'))
  return foldText(query)
    .split(/\s+/)
    .every((word) => text.includes(word))
}

type CatalogCardProps = { entry: CatalogEntry; state: EntryState; servers: StatusOfServers; directory: string | null }

function CatalogCard({ entry, state, servers, directory }: CatalogCardProps) {
  const { t } = useI18n()
  const { id, name, descriptionKey } = entry
  // The add button is a sibling of the card's button, since HTML allows no button inside another.
  return (
    <li className="flex min-w-0 items-start rounded-lg border bg-elevated hover:border-border-strong">
      <button
        type="button"
        className="flex min-w-0 grow gap-3 rounded-lg p-3 text-start active:bg-active"
        onClick={() => openCatalogEntry(id)}
      >
        <EntryIcon entry={entry} className="size-10 rounded-lg" iconClassName="size-5" />
        <span className="flex min-w-0 flex-col gap-0.5">
          <span className="flex flex-wrap items-center gap-x-2 gap-y-1">
            <bdi className="font-semibold">{name}</bdi>
            <EntryStatus state={state} servers={servers} />
          </span>
          <span className="text-meta text-muted-foreground">{t(descriptionKey)}</span>
        </span>
      </button>
      {/* The text has the same lines with and without the button, which comes once all is read. */}
      <span className="w-13 shrink-0 pointer-coarse:w-touch">
        {state.kind === 'absent' && <AddButton entry={entry} state={state} directory={directory} />}
      </span>
    </li>
  )
}

function AddButton({ entry, state, directory }: Omit<CatalogCardProps, 'servers'>) {
  const { t } = useI18n()
  // The entry being installed shows a spinner in place of its button, and the buttons of the
  // others are disabled until the id is null again.
  const installingId = useCatalogStore((state) => state.installingId)
  if (installingId === entry.id) {
    return (
      <span
        role="status"
        aria-label={t('integrationsCatalog.action.installing')}
        className="grid h-13 place-items-center pointer-coarse:h-touch"
      >
        <Spinner />
      </span>
    )
  }
  // The answers are read at the click, so what was typed earlier on the entry's page counts here
  // too. An entry that needs no input and no token is complete with empty answers and installs
  // without a detour.
  const add = () => {
    // What it asks for first stands on its page.
    if (catalogInputsComplete(entry, answersFor(entry.id))) void installCatalogParts(entry, state.parts, directory)
    else openCatalogEntry(entry.id)
  }
  return (
    <IconButton
      icon="add"
      label={t('integrationsCatalog.action.installNamed', { name: entry.name })}
      disabled={installingId !== null}
      className="m-3 border border-border pointer-coarse:m-0 pointer-coarse:size-touch pointer-coarse:border-0"
      onClick={add}
    />
  )
}
