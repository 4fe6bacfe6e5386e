/*
 * Drives the store against a fake server with a clock moved by hand, counting requests to show
 * when an answer is reused.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { useSmallModelAvailabilityStore } from './small-model-availability'

afterEach(() => vi.useRealTimers())

test('an answer is shared and counts for a minute; what is no answer changes nothing', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { answers, sent } = createFakeServer({ 'GET /api/small-model': { available: 'yes' } })
  const ask = async () => {
    const { ensureFresh } = useSmallModelAvailabilityStore.getState()
    // Both spellings trim to the same key, so the second call joins the request still running.
    await Promise.all([ensureFresh('/shop'), ensureFresh(' /shop ')])
    return [useSmallModelAvailabilityStore.getState().byKey['/shop']?.availability, sent.length]
  }
  expect(await ask()).toEqual([undefined, 1])
  answers['GET /api/small-model'] = { available: false }
  expect(await ask()).toEqual(['unavailable', 2])
  vi.advanceTimersByTime(59_000)
  expect(await ask()).toEqual(['unavailable', 2])
  // The answer is now exactly 60,000 ms old and no longer fresh, so a request goes out, but its
  // 503 leaves the known value.
  vi.advanceTimersByTime(1_000)
  answers['GET /api/small-model'] = () => new Response(null, { status: 503 })
  expect(await ask()).toEqual(['unavailable', 3])
})
