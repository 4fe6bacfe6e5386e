/*
 * Checks a browser request from its delay through the claim to the delivered result, on fake
 * timers. The mocked `callServer` answers claims from `isGranted` and records the body of any
 * other call in `results`; both are reset before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { callServer } from '../../runtime/call-server'
import { answerBrowserRequest, leaveBrowserRequests, stopBrowserRequest } from './answer-request'
import type { RequestPlan } from './plan-request'

vi.mock('../../runtime/call-server', () => ({ callServer: vi.fn() }))
vi.mock('./plan-request', () => ({ planRequest: vi.fn() }))

const request = {
  type: 'browser-control-request',
  requestId: 'r',
  action: 'browser.click',
  parameters: {},
  context: { sessionId: 's', directory: null },
  lastTabId: null,
  isFirst: true,
  hasDriver: true,
} as const
const results: unknown[] = []
let isGranted = true

beforeEach(() => {
  vi.useFakeTimers()
  isGranted = true
  results.length = 0
  vi.mocked(callServer).mockImplementation(async (path, _schema, { body } = {}) => {
    if (path.endsWith('/claim')) return { granted: isGranted }
    results.push(body)
  })
})
afterEach(() => void vi.useRealTimers())

/**
 * Passing a plan in bypasses the mocked `planRequest`.
 */
const answer = (run: RequestPlan['run'], delay = 300) => answerBrowserRequest(request, () => ({ delay, run }))

it('acts only when the server has given it the request', async () => {
  const run = vi.fn(async () => ({ clicked: 'button' }))
  isGranted = false
  // The claim follows the 300 ms delay, so the clock must move while the answer is pending;
  // awaiting the answer alone would hang.
  await Promise.all([answer(run), vi.advanceTimersByTimeAsync(300)])
  expect(run).not.toHaveBeenCalled()
  isGranted = true
  // The server repeats what nobody has taken yet.
  await Promise.all([answer(run), answer(run), vi.advanceTimersByTimeAsync(300)])
  // The second call returns at once, because "r" is already in the map of running requests.
  expect(run).toHaveBeenCalledOnce()
  expect(results).toEqual([{ requestId: 'r', ok: true, data: { clicked: 'button' } }])
})

it('leaves off what nobody waits for any more', async () => {
  const run = vi.fn(async () => ({}))
  const waiting = answer(run)
  // The abort falls into the delay, so the request is dropped before it is claimed, and no result
  // is sent.
  stopBrowserRequest('r')
  await Promise.all([waiting, vi.advanceTimersByTimeAsync(300)])
  expect(run).not.toHaveBeenCalled()
  expect(results).toEqual([])
})

it('tells what went wrong, and that its window was closed meanwhile', async () => {
  await Promise.all([answer(() => Promise.reject(new Error('Element is disabled'))), vi.advanceTimersByTimeAsync(300)])
  // This run never settles, so it isn't awaited; its entry stays claimed until leaving reports the
  // failure.
  void answer(() => new Promise(() => {}))
  await vi.advanceTimersByTimeAsync(300)
  leaveBrowserRequests()
  expect(results).toEqual([
    { requestId: 'r', ok: false, error: 'Element is disabled' },
    { requestId: 'r', ok: false, error: expect.stringContaining('was closed') },
  ])
})
