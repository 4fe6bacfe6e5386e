/*
 * Checks which rows the help yields for a given set of usable actions and overrides, and which
 * bindings it marks as kept by a browser. Both tables go through one helper that flattens the
 * sections, so keys and their order are tested, but not titles or columns.
 */
import { expect, test } from 'vitest'
import { unassignedShortcutBinding } from '../../shell/shortcuts/binding'
import { listHelpSections } from './help-sections'

const rowsOf = (usable: string[], overrides = {}) => listHelpSections(new Set(usable), overrides).flatMap(({ rows }) => rows)

test.each([
  ['what nobody carries out', [], {}, []],
  ['a fixed action', ['abort_run'], {}, ['Esc']],
  ['one under its own name', ['open_draft_project_picker'], {}, ['Ctrl+K P']],
  ['one with other keys', ['toggle_sidebar'], { toggle_sidebar: 'mod+shift+y' }, ['Ctrl+Shift+Y']],
  ['one whose keys were taken away', ['toggle_sidebar'], { toggle_sidebar: unassignedShortcutBinding }, [null]],
  ['one with an empty binding', ['toggle_sidebar'], { toggle_sidebar: '' }, []],
  ['digits with other modifiers', ['switch_context_surface'], { switch_context_surface: 'mod+shift' }, ['Ctrl+Shift + 1...0']],
  ['keys that come with an action', ['open_model_selector'], {}, ['Ctrl+Shift+M', '↑↓', '←→']],
])('%s', (_, usable, overrides, keys) => {
  // Compares the whole list, so a row too many fails as well: `[]` expects no row, `[null]` a row
  // without keys.
  expect(rowsOf(usable, overrides).map((row) => row.keys)).toEqual(keys)
})

// As Chromium does it: pressed in a real window, these never reached the page.
test.each([
  ['mod+n', true],
  ['mod+shift+n', true],
  ['mod+shift+t', true],
  ['mod+p', false],
  ['mod+alt+n', false],
  ['mod+k n', false],
])('browsers keep %s: %s', (binding, isKeptByBrowser) => {
  expect(rowsOf(['new_chat'], { new_chat: binding })).toMatchObject([{ isKeptByBrowser }])
})
