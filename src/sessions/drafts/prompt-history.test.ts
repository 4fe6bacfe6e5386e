/*
 * Runs the prompt history through several windows over one test browser: what they merge, what is
 * dropped when storage runs short, and how damaged records read.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createTestBrowser } from '../../shell/test-browser'
import { promptHistoryStorageKey } from './prompt-history'

afterEach(() => vi.unstubAllGlobals())

async function openWindow(browser: ReturnType<typeof createTestBrowser>) {
  browser.openWindow()
  // The store reads storage while its module loads, so the import has to come after the window is
  // opened.
  const { promptHistorySessionKey, usePromptHistoryStore: store } = await import('./prompt-history-store')
  const { toHistorySubmission } = await import('./history-submission')
  const keyOf = (session: string) => promptHistorySessionKey('local', '/work', session)!
  return {
    store,
    send: (session: string, ...texts: string[]) => {
      store.getState().appendSubmissions(
        keyOf(session),
        texts.map((text) => toHistorySubmission(text)),
      )
    },
    forget: (session: string) => store.getState().clearSession(keyOf(session)),
    read: (session: string) =>
      store
        .getState()
        .readEntries('local', keyOf(session))
        .map(({ text }) => text),
  }
}

test('two windows keep what either sent, and what one forgets stays forgotten', async () => {
  const browser = createTestBrowser()
  const [one, other] = [await openWindow(browser), await openWindow(browser)]
  one.send('a', 'first')
  other.send('b', 'second')
  one.send('a', 'third')
  expect(other.read('a')).toEqual(['first', 'second', 'third'])
  other.store.setState({ scope: 'session' })
  expect(other.read('a')).toEqual(['first', 'third'])
  one.forget('a')
  // The other window learns of the forgetting in the merge before this send: its `base` still has
  // the list of "a", storage no longer does. "second" is sent again and so moves behind "fourth".
  other.send('b', 'fourth', 'second')
  expect([other.read('a'), other.read('b')]).toEqual([[], ['fourth', 'second']])
})

test('a full storage costs the oldest prompts, not the newest', async () => {
  const browser = createTestBrowser()
  const page = await openWindow(browser)
  // Saving halves its room from 1,000,000 until a record is taken, here at 1,953 characters.
  vi.spyOn(window.localStorage, 'setItem').mockImplementation((key, value) => {
    if (value.length > 2000) throw new Error('QuotaExceededError')
    browser.values.set(key, value)
  })
  const prompts = Array.from({ length: 60 }, (_, index) => `prompt ${index}`)
  page.send('a', ...prompts)
  const kept = (await openWindow(browser)).read('a')
  expect(kept.length).toBeGreaterThan(10)
  // Comparing with the tail of the same length shows that no prompt in between was lost.
  expect(kept).toEqual(prompts.slice(-kept.length))
})

test('long prompts cost other chats their lists, and only as many of the oldest as there is no room for', async () => {
  const browser = createTestBrowser()
  const page = await openWindow(browser)
  // Each prompt stays below the 50,000 characters at which an entry is refused. Twenty take
  // 960,000 of the 1,000,000 allowed, a twenty-first would exceed it, and the session lists give
  // way first.
  const prompts = Array.from({ length: 25 }, (_, index) => `${index}`.padEnd(48_000, 'x'))
  for (const [index, prompt] of prompts.entries()) page.send(`chat ${index}`, prompt)
  expect((await openWindow(browser)).read('a')).toEqual(prompts.slice(-20))
})

// Broken JSON and a foreign version discard the record as a whole; the entry `7` is dropped by
// itself.
test.each(['{broken', '{"version":2,"global":{}}', '{"version":1,"global":{"local":{"touchedAt":1,"entries":[7]}}}'])(
  '%s reads as empty',
  async (text) => {
    const browser = createTestBrowser()
    browser.values.set(promptHistoryStorageKey, text)
    expect((await openWindow(browser)).read('a')).toEqual([])
  },
)
