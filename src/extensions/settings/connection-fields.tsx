/*
 * Lets the user sign an extension in and out at its service and edit the settings that go with it.
 * ConnectionFields asks for the connection and shows a spinner or the failure until the store
 * knows it; then KnownConnection takes over. The answers to requests are not read here: what is
 * shown comes from useConnection, and local state holds only input, busy flags and the problem of
 * the token form.
 */
import { type FormEvent, useCallback, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useRead } from '../../kit/use-read'
import { explainFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Input } from '../../ui/input'
import { FailureLine } from '../../ui/load-failure'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { askConnection, useConnection, useIsConnectionKnown } from '../state/connections-store'
import { type ConnectionFieldsProps, PageSignIn } from './page-sign-in'

/** How an extension is signed in at the service that it works with. Tokens stay on the server. */
export function ConnectionFields(props: ConnectionFieldsProps) {
  const { guestId } = props
  const isKnown = useIsConnectionKnown(guestId)
  // useCallback keeps the function the same between renders, so useRead gets a new one only for
  // another guest.
  const { failure, again } = useRead(useCallback(() => askConnection(guestId), [guestId]))
  // This goes before the failure: a connection that the store knows is shown even if asking for it
  // has failed.
  if (isKnown) return <KnownConnection {...props} />
  return <div className="px-3.5 py-3">{failure === null ? <Spinner /> : <FailureLine onTryAgain={again}>{failure}</FailureLine>}</div>
}

function KnownConnection({ guestId, integration }: ConnectionFieldsProps) {
  const { t } = useI18n()
  const { connection, settings: stored } = useConnection(guestId)
  // Holds typed values by the id of their setting. An id that is missing here means that the
  // stored value applies.
  const [edited, setEdited] = useState<Record<string, string>>({})
  const [isBusy, setBusy] = useState(false)
  const { name, auth, settings = [] } = integration

  const disconnect = async () => {
    const action = t('settings.integrations.guests.actions.disconnect')
    const title = t('settings.integrations.guests.disconnect.title', { name })
    if (
      !(await confirmQuestion.ask({
        title,
        message: t('settings.integrations.account.removeMessage', { host: name }),
        action,
        destructive: true,
      }))
    )
      return
    setBusy(true)
    // Both outcomes are handled inside then, so a failed request does not throw here and the busy
    // state ends after it too.
    await askConnection(guestId, { method: 'DELETE' }).then(
      () => toast.success(t('settings.integrations.guests.toast.disconnected', { name })),
      (error: unknown) => toast.failure(t('settings.integrations.guests.toast.saveFailed', { name }), error),
    )
    setBusy(false)
  }
  const saveSetting = (id: string) => {
    const value = edited[id] ?? ''
    // Every blur ends up here, so an untouched field or one typed back to its stored value sends
    // nothing. A missing stored value counts as ''. Emptying a field that holds 'x' is a change
    // and sends ''.
    if (!(id in edited) || value === (stored[id] ?? '')) return
    // Sends this one setting only. If 'ab' was sent and the field says 'abc' when the answer
    // comes, 'abc' is kept for the next blur. After a failure the input stays as well, and the
    // next blur sends it again.
    askConnection(guestId, { method: 'PUT', part: '/settings', body: { settings: { [id]: value } } }).then(
      // What was typed meanwhile, here or in the others, stays.
      () => setEdited(({ [id]: now, ...others }) => (now === undefined || now === value ? others : { ...others, [id]: now })),
      (error: unknown) => toast.failure(t('settings.integrations.guests.toast.saveFailed', { name }), error),
    )
  }
  // The capital letter is needed, as JSX takes a lower-case name for an HTML element.
  const SignIn = auth === 'oauth' ? PageSignIn : TokenSignIn

  // The fields use ?? and not ||, so one that was just emptied stays empty instead of falling back
  // to its stored value.
  return (
    <div className="flex flex-col gap-2 px-3.5 py-3">
      {settings.map(({ id, label }) => (
        <Input
          key={id}
          aria-label={label}
          placeholder={label}
          value={edited[id] ?? stored[id] ?? ''}
          onBlur={() => saveSetting(id)}
          onChange={({ target }) => setEdited((held) => ({ ...held, [id]: target.value }))}
        />
      ))}
      {connection.connected ? (
        <div className="flex items-center gap-3">
          <bdi className="text-success">{connection.account || t('settings.integrations.guests.status.connected')}</bdi>
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => void disconnect()}>
            {t('settings.integrations.guests.actions.disconnect')}
          </Button>
        </div>
      ) : (
        <SignIn guestId={guestId} integration={integration} />
      )}
    </div>
  )
}

function TokenSignIn({ guestId, integration: { name, token: form } }: ConnectionFieldsProps) {
  const { t } = useI18n()
  const [token, setToken] = useState('')
  const [username, setUsername] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  // Without a form or with another scheme, only the token is asked for and the username is sent as
  // undefined.
  const isBasic = form?.scheme === 'basic'
  const usernameLabel = form?.usernameLabel ?? t('settings.integrations.guests.field.username')
  const connect = async (event: FormEvent) => {
    // Otherwise the browser would submit the form by itself and load the page anew.
    event.preventDefault()
    setBusy(true)
    setProblem(null)
    try {
      await askConnection(guestId, { method: 'PUT', part: '/token', body: { token, username: isBasic ? username : undefined } })
      toast.success(t('settings.integrations.guests.toast.connected', { name }))
    } catch (error) {
      setProblem(explainFailure(error))
      // After a success the button stays disabled; KnownConnection takes the form away once the
      // connection counts as connected.
      setBusy(false)
    }
  }
  return (
    <form className="flex flex-col gap-2" onSubmit={(event) => void connect(event)}>
      {isBasic && (
        <Input
          aria-label={usernameLabel}
          placeholder={usernameLabel}
          value={username}
          onChange={({ target }) => setUsername(target.value)}
        />
      )}
      <div className="flex gap-2">
        <Input
          type="password"
          autoComplete="off"
          aria-label={t('settings.integrations.guests.field.token')}
          aria-invalid={problem !== null}
          placeholder={t('settings.integrations.guests.field.token')}
          value={token}
          onChange={({ target }) => {
            setToken(target.value)
            // The problem was about the token that was sent, so typing removes it and resets
            // aria-invalid.
            setProblem(null)
          }}
        />
        <Button type="submit" disabled={isBusy || !token.trim() || (isBasic && !username.trim())}>
          {t('settings.integrations.guests.actions.connect')}
        </Button>
      </div>
      {problem && (
        <p role="alert" className="text-error wrap-anywhere">
          {problem}
        </p>
      )}
    </form>
  )
}
