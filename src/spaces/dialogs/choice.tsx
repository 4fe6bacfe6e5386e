import type { ReactNode } from 'react'
import { mergeClassNames } from '../../ui/class-names'

type ChoiceProps = {
  group: string
  label: string
  info?: string
  isWarning?: boolean
  isChosen: boolean
  isDisabled?: boolean
  onChoose(): void
  children?: ReactNode
}

/** One of a few ways. What belongs to it stands below it while it is chosen. */
export function Choice({ group, label, info, isWarning, isChosen, isDisabled, onChoose, children }: ChoiceProps) {
  return (
    <div className={mergeClassNames('flex flex-col gap-2', isDisabled && 'opacity-60')}>
      <label className="flex items-start gap-2 pointer-coarse:py-2">
        <input
          type="radio"
          name={group}
          // With a light color WebKitGTK fills the others, too.
          className="mt-0.5 size-3.5 shrink-0 checked:accent-primary"
          checked={isChosen}
          disabled={isDisabled}
          onChange={onChoose}
        />
        <span className="flex min-w-0 flex-col">
          {label}
          {info && (
            <span className={mergeClassNames('text-meta', isWarning && isChosen ? 'text-warning' : 'text-muted-foreground')}>{info}</span>
          )}
        </span>
      </label>
      {isChosen && children && <div className="ps-5.5">{children}</div>}
    </div>
  )
}
