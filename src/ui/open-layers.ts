/** Finds what lies open above the page: keys that are pressed in it are for it. */
export const openLayers = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]'

const closedLayers = `:is(${openLayers}, [data-slot="select-content"])[data-closed]`

/** What has closed, and still has the focus while it fades out. */
export function findClosedLayer(): Element | null {
  return document.activeElement?.closest(closedLayers) ?? null
}

/**
 * Whether what has closed has yet to give the focus back, which it does once it has faded out. Until then menus and lists keep it,
 * and dialogs leave it to the page.
 */
export function isFocusOnItsWay(): boolean {
  const { activeElement, body } = document
  if (activeElement === body) return document.querySelector('[data-slot="dialog-content"][data-closed]') !== null
  return findClosedLayer() !== null
}
