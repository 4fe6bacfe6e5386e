/*
 * Shows the on/off switch of quake mode and, once it is on, the rows for its keys and its height.
 * The values are drawn from the `quake` status given by the parent, and each control sends a
 * change with just the one field it touches. Nothing is changed locally, so a control moves only
 * when the parent passes a new status. Resetting the keys sends a null combo, and is offered only
 * while the user has a stored choice.
 */
import { useId } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { type GlobalShortcutId, GlobalShortcutRow } from './global-shortcut-row'
import type { QuakeMode, QuakeModeChange } from './shell-settings'

/**
 * Fractions of the screen's height that can be chosen. Their string forms are the values of the
 * select.
 */
const heights = [0.4, 0.5, 0.6, 0.75, 1]
/**
 * Picks the listed height closest to any number: 0.7 lies 0.1 from 0.6 but 0.05 from 0.75, so it
 * gives 0.75, and 0.2 gives 0.4.
 */
const nearestHeight = (wanted: number) =>
  heights.reduce((best, height) => (Math.abs(height - wanted) < Math.abs(best - wanted) ? height : best))
/**
 * Takes text too, since the select works with strings: "0.75" gives "75 %".
 */
const percent = (height: number | string) => `${Number(height) * 100} %`

type QuakeModeSettingsProps = {
  quake: QuakeMode
  isBusy: boolean
  onChange: (change: QuakeModeChange) => unknown
  onEdit: (id: GlobalShortcutId) => void
}

/** A window that comes down from the upper edge of the screen, and goes back there. */
export function QuakeModeSettings({ quake, isBusy, onChange, onEdit }: QuakeModeSettingsProps) {
  const { t } = useI18n()
  const id = useId()
  // The select needs a value that equals one of its items. A fraction from elsewhere is shown as
  // the nearest item, and the stored one stays until the user picks another.
  const height = String(nearestHeight(quake.heightFraction))
  return (
    <>
      <SettingsCardRow
        label={t('settings.morvalen.desktopNetwork.field.quakeMode')}
        labelId={id}
        description={t('settings.morvalen.desktopNetwork.field.quakeModeDescription')}
        descriptionId={`${id}description`}
        settingsItem="sessions.desktop-quake-mode"
      >
        <ToggleSwitch
          checked={quake.enabled}
          disabled={isBusy}
          aria-labelledby={id}
          aria-describedby={`${id}description`}
          onCheckedChange={(enabled) => void onChange({ enabled })}
        />
      </SettingsCardRow>
      {quake.enabled && (
        <>
          <GlobalShortcutRow
            id="quake_mode_global"
            shortcut={quake}
            isBusy={isBusy}
            onEdit={onEdit}
            onReset={quake.storedCombo === null ? undefined : () => onChange({ combo: null })}
          />
          <SettingsCardRow label={t('settings.morvalen.desktopNetwork.field.quakeModeHeight')} labelId={`${id}height`}>
            <Select value={height} disabled={isBusy} onValueChange={(next) => void onChange({ heightFraction: Number(next) })}>
              <SelectTrigger aria-labelledby={`${id}height`}>
                <SelectValue>{percent(height)}</SelectValue>
              </SelectTrigger>
              <SelectContent>
                {heights.map((one) => (
                  <SelectItem key={one} value={String(one)}>
                    {percent(one)}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          </SettingsCardRow>
        </>
      )}
    </>
  )
}
