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

/** Of a diff only the words are copied: its markup would bring the colours of the window into a mail. */
export function copyWords(event: ClipboardEvent): void {
  const words = readSelection(event.currentTarget as Element) && String(document.getSelection())
  if (!words || !event.clipboardData) return
  event.preventDefault()
  event.clipboardData.setData('text/plain', words)
}

/** Whether somebody is selecting text of a diff inside. */
export function holdsSelection(element: HTMLElement | null): boolean {
  return [...(element?.querySelectorAll('diffs-container') ?? [])].some((diff) => readSelection(diff) !== null)
}
