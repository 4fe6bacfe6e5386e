// What the keys send that have no text of their own. `code` is the browser's name of the place on the keyboard.

type FunctionKey = {
  /** The number in front of the last character. */
  number: number
  final: string
}

function key(number: number, final = '~'): FunctionKey {
  return { number, final }
}

/** The same in the old way of telling keys apart and in the new one. */
export const functionKeys: Record<string, FunctionKey> = {
  ArrowUp: key(1, 'A'),
  ArrowDown: key(1, 'B'),
  ArrowRight: key(1, 'C'),
  ArrowLeft: key(1, 'D'),
  Home: key(1, 'H'),
  End: key(1, 'F'),
  Insert: key(2),
  Delete: key(3),
  PageUp: key(5),
  PageDown: key(6),
  F1: key(1, 'P'),
  F2: key(1, 'Q'),
  F3: key(13),
  F4: key(1, 'S'),
  F5: key(15),
  F6: key(17),
  F7: key(18),
  F8: key(19),
  F9: key(20),
  F10: key(21),
  F11: key(23),
  F12: key(24),
}

/** Keys that are also a control character. */
export const controlKeys: Record<string, number> = { Escape: 27, Enter: 13, Tab: 9, Backspace: 127 }

function range(first: number, names: string): [string, number][] {
  return names.split(' ').map((name, index) => [name, first + index])
}

/** Numbers that only programs know that ask for them. */
export const privateKeys: Record<string, number> = Object.fromEntries([
  ...range(57358, 'CapsLock ScrollLock NumLock PrintScreen Pause'),
  ...range(57376, 'F13 F14 F15 F16 F17 F18 F19 F20 F21 F22 F23 F24 F25'),
  ...range(57399, 'Numpad0 Numpad1 Numpad2 Numpad3 Numpad4 Numpad5 Numpad6 Numpad7 Numpad8 Numpad9 NumpadDecimal'),
  ...range(57410, 'NumpadDivide NumpadMultiply NumpadSubtract NumpadAdd NumpadEnter NumpadEqual NumpadComma'),
  ...range(57441, 'ShiftLeft ControlLeft AltLeft MetaLeft'),
  ...range(57447, 'ShiftRight ControlRight AltRight MetaRight'),
])

export const modifierKeys = new Set(
  'CapsLock ScrollLock NumLock ShiftLeft ControlLeft AltLeft MetaLeft ShiftRight ControlRight AltRight MetaRight'.split(' '),
)

/** The number keys of the keypad while Num Lock is off. */
export const keypadFunctions: Record<string, number> = Object.fromEntries([
  ...range(57417, 'ArrowLeft ArrowRight ArrowUp ArrowDown PageUp PageDown Home End Insert Delete Clear'),
])

const otherPlaces: Record<string, string> = {
  Space: ' ',
  Backquote: '`',
  Backslash: '\\',
  BracketLeft: '[',
  BracketRight: ']',
  Comma: ',',
  Equal: '=',
  Minus: '-',
  Period: '.',
  Quote: "'",
  Semicolon: ';',
  Slash: '/',
}

/** What the key at this place types on an American keyboard: Ctrl+C is Ctrl+C on a Greek one, too. */
export function americanCharacter(code: string): string | undefined {
  return /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase() ?? otherPlaces[code]
}

const shifted = '~!@#$%^&*()_+{}|:"<>?'
const unshifted = "`1234567890-=[]\\;',./"

export function unshiftedCharacter(text: string): string | undefined {
  return unshifted[shifted.indexOf(text)]
}
