/*
 * Lets the user pick the size that a page is shown at, by a preset, by typing a side or by
 * swapping the sides, and the color scheme it is shown in. Viewport and scheme belong to the
 * caller: a control works out the complete new value, hands it up, and the bar shows it once it
 * comes back as a prop.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { IconButton } from '../../../ui/icon-button'
import { NumberInput } from '../../../ui/number-input'
import { PanelToolbar } from '../../../ui/panel-toolbar'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import type { ColorScheme } from '../page-view/page-tab'
import { presetOf, readViewport, resizeViewport, type Viewport, viewportLimits, viewportPresets } from '../viewports'

type DeviceBarProps = {
  viewport: Viewport
  onViewportChange(viewport: Viewport): void
  colorScheme: ColorScheme
  onColorSchemeChange(scheme: ColorScheme): void
  /** The page is drawn so much smaller that it fits into the panel. */
  scale: number
}

export function DeviceBar({ viewport, onViewportChange, colorScheme, onColorSchemeChange, scale }: DeviceBarProps) {
  const { t } = useI18n()
  // The preset is found by comparing both sides and is not remembered anywhere. Typing 390 and 844
  // therefore selects the phone, while a rotated phone, 844 by 390, matches no preset and counts
  // as custom.
  const preset = presetOf(viewport)
  // The text is worked out here and drawn by SelectValue, because the value of the select is the
  // same for a custom size and for no size at all. Without this, the two could not be told apart.
  const chosen = preset ? t(preset.labelKey) : t(viewport ? 'contextPanel.browser.device.custom' : 'contextPanel.browser.device.responsive')
  // Changing one side keeps the other. With no viewport yet, the other side comes from the laptop
  // preset, so a typed width of 500 gives 500 by 800; the fallback values, 1280 and 800, have the
  // same source. The result is rounded and kept between 200 and 4000.
  const sideField = (side: 'width' | 'height') => (
    <NumberInput
      aria-label={t(`contextPanel.browser.device.${side}`)}
      value={viewport?.[side] ?? null}
      {...viewportLimits}
      fallbackValue={resizeViewport(null, {})[side]}
      // The first digit is no size that anybody wants.
      deferExternalValueWhileFocused
      containerClassName="h-7 w-28"
      onValueChange={(pixels) => onViewportChange(resizeViewport(viewport, { [side]: pixels }))}
    />
  )
  // A chosen id becomes a size through readViewport, and text that it doesn't know ends as null.
  // Rotating doesn't go through resizeViewport: both sides have the same limits, so swapping can't
  // bring them out of range.
  return (
    <PanelToolbar canWrap className="gap-1.5 py-1">
      <Select value={preset?.id ?? ''} onValueChange={(id) => onViewportChange(readViewport(id) ?? null)}>
        <SelectTrigger aria-label={t('contextPanel.browser.device.preset')} className="h-7">
          <SelectValue>{() => chosen}</SelectValue>
        </SelectTrigger>
        <SelectContent>
          <SelectItem value="">{t('contextPanel.browser.device.responsive')}</SelectItem>
          {viewportPresets.map(({ id, labelKey, width, height }) => (
            <SelectItem key={id} value={id}>
              {t(labelKey)}{' '}
              <bdi className="text-muted-foreground">
                {width} × {height}
              </bdi>
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      {sideField('width')}
      <span aria-hidden className="text-muted-foreground">
        ×
      </span>
      {sideField('height')}
      <IconButton
        icon="refresh"
        label={t('contextPanel.browser.device.rotate')}
        disabled={!viewport}
        onClick={() => viewport && onViewportChange({ width: viewport.height, height: viewport.width })}
      />
      {viewport && scale < 1 && <span className="text-meta text-muted-foreground tabular-nums">{Math.round(scale * 100)}%</span>}
      <SettingsSegmentedControl
        aria-label={t('contextPanel.browser.device.scheme')}
        className="ms-auto"
        value={colorScheme}
        onChange={onColorSchemeChange}
        options={[
          { value: 'system', label: t('contextPanel.browser.device.schemeSystem') },
          { value: 'light', label: t('contextPanel.browser.device.schemeLight') },
          { value: 'dark', label: t('contextPanel.browser.device.schemeDark') },
        ]}
      />
    </PanelToolbar>
  )
}
