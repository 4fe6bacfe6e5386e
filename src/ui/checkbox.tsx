import { Checkbox as BaseCheckbox } from '@base-ui/react/checkbox'
import { memo } from 'react'
import { mergeClassNames } from './class-names'
import { Icon } from './icons/icon'

type CheckboxProps = {
  checked: boolean
  onChange: (checked: boolean) => void
  disabled?: boolean
  /** Some of what it stands for is chosen, some not. */
  indeterminate?: boolean
  ariaLabel?: string
  /** -1 where the keyboard gets at it some other way. */
  tabIndex?: number
  className?: string
  iconClassName?: string
}

export const Checkbox = memo(function Checkbox(props: CheckboxProps) {
  const { checked, onChange, disabled = false, indeterminate = false, ariaLabel, tabIndex, className, iconClassName } = props
  const isActive = checked || indeterminate
  return (
    // A row that toggles on click must not undo what a click on its box has just done.
    <span
      className="contents"
      onClick={(event) => event.stopPropagation()}
      // With Shift the browser would select the text up to here.
      onMouseDown={(event) => event.shiftKey && event.preventDefault()}
    >
      <BaseCheckbox.Root
        checked={checked}
        onCheckedChange={(next) => onChange(Boolean(next))}
        disabled={disabled}
        indeterminate={indeterminate}
        aria-label={ariaLabel}
        // An undefined value would take away the one that it has by itself.
        {...(tabIndex !== undefined && { tabIndex })}
        className={mergeClassNames(
          'mv-touch-target grid size-3.5 shrink-0 place-items-center rounded-sm border',
          isActive
            ? 'border-transparent bg-primary text-primary-foreground hover:bg-primary-hover active:bg-primary-active'
            : 'border-muted-foreground/50 bg-elevated text-foreground hover:border-muted-foreground active:bg-active',
          'data-disabled:pointer-events-none data-disabled:opacity-50',
          className,
        )}
      >
        {/* The library's own indicator asks the browser about animations, of which it has none. Lists have hundreds of these. */}
        <span className={mergeClassNames('grid', !isActive && 'invisible', iconClassName)}>
          <Icon name={indeterminate ? 'subtract' : 'check'} className="size-[10px]" />
        </span>
      </BaseCheckbox.Root>
    </span>
  )
})
