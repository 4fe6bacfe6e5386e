/*
 * Draws the switch for gitmoji, which reads its state from the config store and writes each change
 * to that store and to the settings.
 */
import { useConfigStore } from '../../../config/config-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { updateSettings } from '../../../runtime/settings/settings-record'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { ToggleSwitch } from '../../../ui/toggle-switch'

export function GitmojiRow() {
  const { t } = useI18n()
  const isOn = useConfigStore((state) => state.settingsGitmojiEnabled)
  const label = t('settings.git.preferences.gitmoji')
  function change(gitmojiEnabled: boolean): void {
    // The store comes first: `isOn` is read from it, so the switch moves at once instead of
    // waiting for updateSettings.
    useConfigStore.setState({ settingsGitmojiEnabled: gitmojiEnabled })
    void updateSettings({ gitmojiEnabled })
  }
  return (
    <SettingsCardRow label={label} description={t('settings.git.preferences.gitmojiInfo')} settingsItem="git.gitmoji">
      <ToggleSwitch aria-label={label} checked={isOn} onCheckedChange={change} />
    </SettingsCardRow>
  )
}
