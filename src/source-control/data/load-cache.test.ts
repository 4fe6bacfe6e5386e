/*
 * Checks how the load cache shares, repeats and keeps answers. The loader given to it files each
 * question in `asked`, and a test answers or fails it by hand, so the order of events is in the
 * test's control. Tests therefore wait with `untilAsked` before they touch an entry.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createLoadCache } from './load-cache'

/** Questions that wait until they are answered by hand. */
const asked: { question: string; isFresh: boolean; answer(value: string): void; fail(error: Error): void }[] = []

const create = () =>
  createLoadCache<string, string>((question, { isFresh }) => {
    return new Promise((answer, fail) => void asked.push({ question, isFresh, answer, fail }))
  })

beforeEach(() => {
  asked.length = 0
  // Just `Date` is faked: age can be set by hand, while the real timers that `vi.waitFor` polls
  // with go on.
  vi.useFakeTimers({ toFake: ['Date'] })
  return () => vi.useRealTimers()
})

const untilAsked = (count: number) => vi.waitFor(() => expect(asked).toHaveLength(count))

test('views that ask the same share one answer, and ask again after a minute', async () => {
  const cache = create()
  const both = [cache.load('a'), cache.load('a')]
  await untilAsked(1)
  asked[0]!.answer('first')
  await Promise.all(both)
  await cache.load('a')
  expect(asked).toHaveLength(1)
  vi.setSystemTime(Date.now() + 61_000)
  void cache.load('a')
  await untilAsked(2)
  expect(cache.get('a')).toMatchObject({ value: 'first', isLoading: true })
})

test('after a change the question goes out once more, behind one that is under way, and what was read stays when that fails', async () => {
  const cache = create()
  void cache.load('a')
  await untilAsked(1)
  // Asked while the first is still open, so it has to wait: the second question appears after
  // "old" is answered.
  const second = cache.load('a', { isFresh: true })
  asked[0]!.answer('old')
  await untilAsked(2)
  expect(asked[1]).toMatchObject({ isFresh: true })
  asked[1]!.answer('new')
  await second
  expect(cache.get('a')).toMatchObject({ value: 'new', isLoading: false })

  const third = cache.load('a', { isFresh: true })
  await untilAsked(3)
  asked[2]!.fail(new Error('away'))
  await third
  expect(cache.get('a')).toMatchObject({ value: 'new', failure: 'away', isLoading: false })
  // A failure is no answer that would hold for a minute.
  void cache.load('a')
  // No time has passed since the failure, yet a plain load asks a fourth time.
  await untilAsked(4)
})
