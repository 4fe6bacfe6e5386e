/*
 * Shows the organisation's notice about providers and picks its tone from two sources: whether the
 * configuration denies any provider, and whether the account with the id "opencode" has a
 * connection. While either is unknown, it neither warns nor gives the hint with the guide.
 */
import { useEffect, useState } from 'react'
import { useEnterprisePolicyStore } from '../../../config/enterprise-policy-store'
import type { IntegrationRecord } from '../../../config/models/accounts/integrations'
import { useI18n } from '../../../i18n/i18n-provider'
import { opencodeClient } from '../../../runtime/opencode/client'
import { openExternalLink } from '../../../ui/external-link'
import { LinkButton } from '../../../ui/link-button'
import { useSettingsDirectory } from '../kit/settings-directory'

/** What an organisation has to say about providers. It warns as long as nothing keeps one out. */
export function EnterprisePolicyBanner({ integrations }: { integrations: readonly IntegrationRecord[] | null }) {
  const { t } = useI18n()
  const policy = useEnterprisePolicyStore((state) => state.policy)
  const deniesAny = useProviderPolicyDenial()
  const account = integrations?.find(({ id }) => id === 'opencode')
  // Null from the hook means not known and counts as governed, as do integrations that are not
  // loaded.
  const isGoverned = deniesAny !== false || integrations === null
  // With no denial and the integrations loaded, an account with a connection gives "console", and
  // one without, or no account at all, gives "open", the only state that warns.
  const state = isGoverned ? null : account?.connections.length ? 'console' : 'open'
  return (
    <div
      className={
        'flex flex-col gap-0.5 rounded-lg border px-3.5 py-2.5 text-ui ' +
        (state === 'open' ? 'border-warning-border bg-warning-background' : 'border-border bg-info-background')
      }
    >
      <p className="font-semibold">{t('settings.providers.enterpriseTitle')}</p>
      {policy?.organization && <p>{t('settings.providers.enterpriseManagedBy', { organization: policy.organization })}</p>}
      {policy?.unreadable && <p>{t('settings.providers.enterprisePolicyUnreadable')}</p>}
      <p>{t('settings.providers.enterpriseMode')}</p>
      {state && (
        <p>
          {t(state === 'open' ? 'settings.providers.enterprisePolicyMissing' : 'settings.providers.enterprisePolicyConsole')}{' '}
          <LinkButton onClick={() => void openExternalLink('https://opencode.ai/docs')}>
            {t('settings.providers.enterprisePolicyGuide')}
          </LinkButton>
        </p>
      )}
    </div>
  )
}

/** Whether OpenCode's configuration keeps any provider out. Null: not known. */
function useProviderPolicyDenial(): boolean | null {
  const directory = useSettingsDirectory()
  // The answer is kept with its directory, so it can be told whether it still applies.
  const [read, setRead] = useState<{ directory: string | null; deniesAny: boolean } | null>(null)
  useEffect(() => {
    // An answer that arrives after the directory has changed or the banner has gone is ignored.
    let isCurrent = true
    opencodeClient.configDeniesAnyProvider(directory).then(
      (deniesAny) => isCurrent && setRead({ directory, deniesAny }),
      (error: unknown) =>
        console.warn('[providers] could not read OpenCode provider policies:', error instanceof Error ? error.message : String(error)),
    )
    return () => {
      isCurrent = false
    }
  }, [directory])
  // Right after a change of directory the former answer is still in the state; comparing gives
  // null until the new one is there. A failed read leaves it at null as well.
  return read && read.directory === directory ? read.deniesAny : null
}
