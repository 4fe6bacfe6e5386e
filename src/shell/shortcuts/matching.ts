import { isTextEntryTarget } from '../../ui/text-entry'
import { normalizeShortcutKey, parseShortcutBinding, type ShortcutChord } from './binding'
import { eventKeyForShortcut } from './event-keys'
import { isApplePlatform, keysOfModifier, primaryModifierKeys } from './platform-keys'

/** What of a key event decides whether it is a shortcut. */
export type ShortcutKeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'> & {
  target?: EventTarget | null
}

function parseSingleChord(binding: string): ShortcutChord | null {
  const chords = parseShortcutBinding(binding)
  return chords?.length === 1 ? (chords[0] ?? null) : null
}

/** Whether a key press is the one chord of a binding. */
export function matchesShortcut(event: ShortcutKeyPress, binding: string): boolean {
  const chord = parseSingleChord(binding)
  return chord !== null && matchesChord(event, chord)
}

export function matchesChord(event: ShortcutKeyPress, chord: ShortcutChord): boolean {
  return hasModifiers(event, chord) && hasMeta(event, chord) && normalizeShortcutKey(eventKeyForShortcut(event)) === chord.key
}

/** Whether a key press comes with the modifiers of a one-chord binding, while the binding's own key, if any, is held down. */
export function matchesShortcutModifiers(event: ShortcutKeyPress, binding: string, heldKeys: ReadonlySet<string>): boolean {
  const chord = parseSingleChord(binding)
  if (!chord || !hasModifiers(event, chord)) return false
  if (event.metaKey && !chord.modifiers.has('mod')) return false
  return isKeyHeld(chord, heldKeys)
}

/** Whether all keys of a one-chord binding are down. `heldKeys` are the names that events report, in lower case. */
export function isBindingHeld(binding: string, heldKeys: ReadonlySet<string>): boolean {
  const chord = parseSingleChord(binding)
  if (!chord) return false
  const isHeld = (key: string) => heldKeys.has(key)
  return [...chord.modifiers].every((modifier) => keysOfModifier(modifier).some(isHeld)) && isKeyHeld(chord, heldKeys)
}

function isKeyHeld({ key }: ShortcutChord, heldKeys: ReadonlySet<string>): boolean {
  return key === '' || [...heldKeys].some((held) => normalizeShortcutKey(held) === key)
}

/** Apple's text fields move and delete by Control and these letters: whoever presses them there means no shortcut. */
function isEditingKey({ key, altKey, shiftKey, ctrlKey, metaKey, target }: ShortcutKeyPress): boolean {
  const isPlainControl = ctrlKey && !metaKey && !altKey && !shiftKey
  return isPlainControl && /^[abdefhknoptvy]$/i.test(key) && isApplePlatform() && !!target && isTextEntryTarget(target)
}

/** Everything but Meta, which the two ways of matching judge differently. */
function hasModifiers(event: ShortcutKeyPress, { modifiers }: ShortcutChord): boolean {
  if (event.shiftKey !== modifiers.has('shift') || event.altKey !== modifiers.has('alt')) return false
  if (modifiers.has('mod') && !event.metaKey && !event.ctrlKey) return false
  const primaryKeys = isEditingKey(event) ? ['meta'] : primaryModifierKeys()
  const isPrimaryPressed = primaryKeys.some((key) => (key === 'meta' ? event.metaKey : event.ctrlKey))
  if (modifiers.has('mod') && !isPrimaryPressed) return false
  if (modifiers.has('ctrl')) return event.ctrlKey
  return !event.ctrlKey || (modifiers.has('mod') && primaryKeys.includes('control'))
}

function hasMeta(event: ShortcutKeyPress, { modifiers }: ShortcutChord): boolean {
  if (!isApplePlatform()) return event.metaKey === modifiers.has('super')
  return !modifiers.has('super') && (!event.metaKey || modifiers.has('mod'))
}
