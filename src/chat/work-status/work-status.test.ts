/*
 * Checks the figures behind the work status: written costs, merged times, the sums of a turn, the
 * choice of the turn, and the cost and order of the sessions that work for another. The question
 * is set to time 0, so the times of the answers read as milliseconds since it was asked. In the
 * family of sessions the costs are distinct powers of two, so a sum reveals exactly which of them
 * were counted.
 */
import { expect, test } from 'vitest'
import type { MessageRecord, PartRecord, SessionRecord } from '../../runtime/opencode/records'
import { answer, call, prompt, text } from '../messages/test-messages'
import { formatCost, mergeIntervals } from './figures'
import { listFamily, sumCost, withLatestCosts } from './session-family'
import { listSubagents } from './subagents'
import { computeTurnTelemetry, findLastTurn } from './turn-telemetry'

/**
 * What is left out is a reported 0, not an unknown figure, so it doesn't turn the sum of a turn
 * into null.
 */
const usage = (input: number, output: number, reasoning = 0, read = 0, write = 0) => ({ input, output, reasoning, cache: { read, write } })

test.each([
  [0, '—'],
  [null, '—'],
  [0.00001, '<$0.0001'],
  [0.12, '$0.12'],
  [0.12345, '$0.1235'],
  [12, '$12'],
])('a cost of %s is %s', (cost, words) => expect(formatCost(cost)).toBe(words))

// The input is out of order on purpose. 0–10 and 10–20 touch and become 0–20, 42–45 lies within
// 40–50, and 30–25 ends before it starts and is dropped.
test('times that overlap or touch count once, impossible ones not at all', () => {
  expect(
    mergeIntervals([
      [10, 20],
      [0, 10],
      [30, 25],
      [40, 50],
      [42, 45],
    ]),
  ).toEqual([
    [0, 20],
    [40, 50],
  ])
})

// ---- the last turn

const written = (start: number, end: number): PartRecord => ({ ...text('words'), time: { start, end } })
const ran = (start: number, end: number) => call('shell', { time: { start, end } })
const asked = prompt(text('Go'))
asked.info.time.created = 0

test('a turn is the sum of its steps', () => {
  const turn = computeTurnTelemetry([
    answer([], { time: { created: 0, completed: 1 }, cost: 9, tokens: usage(9, 9) }),
    asked,
    answer([written(1200, 1400), ran(1400, 3400)], {
      time: { created: 1000, completed: 4000 },
      cost: 0.25,
      tokens: usage(100, 50, 10, 300, 0),
    }),
    answer([written(5000, 6000), written(5500, 6500)], {
      time: { created: 4000, completed: 7000 },
      cost: 0.5,
      tokens: usage(200, 300, 40, 100, 100),
    }),
  ])
  // The answer before the question is left out. The steps last 3000 each, and 2000 of tool time
  // leaves 1000 + 3000 = 4000 for the model. First words come after 200 and 1000, on average 600.
  // 350 + 50 tokens in 4 seconds make 100 per second. The last texts overlap to 1500 ms, so 300
  // tokens make 200 per second. 400 of 800 tokens read came from the cache.
  expect(turn).toEqual({
    stepsCount: 2,
    elapsedDurationMs: 7000,
    totalLlmDurationMs: 4000,
    totalToolDurationMs: 2000,
    avgTtftMs: 600,
    tokensPerSecond: 100,
    responseTokensPerSecond: 200,
    inputTokens: 300,
    outputTokens: 350,
    reasoningTokens: 50,
    totalGeneratedTokens: 400,
    cacheHitPercent: 50,
    cost: 0.75,
  })
})

test('what one step does not report is unknown for the whole turn, and the rest is not', () => {
  const time = { created: 1000, completed: 2000 }
  const steps = [
    answer([call('shell', { status: 'running', time: { start: 1100 } })], { time, cost: 1 }),
    answer([], { time, tokens: usage(1, 9000) }),
  ]
  // The first step has a running tool and no tokens, the second no cost. Each gap spoils its own
  // sum, while the elapsed time needs just the question and the last answer.
  expect(computeTurnTelemetry([asked, ...steps])).toMatchObject({
    stepsCount: 2,
    elapsedDurationMs: 2000,
    totalToolDurationMs: null,
    totalLlmDurationMs: null,
    tokensPerSecond: null,
    inputTokens: null,
    cost: null,
  })
  // 9000 tokens in 1000 ms would be 9000 per second; no speed is expected rather than that one.
  // The cache share is 0, not null, because 0 of 1 token was reported.
  expect(computeTurnTelemetry([asked, steps[1]!])).toMatchObject({
    outputTokens: 9000,
    tokensPerSecond: null,
    cacheHitPercent: 0,
    cost: null,
  })
  // This answer failed before it began.
  expect(computeTurnTelemetry([asked, answer([], { time, tokens: usage(4, 0) })])).toMatchObject({ outputTokens: 0, tokensPerSecond: null })
})

test('an answer that was read again has no times of its texts: its speed stays, that of the writing is unknown', () => {
  const answered = (text: PartRecord) => answer([text], { time: { created: 1000, completed: 3000 }, tokens: usage(1, 100) })
  const read = (text: PartRecord) => computeTurnTelemetry([asked, answered(text)])
  // 100 tokens in the 2000 ms of the message are 50 per second, in the 1000 ms of the text 100. A
  // text that begins together with its message, as in the next line, gives no speed of writing.
  expect(read(written(2000, 3000))).toMatchObject({ tokensPerSecond: 50, responseTokensPerSecond: 100 })
  expect(read(written(1000, 3000))).toMatchObject({ tokensPerSecond: 50, responseTokensPerSecond: null })
})

test.each([
  ['nothing was asked', [answer([], { time: { created: 0, completed: 1 } })]],
  ['it is not answered', [asked]],
  ['the answer is not finished', [asked, answer([])]],
])('there is no turn to tell of while %s', (_name, messages) => expect(computeTurnTelemetry(messages)).toBeNull())

test('a session at work tells of the turn before', () => {
  const messages = ['a', 'b', 'c', 'd'].map((id, index) => ({ id, role: index % 2 ? 'assistant' : 'user' }) as MessageRecord)
  const read = (count: number, isBusy: boolean) =>
    findLastTurn(messages.slice(0, count), isBusy)
      .map(({ id }) => id)
      .join('')
  // With c as the last question, a busy session is cut before c and tells of a and b, whether d
  // has begun or not. With a alone nothing is left before it, and the turn is empty.
  expect([read(4, false), read(4, true), read(3, true), read(1, true)]).toEqual(['cd', 'ab', 'ab', ''])
})

// ---- subagents

const session = (id: string, parentID: string | undefined, created: number, facts: Partial<SessionRecord> = {}) => {
  // The creation time doubles as the cost, so one number sets both.
  return { id, parentID, title: id, cost: created, time: { created, updated: created }, ...facts } as SessionRecord
}
const sessions = new Map(
  [
    session('main', undefined, 1),
    session('other', undefined, 1000),
    session('done', 'main', 2, { outcome: 'succeeded' }),
    session('waits', 'main', 4),
    session('helper', 'waits', 8),
    session('works', 'main', 16, { outcome: 'failed' }),
    session('silent', 'main', 32, { outcome: 'failed', revert: { messageID: 'msg_1' } }),
  ].map((record) => [record.id, record]),
)

test('a session costs what all that worked for it cost, each counted once', () => {
  // Each is the other's parent: the walk through the family has to end, with 1 + 2 = 3.
  const loop = new Map([session('a', 'b', 1), session('b', 'a', 2)].map((record) => [record.id, record]))
  expect(sumCost(listFamily(sessions, 'main'))).toBe(63)
  expect(sumCost(listFamily(loop, 'a'))).toBe(3)
  expect(listFamily(sessions, 'gone')).toEqual([])
})

test('what a running session has cost counts before its run ends', () => {
  const family = listFamily(sessions, 'waits')
  // The newer 5 replaces 4 for one session, the lower 1 doesn't replace 8 for the other, and the
  // session outside the family adds nothing: 5 + 8 = 13.
  expect(
    sumCost(withLatestCosts(family, [session('waits', 'main', 5), session('helper', 'waits', 1), session('other', undefined, 2000)])),
  ).toBe(13)
  // Without a higher cost the very same array comes back, which toBe checks by identity.
  expect(withLatestCosts(family, [...sessions.values()])).toBe(family)
})

test('subagents that wait for the user come first, also when it is one of theirs that asked', () => {
  const subagents = listSubagents(listFamily(sessions, 'main'), {
    activeSessionIds: new Set(['waits', 'works', 'helper']),
    observedById: new Map(),
    bySession: new Map([['helper', { directory: '/', permissions: [{ id: 'p' } as never], forms: [], pages: [] }]]),
  })
  // The helper isn't listed by itself: its request marks its parent, whose cost includes it, 4 + 8
  // = 12. Being active outweighs an earlier failed outcome, and a failed outcome with a revert
  // counts as unknown.
  expect(subagents.map(({ session: { id }, state, cost }) => [id, state, cost])).toEqual([
    ['waits', 'needsPermission', 12],
    ['works', 'working', 16],
    ['silent', 'unknown', 32],
    ['done', 'done', 2],
  ])
})
