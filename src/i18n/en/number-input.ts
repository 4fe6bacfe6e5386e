/**
 * Names the two step buttons of a number field for screen readers.
 */
export const numberInput = {
  'numberInput.actions.decreaseAria': 'Decrease',
  'numberInput.actions.increaseAria': 'Increase',
} as const
