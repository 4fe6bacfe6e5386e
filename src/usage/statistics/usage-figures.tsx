/*
 * Lays out labelled values as a grid of cells in a description list. `Figures` draws the list, and
 * each `Figure` adds a term with its value and an optional note.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../../ui/class-names'

/** Figures side by side: two, or as many as the class says where there is room. */
export function Figures({ className, children }: { className: string; children: ReactNode }) {
  // The lines between cells are the list's own background, seen through the one-pixel gaps; cells
  // need a background of their own for this.
  return <dl className={mergeClassNames('grid grid-cols-2 gap-px overflow-hidden rounded-lg border bg-border', className)}>{children}</dl>
}

type FigureProps = { label: string; value: string; isUnknown?: boolean; children?: ReactNode }

export function Figure({ label, value, isUnknown = false, children }: FigureProps) {
  const { t } = useI18n()
  // An unknown value replaces whatever note the caller passed, and the text also labels the value
  // for screen readers.
  const note = isUnknown ? t('usageStats.unknown') : children
  return (
    <div className="flex min-w-0 flex-col bg-background px-4 py-3">
      <dt className="text-meta text-muted-foreground">{label}</dt>
      <dd className="text-title font-medium tabular-nums">
        {isUnknown ? (
          <span aria-label={t('usageStats.unknown')} role="img">
            {value}
          </span>
        ) : (
          value
        )}
      </dd>
      {note && <dd className="truncate text-meta text-faint-foreground tabular-nums">{note}</dd>}
    </div>
  )
}
