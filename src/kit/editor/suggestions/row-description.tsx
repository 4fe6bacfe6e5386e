import { useRef } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useUIStore } from '../../../shell/ui-store'
import { RowTooltip } from '../../../ui/popups/row-tooltip'
import { useTextOverflow } from '../../../ui/text/use-text-overflow'

/** Fills the row behind a name. What doesn't fit there shows beside the row while that is selected. */
export function RowDescription({ description, isSelected }: { description: string | undefined; isSelected: boolean }) {
  const ref = useRef<HTMLSpanElement>(null)
  const isMobile = useUIStore((state) => state.isMobile)
  const isActive = isSelected && !isMobile
  const overflow = useTextOverflow(ref, description, isActive)
  // Beside its name, whatever its own direction.
  const alignment = useI18n().direction === 'rtl' ? 'text-right' : 'text-left'
  return (
    <span ref={ref} dir="auto" className={`min-w-0 flex-1 truncate text-muted-foreground ${alignment}`}>
      {description}
      {isActive && overflow > 0 && (
        <RowTooltip inside={ref} delay={200} className="whitespace-pre-wrap">
          <bdi>{description}</bdi>
        </RowTooltip>
      )}
    </span>
  )
}
