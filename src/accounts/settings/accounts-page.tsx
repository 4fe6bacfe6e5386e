/*
 * Puts together the page from a card for each of the two providers, the Linear card and the
 * sections that were entered from elsewhere. What appears depends on whether the hosts are known:
 * provider cards wait for them, while the rest also appears when loading failed.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { BrowseCatalogButton } from '../../kit/settings/browse-catalog-button'
import { PageProblem } from '../../kit/settings/page-problem'
import { SettingsPageFrame } from '../../kit/settings/page-frame'
import { Spinner } from '../../ui/spinner'
import { useAccountsStore, useHostAccounts } from '../accounts-store'
import { accountSections } from './account-sections'
import { LinearCard } from './linear-card'
import { ProviderCard } from './provider-card'

/** Where accounts are connected and removed, except those of model providers. */
export function AccountsPage() {
  const { t } = useI18n()
  const { accounts, isLoading, failure, reload } = useHostAccounts()
  const sections = accountSections.useEntries()
  // Null means not known yet; an empty list counts as known and still shows both provider cards,
  // each without accounts. After a first load that failed, the page has the problem with its
  // retry, the Linear card and the further sections.
  const isKnown = useAccountsStore((state) => state.hosts !== null)
  return (
    <SettingsPageFrame
      title={t('settings.page.integrations.title')}
      description={t('settings.page.integrations.description')}
      titleAccessory={isLoading && <Spinner className="size-4 text-muted-foreground" />}
      headerEnd={<BrowseCatalogButton />}
    >
      {failure && <PageProblem text={failure} onRetry={reload} />}
      {isKnown &&
        (['github', 'gitlab'] as const).map((provider) => (
          <ProviderCard key={provider} provider={provider} accounts={accounts.filter((listed) => listed.provider === provider)} />
        ))}
      {/* The hosts would push aside what is pressed here. */}
      {(isKnown || failure) && (
        <>
          <LinearCard />
          {sections.map(({ id, part: Section }) => (
            <Section key={id} />
          ))}
        </>
      )}
    </SettingsPageFrame>
  )
}
