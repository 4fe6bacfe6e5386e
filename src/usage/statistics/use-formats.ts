/*
 * Supplies the formatters that the statistics share, built once for each locale because creating
 * Intl formats is costly. Callers pick one by kind, or use the one that takes a metric and chooses
 * for them.
 */
import { useMemo } from 'react'
import { createNumberFormat } from '../../i18n/format-number'
import { useI18n } from '../../i18n/i18n-provider'
import type { UsageMetric } from './figures'

/** How figures are written in the language of the interface. What nobody knows is a dash. */
export function useFormats() {
  const { locale } = useI18n()
  return useMemo(() => {
    // Null is handled here, so each formatter built with it accepts unknown values without a check
    // by the caller.
    const make = (options: Intl.NumberFormatOptions) => {
      const format = createNumberFormat(locale, options)
      return (value: number | null) => (value === null ? '—' : format.format(value))
    }
    const day = new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric', year: 'numeric' })
    const cents = make({ style: 'currency', currency: 'USD' })
    // Two significant digits keep tiny costs readable: 0.00347 becomes 0.0035, where cents would
    // show 0.00. An exact zero still goes to cents.
    const fractions = make({ style: 'currency', currency: 'USD', maximumSignificantDigits: 2 })
    const integer = make({ maximumFractionDigits: 0 })
    const compact = make({ notation: 'compact', maximumFractionDigits: 1 })
    // Less than a cent must not look like nothing.
    const cost = (value: number | null) => (value !== null && value > 0 && value < 0.01 ? fractions : cents)(value)
    // Needs an entry for each metric, since the lookup below calls what it finds.
    const byMetric = { tokens: compact, cost, steps: integer }
    return {
      integer,
      compact,
      cost,
      decimal: make({ maximumFractionDigits: 1 }),
      percent: make({ style: 'percent', maximumFractionDigits: 1 }),
      metric: (value: number | null, metric: UsageMetric) => byMetric[metric](value),
      day: (date: Date) => day.format(date),
    }
  }, [locale])
}
