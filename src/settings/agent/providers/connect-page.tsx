/*
 * Offers the providers that can be connected, as tiles that can be searched, together with a tile
 * for a custom one. The providers come from the integrations store; the list sorts them, splits
 * them into popular ones and others, or filters them by the typed words. Nothing is connected
 * here: a tile just asks the caller to open the view of its provider. The custom tile first sees
 * to the draft in its own store, which that view goes on with.
 */
import { type ReactNode, useState } from 'react'
import { findKeyMethod, type IntegrationRecord, listSignInMethods } from '../../../config/models/accounts/integrations'
import { loadIntegrations, useIntegrationsStore } from '../../../config/models/accounts/integrations-store'
import { beginCustomProvider, isDraftTyped, useCustomProviderDraft } from '../../../config/models/custom/draft-store'
import { useIsDemonstration } from '../../../config/models/use-is-demonstration'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import { useDeviceInfo } from '../../../runtime/platform'
import { useUIStore } from '../../../shell/ui-store'
import { StatusBadge } from '../../../ui/badges'
import { Button } from '../../../ui/button'
import { fuzzyFilter, matchesFuzzyQuery } from '../../../ui/fuzzy'
import { LinkButton } from '../../../ui/link-button'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { PageProblem } from '../../../kit/settings/page-problem'
import { SearchInput } from '../../../ui/search-input'
import { BackButton } from './back-button'
import { mayReplaceDraft } from './custom/edit-provider'
import type { ProvidersView } from './providers-page'
import { AddTile, ProviderTile, TileGrid } from './tiles'

/**
 * `noteKey` replaces the note about sign-in methods that other tiles get; `recommended` adds a
 * badge.
 */
type PopularProvider = { id: string; noteKey: TranslationKey; recommended?: boolean }

/**
 * The order here is the order of the tiles. An id that isn't among the loaded providers simply
 * gives no tile.
 */
const popularProviders: readonly PopularProvider[] = [
  { id: 'opencode', noteKey: 'settings.providers.connect.note.opencode', recommended: true },
  { id: 'anthropic', noteKey: 'settings.providers.connect.note.anthropic' },
  { id: 'openai', noteKey: 'settings.providers.connect.note.openai' },
  { id: 'github-copilot', noteKey: 'settings.providers.connect.note.githubCopilot' },
  { id: 'google', noteKey: 'settings.providers.connect.note.google' },
  { id: 'openrouter', noteKey: 'settings.providers.connect.note.openrouter' },
]

/**
 * `onOpen` is called with the kind `provider` and an id, or with the kind `custom`.
 */
type ConnectPageProps = { onOpen: (view: ProvidersView) => void; onBack: () => void }

/** Everything that OpenCode can be connected to. */
export function ConnectPage({ onOpen, onBack }: ConnectPageProps) {
  const { t } = useI18n()
  // `integrations` is null until a load has succeeded. A failure takes the place of the list just
  // in that case, so providers that are already there stay on show.
  const { integrations, hasFailed } = useIntegrationsStore()
  return (
    <SettingsPageFrame
      title={t('settings.providers.grid.connect')}
      titleLeading={<BackButton onClick={onBack} />}
      description={useIsDemonstration() ? <DemonstrationNote /> : t('settings.providers.connect.description')}
    >
      {!integrations && hasFailed ? (
        <PageProblem text={t('settings.providers.page.state.unableToLoadProviderList')} onRetry={() => loadIntegrations()} />
      ) : (
        <ProviderConnectList providers={integrations} onOpen={onOpen} />
      )}
    </SettingsPageFrame>
  )
}

/** Whoever has a key for a real provider would look for it in vain. */
function DemonstrationNote() {
  // The link leads to the setting for the user's own OpenCode program, where real providers can be
  // used.
  const { t } = useI18n()
  return (
    <p className="text-ui text-muted-foreground">
      {t('settings.providers.connect.demonstration')}{' '}
      <LinkButton onClick={() => useUIStore.getState().requestSettingsJump('general', 'sessions.opencode-binary')}>
        {t('chat.start.ownAgent')}
      </LinkButton>
    </p>
  )
}

/** Without providers it waits for them: a name can be typed already. */
type ConnectListProps = Pick<ConnectPageProps, 'onOpen'> & { providers: readonly IntegrationRecord[] | null }

/**
 * A query shows one grid of matches. Without one there are two sections, popular and all, the
 * second folded behind a button. If none of the popular ones is there, the first section is left
 * out and the second starts unfolded.
 */
function ProviderConnectList({ providers, onOpen }: ConnectListProps) {
  const { t } = useI18n()
  const { hasTouchOnlyPointer } = useDeviceInfo()
  const [query, setQuery] = useState('')
  // Goes from false to true and not back, so the full list is still open after a search has been
  // cleared.
  const [isExpanded, setExpanded] = useState(false)
  // `||` rather than `??`, so an empty name gives way to the id as well.
  const nameOf = ({ id, name }: IntegrationRecord) => name || id
  // `toSorted` makes a copy, which leaves the array in the store as it is. The `base` sensitivity
  // ignores case and accents, so a name in lower case isn't put after all the capitals.
  const sorted = (providers ?? []).toSorted((one, other) => nameOf(one).localeCompare(nameOf(other), undefined, { sensitivity: 'base' }))
  // Goes through the popular list, not the sorted one, to keep its order: if just `google` and
  // `openai` are loaded, `openai` comes first, whatever the alphabet says.
  const popular = popularProviders.flatMap((entry) =>
    sorted.filter(({ id }) => id === entry.id).map((provider) => ({ ...entry, provider })),
  )
  // Keeps a provider from showing up in both sections.
  const others = sorted.filter(({ id }) => !popular.some((entry) => entry.id === id))
  // Search results are drawn without an entry, so a popular provider found by typing has no badge
  // and shows its sign-in methods instead of its own note.
  const tile = (provider: IntegrationRecord, entry?: PopularProvider) => (
    <ProviderTile
      key={provider.id}
      providerId={provider.id}
      title={nameOf(provider)}
      badge={entry?.recommended && <StatusBadge>{t('settings.providers.connect.recommended')}</StatusBadge>}
      onOpen={() => onOpen({ kind: 'provider', id: provider.id })}
    >
      {t(entry?.noteKey ?? describeMethods(provider))}
    </ProviderTile>
  )
  // Placed once at most: after the matches if the query fits it, otherwise after the popular
  // tiles, or after all the others when no popular one is there.
  const customTile = <CustomTile key="custom" onOpen={onOpen} />

  // A query of spaces alone counts as none and leaves the sections in place.
  const wanted = query.trim()
  const found = fuzzyFilter(sorted, wanted, ({ id, name }) => [name, id])
  // The fixed words work in any language of the interface, next to the translated title. So
  // `local` offers the custom tile even if no provider matches, and the note that nothing was
  // found stays away.
  const customWords = [t('settings.providers.page.custom.title'), 'other', 'custom', 'openai-compatible', 'local']
  const offersCustom = matchesFuzzyQuery(customWords, wanted)
  // While the providers are loading there is just the field and the status line. Afterwards the
  // button names the number of others alone: with 5 popular tiles out of 45 providers it says 40.
  // Without others the second section is left out, unless the popular one is missing too.
  return (
    <div data-settings-item="providers.connect" className="flex flex-col gap-6">
      <SearchInput
        value={query}
        label={t('settings.providers.connect.searchPlaceholder')}
        // On a phone the keyboard would cover what there is to choose from.
        autoFocus={!hasTouchOnlyPointer}
        onValueChange={setQuery}
      />
      {!providers && (
        <p role="status" className="text-ui text-muted-foreground">
          {t('settings.providers.page.state.loading')}
        </p>
      )}
      {providers && wanted && found.length === 0 && !offersCustom && (
        <p role="status" className="text-ui text-muted-foreground">
          {t('settings.providers.page.connect.noProvidersFound')}
        </p>
      )}
      {providers &&
        (wanted ? (
          <TileGrid>
            {found.map((provider) => tile(provider))}
            {offersCustom && customTile}
          </TileGrid>
        ) : (
          <>
            {popular.length > 0 && (
              <Section title={t('settings.providers.connect.popular')}>
                <TileGrid>
                  {popular.map((entry) => tile(entry.provider, entry))}
                  {customTile}
                </TileGrid>
              </Section>
            )}
            {(others.length > 0 || popular.length === 0) && (
              <Section title={t('settings.providers.connect.all')}>
                {isExpanded || popular.length === 0 ? (
                  <TileGrid>
                    {others.map((provider) => tile(provider))}
                    {popular.length === 0 && customTile}
                  </TileGrid>
                ) : (
                  <Button variant="outline" className="self-start" onClick={() => setExpanded(true)}>
                    {t('settings.providers.connect.showAll', { count: others.length })}
                  </Button>
                )}
              </Section>
            )}
          </>
        ))}
    </div>
  )
}

/**
 * Looks at both ways in before choosing: a key and an account give `keyOrAccount`, one of them
 * gives its own note, and a provider with neither gets `elsewhere`.
 */
function describeMethods(provider: IntegrationRecord): TranslationKey {
  const hasKey = findKeyMethod(provider) !== undefined
  const hasSignIn = listSignInMethods(provider).length > 0
  if (hasKey && hasSignIn) return 'settings.providers.connect.note.keyOrAccount'
  if (hasKey) return 'settings.providers.connect.note.key'
  return hasSignIn ? 'settings.providers.connect.note.account' : 'settings.providers.connect.note.elsewhere'
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-2.5">
      <h2 className="text-ui font-semibold">{title}</h2>
      {children}
    </section>
  )
}

/** Goes on with what was begun. */
function CustomTile({ onOpen }: Pick<ConnectPageProps, 'onOpen'>) {
  const { t } = useI18n()
  // Counts a draft just if it is for a new provider and something has been typed. One that edits
  // an existing provider has `edited` set and doesn't change the hint.
  const hasDraft = useCustomProviderDraft(({ draft }) => draft !== null && draft.edited === null && isDraftTyped(draft))
  const open = async () => {
    // With such a draft both steps are skipped, as beginning again would lose what was typed. Any
    // other draft may be replaced if `mayReplaceDraft` agrees; if it doesn't, the page stays open
    // and nothing changes.
    if (!hasDraft) {
      if (!(await mayReplaceDraft())) return
      beginCustomProvider()
    }
    // Comes last, so that the draft is in place when the view opens.
    onOpen({ kind: 'custom' })
  }
  return (
    <AddTile
      label={t('settings.providers.page.custom.title')}
      hint={t(hasDraft ? 'settings.providers.grid.draft' : 'settings.providers.connect.customHint')}
      onClick={() => void open()}
    />
  )
}
