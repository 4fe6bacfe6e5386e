/** For a search field that may come late: what lies over its page by then keeps the focus. The next letters replace older words. */
export function focusInFront(field: HTMLInputElement | null): void {
  const { activeElement, body } = document
  const layerOf = (element: Element | null | undefined) => element?.closest('[role="dialog"]') ?? null
  const own = layerOf(field)
  // A dialog stays in front also when what had the focus in it has gone.
  const hasNoFocus = activeElement === body && !own
  const front = hasNoFocus ? document.querySelector('[data-slot="dialog-content"]:not([data-closed])') : layerOf(activeElement)
  if (!field || (front && front !== own)) return
  field.focus()
  field.select()
}
