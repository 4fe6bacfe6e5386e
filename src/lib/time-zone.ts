/**
 * For writing times. A zone may be misspelt in somebody's file, or newer than the list that a browser has: then it is the browser's own, and
 * `note` says so behind the time.
 */
export function usableZone(timezone: string | undefined): { timeZone: string | undefined; note: string } {
  try {
    new Intl.DateTimeFormat('en', { timeZone: timezone })
    return { timeZone: timezone, note: '' }
  } catch {
    const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
    return { timeZone, note: ` (${timeZone})` }
  }
}
