/** "11 s", "2 min 5 s", "1 h 3 min". */
export function formatElapsed(milliseconds: number): string {
  const seconds = Math.round(Math.max(0, milliseconds) / 1000)
  // Minutes start again at 60 while hours go on: 3,780,000 ms are 3780 s, so 1 h and 63 % 60 = 3
  // min.
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60]
  if (hours > 0) return `${hours} h ${minutes} min`
  return minutes > 0 ? `${minutes} min ${seconds % 60} s` : `${seconds} s`
}

/** For what is measured: "120 ms", "1.2 s", "2 min 5 s". */
export function formatMeasured(milliseconds: number): string {
  // Negated, so that NaN ends here too.
  if (!(milliseconds > 0 && milliseconds < Infinity)) return '0 s'
  if (milliseconds < 1000) return `${Math.ceil(milliseconds)} ms`
  // 59,950 ms would round to "60 s"; from there on it is "1 min 0 s".
  return milliseconds < 59_950 ? `${Math.round(milliseconds / 100) / 10} s` : formatElapsed(milliseconds)
}
