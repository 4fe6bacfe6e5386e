/*
 * Puts together the appearance page from three preference cards for theme, text and layout. The
 * sections come from `appearance-preferences`, and this code supplies the rows that need a control
 * of their own, handed over by item id. Most of these rows are defined below. Fonts and the
 * installed name are read and written through `useSetting`, the theme mode goes through the theme
 * system, and the panels row merely opens a dialog state in the UI store.
 */
import { useId } from 'react'
import { longestAppName } from '../../../contract/settings'
import { useI18n } from '../../../i18n/i18n-provider'
import { readWords } from '../../../i18n/words'
import { useUIStore } from '../../../shell/ui-store'
import { customFontId, type FontOption, monoFontOptions, uiFontOptions } from '../../../theme/fonts/font-options'
import { useThemeSystem } from '../../../theme/theme-system'
import { Button } from '../../../ui/button'
import { Input } from '../../../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { PreferenceCard } from '../../../kit/preferences/preference-card'
import { useSetting } from '../../../kit/preferences/setting-values'
import { layoutSection, textSection, themeSection } from './appearance-preferences'
import { LanguageRow } from './language-row'
import { ThemeImportRow } from './theme-import/theme-import-row'
import { ThemePicker } from './theme-picker'

/**
 * The keys of each `own` object are item ids, and the rows below pass the same id as
 * `settingsItem`. Change both together, or the row and its item no longer belong to each other.
 */
export function AppearancePage() {
  const { t } = useI18n()
  return (
    <SettingsPageFrame title={t('settings.page.appearance.title')} description={t('settings.page.appearance.description')} showSaveStatus>
      <PreferenceCard
        section={themeSection}
        own={{
          'appearance.theme-mode': <ThemeModeRow key="mode" />,
          'appearance.light-theme': <ThemePicker key="light" variant="light" />,
          'appearance.dark-theme': <ThemePicker key="dark" variant="dark" />,
          'appearance.import-theme': <ThemeImportRow key="import" />,
        }}
      />
      <PreferenceCard
        section={textSection}
        own={{
          'appearance.language': <LanguageRow key="language" />,
          'appearance.ui-font': <FontRow key="ui" item="appearance.ui-font" kind="ui" options={uiFontOptions} />,
          'appearance.mono-font': <FontRow key="mono" item="appearance.mono-font" kind="mono" options={monoFontOptions} />,
        }}
      />
      <PreferenceCard
        section={layoutSection}
        own={{ 'appearance.panels': <PanelsRow key="panels" />, 'appearance.installed-name': <InstalledNameRow key="name" /> }}
      />
    </SettingsPageFrame>
  )
}

/**
 * Reads and sets the mode through the theme system instead of `useSetting`, so it names no
 * `settings` on its row.
 */
function ThemeModeRow() {
  const { t } = useI18n()
  // The value and its setter come from one place, so the control follows a mode that was changed
  // elsewhere too.
  const { themeMode, setThemeMode } = useThemeSystem()
  const label = t('settings.appearance.themeMode.label')
  return (
    <SettingsCardRow label={label} settingsItem="appearance.theme-mode">
      <SettingsSegmentedControl
        aria-label={label}
        value={themeMode}
        options={(['light', 'dark', 'system'] as const).map((value) => ({ value, label: t(`settings.appearance.themeMode.${value}`) }))}
        onChange={setThemeMode}
      />
    </SettingsCardRow>
  )
}

/**
 * Holds no value. The store is read at the click, which spares the row a subscription it has no
 * use for.
 */
function PanelsRow() {
  const { t } = useI18n()
  return (
    <SettingsCardRow label={t('settings.appearance.panels.label')} settingsItem="appearance.panels">
      <Button variant="outline" size="sm" onClick={() => useUIStore.getState().setPanelChoiceOpen(true)}>
        {t('contextRail.configure.open')}
      </Button>
    </SettingsCardRow>
  )
}

function InstalledNameRow() {
  const { t } = useI18n()
  // An unset name becomes an empty text, which keeps the input controlled and lets the placeholder
  // show. Each key stroke is passed to the setting at once; there is no separate step for saving.
  const [name = '', change] = useSetting('pwaAppName')
  const label = t('settings.appearance.installedName.label')
  return (
    <SettingsCardRow
      label={label}
      description={t('settings.appearance.installedName.description')}
      settingsItem="appearance.installed-name"
      settings={['pwaAppName']}
    >
      <Input
        aria-label={label}
        placeholder="Morvalen"
        maxLength={longestAppName}
        className="w-48"
        value={name}
        onChange={(event) => change(event.target.value)}
      />
    </SettingsCardRow>
  )
}

/**
 * `kind` decides which settings are read and written, `options` what can be chosen. Nothing ties
 * them together in the types, so the caller has to pass a matching pair.
 */
type FontRowProps = { item: string; kind: 'ui' | 'mono'; options: readonly FontOption[] }

/**
 * One row for both fonts. A listed font is stored by its id; the custom entry stores
 * `customFontId` and opens a field for the name below the row.
 */
function FontRow({ item, kind, options }: FontRowProps) {
  const { t } = useI18n()
  const labelId = useId()
  const isUi = kind === 'ui'
  // The kind changes only the name of the setting, never the number of hooks, so their order stays
  // the same between renders.
  const [font, setFont] = useSetting(isUi ? 'uiFont' : 'monoFont')
  // Kept apart from the chosen font. Switching to a listed font doesn't touch the name, so it is
  // still there when the user comes back to the custom entry.
  const [customName, setCustomName] = useSetting(isUi ? 'customUiFont' : 'customMonoFont')
  const custom = t('settings.appearance.customFont.option')
  // An id that is unset or no longer listed falls back to the first option, for display only: the
  // stored setting isn't rewritten. `options` must therefore not be empty, or reading the label
  // below would throw.
  const chosen = options.find(({ id }) => id === font) ?? options[0]!
  // The custom entry is added to the select after the options, so its label is chosen here and
  // doesn't come from `chosen`.
  const shown = font === customFontId ? custom : readWords(chosen.label, t)
  const label = t(isUi ? 'settings.appearance.uiFont.label' : 'settings.appearance.monoFont.label')
  return (
    <SettingsCardRow
      label={label}
      labelId={labelId}
      settingsItem={item}
      settings={isUi ? ['uiFont', 'customUiFont'] : ['monoFont', 'customMonoFont']}
      footer={
        font === customFontId && (
          <Input
            aria-label={t('common.labelled', { label, value: t('settings.appearance.customFont.name') })}
            placeholder={t('settings.appearance.customFont.name')}
            value={customName ?? ''}
            onChange={(event) => setCustomName(event.target.value)}
          />
        )
      }
    >
      <Select value={font ?? ''} onValueChange={setFont}>
        <SelectTrigger aria-labelledby={labelId}>
          <SelectValue>{shown}</SelectValue>
        </SelectTrigger>
        <SelectContent fitContent>
          {options.map((option) => (
            <SelectItem key={option.id} value={option.id}>
              <span style={{ fontFamily: option.stack }}>{readWords(option.label, t)}</span>
            </SelectItem>
          ))}
          <SelectItem value={customFontId}>{custom}</SelectItem>
        </SelectContent>
      </Select>
    </SettingsCardRow>
  )
}
