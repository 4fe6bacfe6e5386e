import type { FocusEvent } from 'react'

/** For `onFocus`: whoever types next means another text. */
export function selectText({ currentTarget: field }: FocusEvent<HTMLInputElement>): void {
  field.select()
  // At the end of the press that has led here, Safari would put the cursor in between. Later presses may.
  const stay = (event: Event) => event.preventDefault()
  field.addEventListener('mouseup', stay, { once: true })
  field.addEventListener('mousedown', () => field.removeEventListener('mouseup', stay), { once: true })
}
