/*
 * Checks each way to an icon id, by whole name, pattern, language, ending or default, and that the
 * built sprite really has a symbol for it.
 */
import { fileIconSymbols } from 'virtual:file-icon-symbols'
import { expect, it } from 'vitest'
import { getFileIconHref, getFileIconId } from './file-icon-ids'

it.each([
  ['C:\\app\\Package.json', 'nodejs'],
  ['a.tsx', 'react_ts'],
  ['App.vue', 'vue'],
  ['.env.staging', 'settings'],
  ['notes.excalidraw.md', 'excalidraw'],
  ['a.toml', 'toml'],
  ['go.mod', 'go-mod'],
  ['unknown', 'document'],
])('%s has the icon %s, which the sprite holds for both kinds of theme', (path, id) => {
  expect(getFileIconId(path)).toBe(id)
  for (const themeVariant of ['light', 'dark'] as const) {
    // The href begins with `#`, the symbol's id does not.
    expect(fileIconSymbols).toContain(`<symbol id="${getFileIconHref(path, { themeVariant }).slice(1)}"`)
  }
})
