/*
 * Lays out one line of a panel as a flex row, with an optional small icon ahead of the children; a
 * caller's classes are merged with its own.
 */
import type { ComponentProps } from 'react'
import { mergeClassNames } from '../../ui/class-names'
import { Icon, type IconName } from '../../ui/icons/icon'

export function StripRow({ icon, className, children, ...props }: ComponentProps<'div'> & { icon?: IconName }) {
  return (
    <div
      className={mergeClassNames('flex min-h-8 pointer-coarse:min-h-10 items-center gap-2 ps-3.5 pe-1.5 text-muted-foreground', className)}
      {...props}
    >
      {icon && <Icon name={icon} className="size-3.5" />}
      {children}
    </div>
  )
}
