import type { FocusEvent } from 'react'

/** The window lost the focus while they had it, and gives it back to them. */
const awaitingWindow = new WeakSet<HTMLInputElement>()

/** Where a press begins just now, which may lead the focus there. */
let pressed: EventTarget | null = null
globalThis.window?.addEventListener(
  'mousedown',
  ({ button, target }) => {
    if (button !== 0) return
    pressed = target
    setTimeout(() => (pressed = null))
  },
  { capture: true },
)

/** Whoever draws the mouse over a part of selected text wants to mark that part. Browsers would drag all of it away. */
function beginAnew({ button, shiftKey, currentTarget }: MouseEvent): void {
  if (button !== 0 || shiftKey || !(currentTarget instanceof HTMLInputElement)) return
  // A field without it keeps its selection in Chromium.
  currentTarget.focus({ preventScroll: true })
  currentTarget.setSelectionRange(currentTarget.selectionStart, currentTarget.selectionStart)
}

/** For `onFocus`: whoever types next means another text. */
export function selectText({ currentTarget: field }: FocusEvent<HTMLInputElement>): void {
  field.addEventListener('blur', () => document.activeElement === field && awaitingWindow.add(field), { once: true })
  field.addEventListener('mousedown', beginAnew)
  // Whoever has only looked something up in another window goes on with what they were writing.
  if (awaitingWindow.delete(field)) return
  if (pressed !== field) return field.select()
  const end = () => field.selectionStart === field.selectionEnd && field.select()
  field.addEventListener('click', end, { once: true })
  field.addEventListener('mousedown', () => field.removeEventListener('click', end), { once: true })
}

/** Selects what a field shows after this key, and before the next: whoever types on means another text. */
export const selectLater = (field: HTMLInputElement) => queueMicrotask(() => document.activeElement === field && field.select())
