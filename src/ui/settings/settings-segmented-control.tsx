/*
 * Draws a row of buttons of which the one that matches `value` looks pressed. A click hands the
 * option's value to `onChange`, and the pressed look moves only when the owner passes the new
 * `value`. Each option may be disabled and may have a tooltip, which works even while it is
 * disabled.
 */
import type { ReactNode } from 'react'
import { Button } from '../button'
import { mergeClassNames } from '../class-names'
import { Tooltip, TooltipContent, TooltipTrigger } from '../popups/tooltip'

/**
 * `value` also serves as the React key, so it must be unique among the options.
 */
type Option<Value extends string> = { value: Value; label: ReactNode; disabled?: boolean; tooltip?: ReactNode }

type SettingsSegmentedControlProps<Value extends string> = {
  value: Value
  options: readonly Option<Value>[]
  /**
   * Called for a click on the chosen option too, with the value it already has.
   */
  onChange: (value: Value) => void
  className?: string
  'aria-label'?: string
}

/** A few choices side by side, one of them taken. */
export function SettingsSegmentedControl<Value extends string>(props: SettingsSegmentedControlProps<Value>) {
  // If `value` matches no option, no button is pressed.
  const { value, options, onChange, className, 'aria-label': ariaLabel } = props
  return (
    <div
      role="group"
      aria-label={ariaLabel}
      className={mergeClassNames('mv-recessed inline-flex w-fit flex-wrap gap-0.5 rounded-md bg-active p-0.5', className)}
    >
      {options.map((option) => (
        <Segment key={option.value} option={option} isChosen={option.value === value} onChoose={() => onChange(option.value)} />
      ))}
    </div>
  )
}

/**
 * Plain `string` is enough here: the segment never hands the value back, as `onChoose` already
 * carries it with its exact type.
 */
type SegmentProps = { option: Option<string>; isChosen: boolean; onChoose: () => void }

function Segment({ option: { label, disabled, tooltip }, isChosen, onChoose }: SegmentProps) {
  // Made up front, because it is answered alone, used as the tooltip's trigger or wrapped in a
  // focusable `span`.
  const button = (
    <Button
      variant="ghost"
      size="sm"
      type="button"
      aria-pressed={isChosen}
      disabled={disabled}
      className={mergeClassNames(
        'h-6 rounded-sm px-2.5 pointer-coarse:h-10',
        isChosen && 'mv-raised bg-background text-foreground shadow-thumb hover:bg-background',
        isChosen && 'dark:bg-elevated dark:ring-1 dark:ring-border dark:hover:bg-elevated',
      )}
      onClick={onChoose}
    >
      {label}
    </Button>
  )
  if (!tooltip) return button
  return (
    <Tooltip>
      {/* A disabled button gets neither pointer nor focus; what lies around it does. */}
      <TooltipTrigger asChild>
        {disabled ? (
          <span tabIndex={0} className="inline-flex rounded-sm">
            {button}
          </span>
        ) : (
          button
        )}
      </TooltipTrigger>
      <TooltipContent side="top" sideOffset={6} className="max-w-80">
        {tooltip}
      </TooltipContent>
    </Tooltip>
  )
}
