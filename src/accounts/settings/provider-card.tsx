/*
 * Shows the accounts at one provider, GitHub or GitLab, in a settings card. Accounts come in from
 * the parent, while hosts and running code sign-ins are read from their stores and narrowed to
 * this provider. From these the card builds, in order, warnings about unreachable hosts, account
 * rows, command-line rows and sign-in rows, with the form for a new account last. The only state
 * of its own is the host that this form is open for.
 */
import { useState } from 'react'
import { githubInstance, gitlabInstance, type Provider, type SourceControlInstance } from '../../contract/source-control'
import { useI18n } from '../../i18n/i18n-provider'
import { joinSentences } from '../../i18n/join-sentences'
import { SettingsCard } from '../../kit/settings/settings-card'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { hostNameOf, type ListedAccount, loadAccounts, useAccountsStore } from '../accounts-store'
import { useCodeSignIns } from '../code-sign-ins'
import { AccountRow } from './account-row'
import { AddAccountForm } from './add-account-form'
import { CliRow } from './cli-row'
import { CodeSignInRow } from './code-sign-in-row'

/**
 * What differs between the two providers. The host here is the one that the button in the header
 * opens the form with.
 */
const facts = {
  github: { name: 'GitHub', icon: 'github-fill', host: githubInstance },
  gitlab: { name: 'GitLab', icon: 'gitlab', host: gitlabInstance },
} as const

export function ProviderCard({ provider, accounts }: { provider: Provider; accounts: readonly ListedAccount[] }) {
  const { t } = useI18n()
  const { name, icon, host } = facts[provider]
  const signIns = useCodeSignIns((state) => state.signIns)
  // Null while the form is closed. A row asks for its own instance instead of the usual host, and
  // as the form's key is the instance, going from one to another mounts it anew with empty fields.
  const [adding, setAdding] = useState<SourceControlInstance | null>(null)
  const hosts = useAccountsStore((state) => state.hosts)
  // Hosts may not be there yet; then there is nothing to warn about.
  const unreachable = (hosts ?? []).filter((status) => status.provider === provider && status.isUnreachable)
  // A running sign-in also keeps the "none" text away, although no account exists yet.
  const own = signIns.filter((signIn) => signIn.host.provider === provider)
  // Whether an account is alone is counted per instance: with two accounts on one host and one on
  // another, only the last is alone.
  return (
    <SettingsCard
      settingsItem={`integrations.${provider}`}
      title={
        <span className="flex items-center gap-2">
          <Icon name={icon} className="size-4" />
          {name}
        </span>
      }
      headerEnd={
        !adding && (
          <Button variant="outline" size="sm" onClick={() => setAdding(host)}>
            {t('settings.integrations.add.open')}
          </Button>
        )
      }
    >
      {unreachable.map((status) => (
        <p key={status.instance} role="alert" className="px-3.5 py-2.5 text-meta text-warning">
          {joinSentences([
            status.problem ?? t('settings.integrations.unreachable', { host: hostNameOf(status) }),
            t('settings.integrations.outdated'),
          ])}{' '}
          <LinkButton onClick={() => void loadAccounts()}>{t('common.tryAgain')}</LinkButton>
        </p>
      ))}
      {accounts.map((listed) => (
        <AccountRow
          key={`${listed.instance} ${listed.accountId}`}
          listed={listed}
          isAlone={accounts.filter(({ instance }) => instance === listed.instance).length === 1}
          onSignIn={() => setAdding({ provider, instance: listed.instance })}
        />
      ))}
      {(hosts ?? []).map(
        (status) => status.provider === provider && status.cli && <CliRow key={status.instance} host={status} isUsed={status.cli.isUsed} />,
      )}
      {own.map((signIn) => (
        <CodeSignInRow key={signIn.host.instance} signIn={signIn} />
      ))}
      {accounts.length === 0 && own.length === 0 && !adding && (
        <p className="px-3.5 py-3 text-ui text-muted-foreground">{t('settings.integrations.none')}</p>
      )}
      {adding && <AddAccountForm key={adding.instance} host={adding} onClose={() => setAdding(null)} />}
    </SettingsCard>
  )
}
