/*
 * Draws one section of a settings table as a card. PreferenceCard leaves out rows that are not
 * offered and takes "own" rows from its caller; the rest go through PreferenceRow, which works out
 * whether the row is disabled, to PreferenceControl, which picks the control by kind. The controls
 * read and change their values through useSetting, or useSettledSetting for numbers, so the card
 * holds no values itself.
 */
import { type ReactNode, useId, useRef } from 'react'
import { limitsOf, settings, type SettingKey, type SettingValue } from '../../contract/settings'
import { useI18n } from '../../i18n/i18n-provider'
import { joinSentences } from '../../i18n/join-sentences'
import { IconButton } from '../../ui/icon-button'
import { NumberInput } from '../../ui/number-input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { SettingsCard, SettingsCardRow } from '../settings/settings-card'
import type { Preference, PreferenceSection } from './preference'
import { useSetting } from './setting-values'
import { useSettledSetting } from './size-setting'

type PreferenceCardProps = {
  section: PreferenceSection
  /** The rows that the table leaves to the page, by their ids. */
  own?: Readonly<Record<string, ReactNode>>
  /** Behind that of the table. */
  description?: string | null
}

export function PreferenceCard({ section, own = {}, description }: PreferenceCardProps) {
  const { t } = useI18n()
  const { id, title, rows } = section
  const descriptions = [section.description && t(section.description), description]
  // A row without isOffered is offered. The answer is taken anew at each render, but nothing here
  // subscribes to what it depends on.
  const offered = rows.filter(({ isOffered }) => isOffered?.() ?? true)
  // A section with no row left shows no card, rather than a title over nothing.
  if (offered.length === 0) return null
  return (
    <SettingsCard title={t(title)} description={joinSentences(descriptions)} settingsItem={id}>
      {offered.map((row) => (row.control === 'own' ? own[row.id] : <PreferenceRow key={row.id} preference={row} />))}
    </SettingsCard>
  )
}

type DrawnPreference = Exclude<Preference, { control: 'own' }>

function PreferenceRow({ preference }: { preference: DrawnPreference }) {
  const { t } = useI18n()
  const { id, label, description, needs } = preference
  const rowId = useId()
  // A bare key is short for "must be on": 'x' becomes { setting: 'x', value: true }.
  const need = typeof needs === 'string' ? { setting: needs, value: true } : needs
  // A hook can't be called conditionally, so a row without a need reads its own setting here, and
  // the next line ignores the result.
  const [present] = useSetting<SettingKey>(need?.setting ?? preference.setting)
  // A needed setting that is still undefined also disables the row, until its value is known.
  const disabled = need !== undefined && present !== need.value
  const labelId = `${rowId}label`
  const descriptionId = description && `${rowId}description`
  return (
    <SettingsCardRow
      label={t(label)}
      description={description && t(description)}
      settingsItem={id}
      labelId={labelId}
      descriptionId={descriptionId}
      isMuted={disabled}
      settings={[preference.setting]}
    >
      <PreferenceControl
        preference={preference}
        disabled={disabled}
        labels={{ 'aria-labelledby': labelId, 'aria-describedby': descriptionId }}
      />
    </SettingsCardRow>
  )
}

type Labels = { 'aria-labelledby': string; 'aria-describedby'?: string }
/**
 * Extract narrows the preference to one kind of control, so that `setting` and the kind's extra
 * fields have matching types.
 */
type ControlProps<Control> = { preference: Extract<DrawnPreference, Control>; disabled: boolean; labels: Labels }

/**
 * Each kind in DrawnPreference needs a case here; there is no default to catch a new one.
 */
function PreferenceControl({ preference, ...props }: ControlProps<{ control: string }>) {
  switch (preference.control) {
    case 'switch':
      return <SwitchControl preference={preference} {...props} />
    case 'number':
      return <NumberControl preference={preference} {...props} />
    case 'choice':
      return <ChoiceControl preference={preference} {...props} />
  }
}

function SwitchControl({ preference: { setting }, disabled, labels }: ControlProps<{ control: 'switch' }>) {
  const [isOn, change] = useSetting(setting)
  // The value may be undefined until the record is known, and the switch then shows as off.
  return <ToggleSwitch checked={isOn === true} disabled={disabled} onCheckedChange={change} {...labels} />
}

function NumberControl({ preference, disabled, labels }: ControlProps<{ control: 'number' }>) {
  const { t } = useI18n()
  const { setting, step, unit, reset, label } = preference
  // Serves the reset button three times: as the count in its label, as the value it restores, and
  // to disable it when nothing would change.
  const { initial } = settings[setting]
  const control = useRef<HTMLSpanElement>(null)
  // The ref must sit on the element around the buttons: for the page's sizes the hook compares its
  // bottom edge before and after the change. If that moves from 400 to 430, the page scrolls by 30
  // and the button stays under the pointer.
  const [value, change] = useSettledSetting(setting, control)
  return (
    <span ref={control} className="flex items-center gap-2">
      <NumberInput
        value={value as number | undefined}
        {...limitsOf(setting)}
        step={step}
        disabled={disabled}
        deferExternalValueWhileFocused
        onValueChange={(next) => change(next as SettingValue<typeof setting>)}
        aria-label={t(label)}
        aria-describedby={labels['aria-describedby']}
      />
      {unit && <span className="text-meta text-muted-foreground">{t(unit)}</span>}
      {reset && (
        <IconButton
          icon="restart"
          label={t(reset, { count: Number(initial) })}
          disabled={disabled || value === initial}
          onClick={() => change(initial as SettingValue<typeof setting>)}
        />
      )}
    </span>
  )
}

/** Up to this many short choices stand side by side. */
const mostSegments = 3

function ChoiceControl({ preference, disabled, labels }: ControlProps<{ control: 'choice' }>) {
  const { t } = useI18n()
  const { setting, label } = preference
  // Widened to plain strings, because the options of each setting have a type of their own and
  // could not be mapped together. The cast in `change` relies on the controls giving back only
  // values from this list.
  const options: readonly { value: string; label: Parameters<typeof t>[0]; explanation?: Parameters<typeof t>[0] }[] = preference.options
  const [value, changeTo] = useSetting<SettingKey>(setting)
  const change = (next: string) => changeTo(next as SettingValue<SettingKey>)
  // An unknown value becomes the empty string, for which labelOf finds no label unless an option
  // has that value.
  const shown = typeof value === 'string' ? value : ''
  // Three options still stand side by side; a fourth turns the control into a dropdown, which
  // shows no explanations.
  if (options.length <= mostSegments) {
    return (
      <SettingsSegmentedControl
        aria-label={t(label)}
        value={shown}
        options={options.map((option) => ({
          value: option.value,
          label: t(option.label),
          disabled,
          tooltip: option.explanation && t(option.explanation),
        }))}
        onChange={change}
      />
    )
  }
  const labelOf = (one: string) => {
    const option = options.find((other) => other.value === one)
    return option ? t(option.label) : ''
  }
  // The select may report something other than a string, such as null for no selection, and that
  // must not be saved.
  return (
    <Select value={shown} disabled={disabled} onValueChange={(next) => typeof next === 'string' && change(next)}>
      <SelectTrigger {...labels}>
        <SelectValue>{labelOf(shown)}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        {options.map((option) => (
          <SelectItem key={option.value} value={option.value}>
            {t(option.label)}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
