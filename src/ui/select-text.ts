import type { FocusEvent } from 'react'

/** The window lost the focus while they had it, and gives it back to them. */
const awaitingWindow = new WeakSet<HTMLInputElement>()

/** For `onFocus`: whoever types next means another text. */
export function selectText({ currentTarget: field }: FocusEvent<HTMLInputElement>): void {
  field.addEventListener('blur', () => document.activeElement === field && awaitingWindow.add(field), { once: true })
  // Whoever has only looked something up in another window goes on with what they were writing.
  if (awaitingWindow.delete(field)) return
  field.select()
  // At the end of the press that has led here, Safari would put the cursor in between. Later presses may.
  const stay = (event: Event) => event.preventDefault()
  field.addEventListener('mouseup', stay, { once: true })
  field.addEventListener('mousedown', () => field.removeEventListener('mouseup', stay), { once: true })
}
