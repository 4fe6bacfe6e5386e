/*
 * Checks which sessions `sessionPrefetch` hands to the message loader when their rows are pointed
 * at. The loader is a stub, and fake timers carry the queue past its waiting time.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../runtime/opencode/client'
import { deleteSession } from '../sessions/operations/session-lifecycle'
import { knowSessions, sessionRecord } from './rows/test-sessions'
import { sessionPrefetch } from './session-prefetch'

/**
 * `vi.mock` is moved above the imports, so the stub that its factory uses has to be hoisted, too.
 */
const loader = vi.hoisted(() => ({ prefetch: vi.fn(async () => {}), evictSessionHistory: vi.fn() }))
vi.mock('../sync/messages/message-loader', () => ({ getMessageLoader: () => loader }))

afterEach(() => vi.useRealTimers())

test('a session that is being deleted, or was, is not loaded ahead, nor a very long one', async () => {
  vi.useFakeTimers()
  const long = sessionRecord('long')
  // 12,000,000 input tokens lie well above the limit of 2,000,000, whatever the other counts are.
  knowSessions(sessionRecord('goes'), sessionRecord('stays'), { ...long, tokens: { ...long.tokens, input: 12_000_000 } })
  // The deletion stays unfinished until `answer` is called, so "goes" can be pointed at both
  // during and after it.
  let answer = () => {}
  vi.spyOn(opencodeClient, 'deleteSession').mockImplementation(() => new Promise((resolve) => (answer = () => resolve(true))))
  const point = async (id: string) => {
    sessionPrefetch.schedule({ id, directory: '/harbor' })
    await vi.advanceTimersByTimeAsync(1_000)
  }

  const deletion = deleteSession('goes')
  await point('goes')
  answer()
  expect(await deletion).toBe(true)
  await point('goes')
  await point('long')
  await point('stays')
  // "stays" proves that the queue does load, so the missing calls for the others are refusals.
  expect(loader.prefetch.mock.calls).toEqual([[{ directory: '/harbor', sessionID: 'stays' }]])
})
