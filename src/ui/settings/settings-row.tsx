/*
 * Two layouts for one setting: a label with its explanation, and the control that the caller
 * passes as `children`. Both take the same props and draw their heading with the same Label, so a
 * setting can move from one layout to the other with little change. Neither knows the value of the
 * setting; that is between the caller and the control.
 */
import type { ReactNode } from 'react'
import { mergeClassNames } from '../class-names'
import { SettingsInfoTooltip } from './settings-info-tooltip'

/**
 * What both layouts understand. Each adds one option of its own to it.
 */
type SettingsFieldProps = {
  label?: ReactNode
  description?: ReactNode
  info?: ReactNode
  /** The control. */
  children?: ReactNode
  /** What the search of the settings knows it by: "page.name". */
  settingsItem?: string
  className?: string
  /**
   * For the box around the control, while `className` is for the whole setting.
   */
  controlClassName?: string
}

/** A setting with its control below the label. */
export function SettingsField(props: SettingsFieldProps & { descriptionPlacement?: 'before' | 'after' }) {
  // With 'before' the description stands between label and control, with 'after' below the
  // control.
  const { label, description, info, descriptionPlacement = 'before', children, settingsItem, className, controlClassName } = props
  // Built once, since it can go in either of two places; without a description both stay empty.
  const explanation = description && <div className="text-meta text-muted-foreground">{description}</div>
  return (
    <div data-settings-item={settingsItem} className={mergeClassNames('flex flex-col gap-1.5', className)}>
      <div className="flex flex-col gap-0.5">
        <Label info={info}>{label}</Label>
        {descriptionPlacement === 'before' && explanation}
      </div>
      <div className={mergeClassNames('flex max-w-96 items-center gap-2', controlClassName)}>{children}</div>
      {descriptionPlacement === 'after' && explanation}
    </div>
  )
}

/** A setting with its control beside the label, or below it where the page is narrow. The page must be a size container. */
export function SettingsRow(props: SettingsFieldProps & { alignEnd?: boolean }) {
  // `alignEnd` moves the control to the far end only in the wide layout. In the narrow one the
  // control begins at the start, below the label.
  const { label, description, info, children, settingsItem, className, controlClassName, alignEnd = true } = props
  return (
    <div
      data-settings-item={settingsItem}
      className={mergeClassNames('flex flex-col gap-2 @xl:min-h-8 @xl:flex-row @xl:items-center @xl:gap-[2rem]', className)}
    >
      <div className="flex min-w-0 flex-col gap-0.5 @xl:w-[14rem] @xl:shrink-0">
        <Label info={info} isCut>
          {label}
        </Label>
        {description && <div className="text-meta text-muted-foreground">{description}</div>}
      </div>
      <div className={mergeClassNames('flex min-w-0 grow flex-wrap items-center gap-2', alignEnd && '@xl:justify-end', controlClassName)}>
        {children}
      </div>
    </div>
  )
}

/**
 * With `isCut` a long label ends in an ellipsis instead of wrapping, as the label column of a row
 * has a fixed width. The info button stands outside the cut text, so it stays visible.
 */
function Label({ info, isCut, children }: { info?: ReactNode; isCut?: boolean; children?: ReactNode }) {
  return (
    <div className="flex min-h-5 min-w-0 items-center gap-1.5">
      <span className={mergeClassNames('typography-settings-field-label text-ui font-medium', isCut && 'truncate')}>{children}</span>
      {info && <SettingsInfoTooltip>{info}</SettingsInfoTooltip>}
    </div>
  )
}
