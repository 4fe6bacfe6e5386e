import type { ReactNode } from 'react'
import { SettingsRadio } from '../../ui/settings/settings-choice-row'
import { SettingsCardRow } from '../preferences/preference-section'

type ChoiceRowProps = {
  name: string
  description?: ReactNode
  isChosen: boolean
  /** It can't be chosen now. One that is chosen already still shows as such. */
  isDisabled?: boolean
  onChoose: () => void
  /** Below it, over the whole width. */
  footer?: ReactNode
  /** At its end. */
  children?: ReactNode
}

/** One of several choices that have something to say or to set up. Stands in a `radiogroup`. */
export function ChoiceRow({ name, description, isChosen, isDisabled = false, onChoose, footer, children }: ChoiceRowProps) {
  return (
    <SettingsCardRow
      label={(
        <label className="flex items-center gap-2.5">
          <SettingsRadio ariaLabel={name} checked={isChosen} disabled={isDisabled && !isChosen} onChange={onChoose} />
          <bdi>{name}</bdi>
        </label>
      )}
      description={description && <span className="block ps-6 wrap-anywhere">{description}</span>}
      footer={footer}
    >
      {children}
    </SettingsCardRow>
  )
}
