/*
 * Renders a form for the client id and secret of a service, next to the redirect address to
 * register there. Submitting first saves what was typed through askConnection and then starts the
 * browser sign-in, whose state lives in a store outside this component. While that store holds a
 * sign-in for this guest, its progress row stands in for the form; cancelling removes the entry
 * and brings the form back.
 */
import { type FormEvent, useState } from 'react'
import { windowOrigin } from '../../accounts/follow-sign-in'
import { BrowserSignInRow } from '../../accounts/settings/browser-sign-in-row'
import { extensionCallbackPath, type Guest } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { toast } from '../../ui/toast'
import { useCopyText } from '../../ui/use-copied'
import { askConnection, useConnection } from '../state/connections-store'
import { cancelExtensionSignIn, startExtensionSignIn, useExtensionSignIn } from '../state/extension-sign-ins'

/**
 * The integration is non-null here, so a caller has to check that the guest has one before
 * rendering.
 */
export type ConnectionFieldsProps = { guestId: string; integration: NonNullable<Guest['integration']> }

/** For services that ask on a page of their own. They have to know Morvalen first: the user registers it there. */
export function PageSignIn({ guestId, integration: { name } }: ConnectionFieldsProps) {
  const { t } = useI18n()
  // Also false while the connection has not been read yet; the button then stays disabled until an
  // id is typed.
  const { hasClient } = useConnection(guestId)
  const signIn = useExtensionSignIn(guestId)
  const [clientId, setClientId] = useState('')
  const [clientSecret, setClientSecret] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [isCopied, copy] = useCopyText()
  // Built on windowOrigin, which startExtensionSignIn also sends to the server as the origin; the
  // two must stay in step.
  const redirectUri = windowOrigin() + extensionCallbackPath
  // Not awaited, because startExtensionSignIn catches its own failures and reports them through
  // the store.
  const start = () => void startExtensionSignIn(guestId, name)
  const connect = async (event: FormEvent) => {
    event.preventDefault()
    setBusy(true)
    try {
      // What was saved before stays as long as nobody types another one.
      const typed = { clientId: clientId.trim() || undefined, clientSecret: clientSecret.trim() || undefined }
      // Awaited so that the sign-in starts only after the server has taken the new client. With
      // both fields blank nothing is sent and the saved client is used.
      if (typed.clientId || typed.clientSecret) await askConnection(guestId, { method: 'PUT', part: '/client', body: typed })
      // A failed save skips these lines, so the typed text stays for another try.
      setClientId('')
      setClientSecret('')
      start()
    } catch (error) {
      toast.failure(t('settings.integrations.guests.toast.saveFailed', { name }), error)
    }
    // Runs after success and failure alike, since the catch above ends the error. The busy state
    // covers the saving, not the sign-in that follows.
    setBusy(false)
  }
  // Has to come after the hooks above, because React needs the same hooks to run on each render.
  if (signIn) return <BrowserSignInRow signIn={signIn} service={name} onCancel={() => cancelExtensionSignIn(guestId)} onTryAgain={start} />
  // Added to both placeholders, to tell that a field left empty keeps what is saved.
  const kept = hasClient ? ` (${t('settings.integrations.guests.field.clientKept')})` : ''
  const [idLabel, secretLabel] = [t('settings.integrations.guests.field.clientId'), t('settings.integrations.guests.field.clientSecret')]
  return (
    <form className="flex flex-col gap-2" onSubmit={(event) => void connect(event)}>
      <p className="text-meta text-muted-foreground">{t('settings.integrations.guests.field.redirectUri', { name })}</p>
      <div className="flex items-center gap-2">
        <code dir="ltr" className="min-w-0 grow text-start font-mono text-meta break-all">
          {redirectUri}
        </code>
        <Button variant="outline" size="sm" onClick={() => copy(redirectUri)}>
          {t(isCopied ? 'common.copy.done' : 'settings.integrations.guests.actions.copyRedirect')}
        </Button>
      </div>
      <Input
        dir="ltr"
        autoComplete="off"
        spellCheck={false}
        aria-label={idLabel}
        placeholder={idLabel + kept}
        value={clientId}
        onChange={({ target }) => setClientId(target.value)}
      />
      <div className="flex gap-2">
        <Input
          type="password"
          autoComplete="off"
          aria-label={secretLabel}
          placeholder={secretLabel + kept}
          value={clientSecret}
          onChange={({ target }) => setClientSecret(target.value)}
        />
        <Button type="submit" disabled={isBusy || (!hasClient && !clientId.trim())}>
          {t('settings.integrations.guests.actions.connect')}
        </Button>
      </div>
    </form>
  )
}
