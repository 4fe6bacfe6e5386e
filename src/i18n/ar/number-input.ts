/*
 * Arabic spoken labels for the two buttons that step a number down and up.
 */
import type { Dictionary } from '../translate'

export const numberInput: Dictionary = {
  'numberInput.actions.decreaseAria': 'تقليل',
  'numberInput.actions.increaseAria': 'زيادة',
}
