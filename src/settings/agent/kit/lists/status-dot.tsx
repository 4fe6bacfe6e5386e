import type { StatusTone } from '../../../../ui/badges'
import { mergeClassNames } from '../../../../ui/class-names'

const colors: Record<StatusTone, string> = {
  success: 'bg-success',
  error: 'bg-error',
  warning: 'bg-warning',
  info: 'bg-info',
  neutral: 'bg-border-strong',
}

/** What a badge says at length, where there is only room for a dot. */
export function StatusDot({ tone, label }: { tone: StatusTone; label: string }) {
  return <span role="img" aria-label={label} title={label} className={mergeClassNames('size-1.5 shrink-0 rounded-full', colors[tone])} />
}
