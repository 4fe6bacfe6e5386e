/*
 * Runs measureMessageContext over short message lists, where the newest message that tells
 * anything decides the state and the index.
 */
import { expect, test } from 'vitest'
import type { MessageRecord } from '../../runtime/opencode/records'
import { measureMessageContext } from './message-context'

/**
 * All five counts are added up, so answer(100) gives 100 + 20 + 3 + 4000 + 500 = 4623, while
 * answer(1) would give 4524.
 */
const answer = (input: number) => {
  return { role: 'assistant', tokens: { input, output: 20, reasoning: 3, cache: { read: 4000, write: 500 } } } as MessageRecord
}
const running = { role: 'assistant' } as MessageRecord
/**
 * Its sum of zero counts as unknown, so the search goes on to an older answer.
 */
const failed = { role: 'assistant', tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } } } as MessageRecord
const compaction = (status: string) => ({ role: 'compaction', status }) as MessageRecord

test.each([
  ['nothing before the first answer', [running], null],
  [
    'the last answer with tokens',
    [answer(1), answer(100), failed, running, compaction('running')],
    { state: 'measured', totalTokens: 4623, index: 1 },
  ],
  ['a compaction since', [answer(100), compaction('completed'), running], { state: 'compacted', index: 1 }],
  ['an answer after a compaction', [compaction('completed'), answer(100)], { state: 'measured', totalTokens: 4623, index: 1 }],
])('%s tells how full the context is', (_name, messages, expected) => {
  expect(measureMessageContext(messages)).toEqual(expected)
})
