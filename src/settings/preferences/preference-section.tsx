/*
 * Turns a table of preferences into a card of rows. `PreferenceCard` drops the rows that aren't
 * offered at the moment and takes the 'own' ones from the page; the others go through
 * `PreferenceRow`, which works out whether the row is disabled, and `PreferenceControl`, which
 * picks the control by kind. The controls read and write their setting themselves through
 * `useSetting`, so no values are passed down. Card and row can also be used without a table, with
 * any content.
 */
import { type ReactNode, useId } from 'react'
import type { SettingKey, SettingValue } from '../../contract/settings'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../../ui/class-names'
import { NumberInput } from '../../ui/number-input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { ToggleSwitch } from '../../ui/toggle-switch'
import type { Preference, PreferenceSection } from './preference'
import { useHasFailedToSave, useSetting } from './setting-values'

type SettingsCardProps = { title?: ReactNode; description?: ReactNode; settingsItem?: string; headerEnd?: ReactNode; children: ReactNode }

/** A section of a settings page: its title, and its rows in one frame with hairlines between them. */
export function SettingsCard({ title, description, settingsItem, headerEnd, children }: SettingsCardProps) {
  // The header depends on title and `headerEnd` alone: a description without either of them isn't
  // shown.
  return (
    <section data-settings-item={settingsItem} className="flex flex-col gap-2.5 pt-7 first:pt-0">
      {(title || headerEnd) && (
        <header className="flex items-end gap-4 px-0.5">
          <div className="flex min-w-0 grow flex-col gap-0.5">
            <h2 className="text-ui font-semibold">{title}</h2>
            {description && <p className="text-meta text-muted-foreground">{description}</p>}
          </div>
          {headerEnd}
        </header>
      )}
      <div className="divide-y divide-border rounded-lg border border-border bg-elevated">{children}</div>
    </section>
  )
}

type SettingsCardRowProps = {
  label: ReactNode
  description?: ReactNode
  settingsItem?: string
  /** For the control's `aria-labelledby` and `aria-describedby`. */
  labelId?: string
  /**
   * Give this only together with a description. Without one there is no element with the id, and
   * the control's `aria-describedby` would point to nothing.
   */
  descriptionId?: string
  /**
   * Dims label and description, but doesn't touch the control: the caller has to disable that
   * itself.
   */
  isMuted?: boolean
  /** What the row changes. While the server doesn't have it, the row says so. */
  settings?: readonly SettingKey[]
  /** Below label and control, over the whole width. */
  footer?: ReactNode
  children?: ReactNode
}

/** The control stands beside its label, or below it where there is no room for both. */
export function SettingsCardRow(props: SettingsCardRowProps) {
  const { label, description, settingsItem, labelId, descriptionId, isMuted = false, settings, footer, children } = props
  return (
    <div data-settings-item={settingsItem} className="flex flex-col gap-3 px-3.5 py-2.5">
      <div className="flex min-h-7 flex-wrap items-center justify-end gap-x-6 gap-y-2 pointer-coarse:min-h-touch">
        <div className={mergeClassNames('flex min-w-0 flex-[1_1_14rem] flex-col gap-0.5', isMuted && 'opacity-60')}>
          <span id={labelId} className="text-ui font-medium">{label}</span>
          {description && <span id={descriptionId} className="text-meta text-muted-foreground">{description}</span>}
        </div>
        {children}
      </div>
      {settings && <NotSavedYet settings={settings} />}
      {footer}
    </div>
  )
}

/**
 * A component of its own because hooks can't be called conditionally: a row without `settings`
 * doesn't mount it and so doesn't ask about saving at all.
 */
function NotSavedYet({ settings }: { settings: readonly SettingKey[] }) {
  const { t } = useI18n()
  const hasFailed = useHasFailedToSave(settings)
  return hasFailed && <p className="text-meta text-error">{t('settings.common.status.notSavedYet')}</p>
}

type PreferenceCardProps = {
  section: PreferenceSection
  /** The rows that the table leaves to the page, by their ids. */
  own?: Readonly<Record<string, ReactNode>>
}

export function PreferenceCard({ section: { id, title, description, rows }, own = {} }: PreferenceCardProps) {
  const { t } = useI18n()
  // A row without a condition is offered. The condition is called anew at each rendering and not
  // remembered.
  const offered = rows.filter(({ isOffered }) => isOffered?.() ?? true)
  // No frame and no title for a section whose rows have all dropped out.
  if (offered.length === 0) return null
  // An element from `own` stands in the list as it is, so the page has to give it a React key. An
  // id that `own` lacks draws nothing.
  return (
    <SettingsCard title={t(title)} description={description && t(description)} settingsItem={id}>
      {offered.map((row) => (row.control === 'own' ? own[row.id] : <PreferenceRow key={row.id} preference={row} />))}
    </SettingsCard>
  )
}

type DrawnPreference = Exclude<Preference, { control: 'own' }>

export function PreferenceRow({ preference }: { preference: DrawnPreference }) {
  const { t } = useI18n()
  const { id, label, description, needs } = preference
  const rowId = useId()
  // A bare name is short for "must be on": 'x' becomes { setting: 'x', value: true }. The long
  // form can ask for another value.
  const need = typeof needs === 'string' ? { setting: needs, value: true } : needs
  // The hook has to run at each rendering, also where nothing is needed. It then reads the row's
  // own setting, and the result is ignored because `need` is undefined below.
  const [present] = useSetting<SettingKey>(need?.setting ?? preference.setting)
  // A needed setting that is still unset differs from the wanted value too, so it disables the
  // row.
  const disabled = need !== undefined && present !== need.value
  const labelId = `${rowId}label`
  // Stays undefined without a description, which leaves `aria-describedby` off the control.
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
type ControlProps<Control> = { preference: Extract<DrawnPreference, Control>; disabled: boolean; labels: Labels }

/**
 * The kind narrows the type of the preference for each control. There is no default, so a new kind
 * in `Preference` needs a case here to be drawn.
 */
function PreferenceControl({ preference, ...props }: ControlProps<{ control: string }>) {
  switch (preference.control) {
    case 'switch': return <SwitchControl preference={preference} {...props} />
    case 'number': return <NumberControl preference={preference} {...props} />
    case 'choice': return <ChoiceControl preference={preference} {...props} />
  }
}

function SwitchControl({ preference: { setting }, disabled, labels }: ControlProps<{ control: 'switch' }>) {
  const [isOn, change] = useSetting(setting)
  // Compared with true so that an unset value counts as off and `checked` is always a boolean.
  return <ToggleSwitch checked={isOn === true} disabled={disabled} onCheckedChange={change} {...labels} />
}

function NumberControl({ preference, disabled, labels }: ControlProps<{ control: 'number' }>) {
  const { t } = useI18n()
  const { setting, min, max, step, unit, label } = preference
  // The type of the value isn't narrowed to numbers by the table, hence the casts below. They
  // check nothing at run time; undefined means unset.
  const [value, change] = useSetting(setting)
  return (
    <span className="flex items-center gap-2">
      <NumberInput
        value={value as number | undefined}
        min={min}
        max={max}
        step={step}
        disabled={disabled}
        deferExternalValueWhileFocused
        onValueChange={(next) => change(next as SettingValue<typeof setting>)}
        aria-label={t(label)}
        aria-describedby={labels['aria-describedby']}
      />
      {unit && <span className="text-meta text-muted-foreground">{t(unit)}</span>}
    </span>
  )
}

/** So many short choices stand side by side. */
const mostSegments = 3

function ChoiceControl({ preference, disabled, labels }: ControlProps<{ control: 'choice' }>) {
  const { t } = useI18n()
  const { setting, label } = preference
  // One common type for the options of all choices, so that both forms below can go through them.
  // An explanation appears as a tooltip in the segmented form; the select leaves it out.
  const options: readonly { value: string; label: Parameters<typeof t>[0]; explanation?: Parameters<typeof t>[0] }[] = preference.options
  const [value, changeTo] = useSetting<SettingKey>(setting)
  const change = (next: string) => changeTo(next as SettingValue<SettingKey>)
  // An unset value becomes the empty string, which selects nothing unless an option has that very
  // value.
  const shown = typeof value === 'string' ? value : ''
  // Three options still stand side by side, a fourth turns the choice into a select. The segments
  // are disabled one by one, the select as a whole.
  if (options.length <= mostSegments) {
    return (
      <SettingsSegmentedControl
        aria-label={t(label)}
        value={shown}
        options={options.map((option) => ({
          value: option.value, label: t(option.label), disabled, tooltip: option.explanation && t(option.explanation),
        }))}
        onChange={change}
      />
    )
  }
  // A stored value that is no longer among the options gives an empty label instead of an error.
  const labelOf = (one: string) => {
    const option = options.find((other) => other.value === one)
    return option ? t(option.label) : ''
  }
  return (
    <Select value={shown} disabled={disabled} onValueChange={(next) => typeof next === 'string' && change(next)}>
      <SelectTrigger {...labels}><SelectValue>{labelOf(shown)}</SelectValue></SelectTrigger>
      <SelectContent>
        {options.map((option) => <SelectItem key={option.value} value={option.value}>{t(option.label)}</SelectItem>)}
      </SelectContent>
    </Select>
  )
}
