/*
 * Draws the settings row in which the key of the speech service is typed, saved or removed. On
 * mount it asks the server which origin the stored key belongs to, and it compares that with the
 * origin of the address setting to choose the description and the placeholder. Typed text lives in
 * the component until a save succeeds, and the server's answer to the save then becomes the known
 * state.
 */
import { type FormEvent, useEffect, useId, useState } from 'react'
import { voiceKeys } from '../../contract/voice'
import { useI18n } from '../../i18n/i18n-provider'
import { parseUrl } from '../../lib/parse-url'
import { callServer } from '../../runtime/call-server'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { toast } from '../../ui/toast'
import { SecretField } from '../agent/secret-field'
import { fieldWidth } from '../kit/field-width'
import { SettingsCardRow } from '../preferences/preference-section'
import { useSetting } from '../preferences/setting-values'

/** The key of the dictation's speech service. What is stored is never shown. */
export function VoiceApiKeyRow() {
  const { t } = useI18n()
  const labelId = useId()
  const [address = ''] = useSetting('sttServerUrl')
  // The origin that the stored key was saved for. Undefined stands for both "no key" and "not
  // known yet", so the row starts out as if nothing were stored.
  const [storedFor, setStoredFor] = useState<string | undefined>()
  const [typed, setTyped] = useState('')
  const [isSaving, setSaving] = useState(false)
  useEffect(() => {
    let isCurrent = true
    callServer('/api/voice/keys', voiceKeys, { failure: '' }).then(
      ({ keys }) => isCurrent && setStoredFor(keys.dictation),
      // The field can be used without knowing.
      () => {},
    )
    // An answer that comes after unmounting is dropped.
    return () => {
      isCurrent = false
    }
  }, [])

  // Null removes the key, a string replaces it. The address is sent along with either. After a
  // failure the typed text stays in the field, so that the user can try again without pasting it
  // anew.
  async function save(key: string | null): Promise<void> {
    setSaving(true)
    try {
      const failure = t('settings.voice.page.toast.apiKeySaveFailed')
      const { keys } = await callServer('/api/voice/keys/dictation', voiceKeys, { method: 'PUT', body: { key, address }, failure })
      setStoredFor(keys.dictation)
      setTyped('')
    } catch (error) {
      toast.error(t('settings.voice.page.toast.apiKeySaveFailed'), { description: (error as Error).message })
    }
    setSaving(false)
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (typed.trim() && !isSaving) void save(typed.trim())
  }

  // Origins are compared, not whole addresses, so a changed path on the same host still matches.
  // An address that cannot be parsed has no origin, and a stored key then counts as one for
  // another service. It can still be removed, because the delete button asks just for `storedFor`.
  const isForOther = storedFor !== undefined && storedFor !== parseUrl(address)?.origin
  const isStored = storedFor !== undefined && !isForOther
  return (
    <SettingsCardRow
      label={t('settings.voice.page.field.apiKey')}
      description={isForOther ? t('settings.voice.page.field.apiKeyOther', { origin: storedFor }) : t('settings.voice.page.field.apiKeyInfo')}
      labelId={labelId}
      settingsItem="voice.key"
    >
      <form noValidate data-unsaved={typed !== ''} className={`flex items-center gap-1.5 ${fieldWidth}`} onSubmit={submit}>
        <SecretField
          aria-labelledby={labelId}
          placeholder={t(isStored ? 'settings.voice.page.field.apiKeySavedPlaceholder' : 'settings.voice.page.field.apiKeyPlaceholder')}
          disabled={isSaving || !address}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
        {typed.trim() && <Button type="submit" size="sm" disabled={isSaving}>{t('settings.voice.page.field.apiKeySave')}</Button>}
        {storedFor !== undefined && !typed && (
          <IconButton icon="delete-bin" label={t('settings.voice.page.field.apiKeyRemove')} disabled={isSaving} onClick={() => void save(null)} />
        )}
      </form>
    </SettingsCardRow>
  )
}
