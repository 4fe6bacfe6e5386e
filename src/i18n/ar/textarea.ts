/*
 * Arabic spoken label for the handle that changes the height of a text field.
 */
import type { Dictionary } from '../translate'

export const textarea: Dictionary = {
  'textarea.resizeHandleAria': 'تغيير ارتفاع الحقل',
}
