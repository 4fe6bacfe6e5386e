/*
 * Shows the switch for client mode and explains whether it can be turned on. The value comes from
 * the shared draft of desktop settings and a change goes back into it, so nothing is saved here.
 * The default host is read once on mount and decides both the explanation and whether the switch
 * is locked.
 */
import { useEffect, useId, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { type DesktopHost, readDesktopHosts } from '../../runtime/hosts/desktop-hosts'
import { hostDisplayLabel } from '../../runtime/hosts/host-addresses'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { changeDesktopSettingsDraft, useDesktopSettingsDraftStore } from './desktop-settings-draft'

/** Whether the application starts a server of its own. Choosing "This computer" as server ends it: this row isn't there then. */
export function ClientModeRow() {
  const { t } = useI18n()
  // The draft wins over the saved value, even when it is false: draft false with saved true shows
  // off. If neither is set, the switch is off.
  const isOn = useDesktopSettingsDraftStore(({ saved, draft }) => (draft.desktopClientMode ?? saved?.desktopClientMode) === true)
  const isSaving = useDesktopSettingsDraftStore((state) => state.isSaving)
  const host = useDefaultHost()
  const id = useId()
  const needsHeaders = Object.keys(host?.requestHeaders ?? {}).length > 0
  // Anything but 'host' locks the switch while it is off. One that is on can still be turned off,
  // so nobody is stuck in client mode after the default host has gone.
  const explanation = !host ? 'noHost' : needsHeaders ? 'needsHeaders' : 'host'
  return (
    <SettingsCardRow
      label={t('settings.morvalen.desktopClient.field.enabled')}
      labelId={id}
      description={t(`settings.morvalen.desktopClient.field.${explanation}`, { host: hostDisplayLabel(host?.label ?? '') })}
      descriptionId={`${id}description`}
      settingsItem="sessions.desktop-client-mode"
    >
      <ToggleSwitch
        checked={isOn}
        disabled={isSaving || (!isOn && explanation !== 'host')}
        aria-labelledby={id}
        aria-describedby={`${id}description`}
        onCheckedChange={(next) => changeDesktopSettingsDraft({ desktopClientMode: next })}
      />
    </SettingsCardRow>
  )
}

/** The server besides this computer's own with which the application begins, if there is one. */
function useDefaultHost(): DesktopHost | null {
  const [host, setHost] = useState<DesktopHost | null>(null)
  useEffect(() => {
    let isWanted = true
    readDesktopHosts().then(
      ({ hosts, defaultHostId }) => {
        // If the default is 'local', or its id is not in the list, the result is null. A failed
        // read leaves null as well, and the row then says that there is no host.
        if (isWanted) setHost(hosts.find(({ id }) => id === defaultHostId && id !== 'local') ?? null)
      },
      () => {},
    )
    return () => {
      isWanted = false
    }
  }, [])
  return host
}
