/*
 * Shortens a token count for display; zero, negative, infinite and NaN counts are written as 0.
 */
import { formatNumber } from './format-number'

/** "950", "1.2K", "200K", "1M". */
export function formatTokenCount(count: number): string {
  return formatNumber(count > 0 && count < Infinity ? count : 0, { notation: 'compact', maximumFractionDigits: 1 })
}
