/**
 * Holds the English label for the handle that changes a field's height.
 */
export const textarea = {
  'textarea.resizeHandleAria': 'Change the height of the field',
} as const
