/*
 * Checks the deferred and the fallback storage against a fake browser storage that logs what
 * reaches it. Every test imports the module anew, with its own page, window and fake timers. So a
 * write that was put off lands only when the test runs the timers or lets the page go.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type * as StorageModule from './storage'

/** A browser's storage with a log of what was really written, and room for nothing while `isFull`. */
function createBrowserStorage() {
  const values = new Map<string, string>()
  const log: string[] = []
  const browser = {
    values,
    log,
    isFull: false,
    getItem: (key: string) => values.get(key) ?? null,
    setItem(key: string, value: string) {
      // Thrown before log and map are touched: a refused write leaves the older value in place, as
      // the fallback test needs.
      if (browser.isFull) throw new Error('QuotaExceededError')
      log.push(`${key}=${value}`)
      values.set(key, value)
    },
    removeItem(key: string) {
      log.push(`-${key}`)
      values.delete(key)
    },
    clear: () => values.clear(),
    key: (index: number) => [...values.keys()][index] ?? null,
    // A getter, because a plain property would keep the size from when the object was made.
    get length() {
      return values.size
    },
  }
  return browser
}

let page: EventTarget & { visibilityState: string }
let storage: typeof StorageModule

beforeEach(async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  page = Object.assign(new EventTarget(), { visibilityState: 'visible' })
  vi.stubGlobal('document', page)
  vi.stubGlobal('window', new EventTarget())
  vi.resetModules()
  // Imported after the stubs: loading the module already makes `persistedStoreStorage`, which puts
  // the listeners on the window and document of that moment.
  storage = await import('./storage')
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

test('many changes in one task cost one write, and reading never waits for it', () => {
  const browser = createBrowserStorage()
  const json = storage.createDeferredJsonStorage(() => browser)
  json?.setItem('a', { n: 1 })
  json?.setItem('a', { n: 2 })
  json?.setItem('gone', 1)
  json?.removeItem('gone')
  // Both reads are answered from the pending work, while the log shows that nothing has been
  // written yet.
  expect([json?.getItem('a'), json?.getItem('gone'), browser.log]).toEqual([{ n: 2 }, null, []])
  vi.runAllTimers()
  // Writes are flushed before removals. The removal of "gone" is sent although the key was never
  // stored, as pending work doesn't look whether it exists.
  expect(browser.log).toEqual(['a={"n":2}', '-gone'])
})

test.each([
  [
    'the page is hidden',
    () => {
      page.visibilityState = 'hidden'
      page.dispatchEvent(new Event('visibilitychange'))
    },
  ],
  ['the page is frozen', () => page.dispatchEvent(new Event('freeze'))],
  ['the page goes away', () => window.dispatchEvent(new Event('pagehide'))],
])('nothing is lost when %s', (_, leave) => {
  const browser = createBrowserStorage()
  storage.createDeferredStorage(browser).setItem('draft', 'text')
  // The page is still visible, so this event flushes nothing. No timer runs in this test either,
  // which leaves the write to `leave`.
  page.dispatchEvent(new Event('visibilitychange'))
  leave()
  expect(browser.log).toEqual(['draft=text'])
})

test('a write that a full storage refused is tried again, unless the key changed since', () => {
  const browser = createBrowserStorage()
  const json = storage.createDeferredJsonStorage(() => browser)
  browser.isFull = true
  json?.setItem('a', 1)
  json?.setItem('b', 1)
  // Both refused writes go back to the pending ones without a new timer, so this ends instead of
  // going round forever.
  vi.runAllTimers()
  expect(json?.getItem('a')).toBe(1)
  browser.isFull = false
  // Drops the waiting write of "b" and schedules the flush that also takes "a" along.
  json?.removeItem('b')
  vi.runAllTimers()
  expect([...browser.values]).toEqual([['a', '1']])
})

test('a stored text that is no JSON reads as nothing and is cleared away', () => {
  const browser = createBrowserStorage()
  browser.setItem('a', '{broken')
  expect(storage.createDeferredJsonStorage(() => browser)?.getItem('a')).toBeNull()
  expect(browser.values.size).toBe(0)
})

test('a storage that cannot be had gives no adapter', () => {
  const refuse = () => {
    throw new Error('SecurityError')
  }
  expect(storage.createDeferredJsonStorage(refuse)).toBeUndefined()
})

test('what the browser refuses is kept for this page, and listed with the rest', () => {
  const browser = createBrowserStorage()
  const fallback = storage.createFallbackStorage(browser)
  fallback.setItem('stored', '1')
  fallback.setItem('changed', 'old')
  browser.isFull = true
  // The browser still holds "old" here. The fallback removes that and keeps "new" in memory, so
  // "changed" is now listed among the keys in memory, after those of the browser.
  fallback.setItem('changed', 'new')
  fallback.setItem('held', '2')
  const keys = Array.from({ length: fallback.length }, (_, index) => fallback.key(index))
  expect(keys).toEqual(['stored', 'changed', 'held'])
  expect(keys.map((key) => fallback.getItem(key ?? ''))).toEqual(['1', 'new', '2'])
  expect(fallback.key(3)).toBeNull()
  // The old value must not come back after a reload.
  expect(browser.values.has('changed')).toBe(false)
})

test('a key that the browser will not remove is gone all the same', () => {
  const browser = createBrowserStorage()
  const fallback = storage.createFallbackStorage(browser)
  fallback.setItem('a', '1')
  // Replaced only after "a" was stored. The browser keeps the entry, and the fallback has to hide
  // it from reading and counting.
  browser.removeItem = () => {
    throw new Error('refused')
  }
  fallback.removeItem('a')
  expect([fallback.getItem('a'), fallback.length]).toEqual([null, 0])
})
