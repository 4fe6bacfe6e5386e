/** How near a limit is. */
export function usageLevel(usedPercent: number | null): 'safe' | 'warn' | 'critical' {
  if (usedPercent === null || usedPercent < 50) return 'safe'
  return usedPercent < 80 ? 'warn' : 'critical'
}
