/*
 * Checks encodeKey in two ways: against a reference encoder over a large grid of keys, modifiers,
 * actions and protocol flags, and against fixed strings for single cases. Both feed it plain
 * objects built by press instead of real browser events. In the grid, a mismatch counts only if
 * isOurs does not list it as intended, so a deliberate change in the encoder may need a change
 * there too.
 */
import { expect, test } from 'vitest'
import { encodeKey, type KeyInput } from './key-encoder'
import { loadReferenceEncoder, referenceKeys } from './test-reference-keys'

const plainKeys: Record<string, string> = {
  Backquote: '`~',
  Backslash: '\\|',
  BracketLeft: '[{',
  BracketRight: ']}',
  Comma: ',<',
  Equal: '=+',
  Minus: '-_',
  Period: '.>',
  Quote: `'"`,
  Semicolon: ';:',
  Slash: '/?',
  Space: '  ',
  Digit0: '0)',
  Digit1: '1!',
  Digit2: '2@',
  Digit3: '3#',
  Digit4: '4$',
  Digit5: '5%',
  Digit6: '6^',
  Digit7: '7&',
  Digit8: '8*',
  Digit9: '9(',
}
/**
 * The encoder looks up Enter by the event's key, so the keypad's Enter has to arrive under that
 * name, as it does from a browser.
 */
const namedKeys: Record<string, string> = {
  NumpadEnter: 'Enter',
  ShiftLeft: 'Shift',
  ShiftRight: 'Shift',
  ControlLeft: 'Control',
  AltLeft: 'Alt',
  MetaLeft: 'Meta',
}

/** The character without and with Shift on an American keyboard; a name for other keys. */
function charactersOf(code: string): [string, string] {
  const letter = /^Key(.)$/.exec(code)?.[1]
  if (letter) return [letter.toLowerCase(), letter]
  const digit = /^Numpad(\d)$/.exec(code)?.[1]
  const pair = plainKeys[code]
  if (pair) return [pair[0]!, pair[1]!]
  // A keypad digit gives the same character twice, so Shift changes nothing. Names are longer than
  // one character, which is how the grid tells them from text.
  const name = digit ?? namedKeys[code] ?? code
  return [name, name]
}

/**
 * The bits of mods are 1 Shift, 2 Ctrl, 4 Alt and 8 Meta, so 6 is Ctrl with Alt. Locks and AltGr
 * are off unless more, which is spread last, replaces getModifierState.
 */
function press(key: string, code: string, mods = 0, more: Partial<KeyInput> = {}): KeyInput {
  const held = { shiftKey: (mods & 1) > 0, ctrlKey: (mods & 2) > 0, altKey: (mods & 4) > 0, metaKey: (mods & 8) > 0 }
  return { key, code, ...held, repeat: false, isComposing: false, getModifierState: () => false, ...more }
}

const american = { isMac: false }

/**
 * Where we go our own way. Ctrl with [, I and M is Escape, Tab and Enter in every older terminal, and shells know nothing
 * else. The number keys beside Shift and blanks with Shift are text.
 */
function isOurs(code: string, mods: number, kittyFlags: number): boolean {
  if (kittyFlags > 0) return /^(Space|Numpad\d)$/.test(code) && (mods & 1) > 0
  const isCtrl = (mods & 2) > 0
  // Without the newer protocol Ctrl must be held for any exception; the second group needs Shift
  // as well.
  return isCtrl && (/^(BracketLeft|KeyI|KeyM)$/.test(code) || ((mods & 1) > 0 && /^(Numpad\d|Space|Backspace)$/.test(code)))
}

test('keys go out as another terminal sends them', async () => {
  const encodeReference = await loadReferenceEncoder()
  const differences: string[] = []
  for (const kittyFlags of [0, 1, 3, 5, 8, 15, 29, 31]) {
    // Actions are 0 for release, 1 for press and 2 for repeat.
    for (const [action, code, mods] of combine(
      [0, 1, 2],
      Object.keys(referenceKeys),
      Array.from({ length: 16 }, (_, bits) => bits),
    )) {
      // The encoder heeds the cursor key mode only without modifiers, so ArrowUp alone is expected
      // as ESC O A.
      const modes = { applicationCursorKeys: mods === 0, kittyFlags, tellsModifiers: true }
      const [plain, shifted] = charactersOf(code)
      const key = mods & 1 ? shifted : plain
      const isText = key.length === 1
      const ours = encodeKey(press(key, code, mods, { repeat: action === 2 }), action === 0 ? 'release' : 'press', modes, american)
      // Shift is used up where it changed the character: 1 for "A" from KeyA, 0 for a blank.
      const consumedMods = isText && plain !== shifted ? mods & 1 : 0
      const text = isText ? key : ''
      const theirs = encodeReference({ code, action, mods, consumedMods, text, plain: isText ? plain : '' }, modes)
      // Collected rather than asserted here, so that one run shows every mismatch.
      if (ours !== theirs && !isOurs(code, mods, kittyFlags))
        differences.push(JSON.stringify({ kittyFlags, action, code, mods, ours, theirs }))
    }
  }
  expect(differences).toEqual([])
})

function combine<One, Two, Three>(ones: One[], twos: Two[], threes: Three[]): [One, Two, Three][] {
  return ones.flatMap((one) => twos.flatMap((two) => threes.map((three): [One, Two, Three] => [one, two, three])))
}

const oldModes = { applicationCursorKeys: false, kittyFlags: 0, tellsModifiers: false }
/**
 * Windows reports AltGr as Ctrl and Alt, hence mods 6 in the cases below; this state makes the
 * encoder drop both.
 */
const altGraph = { getModifierState: (name: string) => name === 'AltGraph' }

test.each([
  ['Ctrl+[ leaves insert mode', press('[', 'BracketLeft', 2), '\x1b'],
  ['Ctrl+C with Greek letters', press('ψ', 'KeyC', 2), '\x03'],
  ['AltGr makes a character', press('@', 'KeyQ', 6, altGraph), '@'],
  ['AltGr on its way', press('AltGraph', 'AltRight', 6, altGraph), ''],
  ['a key that starts an accent', press('Dead', 'BracketLeft'), ''],
  ['an input method', press('a', 'KeyA', 0, { isComposing: true }), ''],
  ['beyond the Latin letters', press('ψ', 'KeyC'), 'ψ'],
  ['Enter while Shift is still held', press('Enter', 'Enter', 1), '\r'],
  ['Escape while Shift is still held', press('Escape', 'Escape', 1), '\x1b'],
  ['Shift+Tab', press('Tab', 'Tab', 1), '\x1b[Z'],
  ['Ctrl with a capital', press('A', 'KeyA', 3), '\x01'],
  ['a browser makes its text smaller', press('-', 'Minus', 2), ''],
  ['and as large as it was', press('0', 'Digit0', 2), ''],
  ['Ctrl+\\ ends a program', press('\\', 'Backslash', 2), '\x1c'],
  ['and the key of the fourth tab does not', press('4', 'Digit4', 2), ''],
] as const)('%s', (_name, event, text) => {
  expect(encodeKey(event, 'press', oldModes, american)).toBe(text)
})

test('Option writes characters on a Mac and is Alt elsewhere', () => {
  // The second result is Escape in front of the typed bracket, not the start of a longer sequence.
  expect([true, false].map((isMac) => encodeKey(press('[', 'Digit5', 4), 'press', oldModes, { isMac }))).toEqual(['[', '\x1b['])
})
