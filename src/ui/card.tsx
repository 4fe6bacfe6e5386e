/*
 * Four building blocks of a card, each a plain `div` marked with a `data-slot`. `className` is
 * taken out of the props and merged after a part's own classes, so a caller's class wins over the
 * one it conflicts with. The remaining props are spread last and can replace even `data-slot`.
 */
import type { ComponentProps } from 'react'
import { mergeClassNames } from './class-names'

export function Card({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="card"
      className={mergeClassNames(
        'mv-surface-elevated flex flex-col gap-3 rounded-xl border border-border bg-card p-4 text-card-foreground',
        className,
      )}
      {...props}
    />
  )
}

/** What carries `data-slot="card-action"` inside it stands at the end of the row. */
export function CardHeader({ className, ...props }: ComponentProps<'div'>) {
  // The second column exists only while some descendant is a `card-action`, but the placing
  // classes reach direct children alone. An action wrapped in another element would open the
  // column without standing in it.
  return (
    <div
      data-slot="card-header"
      className={mergeClassNames(
        'grid auto-rows-min items-start gap-1 has-data-[slot=card-action]:grid-cols-[1fr_auto]',
        '*:data-[slot=card-action]:col-start-2 *:data-[slot=card-action]:row-span-2 *:data-[slot=card-action]:row-start-1',
        className,
      )}
      {...props}
    />
  )
}

export function CardTitle({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="card-title" className={mergeClassNames('text-ui-header font-semibold', className)} {...props} />
}

export function CardContent({ className, ...props }: ComponentProps<'div'>) {
  // Without classes of its own there is nothing to merge.
  return <div data-slot="card-content" className={className} {...props} />
}
