/*
 * Gives the tabs of the debug panel their grid of labelled figures and a short form for durations.
 */
import type { ReactNode } from 'react'

export function StatTile({ label, value }: { label: string; value: ReactNode }) {
  return (
    <div className="min-w-0 rounded-md bg-muted px-2.5 py-1.5">
      <dt className="truncate text-meta text-muted-foreground">{label}</dt>
      <dd className="truncate font-medium tabular-nums">{value}</dd>
    </div>
  )
}

export function StatTiles({ children }: { children: ReactNode }) {
  return <dl className="grid grid-cols-3 gap-2">{children}</dl>
}

export function formatPanelDuration(milliseconds: number): string {
  if (milliseconds < 1000) return `${Math.round(milliseconds)}ms`
  if (milliseconds < 60_000) return `${(milliseconds / 1000).toFixed(1)}s`
  // Rounds before splitting, so that the seconds stay below 60: 119,700 ms becomes 120 s and reads
  // 2m 0s.
  const seconds = Math.round(milliseconds / 1000)
  return `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}
