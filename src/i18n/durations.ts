/*
 * Turns a number of milliseconds into a short translated text, in whole seconds for elapsed time
 * and in finer steps for measurements. Both functions choose a key by the size of the value and
 * hand the numbers to translateNow, so the units come from the texts behind the keys.
 * formatMeasured handles what lies below a minute itself and leaves longer times and unusable
 * values to formatElapsed, so the two have to agree where one takes over from the other.
 */
import { formatNumber } from './format-number'
import { translateNow } from './translate-now'

/** "11 s", "2 min 5 s", "1 h 3 min". */
export function formatElapsed(milliseconds: number): string {
  // Rounding comes before the split into units, so 59,600 ms becomes 60 s and then "1 min 0 s",
  // never "60 s". A negative time counts as 0.
  const seconds = Math.round(Math.max(0, milliseconds) / 1000)
  // Minutes are what remains after the full hours: 3780 s are 63 minutes, which gives 1 hour and
  // 63 % 60 = 3 minutes.
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60]
  // From one hour on the seconds are dropped, not rounded into the minutes: 3659 s reads "1 h 0
  // min".
  if (hours > 0) return translateNow('common.duration.hours', { hours, minutes })
  // Here hours is 0, so minutes holds the whole count up to 59. 125 s gives 2 minutes and 125 % 60
  // = 5 seconds.
  if (minutes > 0) return translateNow('common.duration.minutes', { minutes, seconds: seconds % 60 })
  // Zero ends up here too, and so does anything that rounds to it: 400 ms reads "0 s".
  return translateNow('common.duration.seconds', { seconds })
}

/** For what is measured: "120 ms", "1.2 s", "2 min 5 s". */
export function formatMeasured(milliseconds: number): string {
  // The condition is negated so that NaN is caught as well, for which both comparisons are false.
  // Zero, negative and infinite values take the same way out, and all of them read "0 s".
  if (!(milliseconds > 0 && milliseconds < Infinity)) return formatElapsed(0)
  // Rounding up keeps a time above zero from reading "0 ms": 0.2 becomes 1.
  if (milliseconds < 1000) return translateNow('common.duration.milliseconds', { milliseconds: Math.ceil(milliseconds) })
  // From 59,950 ms on, one decimal would round up to "60 s". So 59,949 still reads "59.9 s" below,
  // while 59,950 goes to formatElapsed, which rounds it to 60 s and says "1 min 0 s".
  if (milliseconds >= 59_950) return formatElapsed(milliseconds)
  // This shares its key with formatElapsed but passes a number that is already formatted: 1234 ms
  // becomes 1.2. One decimal is the most, not the least, so 2000 ms gives 2.
  return translateNow('common.duration.seconds', { seconds: formatNumber(milliseconds / 1000, { maximumFractionDigits: 1 }) })
}
