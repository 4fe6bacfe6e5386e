/*
 * Frames one block of the statistics: a heading with an optional note at its end, then the
 * content, with the title also naming the region for screen readers.
 */
import type { ReactNode } from 'react'

type UsageSectionProps = { title: string; aside?: ReactNode; children: ReactNode }

export function UsageSection({ title, aside, children }: UsageSectionProps) {
  return (
    <section aria-label={title} className="flex flex-col gap-2">
      <div className="flex items-baseline justify-between gap-4">
        <h2 className="shrink-0 text-ui font-semibold">{title}</h2>
        {aside && <span className="truncate text-meta text-muted-foreground tabular-nums">{aside}</span>}
      </div>
      {children}
    </section>
  )
}
