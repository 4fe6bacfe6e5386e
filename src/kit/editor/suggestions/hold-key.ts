import { isHardwareKey } from '../../../runtime/platform'
import { isImeComposing } from '../../../ui/ime-composing'
import { keepKeysAhead } from '../../../ui/keys-ahead'

/**
 * For Enter and Tab while a list may still change the text, such as the Enter that sends it. With all that is typed behind it the
 * key waits until the answered function is called with true. Null: this one need not wait.
 */
export function holdKey(event: KeyboardEvent): ReturnType<typeof keepKeysAhead> | null {
  if (!/^(Enter|Tab)$/.test(event.key) || event.shiftKey || isImeComposing(event) || !isHardwareKey(event)) return null
  event.preventDefault()
  event.stopPropagation()
  return keepKeysAhead(() => {}, { isField: true, first: event })
}
