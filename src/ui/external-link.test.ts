/*
 * Checks which addresses `openExternalLink` lets out and by which way, judged by its boolean
 * answer and by the calls of a fake `window.open`. The window is stubbed anew for each test, while
 * the store of trusted schemes is shared by the whole file.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { appLinkQuestion, useAppLinkTrustStore } from './app-links'
import { openExternalLink } from './external-link'

const openWindow = vi.fn()

beforeEach(() => {
  openWindow.mockReset()
  vi.stubGlobal('window', { open: openWindow })
})

afterEach(() => vi.unstubAllGlobals())

// The expected address is the one the URL parser writes: outer spaces go, an inner one becomes
// `%20`, and a bare host gets its slash.
test.each([
  ['  https://example.org/a b ', 'https://example.org/a%20b'],
  ['http://localhost:3000', 'http://localhost:3000/'],
  ['mailto:ada@example.org', 'mailto:ada@example.org'],
])('%s opens in a window that can’t reach back', async (text, href) => {
  expect(await openExternalLink(text)).toBe(true)
  expect(openWindow).toHaveBeenCalledExactlyOnceWith(href, '_blank', 'noopener,noreferrer')
})

test.each([
  '',
  '   ',
  'example.org',
  'javascript:alert(1)',
  'JavaScript:alert(1)',
  'data:text/html,x',
  'blob:https://a/b',
  'file:///etc/passwd',
])('"%s" never opens', async (text) => {
  expect(await openExternalLink(text)).toBe(false)
  expect(openWindow).not.toHaveBeenCalled()
})

test('another application opens only when the person agrees, and without a question once its links are trusted', async () => {
  // Not awaited yet: the promise settles only once the question is answered in the next line.
  const declined = openExternalLink('editor://open?file=a.ts')
  appLinkQuestion.answer('cancel')
  expect(await declined).toBe(false)

  const trusted = openExternalLink('editor://open?file=a.ts')
  appLinkQuestion.answer('trust')
  expect(await trusted).toBe(true)

  // Nobody answers here, so a question would leave this waiting until the test times out.
  expect(await openExternalLink('editor://open?file=c.ts')).toBe(true)
  useAppLinkTrustStore.getState().removeTrustedScheme('editor')
  const asked = openExternalLink('editor://open?file=d.ts')
  appLinkQuestion.answer('open')
  expect(await asked).toBe(true)
  // Answering `open` counts for one link only and adds no scheme to the store.
  expect(useAppLinkTrustStore.getState().trustedSchemes).toEqual([])
})

test('in the desktop shell a failed web address falls back to a browser window, another one doesn’t', async () => {
  const openExternal = vi.fn(() => Promise.reject(new Error('refused')))
  vi.stubGlobal('__MORVALEN_DESKTOP__', { openExternal })
  expect(await openExternalLink('https://example.org')).toBe(true)
  expect(await openExternalLink('mailto:ada@example.org')).toBe(false)
  // Both addresses went to the shell first, and only the web address went on to the browser
  // window.
  expect(openExternal).toHaveBeenCalledTimes(2)
  expect(openWindow).toHaveBeenCalledTimes(1)
})
