import { afterEach, expect, test, vi } from 'vitest'
import { createMessageId } from './message-id'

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
