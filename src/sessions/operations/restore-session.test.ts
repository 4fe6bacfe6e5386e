/*
 * Runs session restoring against a faked window, with the server's answers supplied by spies and
 * all other requests refused. A test first calls `openWindow`, which selects the server "here",
 * plants a remembered session and hands back the functions under test together with probes for
 * what is on screen and what is remembered. The two facts are checked apart, because a restore can
 * fail without forgetting, or forget without opening anything. Stored browser values are cleared
 * after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import { createTestBrowser } from '../../shell/test-browser'

const browser = createTestBrowser()

// Whatever no spy answers gets a 503 instead of reaching a network.
vi.stubGlobal('fetch', async () => new Response(null, { status: 503 }))
for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})

afterEach(() => browser.values.clear())

/** A window that was at the server before: then "last" was on screen in the folder "/old". */
async function openWindow(listed: { id: string; directory: string }[] | null) {
  browser.openWindow()
  const { setRuntimeEndpoint } = await import('../../runtime/endpoint')
  const switchTo = (runtimeKey: string) => setRuntimeEndpoint({ apiBaseUrl: `http://${runtimeKey}.invalid`, runtimeKey })
  switchTo('here')
  const { serverFolders } = await import('../../runtime/files/server-folders')
  const { opencodeClient } = await import('../../runtime/opencode/client')
  // With `null` the home lookup rejects and the page below carries no sessions, so the list does
  // not become ready and restoring must answer "failed".
  vi.spyOn(serverFolders, 'getHomeInfo').mockImplementation(async () => {
    if (!listed) throw new Error('away')
    return { home: '/home/u' } as never
  })
  const sessions = listed?.map((session) => ({ ...session, title: '', time: { created: 1, updated: 1 } }) as SessionRecord)
  const request = vi.spyOn(opencodeClient, 'listSessionsPage').mockResolvedValue({ sessions, cursor: {} } as never)
  const { readPersistedSession, writePersistedSession } = await import('../session-memory')
  // The folder differs on purpose from "/new" in the list, so a test can tell whether the
  // remembered folder or the listed one was used.
  writePersistedSession({ sessionId: 'last', directory: '/old' })
  const { useSessionUiStore } = await import('../session-ui-store')
  return {
    ...(await import('./restore-session')),
    ...(await import('../current-session')),
    ...(await import('./leave-session')),
    switchTo,
    request,
    remembered: () => readPersistedSession()?.sessionId,
    shown: () => {
      const { currentSessionId, currentSessionDirectory } = useSessionUiStore.getState()
      return [currentSessionId, currentSessionDirectory]
    },
  }
}

const last = { id: 'last', directory: '/new' }
const other = { id: 'other', directory: '/other' }

test('the session that was last on screen opens where it lives now', async () => {
  const page = await openWindow([other, last])
  expect(await page.restoreLastActiveSession()).toBe('restored')
  expect(page.shown()).toEqual(['last', '/new'])
  // Forgets the requests of the first restore. The second finds a session open and must return
  // before it reads any list, even with `refresh`.
  page.request.mockClear()
  expect(await page.restoreLastActiveSession({ refresh: true })).toBe('none')
  expect(page.request).not.toHaveBeenCalled()
})

test('one that is gone is forgotten, one that nobody could look for is not', async () => {
  const page = await openWindow([other])
  expect([await page.restoreLastActiveSession(), page.remembered()]).toEqual(['none', undefined])
  const away = await openWindow(null)
  expect([await away.restoreLastActiveSession(), away.remembered()]).toEqual(['failed', 'last'])
})

test('one that was archived while it was on screen does not open again once it is back', async () => {
  // The list still holds "last" and nothing is on screen, so "none" can only mean that closing
  // made the window forget it.
  const page = await openWindow([last])
  page.setCurrentSession('last', '/new')
  page.closeCurrentSession()
  expect([await page.restoreLastActiveSession(), page.shown()]).toEqual(['none', [null, null]])
})

test.each<[string, (page: Awaited<ReturnType<typeof openWindow>>) => void, (string | null)[]]>([
  ['another session was opened', (page) => page.setCurrentSession('other', '/other'), ['other', '/other']],
  ['the window went to another server', (page) => page.switchTo('there'), [null, null]],
])('nothing opens when meanwhile %s', async (_event, happen, expected) => {
  const page = await openWindow([other, last])
  const restoring = page.restoreLastActiveSession()
  // Runs while the restore is waiting for the list: the remembered session and the server have
  // been read already, so only the checks after the wait can stop it.
  happen(page)
  expect(await restoring).toBe('none')
  expect(page.shown()).toEqual(expected)
})

test('a session that was shown before the list was there is checked against it', async () => {
  const page = await openWindow([last])
  page.setCurrentSession('last', '/old')
  // A key of another server must change nothing; the next check relies on "last" still being shown
  // in "/old".
  expect(await page.confirmRestoredSession({ runtimeKey: 'there', sessionId: 'last' })).toBe('none')
  expect(await page.confirmRestoredSession({ runtimeKey: 'here', sessionId: 'last' })).toBe('restored')
  expect(page.shown()).toEqual(['last', '/new'])
  page.setCurrentSession('gone', '/old')
  expect(await page.confirmRestoredSession({ runtimeKey: 'here', sessionId: 'gone' })).toBe('none')
  expect([page.shown(), page.remembered()]).toEqual([[null, null], undefined])
})
