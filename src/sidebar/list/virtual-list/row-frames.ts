// Each mounted row lies in a frame that says which row it is and where it stands.

/** Menus and dialogs of rows send their events through the list, too: they lie in no row. */
export function rowKeyOf(target: EventTarget): string | null {
  return (target as Element).closest<HTMLElement>('[data-sidebar-row-key]')?.dataset.sidebarRowKey ?? null
}

export function findRowFrame(scrollElement: HTMLElement, rowKey: string | null): HTMLElement | null {
  return rowKey === null ? null : scrollElement.querySelector<HTMLElement>(`[data-sidebar-row-key="${CSS.escape(rowKey)}"]`)
}

/** Scrolls as little as needed, and keeps the row clear of the header that sticks above it. Answers the row, if it is mounted. */
export function revealRow(scrollElement: HTMLElement, rowKey: string): HTMLElement | null {
  const frame = findRowFrame(scrollElement, rowKey)
  if (!frame) return null
  const start = Number(frame.dataset.sidebarVirtualStart)
  const header = scrollElement.querySelector<HTMLElement>('[data-sidebar-stuck]')
  // Not with the gap below it: the header above the row's own would stick, and the row seem to be in another project.
  const covered =
    !header || frame.querySelector('[data-sidebar-sticky-header]') ? 0 : header.offsetHeight - (parseFloat(header.style.paddingBottom) || 0)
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

const marksOfRows = [
  'id',
  'data-index',
  'data-sidebar-row-key',
  'data-sidebar-stuck',
  'data-session-row',
  'data-session-row-main',
  'data-row-main',
]
const markedElements = marksOfRows.map((name) => `[${name}]`).join()

/** For a frame that is out of the list: it still looks like the row, and is nothing to those who look for rows. */
export function makeGhost(frame: HTMLElement): HTMLElement {
  for (const element of [frame, ...frame.querySelectorAll(markedElements)]) {
    for (const name of marksOfRows) element.removeAttribute(name)
  }
  frame.dataset.sidebarGhost = 'true'
  return Object.assign(frame, { inert: true, ariaHidden: 'true' })
}

export const copyRowFrame = (frame: HTMLElement) => makeGhost(frame.cloneNode(true) as HTMLElement)
