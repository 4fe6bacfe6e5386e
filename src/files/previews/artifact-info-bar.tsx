/*
 * Lays out short facts in one line of text with dots between them, and optional actions at the
 * end. Without facts or actions nothing is drawn, not even the border.
 */
import { Fragment, type ReactNode } from 'react'
import { mergeClassNames } from '../../ui/class-names'

type ArtifactInfoBarProps = {
  /** Short texts. Empty ones are left out. */
  items: readonly ReactNode[]
  actions?: ReactNode
  className?: string
}

/** What there is to know about a file, above its preview. */
export function ArtifactInfoBar({ items, actions, className }: ArtifactInfoBarProps) {
  // Compared one by one instead of by truthiness, so that the number 0 is still shown. Filtering
  // first also keeps dots from standing beside a gap.
  const shown = items.filter((item) => item !== null && item !== undefined && item !== false && item !== '')
  if (shown.length === 0 && !actions) return null
  return (
    <div className={mergeClassNames('flex min-h-9 shrink-0 items-center gap-2 border-b py-1 ps-3 pe-2', className)}>
      <p className="min-w-0 flex-1 text-meta wrap-anywhere text-muted-foreground">
        {shown.map((item, index) => (
          <Fragment key={index}>
            {index > 0 && ' · '}
            <bdi>{item}</bdi>
          </Fragment>
        ))}
      </p>
      {actions && <div className="flex shrink-0 items-center gap-1">{actions}</div>}
    </div>
  )
}
