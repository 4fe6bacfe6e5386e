/*
 * Gives `phoneDevice` four forms of user agent: Android with and without a build after the model,
 * an iPhone, and an Android that says only "K" and so gets the fallback name.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { phoneDevice } from './this-device'

afterEach(() => vi.unstubAllGlobals())

it.each([
  ['Pixel 8', 'Mozilla/5.0 (Linux; Android 14; Pixel 8 Build/UQ1A.240205.002; wv) AppleWebKit/537.36'],
  ['SM-S911B', 'Mozilla/5.0 (Linux; Android 13; SM-S911B) AppleWebKit/537.36'],
  ['iPhone', 'Mozilla/5.0 (iPhone; CPU iPhone OS 17_2 like Mac OS X) AppleWebKit/605.1.15'],
  ['Morvalen Mobile', 'Mozilla/5.0 (Linux; Android 10; K) AppleWebKit/537.36'],
])('a phone is listed as %s', (name, userAgent) => {
  vi.stubGlobal('navigator', { userAgent })
  expect(phoneDevice().clientLabel).toBe(name)
})
