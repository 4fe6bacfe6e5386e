/*
 * Shows two kinds of desktop settings in one card. The shell's switches are read from the shell on
 * mount and take effect through it at once, with their states kept in this component. The option
 * for the window frame depends on the operating system; it goes into the shared draft and waits
 * for a save with restart. This card doesn't load that draft itself, so the window option appears
 * once the store has been filled elsewhere.
 */
import { useEffect, useId, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { operatingSystem } from '../../runtime/platform'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { changeDesktopSettingsDraft, useDesktopSettingsDraftStore } from './desktop-settings-draft'
import { SaveAndRestartRow } from './save-and-restart-row'
import { changeShellSwitch, readShellSwitch, type ShellSwitch, shellSwitches } from './shell-settings'

/**
 * Maps the shell's names to the ends of the translation keys. A new shell switch needs an entry
 * here, or its label has no key.
 */
const names = { launch_at_login: 'launchAtLogin', minimize_to_tray: 'minimizeToTray', keep_awake: 'keepAwake' } as const

/** How the desktop application behaves as a program of its computer. */
export function DesktopAppSettings() {
  const { t } = useI18n()
  const [states, setStates] = useState<Partial<Record<ShellSwitch, boolean>>>({})
  const isSaved = useDesktopSettingsDraftStore(({ saved }) => saved !== null)
  // Undefined before the saved settings are there, and on systems other than the two listed below,
  // such as Windows.
  const windowOption = isSaved ? windowOptions[operatingSystem() as keyof typeof windowOptions] : undefined
  useEffect(() => {
    let isWanted = true
    for (const name of shellSwitches) {
      void readShellSwitch(name).then((status) => {
        // The answers arrive in any order, so each is merged into the current state rather than
        // into the one of the first render. A switch without a status stays out of the state and
        // thus gets no row.
        if (isWanted && status) setStates((current) => ({ ...current, [name]: status.enabled }))
      })
    }
    return () => void (isWanted = false)
  }, [])
  // False is a known state and keeps its row; undefined means that the shell gave no status. The
  // order is that of shellSwitches, not that of the answers.
  const offered = shellSwitches.filter((name) => states[name] !== undefined)
  if (offered.length === 0 && !windowOption) return null
  return (
    <SettingsCard title={t('settings.layout.general.desktopApp.title')}>
      {offered.map((name) => (
        <ShellSwitchRow
          key={name}
          name={name}
          isOn={states[name] === true}
          onChange={(isOn) => setStates((current) => ({ ...current, [name]: isOn }))}
        />
      ))}
      {windowOption && <WindowOptionRow {...windowOption} />}
    </SettingsCard>
  )
}

function ShellSwitchRow({ name, isOn, onChange }: { name: ShellSwitch; isOn: boolean; onChange: (isOn: boolean) => void }) {
  const { t } = useI18n()
  const id = useId()
  const [isBusy, setBusy] = useState(false)
  // Shows the new value before the shell has confirmed it, then puts the shell's answer in its
  // place. The switch is locked meanwhile, so two changes can't overlap.
  const change = async (next: boolean) => {
    setBusy(true)
    onChange(next)
    const status = await changeShellSwitch(name, next)
    // Without a status the old value returns: after turning on, next is true and the row goes back
    // to false. With a status the shell's word counts, even if it differs from what was asked.
    onChange(status ? status.enabled : !next)
    setBusy(false)
    // A missing status gives undefined here, which differs from both true and false, so that case
    // is reported as well.
    if (status?.enabled !== next) toast.error(t('settings.morvalen.desktopNetwork.error.notChanged'))
  }
  return (
    <SettingsCardRow
      label={t(`settings.morvalen.desktopNetwork.field.${names[name]}`)}
      labelId={id}
      description={t(`settings.morvalen.desktopNetwork.field.${names[name]}Description`)}
      descriptionId={`${id}description`}
      settingsItem={`sessions.desktop-${name.replaceAll('_', '-')}`}
    >
      <ToggleSwitch
        checked={isOn}
        disabled={isBusy}
        aria-labelledby={id}
        aria-describedby={`${id}description`}
        onCheckedChange={(next) => void change(next)}
      />
    </SettingsCardRow>
  )
}

/** What the frame of the window can look like there, from the next start on. */
const windowOptions = {
  darwin: { setting: 'desktopMacMenuBarEnabled', name: 'macMenuBar', item: 'sessions.desktop-mac-menu-bar', initial: true },
  linux: { setting: 'desktopLinuxNativeFrame', name: 'linuxNativeFrame', item: 'sessions.desktop-linux-native-frame', initial: false },
} as const

function WindowOptionRow({ setting, name, item, initial }: (typeof windowOptions)[keyof typeof windowOptions]) {
  const { t } = useI18n()
  const id = useId()
  // The draft holds only what differs from the saved settings. Switching there and back therefore
  // removes the entry, and the row for saving and restarting below disappears with it.
  const { saved, draft, isSaving } = useDesktopSettingsDraftStore()
  return (
    <>
      <SettingsCardRow
        label={t(`settings.morvalen.desktopNetwork.field.${name}`)}
        labelId={id}
        description={t(`settings.morvalen.desktopNetwork.field.${name}Description`)}
        descriptionId={`${id}description`}
        settingsItem={item}
      >
        <ToggleSwitch
          checked={draft[setting] ?? saved?.[setting] ?? initial}
          disabled={isSaving}
          aria-labelledby={id}
          aria-describedby={`${id}description`}
          onCheckedChange={(next) => changeDesktopSettingsDraft({ [setting]: next })}
        />
      </SettingsCardRow>
      {draft[setting] !== undefined && <SaveAndRestartRow />}
    </>
  )
}
