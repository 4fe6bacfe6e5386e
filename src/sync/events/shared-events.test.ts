/*
 * Plays a tab that finds the stream's lock taken and hears nothing from its holder, until it reads
 * for itself.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { StreamPayload } from '../../contract/opencode'
import { readSharedEvents } from './shared-events'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a tab reads for itself when the one that has the stream says nothing', async () => {
  vi.useFakeTimers()
  // The lock is refused at once when asked for with `ifAvailable`, and otherwise never granted, so
  // only the silence timer can end the listening.
  const frozenTab = {
    request: async (_name: string, options: LockOptions, take: (lock: null) => unknown) =>
      options.ifAvailable ? take(null) : new Promise(() => {}),
  }
  vi.stubGlobal('navigator', { locks: frozenTab })
  const read = vi.fn(async function* (): AsyncGenerator<StreamPayload> {
    yield { type: 'server.connected' } as StreamPayload
  })
  const first = readSharedEvents(read, new AbortController().signal).next()
  // 4,000 ms is short of the 5,000 allowed; the next 1,500 make 5,500 and pass it.
  await vi.advanceTimersByTimeAsync(4_000)
  expect(read).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1_500)
  expect((await first).value).toEqual({ type: 'server.connected' })
})
