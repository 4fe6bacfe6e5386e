import { isImeComposing } from '../../ui/ime-composing'
import type { ShortcutAction } from './actions'
import { chordText, normalizeShortcutKey, type ShortcutModifier } from './binding'
import { eventKeyForShortcut, isModifierKey } from './event-keys'
import { isApplePlatform } from './platform-keys'

// What somebody presses to choose new keys for an action, press by press.

export type ShortcutRecording = {
  /** As a binding has them, in the order in which they were pressed. */
  chords: readonly string[]
  /** The modifiers that are down and wait for a key. */
  held: string
  /** No second chord is waited for. */
  isSettled: boolean
}

export const emptyRecording: ShortcutRecording = { chords: [], held: '', isSettled: false }

/** Without modifiers these lead on from where the keys are pressed, so they are recorded only for an action that has them. */
const leadingOn = new Set(['tab', 'enter', 'escape'])

type KeyPress = Pick<KeyboardEvent, 'type' | 'key' | 'code' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'repeat'> & {
  isComposing?: boolean
  keyCode: number
  getModifierState?: (name: string) => boolean
}

/** The recording after a key went down or up. The same one is answered for a key that has no place in a shortcut. */
export function recordKey(recording: ShortcutRecording, event: KeyPress, action: ShortcutAction): ShortcutRecording {
  // What is typed with AltGr is a character, though Control and Alt seem to be down.
  if (event.repeat || isImeComposing(event) || event.getModifierState?.('AltGraph')) return recording
  const { chords, isSettled } = recording
  const modifiers = readModifiers(event)
  const held = chordText({ modifiers, key: '' })

  if (event.type === 'keyup') {
    if (!recording.held) return recording
    // These modifiers take a digit with them later. They are chosen once they are let go; Shift alone would take "!" and the like.
    const isChosen = action.prefixStyle && isModifierKey(event) && recording.held !== 'shift'
    return isChosen ? { chords: [recording.held], held: '', isSettled: true } : { ...recording, held }
  }
  if (isModifierKey(event)) return { ...recording, held }
  const key = normalizeShortcutKey(eventKeyForShortcut(event))
  if (key === 'backspace' && held === '') {
    return chords.length > 0 ? { chords: chords.slice(0, -1), held: '', isSettled: false } : recording
  }
  if (['dead', 'process', 'unidentified'].includes(key)) return recording

  const chord = chordText({ modifiers, key })
  const isTyping = held === '' || held === 'shift'
  // The system knows no keys that are pressed one after the other.
  const hasOneChord = action.prefixStyle === true || action.category === 'desktop'
  const mayBeSecond = chords.length === 1 && !hasOneChord && (isTyping ? !leadingOn.has(key) : !isSettled)
  if (mayBeSecond) return { chords: [...chords, chord], held: '', isSettled: true }
  // A letter alone would no longer be typed anywhere.
  const mayBeFirst = !isTyping || /^f\d+$/.test(key) || (chords.length === 0 && chord === action.defaultBinding)
  return mayBeFirst ? { chords: [chord], held: '', isSettled: hasOneChord } : recording
}

function readModifiers({ ctrlKey, metaKey, shiftKey, altKey }: KeyPress): Set<ShortcutModifier> {
  const isApple = isApplePlatform()
  const down: [ShortcutModifier, boolean][] = [
    ['mod', isApple ? metaKey : ctrlKey],
    ['ctrl', isApple && ctrlKey],
    ['shift', shiftKey],
    ['alt', altKey],
    ['super', !isApple && metaKey],
  ]
  return new Set(down.filter(([, isDown]) => isDown).map(([name]) => name))
}
