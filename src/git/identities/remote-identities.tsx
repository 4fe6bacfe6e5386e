/*
 * Lists the remotes of a repository, one SignInRow for each, with its addresses, its problem and a
 * way to bind an identity to it. A choice in a row goes to the server through putRemoteIdentity,
 * and the BindingRead that it answers is handed back to the row.
 */
import type { BindingRead } from '../../contract/source-control'
import { useI18n } from '../../i18n/i18n-provider'
import { seenRemote } from './choose-identity'
import { putRemoteIdentity } from './identities-api'
import { addressesOf } from './remote-addresses'
import { SignInRow } from './sign-in-row'

/**
 * The keys are the values of readiness other than 'ready', which is sorted out before the lookup.
 */
const problemKeys = { 'confirmation-required': 'gitView.remotes.gone', 'config-changed': 'gitView.remotes.moved' } as const

export function RemoteIdentities({ directory, binding: { remotes } }: { directory: string; binding: BindingRead }) {
  const { t } = useI18n()
  if (remotes.length === 0) return <p className="text-muted-foreground">{t('gitView.remotes.empty')}</p>
  return (
    <section className="flex flex-col gap-1.5">
      <h3 className="font-medium">{t('gitView.remotes.title')}</h3>
      <ul className="divide-y divide-border rounded-lg border">
        {remotes.map((remote) => (
          <SignInRow
            key={remote.name}
            directory={directory}
            name={remote.name}
            addresses={addressesOf(remote)}
            signIn={remote}
            problem={remote.readiness === 'ready' ? undefined : t(problemKeys[remote.readiness])}
            bind={(identityId) => putRemoteIdentity(directory, identityId, seenRemote(remote))}
          />
        ))}
      </ul>
    </section>
  )
}
