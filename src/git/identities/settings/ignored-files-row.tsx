/*
 * Draws the switch for showing gitignored files, with its state read and written through the
 * shell's file listing switches.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { setFilesViewShowGitignored, useFilesViewShowGitignored } from '../../../shell/file-listing-switches'
import { ToggleSwitch } from '../../../ui/toggle-switch'

export function IgnoredFilesRow() {
  const { t } = useI18n()
  const isOn = useFilesViewShowGitignored()
  // Used twice: as the row's visible text and as the name of the switch, which has no text of its
  // own.
  const label = t('settings.git.preferences.ignored')
  return (
    <SettingsCardRow label={label} description={t('settings.git.preferences.ignoredInfo')} settingsItem="git.gitignored-files">
      <ToggleSwitch aria-label={label} checked={isOn} onCheckedChange={(next) => setFilesViewShowGitignored(next)} />
    </SettingsCardRow>
  )
}
