/*
 * Lists the integrations of a space's directory that can be signed in to by 'oauth', each as a row
 * with a button to sign in or out. SpaceAccounts reads the list and drops the integrations without
 * such a method, and it draws nothing once the read shows that none are left. The rows share one
 * callback, which reads the list again and reloads the providers of the same directory. A row
 * calls it after signing out and hands it to IntegrationSignIn for a new connection, so both ways
 * end in the same refresh.
 */
import { useCallback, useState } from 'react'
import { credentialsOf, type IntegrationRecord, listModelIntegrations, type SignInMethod } from '../../config/models/accounts/integrations'
import { loadProviders } from '../../config/models/load-providers'
import type { SpaceEntry } from '../../contract/spaces'
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import { opencodeClient } from '../../runtime/opencode/client'
import { runOpenCodeOperation } from '../../runtime/opencode/errors'
import { IntegrationSignIn } from '../../settings/agent/providers/connecting/sign-in-methods'
import { Button } from '../../ui/button'
import { Spinner } from '../../ui/spinner'
import { useRead } from '../../kit/use-read'

/** A program, or an account of "this machine", would be looked for in the container. */
const signInsOf = ({ methods }: IntegrationRecord) => methods.filter((method): method is SignInMethod => method.type === 'oauth')

/** The accounts of the space's own agent. Those of the server's OpenCode stay there: it hands them to nobody. */
export function SpaceAccounts({ space: { directory } }: { space: SpaceEntry }) {
  const { t } = useI18n()
  const { value, failure, again } = useRead(useCallback(() => listModelIntegrations(directory, []), [directory]))
  // Before the first value this is an empty list as well. That is why the next line tests `value`
  // too: an unfinished or failed read keeps the heading with its spinner or message, and only a
  // finished read without matches hides the section.
  const integrations = value?.filter((integration) => signInsOf(integration).length > 0) ?? []
  if (value && integrations.length === 0) return null
  // The list is read again without waiting for it. What a caller awaits is the loading of the
  // providers, so a row that signs out stays busy for that long.
  const change = () => {
    again()
    return loadProviders({ directory, source: 'spaceAccounts', fresh: true })
  }
  return (
    <section className="flex flex-col gap-3">
      <h3 className="font-medium">{t('spaces.accounts.label')}</h3>
      <p className="text-meta text-muted-foreground">{t('spaces.accounts.info')}</p>
      {!value && !failure && <Spinner />}
      {failure && (
        <p role="alert" className="text-error">
          {failure}
        </p>
      )}
      {integrations.map((integration) => (
        <AccountRow key={integration.id} directory={directory} integration={integration} onChange={change} />
      ))}
    </section>
  )
}

type AccountRowProps = { directory: string; integration: IntegrationRecord; onChange(): Promise<unknown> }

/**
 * Whether the row offers to sign in or out follows from the credentials in the record it is given,
 * not from state of its own. The button changes when the parent passes a newer record.
 */
function AccountRow({ directory, integration, onChange }: AccountRowProps) {
  const { t } = useI18n()
  // Opening is not enough to show the form, which also requires that there are no accounts. So it
  // goes away by itself once a record with a credential arrives.
  const [isOpen, setOpen] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const { id, name } = integration
  const accounts = credentialsOf(integration)
  const signOut = async () => {
    setBusy(true)
    const { credential } = opencodeClient.clientFor(directory)
    // One removal after the other: an integration with two credentials makes two calls. A removal
    // that fails is swallowed, so the loop goes on to the next credential and the refresh below
    // still happens.
    for (const { id: credentialID } of accounts)
      await runOpenCodeOperation('credential.remove', () => credential.remove({ credentialID })).catch(() => {})
    await onChange()
    setBusy(false)
  }
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center gap-3">
        <bdi className="min-w-0 grow truncate">{name || id}</bdi>
        {accounts.length > 0 && (
          <span className="min-w-0 truncate text-meta text-muted-foreground">{formatList(accounts.map(({ label }) => label))}</span>
        )}
        {accounts.length > 0 ? (
          <Button type="button" variant="outline" size="xs" disabled={isBusy} onClick={() => void signOut()}>
            {t('spaces.accounts.signOut')}
          </Button>
        ) : (
          <Button type="button" variant="outline" size="xs" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            {t('spaces.accounts.signIn')}
          </Button>
        )}
      </div>
      {isOpen && accounts.length === 0 && (
        <div className="divide-y divide-border rounded-lg border">
          <IntegrationSignIn
            integrationID={id}
            name={name || id}
            methods={signInsOf(integration)}
            directory={directory}
            onConnected={onChange}
          />
        </div>
      )}
    </div>
  )
}
