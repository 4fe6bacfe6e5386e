/*
 * Plays key presses through a real dispatcher and registry, with a clock and a covering dialog
 * that the tests control. Each handler writes its action's name into a list, so a test can tell
 * apart whether a press was used and whether anything ran. Registry, dispatcher, clock and list
 * start anew before each test, while the table of bindings is shared by all of them.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ShortcutActionRegistry } from './action-registry'
import { ShortcutDispatcher } from './dispatcher'

const bindings: Record<string, string> = {
  palette: 'mod+p',
  timeline: 'mod+k t',
  theme: 'mod+k c',
  plainX: 'x',
  digits: 'mod',
  nothing: 'unassigned',
  yetToCome: 'mod+k b',
}

let registry: ShortcutActionRegistry
let dispatcher: ShortcutDispatcher
/**
 * The dispatcher and the registry read the clock and the cover through closures, so a step can
 * change them between two presses.
 */
let time = 0
let isCovered = false
let done: string[] = []

beforeEach(() => {
  time = 1000
  isCovered = false
  done = []
  // Left undefined, the suspension is created for this registry alone, so one that a test never
  // releases ends with that test.
  registry = new ShortcutActionRegistry(undefined, () => !isCovered)
  const listActions = () => Object.keys(bindings)
  dispatcher = new ShortcutDispatcher({ registry, listActions, getBinding: (id) => bindings[id] ?? '', now: () => time })
  // "yetToCome" is listed but has no handler, which stands for a view that has yet to be drawn.
  for (const id of listActions()) if (id !== 'yetToCome') registry.register(id, () => void done.push(id))
})

function press(key: string, more: object = {}): KeyboardEvent {
  const modifiers = { ctrlKey: false, metaKey: false, shiftKey: false, altKey: false }
  return { key, code: '', keyCode: 0, repeat: false, isComposing: false, target: null, ...modifiers, ...more } as KeyboardEvent
}
const ctrl = (key: string, more: object = {}) => press(key, { ctrlKey: true, ...more })
const leader = () => ctrl('k')

type Step = KeyboardEvent | (() => void)
/**
 * `used` has one answer per key press and none for a function. A first chord at 1000 expires at
 * 4000: a second at 3999 still counts, one at 4000 doesn't. A repeated or lone modifier press is
 * refused before the wait is looked at, so it doesn't end it. A key that fits no second chord ends
 * the wait and is then tried as a first chord, which is how "x" runs plainX.
 */
const sequences: Record<string, { steps: Step[]; used: boolean[]; done: string[] }> = {
  'one chord': { steps: [ctrl('p')], used: [true], done: ['palette'] },
  'two chords': { steps: [leader(), press('t')], used: [true, true], done: ['timeline'] },
  'the second chord at the last moment': { steps: [leader(), () => (time += 2999), press('t')], used: [true, true], done: ['timeline'] },
  'the second chord too late': { steps: [leader(), () => (time += 3000), press('t')], used: [true, false], done: [] },
  'a lone modifier in between': {
    steps: [leader(), press('Shift', { shiftKey: true }), press('t')],
    used: [true, false, true],
    done: ['timeline'],
  },
  'a held first chord': { steps: [leader(), ctrl('k', { repeat: true }), press('c')], used: [true, false, true], done: ['theme'] },
  'another key stands for itself': { steps: [leader(), press('x'), press('t')], used: [true, true, false], done: ['plainX'] },
  'what the second chord is for is not there yet': { steps: [leader(), press('b'), press('b')], used: [true, true, false], done: [] },
  'escape gives up': { steps: [leader(), press('Escape'), press('t'), press('Escape')], used: [true, true, false, false], done: [] },
  'the window loses the focus': { steps: [leader(), () => dispatcher.handleBlur(), press('t')], used: [true, false], done: [] },
  'a menu opened and closed again': { steps: [leader(), () => registry.suspend()(), press('t')], used: [true, false], done: [] },
  'a menu is open': { steps: [() => void registry.suspend(), ctrl('p'), leader()], used: [false, false], done: [] },
  // The browser gets no chord in its place, but Tab still leads through the dialog.
  'a dialog covers what it would do': { steps: [() => void (isCovered = true), ctrl('p'), press('x')], used: [true, false], done: [] },
  'an input method composes': { steps: [ctrl('p', { isComposing: true }), press('x', { keyCode: 229 })], used: [false, false], done: [] },
  'modifiers alone, and an action without keys': {
    steps: [ctrl('Control'), ctrl('3'), press('unassigned')],
    used: [false, false, false],
    done: [],
  },
}

test.each(Object.entries(sequences))('%s', (_name, { steps, used, done: expected }) => {
  // The steps run strictly in order, since a function between two presses changes what the next
  // one meets.
  const answers = steps.flatMap((step) => (typeof step === 'function' ? (step(), []) : [dispatcher.dispatch(step)]))
  expect(answers).toEqual(used)
  expect(done).toEqual(expected)
})

test('a handler that declines lets the next one try, and the first of an action has it', () => {
  const decline = vi.fn(() => false)
  const removeFirst = registry.register('other', decline)
  registry.register('other', () => void done.push('second'))
  registry.register('last', () => void done.push('last'))
  // Both names stay in the shared table, so the setup of later tests registers them too.
  bindings.other = bindings.last = 'mod+y'

  expect(dispatcher.dispatch(ctrl('y'))).toBe(true)
  expect(decline).toHaveBeenCalledOnce()
  // Only the first handler of an action is asked. When it declines, the press goes on to the next
  // action, not to "second".
  expect(done).toEqual(['last'])

  removeFirst()
  // Taking a handler out twice must not remove the one that moved up into its place.
  removeFirst()
  dispatcher.dispatch(ctrl('y'))
  // "other" kept its place before "last" in the registry, so its remaining handler now gets the
  // press first.
  expect(done).toEqual(['last', 'second'])
})

test('the page sees a second chord only when it was none', () => {
  dispatcher.dispatch(leader())
  const second = press('t', { isComposing: true })
  // `dispatch` would refuse a composing event; only the wait for a second chord lets it through.
  expect(dispatcher.dispatchActivePrefix(second)).toBe(true)
  expect(done).toEqual(['timeline'])
  // The event is remembered for a single question: the first call forgets it, so the second
  // answers false.
  expect([dispatcher.consumeCapturedPrefixEvent(second), dispatcher.consumeCapturedPrefixEvent(second)]).toEqual([true, false])
  expect(dispatcher.hasActivePrefix()).toBe(false)
})

test('an action called by its name runs even while shortcuts are held back', () => {
  // `invoke` makes a KeyboardEvent of its own, and an empty class will do because these handlers
  // ignore it.
  vi.stubGlobal('KeyboardEvent', class {})
  registry.suspend()
  expect(registry.get('theme')).toBeUndefined()
  expect([registry.invoke('theme'), registry.invoke('unknown')]).toEqual([true, false])
  expect(done).toEqual(['theme'])
})
