import type { ComponentProps } from 'react'
import { mergeClassNames } from './class-names'

type InputProps = ComponentProps<'input'> & { inputSize?: 'default' | 'compact' }

/** Names, paths and branches are typed here, so the browser neither corrects nor completes unless it is asked to. */
export function Input({ inputSize = 'default', className, ...props }: InputProps) {
  return (
    <input
      data-slot="input"
      spellCheck={false}
      autoComplete="off"
      autoCorrect="off"
      autoCapitalize="off"
      className={mergeClassNames(
        'mv-surface-elevated mv-raised mv-field w-full min-w-0 rounded-md border border-border bg-elevated px-2.5',
        'text-ui text-foreground',
        // On dark cards an empty field has nothing but its border to be seen by.
        'hover:border-border-strong focus-visible:border-focus aria-invalid:border-error dark:border-border-strong',
        'disabled:pointer-events-none disabled:opacity-50',
        inputSize === 'compact' ? 'h-7' : 'h-8',
        'pointer-coarse:h-touch',
        className,
      )}
      {...props}
    />
  )
}
