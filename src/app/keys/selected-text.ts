const selectableInputs = new Set(['text', 'search', 'url', 'tel'])

/** The text selected in the field that has the focus. Passwords stay where they are. */
export function readSelectedText(): string {
  const element = globalThis.document?.activeElement
  const isText = element instanceof HTMLInputElement && selectableInputs.has(element.type)
  if (element instanceof HTMLTextAreaElement || isText) {
    return element.value.slice(element.selectionStart ?? 0, element.selectionEnd ?? 0)
  }
  return element instanceof HTMLElement && element.isContentEditable ? String(getSelection() ?? '') : ''
}
