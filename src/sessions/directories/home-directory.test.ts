/*
 * Checks `resolveHomeDirectory` with mocked answers from the server's files and system info and
 * with a value in storage, then what `getRememberedHomeDirectory` holds afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createTestBrowser } from '../../shell/test-browser'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

// In the third row the rejection is caught, "/" from system info is refused, and the stored folder
// answers through `fallbackHomeDirectory`.
test.each<[told: string | Error, derived: string, stored: string | null, expected: string]>([
  ['/home/ada/', '/home/other', null, '/home/ada'],
  ['/', '/home/ada', null, '/home/ada'],
  [new Error('Away'), '/', '/home/before', '/home/before'],
  ['/', '/', null, '/'],
])('told %s, derived %s and stored %s, the home folder is %s', async (told, derived, stored, expected) => {
  // What would be sent to the server is sent later.
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const browser = createTestBrowser()
  if (stored) browser.values.set('homeDirectory', stored)
  browser.openWindow()
  const { serverFolders } = await import('../../runtime/files/server-folders')
  const { opencodeClient } = await import('../../runtime/opencode/client')
  const { getRememberedHomeDirectory, resolveHomeDirectory } = await import('./home-directory')
  // Without HOME and `cwd` the last fallback finds nothing; otherwise the machine's own home would
  // replace the expected "/".
  vi.stubGlobal('process', { ...process, env: {}, cwd: undefined })
  vi.spyOn(serverFolders, 'getHome').mockImplementation(async () => (told instanceof Error ? Promise.reject(told) : told))
  vi.spyOn(opencodeClient, 'getSystemInfo').mockResolvedValue({ homeDirectory: derived })
  expect(await resolveHomeDirectory()).toBe(expected)
  // "/" is returned but not kept, because `acceptHome` turns it into null.
  expect(getRememberedHomeDirectory()).toBe(expected === '/' ? null : expected)
})
