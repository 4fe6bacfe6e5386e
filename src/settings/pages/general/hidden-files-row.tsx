/*
 * Shows and changes whether dotfiles are listed. The hook reads the value and
 * setDirectoryShowHidden writes it, both from the shell's file listing switches, so this row does
 * not go through useSetting and keeps no state of its own.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { setDirectoryShowHidden, useDirectoryShowHidden } from '../../../shell/file-listing-switches'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsCardRow } from '../../../kit/settings/settings-card'

export function HiddenFilesRow() {
  const { t } = useI18n()
  const isOn = useDirectoryShowHidden()
  const label = t('settings.morvalen.visual.field.showDotfiles')
  return (
    <SettingsCardRow label={label} description={t('settings.morvalen.visual.field.showDotfilesInfo')} settingsItem="chat.dotfiles">
      <ToggleSwitch aria-label={label} checked={isOn} onCheckedChange={(next) => setDirectoryShowHidden(next)} />
    </SettingsCardRow>
  )
}
