export const sidebarWidths = { least: 220, most: 480, initial: 272 }

/** `stored` is 0 as long as the user never moved the edge. */
export function effectiveSidebarWidth(stored: number): number {
  const width = Math.round(stored || sidebarWidths.initial)
  return Math.min(sidebarWidths.most, Math.max(sidebarWidths.least, width))
}
