import { type ReactNode, type RefObject, useEffect, useState } from 'react'
import { mergeClassNames } from '../class-names'
import { useLateModule } from '../late-module'
import { latePopups } from './late-library'

type RowTooltipProps = {
  /** The row, or something in it. */
  inside: RefObject<Element | null>
  delay: number
  className?: string
  children: ReactNode
}

/**
 * Tells more beside the selected row of a list. Draw it while that row is selected: it waits, so passing by opens nothing. On the
 * small screens of touch devices it would lie over the rows to choose from.
 */
export function RowTooltip({ inside, delay, className, children }: RowTooltipProps) {
  const [row, setRow] = useState<Element | null>(null)
  useEffect(() => {
    const timer = setTimeout(() => setRow(inside.current?.closest('[role="option"], [role^="menuitem"]') ?? null), delay)
    return () => clearTimeout(timer)
  }, [inside, delay])
  const BaseTooltip = useLateModule(latePopups, true)?.Tooltip
  if (!row || !BaseTooltip) return null
  return (
    // Escape is for the list.
    <BaseTooltip.Root open disableHoverablePopup onOpenChange={(_, details) => details.allowPropagation()}>
      <BaseTooltip.Portal>
        <BaseTooltip.Positioner
          anchor={row}
          side="inline-end"
          align="start"
          sideOffset={8}
          collisionPadding={8}
          className="pointer-events-none z-70"
        >
          <BaseTooltip.Popup
            data-slot="row-tooltip"
            className={mergeClassNames(
              'mv-glass-tooltip max-w-72 rounded-md px-2.5 py-1.5 text-meta text-foreground shadow-popup pointer-coarse:hidden',
              className,
            )}
          >
            {children}
          </BaseTooltip.Popup>
        </BaseTooltip.Positioner>
      </BaseTooltip.Portal>
    </BaseTooltip.Root>
  )
}
