/*
 * Checks that a paste event hands on the very object it was given, even where the constructor
 * drops it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createPasteEvent } from './paste-event'

afterEach(() => vi.unstubAllGlobals())

test('what is pasted arrives, also in a browser that begins such events without it', () => {
  const data = { getData: () => 'text' } as unknown as DataTransfer
  for (const clipboardData of [data, null]) {
    vi.stubGlobal(
      'ClipboardEvent',
      class extends Event {
        /**
         * On the prototype, so a property defined on the event itself can hide it.
         */
        get clipboardData() {
          return clipboardData
        }
      },
    )
    expect(createPasteEvent(data).clipboardData).toBe(data)
  }
})
