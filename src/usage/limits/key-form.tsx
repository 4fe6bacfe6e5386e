/*
 * Asks for a provider's key and hands it to changeAccess. The form closes once that succeeds; when
 * it rejects, the form stays open with the text still in it and a toast tells of the failure.
 */
import { type FormEvent, useState } from 'react'
import type { LimitProvider } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { SecretField } from '../../kit/settings/secret-field'
import { Button } from '../../ui/button'
import { toast } from '../../ui/toast'
import { changeAccess } from './limits-store'

export function KeyForm({ provider: { id, name }, onClose }: { provider: LimitProvider; onClose: () => void }) {
  const { t } = useI18n()
  const [key, setKey] = useState('')
  const [isBusy, setBusy] = useState(false)
  const save = async (event: FormEvent) => {
    event.preventDefault()
    // A key of nothing but spaces is ignored, and so is a second submit while the first is under
    // way.
    if (!key.trim() || isBusy) return
    setBusy(true)
    try {
      // This also waits for the first reading with the new key, but a failed reading doesn't
      // reject; it ends up in the provider's entry.
      await changeAccess(id, { key: key.trim() })
      onClose()
    } catch {
      toast.error(t('settings.usage.access.saveFailed'))
      // Busy ends here only, as after a success onClose has been called.
      setBusy(false)
    }
  }
  return (
    <form noValidate data-unsaved={key !== ''} className="flex flex-col gap-2 ps-6" onSubmit={(event) => void save(event)}>
      <SecretField
        autoFocus
        aria-label={t('settings.usage.access.keyOf', { provider: name })}
        placeholder={t('settings.usage.access.keyOf', { provider: name })}
        disabled={isBusy}
        value={key}
        onChange={(event) => setKey(event.target.value)}
      />
      <div className="flex flex-wrap items-center justify-end gap-2">
        <span className="min-w-48 flex-1 text-meta text-muted-foreground">
          {t(id === 'github-copilot' ? 'settings.usage.access.copilotHint' : 'settings.usage.access.keyHint', { provider: name })}
        </span>
        <Button variant="ghost" size="sm" disabled={isBusy} onClick={onClose}>
          {t('settings.common.actions.cancel')}
        </Button>
        <Button type="submit" size="sm" disabled={!key.trim() || isBusy}>
          {t('settings.usage.access.save')}
        </Button>
      </div>
    </form>
  )
}
