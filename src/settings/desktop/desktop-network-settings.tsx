/*
 * Edits who can reach the desktop application's own server: its password, access from the local
 * network and client mode. The card loads the shared draft store on mount, and its rows appear
 * once the saved settings are there. Rows write changes into the draft, where they affect one
 * another: a removed password changes what the network row says, for instance. Nothing reaches the
 * server before the last row saves everything together and restarts.
 */
import { useEffect, useId, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { NoteRow } from '../../kit/settings/note-row'
import { RetryRow } from '../../kit/settings/retry-row'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { isRecord } from '../../lib/is-record'
import { parseUrl } from '../../lib/parse-url'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { ClientModeRow } from './client-mode-row'
import {
  changeDesktopSettingsDraft,
  changesPassword,
  enterPresentPassword,
  forgetDesktopSettingsDraft,
  lacksPassword,
  loadDesktopSettingsDraft,
  useDesktopSettingsDraftStore,
} from './desktop-settings-draft'
import { SaveAndRestartRow } from './save-and-restart-row'

/** Who gets into the desktop application's own server besides this window. */
export function DesktopNetworkSettings() {
  const { t } = useI18n()
  const isLoaded = useDesktopSettingsDraftStore(({ saved }) => saved !== null)
  const hasFailedToLoad = useDesktopSettingsDraftStore((state) => state.hasFailedToLoad)
  // The cleanup resets the whole store, so unsaved changes and typed passwords don't outlive the
  // page. Other rows that read the store lose their saved values with it.
  useEffect(() => {
    void loadDesktopSettingsDraft()
    return forgetDesktopSettingsDraft
  }, [])
  return (
    <SettingsCard title={t('settings.layout.general.network.title')}>
      {hasFailedToLoad && <RetryRow problem={t('settings.morvalen.desktopNetwork.error.loadFailed')} onRetry={loadDesktopSettingsDraft} />}
      {!hasFailedToLoad && !isLoaded && <NoteRow text={t('settings.morvalen.passkeys.state.loading')} />}
      {isLoaded && (
        <>
          <PasswordRow />
          <LanAccessRow />
          <ClientModeRow />
          <SaveAndRestartRow />
        </>
      )}
    </SettingsCard>
  )
}

function PasswordRow() {
  const { t } = useI18n()
  const state = useDesktopSettingsDraftStore()
  const {
    saved,
    draft: { desktopUiPassword: password },
    isSaving,
  } = state
  const id = useId()
  // Undefined means unchanged and an empty string means removed. Clearing the input yields
  // undefined, so deleting typed text just takes back the new password; removal needs the button.
  // That button also turns network access off, since an open network without a password would be
  // refused as lacking one.
  const isRemoved = password === ''
  // A fixed password can't be changed here: the input is locked, the button for removal is hidden,
  // and dots stand in for a value that this page doesn't have.
  const isFixed = saved?.isDesktopUiPasswordFixed === true
  // Speaks of the password on the server, not of one being typed. After removal it is false
  // although the server still has the password until the save.
  const isSet = saved?.hasDesktopUiPassword === true && !isRemoved
  // The order matters: fixed comes before everything else, and removed before the state on the
  // server, which would still say that there is a password.
  const description = isFixed ? 'fixed' : isRemoved ? 'removed' : isSet ? 'field.passwordSetDescription' : 'field.passwordDescription'
  return (
    <SettingsCardRow
      label={<label htmlFor={id}>{t('settings.morvalen.desktopPassword.field.password')}</label>}
      description={t(`settings.morvalen.desktopPassword.${description}`)}
      descriptionId={`${id}description`}
      settingsItem="sessions.desktop-ui-password"
      footer={
        changesPassword(state) && (
          <div className="flex justify-end pb-1">
            <Input
              type="password"
              autoComplete="current-password"
              className="w-52"
              value={state.presentPassword}
              placeholder={t('settings.morvalen.desktopPassword.field.present')}
              aria-label={t('settings.morvalen.desktopPassword.field.present')}
              required
              disabled={isSaving}
              onChange={({ target }) => enterPresentPassword(target.value)}
            />
          </div>
        )
      }
    >
      <div className="flex min-w-0 flex-wrap items-center justify-end gap-2">
        <Input
          id={id}
          type="password"
          autoComplete="new-password"
          className="w-52"
          value={password ?? ''}
          placeholder={
            isFixed ? '••••••••' : t(`settings.morvalen.desktopPassword.field.${isSet ? 'passwordSetPlaceholder' : 'passwordPlaceholder'}`)
          }
          aria-describedby={`${id}description`}
          aria-required={lacksPassword(state)}
          aria-invalid={lacksPassword(state)}
          disabled={isSaving || isFixed}
          onChange={({ target }) => changeDesktopSettingsDraft({ desktopUiPassword: target.value || undefined })}
        />
        {isSet && !isFixed && (
          <Button
            variant="outline"
            size="sm"
            disabled={isSaving}
            onClick={() => changeDesktopSettingsDraft({ desktopUiPassword: '', desktopLanAccessEnabled: false })}
          >
            {t('settings.morvalen.desktopPassword.actions.removePassword')}
          </Button>
        )}
      </div>
    </SettingsCardRow>
  )
}

function LanAccessRow() {
  const { t } = useI18n()
  const state = useDesktopSettingsDraftStore()
  const { saved, draft, isSaving } = state
  const id = useId()
  const reason = saved?.desktopLanAccessBlockedReason
  const isForbidden = reason === 'enterprise-mode'
  // A prohibition beats both draft and saved value, so the switch shows off even if access was
  // turned on earlier. Otherwise the draft comes first: saved true with draft false is off.
  const isOn = !isForbidden && (draft.desktopLanAccessEnabled ?? saved?.desktopLanAccessEnabled) === true
  // What the server does now, as opposed to what is chosen. It decides whether the hint calls the
  // address open already or open after the restart.
  const isActive = saved?.desktopLanAccessActive === true
  // No address is asked for while a password is lacking, because the choice could not take effect
  // like that. Once a password is entered, the argument turns true and the question is put to the
  // shell.
  const address = useLanAddress(isOn && !lacksPassword(state))
  const hint = isActive ? 'settings.morvalen.desktopNetwork.hint.openNow' : 'settings.morvalen.desktopNetwork.hint.openAfterRestart'
  // The first reason that applies wins. The prohibition comes first because the user can do
  // nothing about it, then the missing password, then a port that was taken; the general warning
  // is the fallback.
  const explain = () => {
    if (isForbidden) return t('settings.morvalen.desktopNetwork.field.enterpriseBlocked')
    if (lacksPassword(state))
      return <span className="text-warning">{t('settings.morvalen.desktopNetwork.field.passwordRequiredWarning')}</span>
    // The failed binding belongs to the last start, so it is of interest only as long as access is
    // still wanted.
    if (isOn && reason === 'bind-failed') return t('settings.morvalen.desktopNetwork.field.portTaken')
    return t('settings.morvalen.desktopNetwork.field.warning')
  }
  return (
    <SettingsCardRow
      label={t('settings.morvalen.desktopNetwork.field.allowLanAccess')}
      labelId={id}
      description={explain()}
      descriptionId={`${id}description`}
      settingsItem="sessions.desktop-lan-access"
      footer={
        address && (
          <p className="text-meta text-muted-foreground">
            {t(hint)}{' '}
            <bdi dir="ltr" className="font-mono text-code text-foreground select-text">
              {address}
            </bdi>
          </p>
        )
      }
    >
      <ToggleSwitch
        checked={isOn}
        disabled={isSaving || isForbidden}
        aria-labelledby={id}
        aria-describedby={`${id}description`}
        onCheckedChange={(next) => changeDesktopSettingsDraft({ desktopLanAccessEnabled: next })}
      />
    </SettingsCardRow>
  )
}

/** Where other devices of the network find this computer's server, as far as the shell knows that. */
function useLanAddress(isAsked: boolean): string | null {
  const [address, setAddress] = useState<string | null>(null)
  useEffect(() => {
    if (!isAsked) return undefined
    let isWanted = true
    // The port is that of the server in use. If its base address can't be parsed, for example
    // because it is relative, the page's own location supplies the port.
    const { port } = parseUrl(getApiBaseUrl()) ?? location
    invokeDesktopCommand('desktop_get_lan_address').then(
      (answer) => {
        // An answer of another shape becomes an empty name. Without a name or a port no address is
        // set, and the row has no footer; a rejected command ends the same way.
        const name = isRecord(answer) && typeof answer.address === 'string' ? answer.address : ''
        if (isWanted && name && port) setAddress(`http://${name}:${port}`)
      },
      () => {},
    )
    // Also runs when isAsked turns false. It drops a late answer and clears the address, so an old
    // one doesn't stay under a switch that is off.
    return () => {
      isWanted = false
      setAddress(null)
    }
  }, [isAsked])
  return address
}
