/**
 * Texts that dialogs have in common. The one for hasChanged says that nothing was done yet, so it
 * fits only where the action was held back.
 */
export const dialog = {
  'dialog.common.actions.cancel': 'Cancel',
  'dialog.common.actions.close': 'Close',
  'dialog.common.hasChanged': 'Something has changed meanwhile, so nothing was done yet. Look again.',
} as const
