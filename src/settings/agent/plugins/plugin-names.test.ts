/*
 * Pins the short names that paths, file URLs, repository addresses and packages get.
 */
import { expect, test } from 'vitest'
import { pluginDisplayName } from './plugin-names'

// An index file takes its folder's name but keeps its own when it has no folder, and blank text
// comes back with its spaces.
test.each([
  ['./plugins/tracker/index.ts', 'tracker'],
  ['/opt/p/index.mjs', 'p'],
  ['index.ts', 'index.ts'],
  ['C:\\tools\\clock.js', 'clock.js'],
  ['file:///home/ada/clock.ts', 'clock.ts'],
  ['github:ada/clock#v1/2', 'clock'],
  ['git+https://example.com/ada/clock.git', 'clock'],
  ['https://example.com/clock/', 'clock'],
  ['@ada/clock', '@ada/clock'],
  ['@ada/clock@1.2.3', '@ada/clock'],
  ['clock@next', 'clock'],
  ['  ', '  '],
])('%j is shown as %j', (spec, name) => {
  expect(pluginDisplayName(spec)).toBe(name)
})
