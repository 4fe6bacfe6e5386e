/*
 * Checks the cache from outside: which entries survive its limits, and that an entry is handed out
 * only to a matching key and only once.
 */
import { expect, test } from 'vitest'
import { MarkdownDomCache } from './dom-cache'

const key = (scope: string, id: string, directory = '/a') => ({ scope, id, directory, locale: 'en' })

function createCache(maxSessions: number, maxEntriesPerSession: number) {
  const cache = new MarkdownDomCache({ maxSessions, maxEntriesPerSession })
  const store = (scope: string, id: string) => cache.store({ ...key(scope, id), fragment: { id } as unknown as DocumentFragment })
  return { cache, store }
}

test('keeps what was used last, and gives everything out once', () => {
  const { cache, store } = createCache(2, 2)
  for (const [scope, id] of [
    ['s1', 'a'],
    ['s2', 'b'],
    ['s1', 'c'],
    ['s1', 'd'],
    ['s3', 'e'],
  ] as const)
    store(scope, id)
  // Storing d makes three entries in s1, so a goes. s1 was used after s2, so s3 pushes out s2,
  // which leaves c, d and e.
  expect(cache.stats).toEqual({ sessions: 2, entries: 3 })
  expect([cache.take(key('s2', 'b')), cache.take(key('s1', 'a'))]).toEqual([null, null])
  expect([cache.take(key('s1', 'c')), cache.take(key('s1', 'c'))]).toEqual([{ id: 'c' }, null])
})

test('leaves alone what was rendered for another folder or language', () => {
  // Limits of 0 are raised to 1, so the entry stays; the takes that do not match leave it in place
  // for the third.
  const { cache, store } = createCache(0, 0)
  store('s1', 'a')
  expect([cache.take(key('s1', 'a', '/b')), cache.take({ ...key('s1', 'a'), locale: 'de' })]).toEqual([null, null])
  expect(cache.take(key('s1', 'a'))).toEqual({ id: 'a' })
  expect(cache.stats).toEqual({ sessions: 0, entries: 0 })
})
