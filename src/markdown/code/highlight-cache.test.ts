/*
 * Fills small caches and checks after each step which keys are left and how many bytes they are
 * charged.
 */
import { expect, test } from 'vitest'
import { HighlightResultCache } from './highlight-cache'

/**
 * Looking with `get` also renews every key that is found, in the order from a to d.
 */
function keysOf(cache: HighlightResultCache<number>): string {
  return ['a', 'b', 'c', 'd'].filter((key) => cache.get(key) !== undefined).join('')
}

test('drops what was not used for the longest time', () => {
  const cache = new HighlightResultCache<number>({ maxEntries: 2, maxBytes: 100 })
  cache.set('a', 1, 10)
  cache.set('b', 2, 10)
  cache.get('a')
  // Reading `a` made `b` the oldest, so `b` goes, and 10 + 85 = 95 fits.
  cache.set('c', 3, 85)
  expect([keysOf(cache), cache.size, cache.bytes]).toEqual(['ac', 2, 95])
  // The same key again is charged anew.
  cache.set('c', 4, 20)
  expect([keysOf(cache), cache.bytes]).toEqual(['ac', 30])
  // 20 + 95 is over 100, so `c` has to follow `a`.
  cache.set('d', 5, 95)
  expect([keysOf(cache), cache.bytes]).toEqual(['d', 95])
})

test('one entry beyond all limits stays alone', () => {
  const cache = new HighlightResultCache<number>({ maxEntries: 0, maxBytes: 0 })
  // A negative size is charged as 0.
  cache.set('a', 1, -5)
  cache.set('b', 2, 500)
  expect([keysOf(cache), cache.bytes]).toEqual(['b', 500])
  cache.clear()
  expect([cache.size, cache.bytes]).toEqual([0, 0])
})
