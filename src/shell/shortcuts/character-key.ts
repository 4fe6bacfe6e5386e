import { isImeComposing } from '../../ui/ime-composing'
import { isApplePlatform } from './platform-keys'

/** Not for commands. AltGr, which Windows reports as Control with Alt, and Option on a Mac write further characters, such as "@". */
export function writesCharacter(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = event
  const isCommand = (ctrlKey || metaKey || (altKey && !isApplePlatform())) && !event.getModifierState('AltGraph')
  return [...key].length === 1 && !isCommand && !event.defaultPrevented && !isImeComposing(event)
}
