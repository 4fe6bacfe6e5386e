/*
 * Shows the settings page on which providers and their limits are listed. The list and the
 * readings live in useLimitsStore: the page asks for the list when it mounts, then has the limits
 * of usable providers kept fresh, and renders whatever the store holds. The display setting
 * decides whether rows show what is used or what remains.
 */
import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsPageFrame } from '../../kit/settings/page-frame'
import { PageProblem } from '../../kit/settings/page-problem'
import { SettingsCard } from '../../kit/settings/settings-card'
import { useSetting } from '../../kit/preferences/setting-values'
import { IconButton } from '../../ui/icon-button'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { Spinner } from '../../ui/spinner'
import { listLimitProviders, refreshLimits, useFreshLimits, useLimitsStore } from './limits-store'
import { ProviderRow } from './provider-row'

/** How much of their limits the providers leave. */
export function LimitsPage() {
  const { t } = useI18n()
  const providers = useLimitsStore((state) => state.providers)
  // Providers without a source have nothing to be asked with, so they get a row but no reading.
  // The array is new on each render, which is harmless because useFreshLimits compares the joined
  // ids.
  const ids = providers?.flatMap(({ id, source }) => (source ? id : [])) ?? []
  useEffect(() => void listLimitProviders(), [])
  useFreshLimits(ids)
  const hasFailed = useLimitsStore((state) => state.hasFailed)
  const isLoading = useLimitsStore((state) => Object.values(state.entries).some((entry) => entry.isLoading))
  const [display = 'usage', setDisplay] = useSetting('usageDisplayMode')
  // This serves as the retry, too. Then there are no ids yet, so just the list is asked for; once
  // it arrives, the changed ids make useFreshLimits read the limits.
  const refresh = () => {
    void listLimitProviders()
    void refreshLimits(ids, true)
  }
  const controls = (
    <>
      <span data-settings-item="usage.display">
        <SettingsSegmentedControl
          aria-label={t('settings.usage.display.label')}
          value={display}
          options={(['usage', 'remaining'] as const).map((value) => ({ value, label: t(`settings.usage.display.${value}`) }))}
          onChange={setDisplay}
        />
      </span>
      <IconButton
        icon="refresh"
        label={t('settings.usage.refresh')}
        className="mv-touch-target"
        iconClassName={isLoading ? 'animate-spin' : undefined}
        aria-disabled={isLoading}
        onClick={refresh}
      />
    </>
  )
  // A failure takes over the page only while there is no list. If a later request fails, the rows
  // already held stay.
  return (
    <SettingsPageFrame
      title={t('settings.page.usage.title')}
      description={t('settings.page.usage.description')}
      headerEnd={providers && controls}
      showSaveStatus
    >
      {providers && (
        <SettingsCard settingsItem="usage.limits">
          {providers.map((provider) => (
            <ProviderRow key={provider.id} provider={provider} showsRest={display === 'remaining'} />
          ))}
        </SettingsCard>
      )}
      {!providers && hasFailed && <PageProblem text={t('settings.usage.loadFailed')} onRetry={refresh} />}
      {!providers && !hasFailed && <Spinner className="size-4 text-muted-foreground" />}
    </SettingsPageFrame>
  )
}
