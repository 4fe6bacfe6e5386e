/*
 * Connects an account by a token, or hands over to the sign-in with a code where the host offers
 * that. The typed address is normalized on each render, and the result decides on the link for
 * making a token, the code button and the target of the call. One problem is held at a time, tied
 * to the field it concerns; editing either field clears it. Success closes the form, while a
 * failure leaves the input in place to be corrected.
 */
import { type FormEvent, useId, useState } from 'react'
import { normalizeInstance, originOf, type SourceControlInstance } from '../../contract/source-control'
import { useI18n } from '../../i18n/i18n-provider'
import { ServerCallError } from '../../runtime/call-server'
import { SecretField } from '../../kit/settings/secret-field'
import { explainFailure } from '../../sessions/describe-failure'
import { openExternalLink } from '../../ui/external-link'
import { Input } from '../../ui/input'
import { LinkButton } from '../../ui/link-button'
import { callAboutAccounts, findHost, hostNameOf, useAccountsStore } from '../accounts-store'
import { startCodeSignIn } from '../code-sign-ins'
import { ConnectButtons } from './connect-buttons'

/**
 * Named in the hint and in the message for a refused token. `tokenPageOf` writes the same scopes
 * into its addresses, so the two have to be changed together.
 */
const scopes = { github: 'repo', gitlab: 'api' }

/** Where a token is made, with its scope chosen already. */
function tokenPageOf(instance: SourceControlInstance): string {
  // The two providers keep this page under different paths and name the description differently in
  // the query: `description` at GitHub, `name` at GitLab.
  const path =
    instance.provider === 'github'
      ? 'settings/tokens/new?description=Morvalen&scopes=repo'
      : '-/user_settings/personal_access_tokens?name=Morvalen&scopes=api'
  return `${originOf(instance)}/${path}`
}

/** `host` is the one that the form begins with. A GitLab can be another one. */
export function AddAccountForm({ host, onClose }: { host: SourceControlInstance; onClose: () => void }) {
  const { t } = useI18n()
  const id = useId()
  // Just the first value comes from `host`. With GitHub no field for it is drawn, so it stays as
  // it was given.
  const [address, setAddress] = useState(host.instance)
  const [token, setToken] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<{ field: 'server' | 'token'; text: string } | null>(null)
  // Null while the address can't be read as a server. The link to the token page and the code
  // button are then absent, and submitting reports the server field.
  const instance = normalizeInstance({ provider: host.provider, instance: address })
  // Looked up for the address as typed, not for the host that the form began with. A server that
  // is not in the list gives undefined, which counts as not offering a code.
  const offersCode = useAccountsStore(({ hosts }) => instance !== null && findHost(hosts, instance)?.methods.includes('device'))
  const scope = scopes[host.provider]

  const connect = async (event: FormEvent) => {
    event.preventDefault()
    // The Enter key can submit a form too, so the state is checked here as well. A token of
    // nothing but spaces counts as empty.
    if (isBusy || !token.trim()) return
    if (!instance) return setProblem({ field: 'server', text: t('settings.integrations.add.serverInvalid') })
    const name = hostNameOf(instance)
    setBusy(true)
    setProblem(null)
    try {
      // Spaces and line breaks that came along when pasting are cut off: ' abc ' is sent as 'abc'.
      const body = { ...instance, token: token.trim() }
      await callAboutAccounts(instance, '/token', { method: 'POST', body })
      // The busy state is not taken back here, as the form is done; just the failing path below
      // releases it.
      onClose()
    } catch (error) {
      // Just this code blames the token. Other failures, such as a server that can't be reached,
      // are put down to the server field, with the general explanation as text.
      const isRefused = error instanceof ServerCallError && error.code === 'INVALID_TOKEN'
      const text = isRefused ? t('settings.integrations.add.refused', { host: name, scope }) : explainFailure(error)
      setProblem({ field: isRefused ? 'token' : 'server', text })
      setBusy(false)
    }
  }
  // Marks the field concerned as invalid and points it to the paragraph with the text. That
  // paragraph is drawn under the same id whenever there is a problem, so both ids must stay alike.
  const describe = (field: 'server' | 'token') =>
    problem?.field === field ? { 'aria-invalid': true, 'aria-describedby': `${id}-problem` } : {}
  return (
    <form noValidate data-unsaved={token !== ''} className="flex flex-col gap-3 px-3.5 py-3" onSubmit={(event) => void connect(event)}>
      {host.provider === 'gitlab' && (
        <div className="flex flex-col gap-1.5">
          <label htmlFor={`${id}-server`} className="text-ui font-medium">
            {t('settings.integrations.add.server')}
          </label>
          <Input
            id={`${id}-server`}
            dir="ltr"
            inputMode="url"
            autoCapitalize="off"
            spellCheck={false}
            value={address}
            readOnly={isBusy}
            onChange={(event) => {
              setAddress(event.target.value)
              // The message was about the former input, so it goes with the first change.
              setProblem(null)
            }}
            {...describe('server')}
          />
        </div>
      )}
      <div className="flex flex-col gap-1.5">
        <label htmlFor={`${id}-token`} className="text-ui font-medium">
          {t('settings.integrations.add.token')}
        </label>
        <SecretField
          id={`${id}-token`}
          autoFocus
          value={token}
          readOnly={isBusy}
          onChange={(event) => {
            setToken(event.target.value)
            setProblem(null)
          }}
          {...describe('token')}
        />
        <p className="text-meta text-muted-foreground">
          {t('settings.integrations.add.tokenHint', { scope })}{' '}
          {instance && (
            <LinkButton onClick={() => void openExternalLink(tokenPageOf(instance))}>
              {t('settings.integrations.add.createToken', { host: hostNameOf(instance) })}
            </LinkButton>
          )}
        </p>
      </div>
      {problem && (
        <p id={`${id}-problem`} role="alert" className="text-ui text-error wrap-anywhere">
          {problem.text}
        </p>
      )}
      <ConnectButtons
        otherWay={
          instance && offersCode ? { label: t('settings.integrations.add.withCode'), start: () => void startCodeSignIn(instance) } : null
        }
        isBusy={isBusy}
        hasKey={token.trim() !== ''}
        onClose={onClose}
      />
    </form>
  )
}
