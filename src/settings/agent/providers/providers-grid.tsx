/*
 * Shows the providers as tiles in a grid that a search narrows, with the disabled ones in a card
 * of their own below. The list is built from the shown providers and the integrations store, and
 * pressing a tile hands a view to `onOpen`, by which ProvidersPage switches. Two extra tiles lead
 * to connecting a provider and to an unfinished form. They are no search results and disappear as
 * soon as something is typed. Enabling a provider again goes through `setProviderDisabled`, with
 * failures told in a toast.
 */
import { useState } from 'react'
import { useEnterpriseMode } from '../../../config/enterprise-policy-store'
import { refreshProviders, setProviderDisabled } from '../../../config/models/accounts/change-accounts'
import { useIntegrationsStore } from '../../../config/models/accounts/integrations-store'
import { type ListedProvider, listProviders, type ProviderCardStatus } from '../../../config/models/accounts/provider-status'
import { isDraftTyped, useCustomProviderDraft } from '../../../config/models/custom/draft-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { byCount } from '../../../i18n/plural-forms'
import { ScopeChip, StatusBadge, type StatusTone } from '../../../ui/badges'
import { Button } from '../../../ui/button'
import { fuzzyFilter } from '../../../ui/fuzzy'
import { SearchInput } from '../../../ui/search-input'
import { toast } from '../../../ui/toast'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { PageProblem } from '../../../kit/settings/page-problem'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { SettingsProjectSelector } from '../kit/project-selector'
import { useSettingsDirectory } from '../kit/settings-directory'
import { EnterprisePolicyBanner } from './enterprise-policy-banner'
import type { ProvidersView } from './providers-page'
import { AddTile, ProviderMark, ProviderTile, TileGrid } from './tiles'
import { useProjectSourcedProviders } from './use-project-sourced-providers'
import { useShownProviders } from './use-shown-providers'

export function ProvidersGrid({ onOpen }: { onOpen: (view: ProvidersView) => void }) {
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  const providers = useShownProviders()
  // `integrations` is empty until a load has succeeded. That is why the note about an empty list
  // also asks for it: before then, no providers may just mean that they are still loading.
  const { integrations, disabledProviders, hasFailed } = useIntegrationsStore()
  const isEnterprise = useEnterpriseMode()
  // Gives the ids that get the project chip, looked up for the directory chosen in the settings.
  const projectSourced = useProjectSourcedProviders(providers, useSettingsDirectory())
  // The draft lives in its own store, so it is still offered here after the form was left. Its
  // tile appears once something was typed, and is named by the form's name or, if that is blank,
  // by a general title.
  const draft = useCustomProviderDraft((state) => state.draft)
  const listed = listProviders(providers, integrations)
  // Trimmed, so that a query of spaces alone counts as none: three spaces become an empty string,
  // and the tiles for connecting and for the draft stay. The field itself keeps what was typed.
  const wanted = query.trim()
  // Filters what is listed, never the disabled providers, whose card stays the same during a
  // search. No match is reported just when the list had something to search.
  const shown = fuzzyFilter(listed, wanted, ({ id, name }) => [name, id])
  return (
    <SettingsPageFrame
      title={t('settings.page.providers.title')}
      description={t('settings.providers.grid.description')}
      headerEnd={<SettingsProjectSelector className="max-w-56" />}
    >
      {hasFailed && <PageProblem text={t('settings.providers.grid.loadFailed')} onRetry={refreshProviders} />}
      <div className="flex flex-col gap-4">
        {isEnterprise && <EnterprisePolicyBanner integrations={integrations} />}
        {listed.length > 0 && <SearchInput value={query} label={t('settings.providers.grid.searchPlaceholder')} onValueChange={setQuery} />}
        {listed.length === 0 && integrations && <p className="text-ui text-muted-foreground">{t('settings.providers.grid.empty')}</p>}
        {listed.length > 0 && shown.length === 0 && (
          <p role="status" className="text-ui text-muted-foreground">
            {t('settings.providers.grid.noMatches', { query: wanted })}
          </p>
        )}
        <TileGrid>
          {!wanted && !isEnterprise && (
            <AddTile
              label={t('settings.providers.grid.connect')}
              hint={t('settings.providers.grid.connectHint')}
              onClick={() => onOpen({ kind: 'connect' })}
            />
          )}
          {!wanted && draft && isDraftTyped(draft) && (
            <AddTile
              icon="pencil"
              label={draft.form.name.trim() || t('settings.providers.page.custom.title')}
              hint={t(draft.edited ? 'settings.providers.grid.unsaved' : 'settings.providers.grid.draft')}
              onClick={() => onOpen({ kind: 'custom' })}
            />
          )}
          {shown.map((provider) => (
            <ListedTile
              key={provider.id}
              provider={provider}
              isOfProject={projectSourced.has(provider.id)}
              onOpen={() => onOpen({ kind: 'provider', id: provider.id })}
            />
          ))}
        </TileGrid>
        {disabledProviders.length > 0 && <DisabledProviders providers={disabledProviders} />}
      </div>
    </SettingsPageFrame>
  )
}

type ListedTileProps = { provider: ListedProvider; isOfProject: boolean; onOpen: () => void }

function ListedTile({ provider: { id, name, status, modelCount }, isOfProject, onOpen }: ListedTileProps) {
  const { t } = useI18n()
  // Parts without content are left out: no badge without a status, and no count for 0 models. The
  // count picks the wording, with a form of its own for a single model.
  return (
    <ProviderTile providerId={id} title={name} badge={status && <ProviderStatusBadge status={status} />} onOpen={onOpen}>
      {isOfProject && <ScopeChip>{t('settings.providers.card.source.project')}</ScopeChip>}
      {modelCount > 0 && (
        <span>{t(byCount(modelCount, 'settings.providers.card.models.one', 'settings.providers.card.models'), { count: modelCount })}</span>
      )}
    </ProviderTile>
  )
}

/**
 * The Record type asks for a tone for every kind of status, so a new kind does not compile until
 * it has one here.
 */
const tones: Record<ProviderCardStatus['kind'], StatusTone> = {
  signInNeeded: 'warning',
  reauthNeeded: 'warning',
  environment: 'neutral',
  accounts: 'success',
  connected: 'success',
}

function ProviderStatusBadge({ status }: { status: ProviderCardStatus }) {
  const { t } = useI18n()
  // The count is read from the `accounts` kind alone. The others pass 0, which lets one call serve
  // all the translations.
  const count = status.kind === 'accounts' ? status.count : 0
  return <StatusBadge tone={tones[status.kind]}>{t(`settings.providers.card.status.${status.kind}`, { count })}</StatusBadge>
}

function DisabledProviders({ providers }: { providers: readonly { id: string; name: string }[] }) {
  const { t } = useI18n()
  // Holds one id at a time. While it is set, the buttons of all rows are disabled, so a second
  // provider cannot be enabled before the first call has ended.
  const [busyId, setBusyId] = useState<string | null>(null)
  const enable = async (id: string) => {
    setBusyId(id)
    // The failure is caught here, so the line that clears the busy id is reached either way.
    // Otherwise a refused call would leave all the buttons disabled. On success there is no
    // message.
    await setProviderDisabled(id, false).catch((error: Error) => {
      toast.failure(t('settings.providers.disabled.enableFailed'), error)
    })
    setBusyId(null)
  }
  // A row is not removed here: it goes when the store's list of disabled providers no longer has
  // it, and the whole card goes with the last one. The visible button text is the same in all
  // rows, so its label for screen readers adds the provider's name.
  return (
    <SettingsCard
      title={t('settings.providers.disabled.title')}
      description={t('settings.providers.disabled.info')}
      settingsItem="providers.disabled"
    >
      {providers.map(({ id, name }) => (
        <SettingsCardRow
          key={id}
          label={
            <span className="flex items-center gap-2.5">
              <ProviderMark providerId={id} className="size-6 opacity-60" />
              <bdi className="truncate">{name}</bdi>
            </span>
          }
        >
          <Button
            variant="outline"
            size="sm"
            aria-label={t('settings.providers.disabled.enableAria', { provider: name })}
            disabled={busyId !== null}
            onClick={() => void enable(id)}
          >
            {t('settings.providers.disabled.enable')}
          </Button>
        </SettingsCardRow>
      ))}
    </SettingsCard>
  )
}
