import { useEffect, useState } from 'react'
import type { Guest } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { toast } from '../../ui/toast'
import { askConnection, useConnection } from '../state/connections-store'

type ConnectionFieldsProps = { guestId: string; integration: NonNullable<Guest['integration']> }

/** How an extension is signed in at the service that it works with. The token stays on the server. */
export function ConnectionFields({ guestId, integration }: ConnectionFieldsProps) {
  const { t } = useI18n()
  const { connection, settings: stored } = useConnection(guestId)
  const [token, setToken] = useState('')
  const [username, setUsername] = useState('')
  const [edited, setEdited] = useState<Record<string, string>>({})
  const [isBusy, setBusy] = useState(false)
  const { name, description, token: form, settings = [] } = integration
  const isBasic = form?.scheme === 'basic'
  useEffect(() => {
    askConnection(guestId).catch(() => {})
  }, [guestId])

  async function run(change: Parameters<typeof askConnection>[1], done: string): Promise<void> {
    setBusy(true)
    try {
      await askConnection(guestId, change)
      setToken('')
      toast.success(done)
    } catch (error) {
      toast.failure(t('settings.integrations.guests.toast.saveFailed', { name }), error)
    }
    setBusy(false)
  }
  const saveSettings = () => {
    const values = { ...stored, ...edited }
    if (settings.every(({ id }) => (values[id] ?? '') === (stored[id] ?? ''))) return
    askConnection(guestId, { method: 'PUT', part: '/settings', body: { settings: values } }).then(
      () => setEdited({}),
      (error: unknown) => toast.failure(t('settings.integrations.guests.toast.saveFailed', { name }), error),
    )
  }

  return (
    <form
      className="flex max-w-md flex-col gap-2"
      onSubmit={(event) => {
        event.preventDefault()
        const body = { token, username: isBasic ? username : undefined }
        void run({ method: 'PUT', part: '/token', body }, t('settings.integrations.guests.toast.connected', { name }))
      }}
    >
      <p className="font-medium">{name}</p>
      <p className="text-meta text-muted-foreground">{description}</p>
      {settings.map(({ id, label }) => (
        <Input key={id} aria-label={label} placeholder={label} value={edited[id] ?? stored[id] ?? ''} onBlur={saveSettings} onChange={({ target }) => setEdited({ ...edited, [id]: target.value })} />
      ))}
      {connection.connected ? (
        <div className="flex items-center gap-3">
          <span className="text-success">{connection.account || t('settings.integrations.guests.status.connected')}</span>
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => void run({ method: 'DELETE' }, t('settings.integrations.guests.toast.disconnected', { name }))}>
            {t('settings.integrations.guests.actions.disconnect')}
          </Button>
        </div>
      ) : (
        <>
          {isBasic && (
            <Input
              aria-label={form.usernameLabel ?? t('settings.integrations.guests.field.username')}
              placeholder={form.usernameLabel ?? t('settings.integrations.guests.field.username')}
              value={username}
              onChange={({ target }) => setUsername(target.value)}
            />
          )}
          <div className="flex gap-2">
            <Input type="password" aria-label={t('settings.integrations.guests.field.token')} placeholder={t('settings.integrations.guests.field.token')} value={token} onChange={({ target }) => setToken(target.value)} />
            <Button type="submit" disabled={isBusy || !token.trim() || (isBasic && !username.trim())}>{t('settings.integrations.guests.actions.connect')}</Button>
          </div>
        </>
      )}
    </form>
  )
}
