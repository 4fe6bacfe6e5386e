import { isRightToLeft, translateNow } from '../../i18n/translate-now'
import { capitalize } from '../../lib/capitalize'
import { isUnassignedShortcut, parseShortcutBinding, type ShortcutChord, type ShortcutModifier } from './binding'
import { isApplePlatform } from './platform-keys'

const appleModifiers: [ShortcutModifier, string][] = [
  ['ctrl', '⌃'],
  ['alt', '⌥'],
  ['shift', '⇧'],
  ['mod', '⌘'],
]
const otherModifiers: [ShortcutModifier, string][] = [
  ['mod', 'ctrl'],
  ['ctrl', 'ctrl'],
  ['super', 'meta'],
  ['shift', 'shift'],
  ['alt', 'alt'],
]

/** Keyboards of several countries have other words on them. */
const namedKeys = ['ctrl', 'shift', 'escape', 'enter', 'backspace', 'delete', 'pageup', 'pagedown'] as const

const keyLabels: Record<string, string> = {
  comma: ',',
  plus: '+',
  arrowleft: '←',
  arrowright: '→',
  arrowup: '↑',
  arrowdown: '↓',
}

const appleKeyLabels: Record<string, string> = { enter: '↩', backspace: '⌫', delete: '⌦', tab: '⇥' }

/** A binding as this system writes it, "Ctrl+K T" or "⌘K T"; the fallback for an action without one. */
export function formatShortcutBinding(binding: string, fallback = ''): string {
  if (isUnassignedShortcut(binding)) return fallback
  const chords = parseShortcutBinding(binding)
  return chords ? isolate(chords.map(isApplePlatform() ? formatAppleChord : formatChord).join(' ')) : fallback
}

const appleModifierNames: [ShortcutModifier, string][] = [
  ['ctrl', 'Control'],
  ['alt', 'Option'],
  ['shift', 'Shift'],
  ['mod', 'Command'],
]

/** The keys of a shortcut in words, for screen readers: they skip most of the signs that Apple systems write. */
export function spellShortcutBinding(binding: string): string {
  if (!isApplePlatform()) return formatShortcutBinding(binding)
  const spellChord = ({ modifiers, key }: ShortcutChord) => {
    return [...appleModifierNames.filter(([modifier]) => modifiers.has(modifier)).map(([, name]) => name), formatKey(key)]
      .filter(Boolean)
      .join('+')
  }
  return (parseShortcutBinding(binding) ?? []).map(spellChord).join(' ')
}

function formatAppleChord({ modifiers, key }: ShortcutChord): string {
  const signs = appleModifiers.filter(([modifier]) => modifiers.has(modifier)).map(([, sign]) => sign)
  return signs.join('') + (appleKeyLabels[key] ?? formatKey(key))
}

function formatChord({ modifiers, key }: ShortcutChord): string {
  const names = otherModifiers.filter(([modifier]) => modifiers.has(modifier)).map(([, name]) => formatKey(name))
  return [...new Set(names), formatKey(key)].filter(Boolean).join('+')
}

function formatKey(key: string): string {
  const named = namedKeys.find((name) => name === key)
  return named ? translateNow(`common.key.${named}`) : (keyLabels[key] ?? capitalize(key))
}

/** In a text that runs from right to left the signs would change places, so there the label stands for itself. */
function isolate(label: string): string {
  return isRightToLeft() ? `\u2066${label}\u2069` : label
}
