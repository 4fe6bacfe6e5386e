/*
 * Settings that are switched or chosen by a click on their whole row, and the radio circle as a
 * control of its own. Clicks and the keys Space and Enter lead to one function per row, which
 * looks at `disabled` before it calls the owner. The state stays with the owner: the components
 * only draw what they are given. The box or circle inside a row is inert, so a press on it counts
 * once, as a press on the row.
 */
import { useId, type KeyboardEvent, type ReactNode } from 'react'
import { Checkbox } from '../checkbox'
import { mergeClassNames } from '../class-names'
import { SettingsInfoTooltip } from './settings-info-tooltip'

// In these rows a click anywhere counts, so the row's button is what the keyboard and assistive technology meet;
// the box or circle in it only shows the state.

/** Under a finger the rows grow into the gaps between them. */
const rowClasses = 'rounded-sm outline-offset-4 pointer-coarse:-my-1.5 pointer-coarse:py-3'

type SettingsCheckboxRowProps = {
  checked: boolean
  onChange: (checked: boolean) => void
  label?: ReactNode
  /**
   * Also read out with the row's button, through `aria-describedby`.
   */
  description?: ReactNode
  disabled?: boolean
  /** The name of the setting where the label alone does not tell. */
  ariaLabel?: string
  /** What the search of the settings knows it by: "page.name". */
  settingsItem?: string
  className?: string
  /**
   * Stands beside the row's button but inside the clickable area, so a click in it also toggles
   * the setting unless it stops the event.
   */
  labelAccessory?: ReactNode
  /**
   * The tooltip's button stops its own click, so opening the explanation leaves the setting as it
   * is.
   */
  info?: ReactNode
  /** What belongs to the setting and is no part of the row, below it. */
  footer?: ReactNode
}

/**
 * The click handler lies on the outer area, which takes in the description, while the key handler
 * lies on the inner button alone. Keys pressed on the accessory or the tooltip therefore don't
 * toggle the row. The footer lies outside both.
 */
export function SettingsCheckboxRow(props: SettingsCheckboxRowProps) {
  const { checked, onChange, label, description, disabled = false, ariaLabel, settingsItem, className, labelAccessory, info, footer } = props
  // Ties the description to the button. The button refers to it only if there is a description.
  const descriptionId = useId()
  const toggle = () => {
    // `aria-disabled` on a `div` blocks nothing by itself, so the check has to be here. The owner
    // gets the wanted state: a checked row reports `false`.
    if (!disabled) onChange(!checked)
  }
  return (
    <div data-settings-item={settingsItem} className={mergeClassNames('flex flex-col gap-2', className)}>
      <div
        className={mergeClassNames(rowClasses, 'flex flex-col outline-focus has-[[aria-pressed]:focus-visible]:outline-2')}
        onClick={toggle}
      >
        <div className="flex min-h-5 items-start gap-1.5">
          <div
            role="button"
            tabIndex={disabled ? -1 : 0}
            aria-pressed={checked}
            aria-disabled={disabled || undefined}
            aria-label={ariaLabel}
            aria-describedby={description ? descriptionId : undefined}
            className={mergeClassNames('flex min-w-0 gap-[0.625rem] outline-none', description ? 'items-start' : 'items-center')}
            onKeyDown={onPressKey(toggle)}
          >
            <span inert className={description ? 'mt-[0.1875rem]' : undefined}>
              <Checkbox checked={checked} onChange={onChange} disabled={disabled} ariaLabel={ariaLabel} />
            </span>
            <span className={mergeClassNames('text-ui', disabled && 'opacity-60')}>{label}</span>
          </div>
          {labelAccessory}
          {info && <SettingsInfoTooltip>{info}</SettingsInfoTooltip>}
        </div>
        {description && (
          <div id={descriptionId} className="ps-[1.5rem] text-meta text-muted-foreground">
            {description}
          </div>
        )}
      </div>
      {footer && <div className="ps-[1.5rem]">{footer}</div>}
    </div>
  )
}

type SettingsRadioRowProps = {
  selected: boolean
  onSelect: () => void
  label?: ReactNode
  description?: ReactNode
  ariaLabel?: string
  disabled?: boolean
  className?: string
}

/**
 * Here the whole row is the button, with the description inside it. Only `onSelect` is reported,
 * since a click can't take a choice back; the owner deselects the other rows by what it passes as
 * `selected`.
 */
export function SettingsRadioRow({ selected, onSelect, label, description, ariaLabel, disabled = false, className }: SettingsRadioRowProps) {
  const select = () => {
    // A row that is already selected reports again, so `onSelect` should bear being called twice.
    if (!disabled) onSelect()
  }
  return (
    <div
      role="button"
      tabIndex={disabled ? -1 : 0}
      aria-pressed={selected}
      aria-disabled={disabled || undefined}
      aria-label={ariaLabel}
      className={mergeClassNames(rowClasses, 'flex items-start gap-[0.625rem]', disabled && 'cursor-not-allowed opacity-60', className)}
      onClick={select}
      onKeyDown={onPressKey(select)}
    >
      <span inert className="mt-[0.1875rem]">
        <SettingsRadio checked={selected} onChange={onSelect} ariaLabel={ariaLabel} />
      </span>
      <span className="flex min-w-0 flex-col">
        <span className="typography-settings-field-label text-ui font-normal">{label}</span>
        {description && <span className="text-meta text-muted-foreground">{description}</span>}
      </span>
    </div>
  )
}

type SettingsRadioProps = {
  checked: boolean
  /** Called when this one is chosen. Only choosing another one takes that back. */
  onChange: () => void
  disabled?: boolean
  ariaLabel?: string
  className?: string
  /**
   * Goes to the dot inside the circle, while `className` goes to the circle.
   */
  iconClassName?: string
}

/**
 * Works alone as a real button or, as in SettingsRadioRow, as an inert picture of the state. The
 * dot is hidden rather than removed while unchecked.
 */
export function SettingsRadio({ checked, onChange, disabled = false, ariaLabel, className, iconClassName }: SettingsRadioProps) {
  const choose = () => {
    // Unlike the row, the circle stays silent when it is already checked.
    if (!disabled && !checked) onChange()
  }
  return (
    <button
      type="button"
      role="radio"
      aria-checked={checked}
      aria-label={ariaLabel}
      disabled={disabled}
      className={mergeClassNames(
        'mv-touch-target grid size-3.5 shrink-0 place-items-center rounded-full border',
        'border-muted-foreground/50 bg-elevated hover:border-muted-foreground disabled:opacity-50',
        checked && 'border-primary bg-primary hover:border-primary',
        className,
      )}
      onClick={(event) => {
        event.preventDefault()
        // A clickable parent would otherwise take the same click as its own.
        event.stopPropagation()
        choose()
      }}
      onKeyDown={onPressKey(choose)}
    >
      <span className={mergeClassNames('size-1.5 rounded-full bg-primary-foreground', !checked && 'invisible', iconClassName)} />
    </button>
  )
}

/**
 * Makes a key handler that acts on Space and Enter, as a native button would. A `div` with the
 * role of a button gets no click from these keys.
 */
function onPressKey(act: () => void) {
  return (event: KeyboardEvent) => {
    if (event.key !== ' ' && event.key !== 'Enter') return
    // Otherwise Space would scroll the page, and Enter on the real button of SettingsRadio would
    // cause a click on top of this call.
    event.preventDefault()
    act()
  }
}
