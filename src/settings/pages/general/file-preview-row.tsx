/*
 * Switches whether files open in preview. The value lives in the config store as
 * settingsDefaultFileViewerPreview and is saved as defaultFileViewerPreview; a change goes to
 * both.
 */
import { useConfigStore } from '../../../config/config-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { updateSettings } from '../../../runtime/settings/settings-record'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsCardRow } from '../../../kit/settings/settings-card'

export function FilePreviewRow() {
  const { t } = useI18n()
  const isOn = useConfigStore((state) => state.settingsDefaultFileViewerPreview)
  const label = t('settings.morvalen.defaults.field.openFilesPreview')
  // The store comes first, so the switch moves at once instead of waiting for the save, which is
  // not awaited.
  function change(defaultFileViewerPreview: boolean): void {
    useConfigStore.setState({ settingsDefaultFileViewerPreview: defaultFileViewerPreview })
    void updateSettings({ defaultFileViewerPreview })
  }
  return (
    <SettingsCardRow
      label={label}
      description={t('settings.morvalen.defaults.field.openFilesPreviewInfo')}
      settingsItem="general.file-viewer-preview"
    >
      <ToggleSwitch aria-label={label} checked={isOn} onCheckedChange={change} />
    </SettingsCardRow>
  )
}
