/*
 * Shows one socket binding of a guest as a form: a path of the user's own, and below it the
 * resolved path or a warning that there is none. Saving sends the path through changeExtension and
 * then reloads the guests, so that the new state can come back in through the props.
 */
import { type FormEvent, useState } from 'react'
import type { SocketBinding } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { toast } from '../../ui/toast'
import { reloadGuests } from '../state/guests-store'
import { changeExtension } from './install'

/** Where a service finds the socket of another program. Left empty, it looks for it by itself. */
export function SocketField({ guestId, binding: { id, override, resolved } }: { guestId: string; binding: SocketBinding }) {
  const { t } = useI18n()
  // The override is only the initial value: a later prop leaves the typed text alone and counts
  // just in the comparison that enables the save button.
  const [typed, setTyped] = useState(override ?? '')
  const label = t('settings.extensions.socket.label', { name: id })
  const save = async (event: FormEvent) => {
    event.preventDefault()
    // Blank text is sent as null, which leaves no override. The const assertion keeps the method a
    // literal, as the parameter type demands.
    const change = { method: 'PUT', part: `/service/sockets/${id}`, body: { path: typed.trim() || null } } as const
    // The rejection ends in a toast here, so the reload below runs after a failed change too.
    await changeExtension(guestId, change).catch((error: unknown) => toast.failure(t('settings.extensions.socket.failed'), error))
    await reloadGuests()
  }
  return (
    <form className="flex flex-col gap-1.5" onSubmit={(event) => void save(event)}>
      <span className="font-medium">{label}</span>
      <span className="flex gap-2">
        <Input
          dir="ltr"
          aria-label={label}
          className="font-mono"
          placeholder={resolved ?? '/var/run/…'}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
        <Button type="submit" variant="outline" disabled={typed.trim() === (override ?? '')}>
          {t('settings.extensions.socket.save')}
        </Button>
      </span>
      <span className={`text-meta ${resolved ? 'text-muted-foreground' : 'text-warning'}`}>
        {resolved ? t('settings.extensions.socket.found', { path: resolved }) : t('settings.extensions.socket.missing')}
      </span>
    </form>
  )
}
