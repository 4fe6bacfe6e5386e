/*
 * Shows the button that saves the drafted desktop settings and restarts, with the draft store as
 * its single source of state. The same password check both swaps the label for the blocked text
 * and disables the button. An error from the store appears below the row.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { Button } from '../../ui/button'
import { lacksPassword, saveAndRestart, useDesktopSettingsDraftStore } from './desktop-settings-draft'

export function SaveAndRestartRow() {
  const { t } = useI18n()
  const state = useDesktopSettingsDraftStore()
  const { draft, isSaving, error } = state
  const isBlocked = lacksPassword(state)
  // Any key in the draft counts as a change, whatever its value. An empty draft leaves the button
  // outlined and disabled.
  const isChanged = Object.keys(draft).length > 0
  return (
    <SettingsCardRow
      label={
        <span className="font-normal text-muted-foreground">
          {t(`settings.morvalen.desktopNetwork.restart.${isBlocked ? 'blocked' : 'title'}`)}
        </span>
      }
      footer={
        error && (
          <p role="alert" className="text-meta text-error">
            {error}
          </p>
        )
      }
    >
      <Button
        size="sm"
        variant={isChanged ? 'default' : 'outline'}
        disabled={!isChanged || isSaving || isBlocked}
        data-unsaved={isChanged}
        onClick={() => void saveAndRestart()}
      >
        {t(isSaving ? 'settings.common.actions.saving' : 'settings.morvalen.desktopNetwork.actions.saveAndRestart')}
      </Button>
    </SettingsCardRow>
  )
}
