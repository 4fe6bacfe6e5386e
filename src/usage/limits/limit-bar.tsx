/*
 * Shows one limit as a name, a value, a bar and the time of its reset. The texts come from the
 * hooks in limit-texts, the colour from usageLevel.
 */
import type { ReactNode } from 'react'
import type { ProviderLimit } from '../../contract/usage'
import { useLimitName, useLimitReset, useLimitValue } from './limit-texts'
import { usageLevel } from './usage-level'

/**
 * The colour follows what is used even when the bar shows the rest: at 95 percent used, that bar
 * is 5 percent wide but coloured for 95.
 */
const colors = { safe: 'bg-success', warn: 'bg-warning', critical: 'bg-error' }

type LimitBarProps = { limit: ProviderLimit; showsRest: boolean; control?: ReactNode }

/** One limit: how much of it is gone, and when it begins anew. */
export function LimitBar({ limit, showsRest, control }: LimitBarProps) {
  const name = useLimitName(limit)
  const value = useLimitValue(limit, showsRest)
  const reset = useLimitReset(limit)
  const { usedPercent } = limit
  // Providers may report more than 100: 120 used gives a full bar, or an empty one for the rest.
  // Null leaves the bar out.
  const shown = usedPercent === null ? null : Math.min(100, Math.max(0, showsRest ? 100 - usedPercent : usedPercent))
  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-center gap-1">
        <span className="grow">{name}</span>
        <span className="text-muted-foreground tabular-nums">{value}</span>
        {control}
      </div>
      {shown !== null && (
        <div
          role="progressbar"
          aria-label={name}
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={Math.round(shown)}
          aria-valuetext={value}
          className="h-1.5 overflow-hidden rounded-full bg-active"
        >
          <div className={`h-full rounded-full ${colors[usageLevel(usedPercent)]}`} style={{ width: `${shown}%` }} />
        </div>
      )}
      {reset && <span className="text-meta text-muted-foreground">{reset}</span>}
    </div>
  )
}
