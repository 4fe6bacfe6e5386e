import type { ComponentProps } from 'react'
import { mergeClassNames } from './class-names'

/** The bar below the tabs of a panel: what is shown, and what can be done with it. */
export function PanelToolbar({ className, ...props }: ComponentProps<'div'>) {
  return <div className={mergeClassNames('mv-touch-buttons flex h-9 shrink-0 items-center gap-1 border-b px-2 pointer-coarse:h-12', className)} {...props} />
}
