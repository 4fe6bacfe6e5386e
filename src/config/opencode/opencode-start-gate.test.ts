/*
 * Tests the gate with fake timers and the real config store, moving the connection state through
 * markConnected and markDisconnected. Each send writes its outcome to a shared log, so a test can
 * compare the order of the sends as well as the number still waiting.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { setRuntimeEndpoint } from '../../runtime/endpoint'
import { useConfigStore } from '../config-store'
import { markConnected, markDisconnected } from './connection-check'
import { openCodeStartGate, waitForOpenCodeBeforeSend } from './opencode-start-gate'
import { useSendGateStore } from './send-gate-store'

const initialState = useConfigStore.getInitialState()
/** What happened to the sends, in order. */
const log: string[] = []

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('offline')))
  setRuntimeEndpoint({ apiBaseUrl: 'http://one.test' })
  // The second argument replaces the state instead of merging into it, so a connection made in an
  // earlier test cannot open the gate.
  useConfigStore.setState(initialState, true)
  log.length = 0
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const waitingSends = () => useSendGateStore.getState().waitingSends

function startSends(...names: string[]): void {
  for (const name of names)
    waitForOpenCodeBeforeSend().then(
      () => log.push(`${name} goes`),
      (error: Error) => log.push(`${name}: ${error.message}`),
    )
}

it('holds sends until OpenCode first answers', async () => {
  startSends('first', 'second')
  await vi.advanceTimersByTimeAsync(100_000)
  expect([log, waitingSends()]).toEqual([[], 2])
  markConnected()
  // Advancing by nothing still lets the promise callbacks run, and these fill the log.
  await vi.advanceTimersByTimeAsync(0)
  expect([log, waitingSends()]).toEqual([['first goes', 'second goes'], 0])
})

it('gives up after three minutes', async () => {
  startSends('first')
  // Exactly the default limit. The count has to return to 0 after a failure too.
  await vi.advanceTimersByTimeAsync(180_000)
  expect([log, waitingSends()]).toEqual([['first: OpenCode did not start in time. The message was not sent.'], 0])
})

it('sends nothing to another server than the one it was meant for', async () => {
  startSends('first')
  const waiting = openCodeStartGate.waitForConnection().catch((error: Error) => error.message)
  // Both waits began under the first server, so the connection reported next must not release
  // them.
  setRuntimeEndpoint({ apiBaseUrl: 'http://two.test' })
  markConnected()
  await vi.advanceTimersByTimeAsync(100)
  expect(log).toEqual(['first: Message was not sent because the runtime changed.'])
  expect(await waiting).toBe('The runtime changed while OpenCode was starting.')
})

it('holds nothing once OpenCode was there', async () => {
  markConnected()
  // Leaves isConnected false but hasEverConnected true, which is a lost connection and not a first
  // start.
  markDisconnected('health_check_failed')
  expect(openCodeStartGate.isStarting()).toBe(false)
  startSends('first')
  await vi.advanceTimersByTimeAsync(0)
  expect(log).toEqual(['first goes'])
})
