import { afterEach, expect, test, vi } from 'vitest'
import { createMessageId, deriveMessageId } from './message-id'

afterEach(() => vi.useRealTimers())

test('ids sort in the order in which they were made, also when the clock is set back', () => {
  vi.useFakeTimers({ now: Date.now() })
  const ids = Array.from({ length: 50 }, () => createMessageId())
  vi.setSystemTime(Date.now() - 60_000)
  ids.push(createMessageId(), createMessageId())
  expect([...ids].sort()).toEqual(ids)
  expect(new Set(ids).size).toBe(ids.length)
  expect(createMessageId('prt')).toMatch(/^prt_[0-9a-f]{12}[0-9A-Za-z]{14}$/)
})

test('a derived id is the same for the same reason only', () => {
  const ids = ['a', 'b', 'ab', 'ba', 'a b'].map((reason) => deriveMessageId(1_700_000_000_000, reason))
  expect(new Set([...ids, deriveMessageId(1_700_000_000_001, 'a')]).size).toBe(6)
  expect(deriveMessageId(1_700_000_000_000, 'a')).toBe(ids[0])
  expect(ids[0]).toMatch(/^msg_[0-9a-f]{12}[0-9A-Za-z]{14}$/)
})
