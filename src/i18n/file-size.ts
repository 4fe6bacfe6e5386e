/*
 * Turns a number of bytes into a short text by dividing by 1024 and filling the translated pattern
 * of the unit reached.
 */
import { formatNumber } from './format-number'
import { translateNow } from './translate-now'

const units = ['common.size.bytes', 'common.size.kilobytes', 'common.size.megabytes', 'common.size.gigabytes'] as const

/** "512 B", "1.5 KB", "24 MB". Empty for what is no size. */
export function formatFileSize(bytes: number | null | undefined): string {
  if (typeof bytes !== 'number' || !Number.isFinite(bytes) || bytes < 0) return ''
  let size = bytes
  let unit = 0
  // The rounded size decides: 1023.7 KB would read "1024 KB", so it moves on and becomes "1.0 MB".
  for (; Math.round(size) >= 1024 && unit < units.length - 1; unit++) size /= 1024
  // From 9.95 on, one decimal would round to "10.0", so the decimal ends there.
  const digits = unit > 0 && size < 9.95 ? 1 : 0
  const number = formatNumber(size, { minimumFractionDigits: digits, maximumFractionDigits: digits, useGrouping: false })
  return translateNow(units[unit]!, { size: number })
}
