const compact = new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 1 })

/** "950", "1.2K", "200K", "1M": as the makers of models write it. */
export function formatTokenCount(count: number): string {
  return compact.format(count > 0 && count < Infinity ? count : 0)
}
