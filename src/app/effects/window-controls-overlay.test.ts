import { afterEach, expect, it, vi } from 'vitest'
import { measureSystemButtons } from './window-controls-overlay'

afterEach(() => vi.unstubAllGlobals())

it.each([['darwin', 88], ['linux', 0], ['win32', 0]])('keeps the corner of desktop windows clear of the buttons that the system has there: %s', (system, inset) => {
  vi.stubGlobal('__MORVALEN_DESKTOP__', {})
  vi.stubGlobal('__MORVALEN_PLATFORM__', system)
  expect(measureSystemButtons()['--mv-wco-left-inset']).toBe(inset)
})
