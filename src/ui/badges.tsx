/*
 * Draws two kinds of small label that share one shape: a status in the colours of its tone, and a
 * plain bordered chip.
 */
import type { ComponentProps } from 'react'
import { mergeClassNames } from './class-names'

/**
 * Neither shrinking nor wrapping, a label keeps its full text on one line in a narrow row.
 */
const shape = 'inline-flex h-5 shrink-0 items-center rounded-sm px-1.5 text-micro font-medium whitespace-nowrap'

const tones = {
  success: 'bg-success-background text-success',
  warning: 'bg-warning-background text-warning',
  error: 'bg-error-background text-error',
  info: 'bg-info-background text-info',
  neutral: 'bg-active text-muted-foreground',
}

/**
 * Follows the keys of `tones`, so a new entry there is at once a valid tone.
 */
export type StatusTone = keyof typeof tones

/** One or two words on how something stands. */
export function StatusBadge({ tone = 'neutral', className, ...props }: ComponentProps<'span'> & { tone?: StatusTone }) {
  // The remaining properties come last and can replace `data-slot`; `className` is taken out
  // before and merged instead.
  return <span data-slot="status-badge" className={mergeClassNames(shape, tones[tone], className)} {...props} />
}

/** Where something belongs, such as the project a setting comes from. */
export function ScopeChip({ className, ...props }: ComponentProps<'span'>) {
  const classes = mergeClassNames(shape, 'border border-border text-muted-foreground', className)
  return <span data-slot="scope-chip" className={classes} {...props} />
}
