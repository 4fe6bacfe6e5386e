/*
 * Checks how key events are matched against written bindings, and how bindings are normalised and
 * labelled, mostly by tables of cases. Where the outcome depends on the system, a case first stubs
 * its globals, then passes a plain object in place of the event to the function under test. The
 * order matters, since the platform is read at each call.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { normalizeShortcutBinding, parseShortcutBinding } from './binding'
import { eventKeyForShortcut, shortcutDigitOfEvent } from './event-keys'
import { formatShortcutBinding } from './labels'
import { isBindingHeld, matchesShortcut, matchesShortcutModifiers } from './matching'

/**
 * isApplePlatform judges anew once the platform differs from the one it remembers, so a test can
 * change systems halfway without loading the modules again.
 */
const systems = {
  linux: () => vi.stubGlobal('navigator', { platform: 'Linux x86_64' }),
  mac: () => vi.stubGlobal('navigator', { platform: 'MacIntel' }),
  macApp: () => {
    systems.mac()
    vi.stubGlobal('__MORVALEN_DESKTOP__', {})
  },
}
type System = keyof typeof systems

// Otherwise the desktop global of macApp would still be there for a later mac case, which stubs
// only the navigator.
afterEach(() => vi.unstubAllGlobals())

/** "control+shift+K" with those keys down; `code` for keyboards that type something else at that place. */
function press(keys: string, code = '') {
  // The last part is the key as typed, its case kept; only the parts before it count as held.
  const held = keys.split('+')
  const key = held.pop() ?? ''
  const isDown = (name: string) => held.includes(name)
  return { key, code, ctrlKey: isDown('control'), metaKey: isDown('meta'), shiftKey: isDown('shift'), altKey: isDown('alt') }
}

test('in a text field on a Mac, Control with a letter that edits there is no shortcut', () => {
  systems.mac()
  class Field extends EventTarget {}
  vi.stubGlobal('HTMLTextAreaElement', Field)
  for (const name of ['HTMLInputElement', 'HTMLElement']) vi.stubGlobal(name, class {})
  const field = new Field()
  const isUsed = (keys: string, target: EventTarget) => matchesShortcut({ ...press(keys), target }, `mod+${keys.split('+').at(-1)}`)
  // K is among the letters that edit, so Control no longer passes for "mod" there and only Command
  // does. J is not among them, so Control still matches.
  expect(['control+k', 'meta+k', 'control+j'].map((keys) => isUsed(keys, field))).toEqual([false, true, true])
  expect(isUsed('control+k', new EventTarget())).toBe(true)
  systems.linux()
  expect(isUsed('control+k', field)).toBe(true)
})

test.each([
  ['  Shift+MOD+e ', 'mod+shift+e'],
  ['alt+ctrl+]', 'ctrl+alt+]'],
  ['mod+K   T', 'mod+k t'],
  ['mod+,', 'mod+comma'],
  ['alt+mod', 'mod+alt'],
  ['Unassigned', 'unassigned'],
  ['', ''],
])('"%s" is written "%s"', (text, canonical) => {
  expect(normalizeShortcutBinding(text)).toBe(canonical)
})

test.each(['', 'unassigned', 'mod+', 'a+b', 'mod+k t x'])('"%s" is no binding', (text) => {
  expect(parseShortcutBinding(text)).toBeNull()
})

/**
 * Control+д at KeyL matches "mod+l" because a character beyond code 127 is replaced by the key's
 * place. Control+l at KeyP stays "l": without Alt, a Latin letter counts as typed.
 */
const matches: [System, keys: string, binding: string, boolean, code?: string][] = [
  ['linux', 'control+k', 'mod+k', true],
  ['linux', 'control+K', 'mod+k', true],
  ['linux', 'control+k', 'ctrl+k', true],
  ['linux', 'control+meta+k', 'mod+k', false],
  ['linux', 'control+meta+k', 'mod+super+k', true],
  ['linux', 'control+shift+K', 'mod+k', false],
  ['linux', 'control+alt+k', 'mod+k', false],
  ['linux', 'meta+k', 'mod+k', false],
  ['linux', 'k', 'mod+k', false],
  ['linux', 'control+k', 'k', false],
  ['linux', 'control+,', 'mod+comma', true],
  ['linux', 'control+k', 'mod+k t', false],
  ['linux', 'control+k', 'mod', false],
  ['linux', 'unassigned', 'unassigned', false],
  // Keyboards without Latin letters, and Latin ones whose letters lie elsewhere
  ['linux', 'control+д', 'mod+l', true, 'KeyL'],
  ['linux', 'control+l', 'mod+l', true, 'KeyP'],
  ['linux', 'control+r', 'mod+p', false, 'KeyP'],
  ['mac', 'alt+©', 'alt+g', true, 'KeyG'],
  ['mac', 'meta+k', 'mod+k', true],
  ['mac', 'control+k', 'mod+k', true],
  ['macApp', 'meta+k', 'mod+k', true],
  ['macApp', 'control+k', 'mod+k', false],
  ['macApp', 'control+meta+k', 'mod+k', false],
  ['mac', 'control+alt+]', 'ctrl+alt+]', true],
  ['mac', 'control+alt+meta+]', 'ctrl+alt+]', false],
  ['mac', 'meta+k', 'super+k', false],
]

test.each(matches)('%s: %s for "%s": %s', (system, keys, binding, expected, code) => {
  systems[system]()
  expect(matchesShortcut(press(keys, code), binding)).toBe(expected)
})

// The modifiers are read from the event, and the set serves only the binding's own key: "mod" has
// none and passes with an empty set, while "mod+g" needs "g" in it.
test.each([
  ['control+3', 'mod', [], true],
  ['control+3', 'mod+alt', [], false],
  ['control+alt+3', 'mod+alt', [], true],
  ['3', 'mod', [], false],
  ['control+3', 'mod+g', ['control', 'g'], true],
  ['control+3', 'mod+g', ['control'], false],
  ['control+3', 'mod+k t', ['control'], false],
])('%s goes with the modifiers of "%s" while %j are held: %s', (keys, binding, held, expected) => {
  systems.linux()
  expect(matchesShortcutModifiers(press(keys), binding, new Set(held))).toBe(expected)
})

// Here modifiers too are looked up in the set. Further held keys such as "x" do no harm.
test.each([
  ['linux', 'mod+alt', ['control', 'alt', 'x'], true],
  ['linux', 'mod+alt', ['meta', 'alt'], false],
  ['mac', 'mod+alt', ['meta', 'alt'], true],
  ['macApp', 'mod', ['control'], false],
  ['linux', 'mod+g', ['control'], false],
  ['linux', 'mod+comma', ['control', ','], true],
  ['linux', 'mod+k t', ['control', 'k', 't'], false],
  ['linux', 'unassigned', ['control'], false],
] as [System, string, string[], boolean][])('%s: "%s" is held with %j: %s', (system, binding, held, expected) => {
  systems[system]()
  expect(isBindingHeld(binding, new Set(held))).toBe(expected)
})

describe('keys of an event', () => {
  test.each([
    [press('alt+Dead', 'KeyN'), 'n'],
    [press('alt+≠', 'Digit0'), '0'],
    [press('ж', 'Semicolon'), ';'],
    [press('alt+F4', 'F4'), 'F4'],
    [press('z', 'KeyY'), 'z'],
  ])('%o is %s', (event, key) => {
    expect(eventKeyForShortcut(event)).toBe(key)
  })

  // A Digit code wins over the character typed; at other places the key itself must be a digit, so
  // Numpad1 gives null when it reports End.
  test.each([
    [press('é', 'Digit2'), '2'],
    [press('7', 'Numpad7'), '7'],
    [press('a', 'KeyA'), null],
    [press('End', 'Numpad1'), null],
  ])('%o stands for the digit %s', (event, digit) => {
    expect(shortcutDigitOfEvent(event)).toBe(digit)
  })
})

// Modifiers follow the system's own list, not the binding, so "alt+shift+mod+n" starts with Ctrl.
// A lone "mod" has an empty key, which is filtered out and leaves no trailing plus.
test.each([
  ['linux', 'mod+k t', 'Ctrl+K T'],
  ['linux', 'alt+shift+mod+n', 'Ctrl+Shift+Alt+N'],
  ['linux', 'mod+alt+arrowleft', 'Ctrl+Alt+←'],
  ['linux', 'mod+comma', 'Ctrl+,'],
  ['linux', 'mod', 'Ctrl'],
  ['mac', 'mod+shift+enter', '⇧⌘↩'],
  ['mac', 'mod+k backspace', '⌘K ⌫'],
  ['mac', 'unassigned', 'Not set'],
] as [System, string, string][])('%s writes "%s" as %s', (system, binding, label) => {
  systems[system]()
  expect(formatShortcutBinding(binding, 'Not set')).toBe(label)
})
