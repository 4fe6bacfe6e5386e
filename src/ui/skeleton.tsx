import type { ComponentProps } from 'react'
import { mergeClassNames } from './class-names'

/** Holds the place of what is still loading; give it the size of that. */
export function Skeleton({ className, ...props }: ComponentProps<'div'>) {
  const classes = mergeClassNames('h-4 animate-pulse rounded-md bg-active', className)
  return <div data-slot="skeleton" aria-hidden="true" className={classes} {...props} />
}
