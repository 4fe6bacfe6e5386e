/** Scrolls as little as needed, and keeps the row clear of the header that sticks above it. Answers the row, if it is mounted. */
export function revealRow(scrollElement: HTMLElement, rowKey: string): HTMLElement | null {
  const frame = scrollElement.querySelector<HTMLElement>(`[data-sidebar-row-key="${CSS.escape(rowKey)}"]`)
  if (!frame) return null
  const start = Number(frame.dataset.sidebarVirtualStart)
  const header = scrollElement.querySelector<HTMLElement>('[data-sidebar-stuck]')
  const covered = frame.querySelector('[data-sidebar-sticky-header]') ? 0 : (header?.offsetHeight ?? 0)
  // With room for one more row: the lower edge fades.
  const lowest = start + 2 * frame.offsetHeight - scrollElement.clientHeight
  scrollElement.scrollTop = Math.min(Math.max(scrollElement.scrollTop, lowest), start - covered)
  return frame
}

export function focusRow(scrollElement: HTMLElement, rowKey: string): void {
  const frame = revealRow(scrollElement, rowKey)
  const main = frame?.querySelector<HTMLElement>('[data-session-row-main], [data-row-main]') ?? frame?.querySelector('button')
  main?.focus({ preventScroll: true })
}
