/*
 * Draws the row for the key of one kind of speech service. Which keys are stored is owned by the
 * parent, which passes `stored` in and learns of changes through `onStored`; just the typed text
 * and the saving state live here. Saving can start from the form, from the delete button or from
 * the parent through `saveRef`, and all three end in `save`.
 */
import { type FormEvent, type Ref, useId, useImperativeHandle, useState } from 'react'
import type { z } from 'zod'
import { openAiAddress, type VoiceKeyKind, voiceKeys } from '../../../contract/voice'
import { useI18n } from '../../../i18n/i18n-provider'
import { parseUrl } from '../../../lib/parse-url'
import { callServer } from '../../../runtime/call-server'
import { Button } from '../../../ui/button'
import { IconButton } from '../../../ui/icon-button'
import { toast } from '../../../ui/toast'
import { fieldWidth } from '../../../kit/settings/field-width'
import { SecretField } from '../../../kit/settings/secret-field'
import { SettingsCardRow } from '../../../kit/settings/settings-card'

export type StoredVoiceKeys = z.output<typeof voiceKeys>['keys']

type VoiceApiKeyRowProps = {
  /**
   * Selects both the entry in `stored` and the path of the server's endpoint.
   */
  kind: VoiceKeyKind
  /** Of the service that it is for. */
  address: string
  label: string
  settingsItem: string
  /**
   * For each kind, the origin that its key was saved for.
   */
  stored: StoredVoiceKeys
  onStored(keys: StoredVoiceKeys): void
  /** Saves what is typed, for those who need it at once. False: that has failed, and the user knows. */
  saveRef?: Ref<() => Promise<boolean>>
}

/** The key of a speech service. What is stored is never shown. */
export function VoiceApiKeyRow({ kind, address, label, settingsItem, stored, onStored, saveRef }: VoiceApiKeyRowProps) {
  const { t } = useI18n()
  const labelId = useId()
  const [typed, setTyped] = useState('')
  const [isSaving, setSaving] = useState(false)

  // Null removes the key. It reports failure by returning false, after the toast, and does not
  // throw, so a caller can wait for the result without catching. The typed text is cleared on
  // success alone.
  async function save(key: string | null): Promise<boolean> {
    setSaving(true)
    try {
      const { keys } = await callServer(`/api/voice/keys/${kind}`, voiceKeys, { method: 'PUT', body: { key, address } })
      onStored(keys)
      setTyped('')
      return true
    } catch (error) {
      toast.failure(t('settings.voice.page.toast.apiKeySaveFailed'), error)
      return false
    } finally {
      setSaving(false)
    }
  }
  // The ref holds the function itself, to be called as `saveRef.current()`. There is no dependency
  // list, so it is renewed after each render and sees the latest text and address. With nothing
  // typed, or just spaces, it yields true without a request, as there is nothing that could fail.
  useImperativeHandle(saveRef, () => async () => !typed.trim() || save(typed.trim()))
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (typed.trim() && !isSaving) void save(typed.trim())
  }

  // The delete button depends on this and not on `isStored`: a key that was saved under the other
  // kind is used here but has to be removed there.
  const own = stored[kind]
  // Undefined for an address that cannot be parsed. The check below needs that ruled out, since an
  // undefined entry in `stored` would otherwise match it.
  const origin = parseUrl(address)?.origin
  // One service may write down and speak, and has one key for both.
  const isStored = origin !== undefined && Object.values(stored).includes(origin)
  // First comes a key for this origin that was saved under another kind. Then a key of this kind
  // that belongs to another origin. What remains is a fitting key or none at all, and there the
  // text depends on whether the address has OpenAI's origin.
  const description = () => {
    if (isStored && own !== origin) return t('settings.voice.page.field.apiKeyKnown')
    if (own && !isStored) return t('settings.voice.page.field.apiKeyOther', { origin: own })
    return t(origin === new URL(openAiAddress).origin ? 'settings.voice.page.field.apiKeyInfo' : 'settings.voice.page.field.apiKeyOptional')
  }
  return (
    <SettingsCardRow label={label} description={description()} labelId={labelId} settingsItem={settingsItem}>
      <form noValidate data-unsaved={typed !== ''} className={`flex items-center gap-1.5 ${fieldWidth}`} onSubmit={submit}>
        <SecretField
          aria-labelledby={labelId}
          placeholder={t(isStored ? 'settings.voice.page.field.apiKeySavedPlaceholder' : 'settings.voice.page.field.apiKeyPlaceholder')}
          disabled={isSaving}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
        {typed.trim() && (
          <Button type="submit" size="sm" disabled={isSaving}>
            {t('settings.voice.page.field.apiKeySave')}
          </Button>
        )}
        {own !== undefined && !typed && (
          <IconButton
            icon="delete-bin"
            label={t('settings.voice.page.field.apiKeyRemove')}
            disabled={isSaving}
            onClick={() => void save(null)}
          />
        )}
      </form>
    </SettingsCardRow>
  )
}
