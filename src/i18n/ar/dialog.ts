/*
 * Arabic labels for the cancel and close buttons that dialogs have in common.
 */
import type { Dictionary } from '../translate'

export const dialog: Dictionary = {
  'dialog.common.actions.cancel': 'إلغاء',
  'dialog.common.actions.close': 'إغلاق',
}
