type SelectionRoot = ShadowRoot & { getSelection?: () => Selection | null }

/** Whether somebody is selecting text of a diff inside. Browsers tell it in three different ways. */
export function holdsSelection(element: HTMLElement | null): boolean {
  for (const { shadowRoot } of element?.querySelectorAll('diffs-container') ?? []) {
    const selection = (shadowRoot as SelectionRoot | null)?.getSelection?.() ?? document.getSelection()
    if (!selection || !shadowRoot) continue
    const range = selection.getComposedRanges?.({ shadowRoots: [shadowRoot] })[0]
    const isEmpty = range ? range.startContainer === range.endContainer && range.startOffset === range.endOffset : selection.isCollapsed
    if (!isEmpty && shadowRoot.contains(range?.startContainer ?? selection.anchorNode)) return true
  }
  return false
}
