import type { ComponentProps } from 'react'
import { mergeClassNames } from './class-names'

type PanelToolbarProps = ComponentProps<'div'> & {
  /** With large text it may take several rows. */
  canWrap?: boolean
}

/** The bar below the tabs of a panel: what is shown, and what can be done with it. */
export function PanelToolbar({ canWrap = false, className, ...props }: PanelToolbarProps) {
  const height = canWrap ? 'min-h-9 flex-wrap pointer-coarse:min-h-12' : 'h-9 pointer-coarse:h-12'
  return (
    <div className={mergeClassNames('mv-touch-buttons flex shrink-0 items-center gap-1 border-b px-2', height, className)} {...props} />
  )
}
