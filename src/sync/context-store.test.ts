/*
 * Checks how full a session's context is found to be and how edit modes are looked up. The
 * measuring cases call computeContextState directly; the others drive the shared store, whose two
 * tables are emptied before each test so that one test's entries can't decide the next.
 */
import { beforeEach, expect, test } from 'vitest'
import type { MessageRecord, MessageWithParts } from '../runtime/opencode/records'
import { allSessionsKey, useContextStore } from './context-store'
import { computeContextState } from './messages/message-context'

/**
 * The ten output tokens count too, so 90 gives a total of 100, and -10 gives 0, an answer that
 * tells nothing.
 */
const answer = (id: string, total: number) => {
  return { id, role: 'assistant', tokens: { input: total, output: 10, reasoning: 0, cache: { read: 0, write: 0 } } } as MessageRecord
}
const compaction = { id: 'c', role: 'compaction', status: 'completed' } as MessageRecord

test.each([
  ['nothing', [], null],
  [
    'the newest answer that tells', [answer('a', 90), answer('b', 490), answer('c', -10)],
    { state: 'measured', totalTokens: 500, percentage: 50, normalizedOutput: 10, lastMessageId: 'b' },
  ],
  ['a compaction since', [answer('a', 90), compaction], { state: 'compacted', lastMessageId: 'c' }],
  ['an answer behind it', [compaction, answer('d', 90)], { state: 'measured', totalTokens: 100, lastMessageId: 'd' }],
])('measures %s', (_name, messages, expected) => {
  const state = computeContextState(messages, 1_000, 100)
  if (expected) expect(state).toMatchObject(expected)
  else expect(state).toBeNull()
})

const store = () => useContextStore.getState()
beforeEach(() => useContextStore.setState({ sessionContextUsage: new Map(), sessionAgentEditModes: new Map() }))

test('a measurement counts on under new limits, and is stored only after it was answered', async () => {
  const messages = new Map([['s', [{ info: answer('a', 90), parts: [] }] as MessageWithParts[]]])
  expect(store().getContextUsage('s', 0, 0, messages)).toBeNull()
  expect(store().getContextUsage('s', 1_000, 0, messages)).toMatchObject({ totalTokens: 100, percentage: 10 })
  expect(store().sessionContextUsage.size).toBe(0)
  // The store writes in a microtask that was queued before this one, so a single turn is enough to
  // see the entry.
  await Promise.resolve()
  expect(store().sessionContextUsage.get('s')).toMatchObject({ contextLimit: 1_000 })
  // 100 tokens in a context of 50 would be 200 percent; the value stops at 100.
  expect(store().getContextUsage('s', 50, 0, messages)).toMatchObject({ totalTokens: 100, percentage: 100, contextLimit: 50 })
})

test('an agent\'s edit mode is its own until the user chooses another one, for a session or for all', () => {
  const mode = (session: string) => store().getSessionAgentEditMode(session, 'build', 'ask')
  store().setSessionAgentEditMode(allSessionsKey, 'build', 'allow')
  store().toggleSessionAgentEditMode('a', 'build')
  expect([mode('a'), mode('b')]).toEqual(['allow', 'allow'])
  // An agent whose own mode is "deny" can't be toggled, and "deny" can't be chosen below, so
  // neither call leaves a trace.
  store().toggleSessionAgentEditMode('b', 'plan', 'deny')
  store().setSessionAgentEditMode('b', 'build', 'deny')
  // "ask" is the agent's own mode here, so choosing it for all sessions deletes the entry, and the
  // table ends empty.
  store().setSessionAgentEditMode(allSessionsKey, 'build', 'ask')
  expect([mode('b'), store().sessionAgentEditModes.size]).toEqual(['ask', 0])
})
