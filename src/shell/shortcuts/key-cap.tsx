/*
 * Draws a key label as a styled kbd element; the caller's classes are merged in last, and its
 * other props, children included, are passed on.
 */
import type { ComponentProps } from 'react'
import { mergeClassNames } from '../../ui/class-names'

/** Keys of the keyboard, drawn as one. */
export function KeyCap({ className, ...props }: ComponentProps<'kbd'>) {
  return (
    <kbd
      className={mergeClassNames(
        'inline-flex h-5 min-w-5 items-center justify-center rounded-sm border border-border bg-elevated',
        'px-1.5 font-sans text-micro whitespace-nowrap text-muted-foreground',
        className,
      )}
      {...props}
    />
  )
}
