/*
 * Calls measureSystemButtons without an overlay, in a stubbed desktop shell, and expects a left
 * inset of 88 on macOS outside full screen and 0 in the other cases.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { measureSystemButtons } from './window-controls-overlay'

afterEach(() => vi.unstubAllGlobals())

it.each([
  ['darwin', false, 88],
  ['darwin', true, 0],
  ['linux', false, 0],
  ['win32', false, 0],
])('keeps the corner of desktop windows clear of the buttons that the system has there: %s, full screen: %s', (system, matches, inset) => {
  // Every query gets the same answer; the desktop branch asks only the one for full screen.
  vi.stubGlobal('matchMedia', () => ({ matches }))
  vi.stubGlobal('__MORVALEN_DESKTOP__', {})
  vi.stubGlobal('__MORVALEN_PLATFORM__', system)
  expect(measureSystemButtons()['--mv-wco-left-inset']).toBe(inset)
})
