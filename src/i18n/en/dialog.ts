export const dialog = {
  'dialog.common.actions.cancel': 'Cancel',
  'dialog.common.actions.close': 'Close',
} as const
