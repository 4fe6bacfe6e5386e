/** For a search field that may come late: what lies over its page by then keeps the focus. The next letters replace older words. */
export function focusInFront(field: HTMLInputElement | null): void {
  const layerOf = (element: Element | null | undefined) => element?.closest('[role="dialog"]') ?? null
  const active = layerOf(document.activeElement)
  if (!field || (active && active !== layerOf(field))) return
  field.focus()
  field.select()
}
