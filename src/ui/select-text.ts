import type { FocusEvent } from 'react'
import { getFocusedAtPress } from './finger-at-work'

/** For `onFocus`: whoever types next means another text. */
export function selectText({ currentTarget: field }: FocusEvent<HTMLInputElement>): void {
  field.select()
  // At the end of the press that has led here, Safari would put the cursor in between.
  const stay = (event: MouseEvent) => getFocusedAtPress() !== field && event.preventDefault()
  field.addEventListener('mouseup', stay, { once: true })
}
