import type { ReactNode } from 'react'
import { mergeClassNames } from '../../../../ui/class-names'
import { SettingsCardRow } from '../../../../kit/settings/settings-card'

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
      isMuted={isDisabled && !isChosen}
      label={
        <label className="flex items-center gap-2.5">
          <Radio name={name} isChosen={isChosen} isDisabled={isDisabled && !isChosen} onChoose={onChoose} />
          <bdi>{name}</bdi>
        </label>
      }
      description={description && <span className="block ps-6 wrap-anywhere">{description}</span>}
      footer={footer}
    >
      {children}
    </SettingsCardRow>
  )
}

type RadioProps = { name: string; isChosen: boolean; isDisabled: boolean; onChoose: () => void }

function Radio({ name, isChosen, isDisabled, onChoose }: RadioProps) {
  return (
    <button
      type="button"
      role="radio"
      aria-checked={isChosen}
      aria-label={name}
      disabled={isDisabled}
      className={mergeClassNames(
        'mv-touch-target grid size-3.5 shrink-0 place-items-center rounded-full border',
        'border-muted-foreground/50 bg-elevated enabled:hover:border-muted-foreground disabled:opacity-50',
        isChosen && 'border-primary bg-primary hover:border-primary',
      )}
      onClick={() => !isChosen && onChoose()}
    >
      <span className={mergeClassNames('size-1.5 rounded-full bg-primary-foreground', !isChosen && 'invisible')} />
    </button>
  )
}
