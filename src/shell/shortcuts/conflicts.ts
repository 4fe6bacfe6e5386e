import { findShortcutAction, getShortcutBinding, listShortcutActions, type ShortcutAction, type ShortcutOverrides } from './actions'
import { chordText, isUnassignedShortcut, normalizeShortcutBinding, parseShortcutBinding, type ShortcutChord } from './binding'
import { isApplePlatform } from './platform-keys'

/**
 * Opening and closing tabs and windows, and going from one to the next: browsers act on these with the primary modifier, also
 * together with Shift, and the page never hears of it.
 */
const browserKeys = new Set(['n', 't', 'w', 'q', 'tab', 'pageup', 'pagedown'])

export function isBrowserReservedBinding(binding: string): boolean {
  const chords = parseShortcutBinding(binding) ?? []
  return chords.some(({ modifiers, key }) => modifiers.has('mod') && !modifiers.has('alt') && browserKeys.has(key))
}

/** Copying, undoing, saving and the like, and moving in a text. */
const editingKeys = /^([acfnopqrstvwxyz]|arrow(left|right|up|down)|backspace|delete|enter|escape|tab|home|end|pageup|pagedown)$/

/** Keys that no program could do without. A system-wide shortcut would take them from all. */
export function isNeededEverywhere(binding: string): boolean {
  return (parseShortcutBinding(binding) ?? []).some(({ modifiers, key }) => {
    const [held, ...more] = [...modifiers].filter((modifier) => modifier !== 'shift')
    if (more.length > 0 || held === 'super') return false
    // On Apple keyboards Alt writes characters.
    if (held === 'alt') return key === 'tab' || (isApplePlatform() && key.length === 1)
    return held === undefined ? !/^f\d+$/.test(key) : editingKeys.test(key)
  })
}

export type ShortcutConflict = {
  action: ShortcutAction
  /**
   * internal: these keys can never run the action, because of themselves or of one whose keys are fixed.
   * prefix: one binding is only the beginning of the other, so one of the two would never run.
   * exact: both have the same keys.
   * contextual-prefix: the keys meet those of an action that works in another place, so both can stay.
   */
  kind: 'internal' | 'prefix' | 'exact' | 'contextual-prefix'
}

/** What speaks against a new binding for an action. */
export function findShortcutConflicts(actionId: string, binding: string, overrides: ShortcutOverrides): ShortcutConflict[] {
  const action = findShortcutAction(actionId)
  if (!action || isUnassignedShortcut(binding)) return []
  const chords = parseShortcutBinding(binding)
  if (!chords || !canRun(action, chords)) return [{ action, kind: 'internal' }]

  return listShortcutActions().flatMap((other): ShortcutConflict[] => {
    const otherChords = parseShortcutBinding(getShortcutBinding(other.id, overrides))
    const overlap = other.id !== action.id && otherChords && findOverlap(chords, otherChords)
    return overlap ? [{ action: other, kind: judge(overlap, action, other) }] : []
  })
}

/** Escape always leads out of something, also out of a half-typed shortcut. */
function canRun({ prefixStyle }: ShortcutAction, chords: ShortcutChord[]): boolean {
  return prefixStyle ? chords.length === 1 : chords.every(({ key }) => key !== '' && key !== 'escape')
}

function findOverlap(chords: ShortcutChord[], others: ShortcutChord[]): 'exact' | 'prefix' | null {
  const keys = chords.map(pressedKeys)
  const otherKeys = others.map(pressedKeys)
  if (keys.join(' ') === otherKeys.join(' ')) return 'exact'
  const isBeginning = keys[0] === otherKeys[0] && keys.length !== otherKeys.length
  return isBeginning || takesDigitOf(chords, others) || takesDigitOf(others, chords) ? 'prefix' : null
}

/** Control and the primary modifier are one key on most systems. */
function pressedKeys(chord: ShortcutChord): string {
  const text = chordText(chord)
  return isApplePlatform() ? text : normalizeShortcutBinding(text.replace('ctrl', 'mod'))
}

/** Modifiers alone take every digit with them. */
function takesDigitOf([prefix]: ShortcutChord[], [chord]: ShortcutChord[]): boolean {
  if (!prefix || !chord || prefix.key !== '' || !/^\d$/.test(chord.key)) return false
  return pressedKeys(prefix) === pressedKeys({ ...chord, key: '' })
}

function judge(overlap: 'exact' | 'prefix', action: ShortcutAction, other: ShortcutAction): ShortcutConflict['kind'] {
  const isElsewhere = worksInFile(action) !== worksInFile(other)
  if (isElsewhere && (overlap === 'prefix' || !other.customizable)) return 'contextual-prefix'
  return other.customizable ? overlap : 'internal'
}

function worksInFile({ category }: ShortcutAction): boolean {
  return category === 'navigation'
}
