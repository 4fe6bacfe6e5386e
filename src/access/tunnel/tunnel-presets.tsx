/*
 * Lists the tunnel presets as radio rows, with a token form under the chosen one and a form for a
 * new one at the end. Presets and the ids that have a token come from the status, while the choice
 * and the unsaved tokens belong to the parent. Edits go to the server first, then onChange is
 * awaited so that the parent can bring a new status.
 */
import { type FormEvent, useId, useState } from 'react'
import type { TunnelStatus } from '../../contract/tunnel'
import { SecretField } from '../../kit/settings/secret-field'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { useI18n } from '../../i18n/i18n-provider'
import { randomId } from '../../lib/random-id'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { toast } from '../../ui/toast'
import { changeTunnelPresets, removeTunnelToken, saveTunnelToken, type TunnelPreset } from './tunnel-api'

type TunnelPresetsProps = {
  status: TunnelStatus
  chosenId: string | undefined
  /** Not saved yet, by preset. */
  typedTokens: Readonly<Record<string, string>>
  /**
   * Typed tokens live in the parent because only the chosen row has a token form: text kept in the
   * form itself would be lost as soon as another preset is chosen.
   */
  onType: (presetId: string, token: string) => void
  onChoose: (id: string) => void
  onChange: () => Promise<void>
  isStarting: boolean
}

/** Tunnels that were made in the provider's own console: each has a host name there, and a token. */
export function TunnelPresets({ status, chosenId, typedTokens, onType, onChoose, onChange, isStarting }: TunnelPresetsProps) {
  const { t } = useI18n()
  const { managedRemoteTunnelPresets: presets, managedRemoteTunnelTokenPresetIds: withToken } = status
  // Open from the start when there is nothing to choose from. This counts on the first render
  // only: removing the last preset later does not open the form.
  const [isAdding, setAdding] = useState(presets.length === 0)
  /** Answers whether the server could be asked. */
  const change = async (update: Parameters<typeof changeTunnelPresets>[0]) => {
    // Both outcomes become a boolean, so a failed call does not reject here. onChange runs in
    // either case, and callers learn from the answer whether to go on.
    const hasAnswered = await changeTunnelPresets(update).then(
      () => true,
      () => false,
    )
    if (!hasAnswered) toast.error(t('settings.morvalen.tunnel.toast.checkAvailabilityFailed'))
    await onChange()
    return hasAnswered
  }
  const remove = async (preset: TunnelPreset) => {
    try {
      // The token goes before the preset. If this call fails, the preset stays listed with its
      // button, and the removal can be tried again.
      await removeTunnelToken(preset.id)
    } catch (error) {
      // Without it nobody could remove that any more.
      return void toast.failure(t('settings.morvalen.tunnel.toast.presetNotRemoved', { name: preset.name }), error)
    }
    // Filters the list that the update is handed, not the presets of this render, which may have
    // changed during the wait for the token call.
    await change((held) => held.filter(({ id }) => id !== preset.id))
  }
  return (
    <>
      {presets.map((preset) => (
        <SettingsCardRow
          key={preset.id}
          label={
            <label className="flex items-center gap-2">
              <input
                type="radio"
                name="tunnel-preset"
                className="checked:accent-primary"
                checked={preset.id === chosenId}
                onChange={() => onChoose(preset.id)}
              />
              {preset.name}
            </label>
          }
          description={
            <span className="block ps-5">
              <span dir="ltr" className="block font-mono text-code">
                {preset.hostname}
              </span>
              {preset.id === chosenId && t('settings.morvalen.tunnel.field.hostnameInfo', { port: status.localPort })}
            </span>
          }
          footer={
            preset.id === chosenId && (
              <TokenField
                presetId={preset.id}
                hasToken={withToken.includes(preset.id)}
                token={typedTokens[preset.id] ?? ''}
                onType={(token) => onType(preset.id, token)}
                onChange={onChange}
              />
            )
          }
        >
          <IconButton
            icon="delete-bin"
            label={t('settings.morvalen.tunnel.actions.removePresetAria', { name: preset.name })}
            disabled={isStarting}
            onClick={() => void remove(preset)}
          />
        </SettingsCardRow>
      ))}
      {isAdding ? (
        <NewPreset
          port={status.localPort}
          isTaken={(hostname) => presets.some((preset) => preset.hostname === hostname)}
          onAdd={async (preset) => {
            // After a failure the form stays open with what was typed. After a success the new
            // preset is chosen only once change has awaited onChange, and then the form closes.
            if (!(await change((held) => [...held, preset]))) return
            onChoose(preset.id)
            setAdding(false)
          }}
        />
      ) : (
        <p className="px-3.5 py-2.5">
          <Button variant="outline" size="sm" onClick={() => setAdding(true)}>
            {t('settings.morvalen.tunnel.actions.addPreset')}
          </Button>
        </p>
      )}
    </>
  )
}

type TokenFieldProps = {
  presetId: string
  /**
   * Only picks the placeholder. A saved token is not shown; the field holds just what was typed
   * since.
   */
  hasToken: boolean
  token: string
  onType: (token: string) => void
  onChange: () => Promise<void>
}

function TokenField({ presetId, hasToken, token, onType, onChange }: TokenFieldProps) {
  const { t } = useI18n()
  const save = async (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault()
    try {
      // Pasted tokens often bring spaces or a line break along.
      await saveTunnelToken(presetId, token.trim())
      // Emptied only after the save has succeeded, so a failed one leaves the token in the field
      // for another try. An empty token also ends the form's data-unsaved mark.
      onType('')
      await onChange()
    } catch (error) {
      toast.failure(t('settings.morvalen.tunnel.toast.tokenNotSaved'), error)
    }
  }
  return (
    <form className="flex gap-2 pb-1" data-unsaved={token !== ''} onSubmit={save}>
      <SecretField
        aria-label={t('settings.morvalen.tunnel.field.token')}
        placeholder={t(`settings.morvalen.tunnel.field.${hasToken ? 'savedTokenAvailablePlaceholder' : 'pasteTokenPlaceholder'}`)}
        value={token}
        onChange={({ target }) => onType(target.value)}
      />
      <Button type="submit" variant="outline" disabled={token.trim() === ''}>
        {t('settings.morvalen.tunnel.actions.saveToken')}
      </Button>
    </form>
  )
}

/** People paste whole addresses. */
function readHostname(text: string): string {
  const trimmed = text.trim().toLowerCase()
  const url = trimmed.includes('://') ? trimmed : `https://${trimmed}`
  return trimmed && URL.canParse(url) ? new URL(url).hostname : ''
}

function NewPreset({
  port,
  isTaken,
  onAdd,
}: {
  port: number
  isTaken: (hostname: string) => boolean
  onAdd: (preset: TunnelPreset) => Promise<void>
}) {
  const { t } = useI18n()
  const id = useId()
  const [name, setName] = useState('')
  const [address, setAddress] = useState('')
  // Worked out from the address on each render, so the button, the warning and the submitted
  // preset agree on the same host name.
  const hostname = readHostname(address)
  const isKnown = isTaken(hostname)
  const add = (event: FormEvent) => {
    event.preventDefault()
    // The same condition as on the button, checked again at submit. A blank name falls back to the
    // host name, so each preset added here has something to show in its row.
    if (hostname && !isKnown) void onAdd({ id: randomId(), name: name.trim() || hostname, hostname })
  }
  return (
    <form className="flex flex-wrap items-end gap-2 px-3.5 py-2.5" data-unsaved={name + address !== ''} onSubmit={add}>
      <label className="flex flex-[2_1_12rem] flex-col gap-1 text-meta text-muted-foreground" htmlFor={`${id}-host`}>
        {t('settings.morvalen.tunnel.field.hostnameLabel')}
        <Input
          id={`${id}-host`}
          dir="ltr"
          inputMode="url"
          placeholder="code.example.com"
          value={address}
          onChange={({ target }) => setAddress(target.value)}
        />
      </label>
      <label className="flex flex-[1_1_8rem] flex-col gap-1 text-meta text-muted-foreground" htmlFor={`${id}-name`}>
        {t('settings.morvalen.tunnel.field.presetName')}
        <Input id={`${id}-name`} value={name} onChange={({ target }) => setName(target.value)} />
      </label>
      <Button type="submit" variant="outline" disabled={!hostname || isKnown}>
        {t('settings.morvalen.tunnel.actions.add')}
      </Button>
      <p className="basis-full text-meta text-muted-foreground">{t('settings.morvalen.tunnel.field.hostnameInfo', { port })}</p>
      {isKnown && (
        <p role="alert" className="basis-full text-meta text-error">
          {t('settings.morvalen.tunnel.field.hostnameTaken')}
        </p>
      )}
    </form>
  )
}
