/*
 * Checks how open requests are counted around a reset, with a fake clock and a bare window object.
 */
import { expect, test, vi } from 'vitest'
import { logRequest } from '../../../runtime/request-log'
import {
  getRequestsInFlightSnapshot,
  resetRequestsInFlight,
  sampleRequestsInFlight,
  setRequestsProbe,
  windowSeconds,
} from './requests-probe'

test('requests that are open at a reset still count, and streams never do', () => {
  vi.useFakeTimers()
  vi.stubGlobal('window', {})
  const send = (address: string) => logRequest({ runtimeKey: 'one', method: 'GET', address })
  setRequestsProbe(true)
  send('/api/event')
  const endOld = send('/api/old')
  // Gives the old request an age of 4 seconds, while the new one starts at 0. The median of two
  // ages is the lower one, hence the 0 below.
  vi.advanceTimersByTime(4000)
  resetRequestsInFlight()
  const endNew = send('/api/new')
  sampleRequestsInFlight()
  expect(getRequestsInFlightSnapshot()).toMatchObject({
    inFlight: 2,
    peak: 2,
    totalStarted: 2,
    totalSettled: 0,
    ageP50: 0,
    ageMax: 4000,
    peakAgeMs: 4000,
    samples: [2],
  })
  endOld(200)
  endNew(200)
  // Twice the window, so the first samples must have been pushed out, while the peak age stays.
  for (let second = 0; second < windowSeconds * 2; second += 1) sampleRequestsInFlight()
  const after = getRequestsInFlightSnapshot()
  expect(after).toMatchObject({ inFlight: 0, totalStarted: 2, totalSettled: 2, ageMax: 0, peakAgeMs: 4000 })
  expect(after.samples).toHaveLength(windowSeconds)
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
