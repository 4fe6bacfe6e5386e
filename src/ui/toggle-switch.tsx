import { Switch as BaseSwitch } from '@base-ui/react/switch'
import type { Ref } from 'react'
import { mergeClassNames, type WithClassName } from './class-names'
import { Icon } from './icons/icon'

type ToggleSwitchProps = WithClassName<BaseSwitch.Root.Props> & {
  ref?: Ref<HTMLElement>
  /** What was switched is still being done. Pass `disabled` too while it must not be switched again. */
  loading?: boolean
}

export function ToggleSwitch({ loading = false, className, ...props }: ToggleSwitchProps) {
  return (
    <BaseSwitch.Root
      data-slot="switch"
      aria-busy={loading || undefined}
      className={mergeClassNames(
        'mv-touch-target inline-flex h-5 w-9 shrink-0 items-center rounded-full p-0.5 transition-colors',
        'bg-border hover:bg-border-strong data-checked:bg-primary data-checked:hover:bg-primary-hover data-checked:active:bg-primary-active',
        'data-disabled:pointer-events-none data-disabled:opacity-50',
        // Where the system chooses the colours, the areas of switch and knob are the page's own.
        'forced-colors:outline forced-colors:-outline-offset-1',
        className,
      )}
      {...props}
    >
      <BaseSwitch.Thumb
        className={mergeClassNames(
          'grid size-4 place-items-center rounded-full bg-muted-foreground transition-transform ease-out forced-colors:border-8',
          'data-checked:translate-x-4 data-checked:bg-primary-foreground rtl:data-checked:-translate-x-4',
          loading && 'bg-warning text-warning-foreground data-checked:bg-warning',
        )}
      >
        {loading && <Icon name="loader" className="size-3 animate-spin" />}
      </BaseSwitch.Thumb>
    </BaseSwitch.Root>
  )
}
