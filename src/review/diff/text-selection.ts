type SelectionRoot = ShadowRoot & { getSelection?: () => Selection | null }

/** What is selected in a diff. Browsers tell it in three different ways. */
export function readSelection({ shadowRoot }: Element): Range | null {
  const selection = (shadowRoot as SelectionRoot | null)?.getSelection?.() ?? document.getSelection()
  if (!selection || !shadowRoot) return null
  const composed = selection.getComposedRanges?.({ shadowRoots: [shadowRoot] })[0]
  const found = composed ?? (selection.rangeCount > 0 ? selection.getRangeAt(0) : null)
  if (!found || found.collapsed || !shadowRoot.contains(found.startContainer) || !shadowRoot.contains(found.endContainer)) return null
  const range = new Range()
  range.setStart(found.startContainer, found.startOffset)
  range.setEnd(found.endContainer, found.endOffset)
  return range
}

/** Whether somebody is selecting text of a diff inside. */
export function holdsSelection(element: HTMLElement | null): boolean {
  return [...(element?.querySelectorAll('diffs-container') ?? [])].some((diff) => readSelection(diff) !== null)
}
