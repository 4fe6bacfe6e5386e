import { americanCharacter, controlKeys, functionKeys, keypadFunctions, modifierKeys, privateKeys, unshiftedCharacter } from './key-codes'

/** What of a browser's key event counts. */
export type KeyInput = Pick<
  KeyboardEvent,
  'key' | 'code' | 'shiftKey' | 'ctrlKey' | 'altKey' | 'metaKey' | 'repeat' | 'isComposing' | 'getModifierState'
>

type KeyModes = {
  applicationCursorKeys: boolean
  /** What the program asked for in the newer protocol, as the bits below; 0 for the old way. */
  kittyFlags: number
  /** The program asked to hear of Shift and Ctrl also where older terminals keep them to themselves. */
  tellsModifiers: boolean
}

const tellsKeysApart = 1
const reportsEvents = 2
const reportsAlternates = 4
const reportsAllKeys = 8
const reportsText = 16
export const allKittyFlags = tellsKeysApart | reportsEvents | reportsAlternates | reportsAllKeys | reportsText

const esc = '\x1b'

type Press = {
  code: string
  /** The character that the key gave, or nothing. */
  text: string
  /** The character without shift, as the person's keyboard has it. */
  plain: string
  shift: boolean
  alt: boolean
  ctrl: boolean
  meta: boolean
  /** Alt made the character, as Option and AltGr do, and is no modifier any more. */
  isAltUsedUp: boolean
}

/** The bytes for the program; empty for a key that means nothing to it. */
export function encodeKey(
  event: KeyInput,
  action: 'press' | 'release',
  modes: KeyModes,
  keyboard: { layout?: ReadonlyMap<string, string>; isMac: boolean },
): string {
  const press = readPress(event, keyboard)
  if (modes.kittyFlags > 0) return encodeNew(event, press, action, modes.kittyFlags)
  return action === 'release' || event.isComposing ? '' : encodeOld(event, press, modes)
}

function readPress(event: KeyInput, { layout, isMac }: { layout?: ReadonlyMap<string, string>; isMac: boolean }): Press {
  const isCharacter = [...event.key].length === 1
  const isAltGraph = event.getModifierState('AltGraph')
  return {
    code: event.code,
    text: event.key.length === 1 ? event.key : '',
    plain: isCharacter ? findPlain(event, layout) : '',
    shift: event.shiftKey,
    alt: event.altKey && !isAltGraph,
    // Windows says that AltGr is Ctrl and Alt.
    ctrl: event.ctrlKey && !isAltGraph,
    meta: event.metaKey,
    isAltUsedUp: isCharacter && isMac && event.altKey && !event.ctrlKey,
  }
}

function findPlain({ key, code, shiftKey }: KeyInput, layout?: ReadonlyMap<string, string>): string {
  const onLayout = layout?.get(code)
  if (onLayout && [...onLayout].length === 1) return onLayout
  if (/^[A-Z]$/.test(key)) return key.toLowerCase()
  if (!shiftKey || key === ' ') return key
  const lower = key.toLowerCase()
  return unshiftedCharacter(key) ?? (lower !== key && [...lower].length === 1 ? lower : '')
}

// ---- the old way, which every program understands

function encodeOld(event: KeyInput, press: Press, modes: KeyModes): string {
  const modifiers = modifierNumber(press)
  const functionKey = functionKeys[event.key] ?? functionKeys[event.code]
  if (functionKey && !press.text) return encodeFunctionKey(functionKey, modifiers, modes.applicationCursorKeys)
  const control = controlKeys[event.key]
  if (control !== undefined) return encodeControlKey(event, press, control, modifiers, modes)
  if (!press.text) return ''

  const prefix = press.alt && !press.isAltUsedUp ? esc : ''
  const controlCharacter = findControlCharacter(press, modes)
  if (controlCharacter !== undefined) return prefix + String.fromCharCode(controlCharacter)
  // Shells would print what they don't know. To the browser it may be a shortcut.
  if (press.ctrl && !modes.tellsModifiers) return ''
  if (press.ctrl) {
    const isLetter = /^[A-Z]$/.test(press.text)
    const character = isLetter && press.shift ? press.plain : press.text
    return `${esc}[${character.codePointAt(0)};${modifierNumber({ ...press, shift: press.shift && isLetter, meta: false })}u`
  }
  return press.text.charCodeAt(0) < 128 ? prefix + press.text : press.text
}

/** 1 for none, as programs count them. */
function modifierNumber({ shift, alt, ctrl, meta }: Pick<Press, 'shift' | 'alt' | 'ctrl' | 'meta'>): number {
  return 1 + (shift ? 1 : 0) + (alt ? 2 : 0) + (ctrl ? 4 : 0) + (meta ? 8 : 0)
}

function encodeFunctionKey({ number, final }: { number: number; final: string }, modifiers: number, isApplication: boolean): string {
  if (modifiers > 1) return `${esc}[${number};${modifiers}${final}`
  // With modifiers, F3's letter would look like a report of the cursor's place; alone it keeps it.
  if (number === 13) return `${esc}OR`
  if (final === '~') return `${esc}[${number}~`
  return isApplication || 'PQS'.includes(final) ? `${esc}O${final}` : `${esc}[${final}`
}

function encodeControlKey(event: KeyInput, press: Press, control: number, modifiers: number, { tellsModifiers }: KeyModes): string {
  const character = String.fromCharCode(control)
  if (event.code === 'NumpadEnter') return character
  if (event.key === 'Backspace') return (press.alt ? esc : '') + (press.ctrl ? '\b' : character)
  if (modifiers === 1) return character
  if (press.alt && modifiers === 3) return esc + character
  if (event.key === 'Tab' && modifiers === 2) return `${esc}[Z`
  // Somebody who is quick still holds Shift when pressing Enter.
  if (!tellsModifiers) return (press.alt ? esc : '') + character
  return `${esc}[27;${modifiers};${control}~`
}

const controlCharacters = new Map<string, number>([
  ...Array.from('abcdefghijklmnopqrstuvwxyz', (letter, index): [string, number] => [letter, index + 1]),
  [' ', 0],
  ['/', 31],
  ['0', 48],
  ['1', 49],
  ['2', 0],
  ['3', 27],
  ['4', 28],
  ['5', 29],
  ['6', 30],
  ['7', 31],
  ['8', 127],
  ['9', 57],
  ['?', 127],
  ['@', 0],
  ['[', 27],
  ['\\', 28],
  [']', 29],
  ['^', 30],
  ['_', 31],
  ['~', 30],
])

function findControlCharacter({ ctrl, shift, meta, text, plain, code }: Press, { tellsModifiers }: KeyModes): number | undefined {
  if (!ctrl || meta) return undefined
  const character = text.charCodeAt(0) < 128 ? text : (americanCharacter(code) ?? text)
  const isCapital = /^[A-Z]$/.test(character)
  // Everywhere else in the window Ctrl+4 shows a tab. Here it would be Ctrl+\, which ends the program that runs.
  if (tellsModifiers ? shift && (isCapital || character === '@') : '049'.includes(character)) return undefined
  return controlCharacters.get(isCapital ? plain : character)
}

// ---- the newer protocol, in which every key can be told from every other

function encodeNew(event: KeyInput, press: Press, action: 'press' | 'release', flags: number): string {
  const control = event.code === 'NumpadEnter' ? undefined : controlKeys[event.key]
  const isEverythingReported = (flags & reportsAllKeys) !== 0
  if (action === 'release') {
    if (!(flags & reportsEvents)) return ''
    if (!isEverythingReported && control !== undefined && event.key !== 'Escape') return ''
  }
  const isModifier = modifierKeys.has(event.code)
  if (event.isComposing && !isModifier) return ''

  const { alt, ctrl, meta, shift, isAltUsedUp } = press
  if (!isEverythingReported && action === 'press') {
    if (control !== undefined && event.key !== 'Escape' && modifierNumber(press) === 1) return String.fromCharCode(control)
    if (press.text && !ctrl && !meta && (!alt || isAltUsedUp)) return press.text
  }
  if (isModifier && !isEverythingReported) return ''

  const sequence = findKeyNumber(event, press)
  if (!sequence) return ''
  const { number, final } = sequence
  const locks = (event.getModifierState('CapsLock') ? 64 : 0) + (event.getModifierState('NumLock') ? 128 : 0)
  const modifiers = modifierNumber(press) + (press.text && !isEverythingReported ? 0 : locks)
  const eventNumber = action === 'release' ? 3 : event.repeat ? 2 : 1
  // Programs expect the number of a press only in sequences that end in a letter of their own.
  const hasNumber = eventNumber > 1 || (final !== 'u' && final !== '~')
  const happening = flags & reportsEvents && hasNumber ? `:${eventNumber}` : ''
  const hasText = (flags & reportsText) !== 0 && action === 'press' && press.text !== '' && !ctrl && !meta && (!alt || isAltUsedUp)
  const text = hasText ? `;${press.text.codePointAt(0)}` : ''
  const second = modifiers > 1 || happening || text ? `;${modifiers > 1 || happening ? modifiers : ''}${happening}` : ''
  if (final !== 'u' && final !== '~' && !second) return `${esc}[${final}`
  const alternates = flags & reportsAlternates ? findAlternates(press, number, shift) : ''
  return `${esc}[${number}${alternates}${second}${text}${final}`
}

function findKeyNumber(event: KeyInput, press: Press): { number: number; final: string } | undefined {
  const isOnKeypad = event.code.startsWith('Numpad')
  const number =
    (isOnKeypad ? keypadFunctions[event.key] : undefined) ??
    privateKeys[event.code] ??
    controlKeys[event.key] ??
    (press.plain ? press.plain.codePointAt(0) : undefined)
  return (isOnKeypad ? undefined : functionKeys[event.key]) ?? (number === undefined ? undefined : { number, final: 'u' })
}

/** The character with shift, and the one at this place of an American keyboard, where they differ from the key's own. */
function findAlternates(press: Press, number: number, hasShift: boolean): string {
  const typed = press.text.codePointAt(0)
  const withShift = hasShift && typed !== undefined && typed !== number ? String(typed) : ''
  const american = americanCharacter(press.code)?.codePointAt(0)
  const place = american !== undefined && american !== number && american !== typed ? `:${american}` : ''
  return withShift || place ? `:${withShift}${place}` : ''
}
