/*
 * Feeds wasCutOff lists of message types, newest first, and checks its verdict with fake timers in
 * place of the real settling pause.
 */
import type { SessionMessageInfo } from '@opencode/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { wasCutOff } from './cut-off'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each<[newestFirst: SessionMessageInfo['type'][], wasCutOff: boolean]>([
  [['synthetic', 'idle', 'assistant', 'user'], false],
  [['assistant', 'user', 'idle'], true],
  // No word of the answer had come.
  [['user', 'idle', 'assistant'], true],
  [[], false],
])('a turn whose newest messages are %j was cut off: %s', async (types, isCutOff) => {
  const answer = wasCutOff(async () => types.map((type) => ({ type }) as SessionMessageInfo))
  // When the first reading finds no end, wasCutOff pauses before reading again, so awaiting the
  // answer before running the timers would hang.
  await vi.runAllTimersAsync()
  expect(await answer).toBe(isCutOff)
})
