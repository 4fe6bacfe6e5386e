/*
 * Checks how the conflict rules judge a binding given as text: which actions it meets, whether a
 * browser keeps it, and whether a system-wide shortcut may take it. The conflict table runs
 * against the real default bindings, so changing a default or a fixed action can change its rows.
 * Rows with "ctrl" count on a platform where Control and the primary modifier are one key; a
 * single test switches to Apple's rules.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { listShortcutActions } from './actions'
import { findShortcutConflicts, isBrowserReservedBinding, isNeededEverywhere } from './conflicts'

afterEach(() => vi.unstubAllGlobals())

test('the defaults get along with each other', () => {
  const defaults = listShortcutActions().filter(({ customizable }) => customizable)
  // Fixed actions are left out as candidates but still met as the other side. Even a
  // contextual-prefix would fail here.
  expect(defaults.flatMap(({ id, defaultBinding }) => findShortcutConflicts(id, defaultBinding, {}))).toEqual([])
})

test.each([
  ['toggle_sidebar', 'mod+j', ['toggle_terminal exact']],
  ['toggle_sidebar', 'ctrl+j', ['toggle_terminal exact']],
  ['open_command_palette', 'mod+b x', ['toggle_sidebar prefix']],
  ['toggle_sidebar', 'mod+3', ['switch_session_tab prefix']],
  ['switch_context_surface', 'mod', ['switch_session_tab exact']],
  ['toggle_sidebar', 'mod+f x', ['find_in_file contextual-prefix']],
  ['toggle_sidebar', 'mod+s', ['save_file contextual-prefix']],
  ['toggle_sidebar', 'alt+g', ['open_go_to_line exact']],
  ['toggle_sidebar', 'mod+shift+t', ['cycle_thinking_variant internal']],
  ['toggle_sidebar', 'mod+k escape', ['toggle_sidebar internal']],
  ['toggle_sidebar', 'mod+shift', ['toggle_sidebar internal']],
  ['switch_session_tab', 'mod+k t', ['switch_session_tab internal']],
  ['toggle_sidebar', 'mod+k z', []],
  ['toggle_sidebar', 'mod+p', []],
  ['toggle_sidebar', 'unassigned', []],
])('%s on "%s" meets %j', (id, binding, expected) => {
  // The palette gave up its keys for others.
  const overrides = { open_command_palette: 'mod+k q' }
  // With the palette moved to "mod+k q", "mod+p" is free, and "mod+k z" shares only its first
  // chord with others of equal length, which is no overlap.
  const conflicts = findShortcutConflicts(id, binding, overrides)
  expect(conflicts.map(({ action, kind }) => `${action.id} ${kind}`)).toEqual(expected)
})

test('Control and Command are two keys on Apple systems', () => {
  vi.stubGlobal('navigator', { platform: 'MacIntel' })
  // Here "ctrl+j" is compared as written and so differs from the "mod+j" of toggle_terminal.
  expect(findShortcutConflicts('toggle_sidebar', 'ctrl+j', {})).toEqual([])
})

test.each([
  ['mod+t', true],
  ['mod+k w', false],
  ['mod+k mod+w', true],
  ['mod+shift+w', true],
  ['mod+shift+q', true],
  ['mod+shift+t', true],
  ['mod+shift+m', false],
  ['mod+alt+w', false],
  ['alt+w', false],
  ['unassigned', false],
])('browsers keep "%s" for themselves: %s', (binding, expected) => {
  // One reserved chord is enough, even as the second; Alt lifts the reservation.
  expect(isBrowserReservedBinding(binding)).toBe(expected)
})

test.each([
  ['mod+c', true],
  ['mod+shift+z', true],
  ['mod+arrowleft', true],
  ['alt+tab', true],
  ['shift+a', true],
  ['mod+alt+c', false],
  ['super+c', false],
  ['alt+space', false],
  ['f12', false],
])('every program needs "%s": %s', (binding, expected) => {
  // Shift doesn't count as a held modifier, so "shift+a" is judged like a bare "a".
  expect(isNeededEverywhere(binding)).toBe(expected)
})
