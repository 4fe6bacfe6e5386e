/*
 * Takes an API key for one provider, with whatever extra fields the method's form shows, and hands
 * both to connectWithKey. A submit passes three gates in turn: no save under way, a key that is
 * not blank, and complete fields. The outcome then decides where the user reads of it: a toast
 * when the key was kept, words below the field when it was not, or a toast again if the form is
 * gone by then. A kept key is wiped from the state before onSaved runs.
 */
import { type FormEvent, useId, useRef, useState } from 'react'
import { connectWithKey } from '../../../../config/models/accounts/connect-with-key'
import type { KeyMethod } from '../../../../config/models/accounts/integrations'
import { useI18n } from '../../../../i18n/i18n-provider'
import { Button } from '../../../../ui/button'
import { SettingsInfoTooltip } from '../../../../ui/settings/settings-info-tooltip'
import { Spinner } from '../../../../ui/spinner'
import { toast } from '../../../../ui/toast'
import { SecretField } from '../../../../kit/settings/secret-field'
import { MethodFields, useMethodForm } from './method-form'
import { ProviderWords } from './provider-words'

type ApiKeyFormProps = {
  providerId: string
  providerName: string
  integrationID: string
  method: KeyMethod
  autoFocus?: boolean
  /** The key is kept by now. */
  onSaved: () => unknown
}

/** A key stays in the field until the provider has taken it, and nowhere after that. */
export function ApiKeyForm({ providerId, providerName, integrationID, method, autoFocus, onSaved }: ApiKeyFormProps) {
  const { t } = useI18n()
  const id = useId()
  // Serves twice: to focus the field when the key is blank, and after the request to tell whether
  // the form is still mounted, since React sets it to null on unmount.
  const field = useRef<HTMLTextAreaElement>(null)
  // Held as typed and trimmed on use, so even a lone space marks the form as unsaved.
  const [key, setKey] = useState('')
  const [isSaving, setSaving] = useState(false)
  // Holds failures alone; the two outcomes that keep the key are told by toast.
  const [outcome, setOutcome] = useState<{ kind: 'refused' | 'unreachable'; reason: string } | null>(null)
  const form = useMethodForm(method.form, isSaving)

  const save = async (event: FormEvent) => {
    event.preventDefault()
    // A second submit during the request would send the key twice.
    if (isSaving) return
    if (!key.trim()) {
      field.current?.focus()
      return void toast.error(t('settings.providers.page.toast.apiKeyRequired'))
    }
    // Read after the key check because reading also turns on the field errors. Null stops the
    // save, while undefined goes on without an answer.
    const answer = form.readAnswer()
    if (answer === null) return
    setSaving(true)
    setOutcome(null)
    // A rejected call becomes an ordinary outcome, so the branches below handle it and the form is
    // unlocked again.
    const result = await connectWithKey({ providerId, integrationID, key: key.trim(), answer }).catch((error: Error) => {
      console.error('Failed to save API key:', error)
      return { kind: 'unreachable' as const, reason: '' }
    })
    if (result.kind === 'connected') toast.success(t('settings.providers.page.toast.apiKeySaved', { provider: providerName }))
    // The key is kept, so this form goes.
    else if (result.kind === 'doubtful') toast.warning(t('settings.providers.page.auth.doubtful'), { description: result.reason })
    else if (field.current) setOutcome(result)
    // Whoever has left the page meanwhile hears of it there.
    else toast.error(t(`settings.providers.page.auth.${result.kind}`, { provider: providerName }), { description: result.reason })
    // The form stays locked until onSaved has settled.
    if (result.kind === 'connected' || result.kind === 'doubtful') {
      setKey('')
      await onSaved()
    }
    setSaving(false)
  }
  // Built once for two places: beside the key when that is the sole field, below the others
  // otherwise.
  const button = (
    <Button type="submit" disabled={isSaving} className="self-end pointer-coarse:h-touch">
      {isSaving && <Spinner className="size-3.5" />}
      {t(isSaving ? 'settings.providers.page.actions.saving' : 'settings.providers.page.actions.saveKey')}
    </Button>
  )
  const hasFields = form.shown.length > 0
  const isRefused = outcome !== null
  return (
    <form data-unsaved={key !== ''} className="flex flex-col gap-3 px-3.5 py-3" onSubmit={(event) => void save(event)}>
      <div className="flex flex-col gap-1.5">
        <span className="flex items-center gap-1">
          <label htmlFor={id} className="text-ui font-medium">
            <bdi>{method.label || t('settings.providers.page.auth.apiKeyLabel')}</bdi>
          </label>
          <SettingsInfoTooltip>{t('settings.providers.page.auth.apiKeyTooltip')}</SettingsInfoTooltip>
        </span>
        <span className="flex gap-2">
          <SecretField
            ref={field}
            id={id}
            autoFocus={autoFocus}
            placeholder={t('settings.providers.page.auth.apiKeyPlaceholder')}
            value={key}
            aria-invalid={isRefused}
            aria-describedby={isRefused ? `${id}-problem` : undefined}
            readOnly={isSaving}
            onChange={(event) => {
              setKey(event.target.value)
              // The old verdict was about another key, so typing withdraws it.
              setOutcome(null)
            }}
          />
          {!hasFields && button}
        </span>
      </div>
      {outcome && (
        <ProviderWords
          id={`${id}-problem`}
          tone="error"
          title={t(`settings.providers.page.auth.${outcome.kind}`, { provider: providerName })}
          words={outcome.reason}
        />
      )}
      <MethodFields form={form} />
      {hasFields && button}
    </form>
  )
}
