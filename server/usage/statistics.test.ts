import { afterEach, beforeEach, expect, test } from 'vitest'
import type { UsageStats } from '../../src/contract/usage'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import type { Services } from '../services'
import { statisticsRoom } from './statistics-routes'

const tokens = (input: number, output = 0, reasoning = 0, read = 0, write = 0) => ({ input, output, reasoning, cache: { read, write } })
const at = (time: string) => Date.parse(time)
const model = { providerID: 'harbor', id: 'pilot' }

function step(time: string, more: object) {
  return {
    type: 'assistant',
    time: { created: at(time), completed: at(time) + 1 },
    model,
    content: [{ type: 'text', text: 'Done' }],
    ...more,
  }
}
const prompt = (time: string) => ({ type: 'user', time: { created: at(time) }, text: 'Go on' })
const call = (name: string, status: string, duration: number) => {
  return { type: 'tool', name, state: { status }, time: { created: 0, ran: 10, completed: 10 + duration } }
}

const sessions = [
  {
    id: 'long',
    location: { directory: '/app' },
    time: { created: at('2024-03-01T10:00Z'), updated: at('2024-03-01T16:00Z') },
    cost: 0.75,
    tokens: tokens(1300, 60, 5, 4000, 200),
    messages: [
      prompt('2024-03-01T10:00Z'),
      step('2024-03-01T10:00Z', {
        cost: 0.25,
        tokens: tokens(1000, 50, 5),
        content: [call('read', 'completed', 30), call('read', 'error', 10)],
      }),
      // The next day in Tokyo.
      step('2024-03-01T16:00Z', { cost: 0.4, tokens: tokens(200, 10, 0, 4000, 200) }),
    ],
  },
  {
    id: 'fork',
    location: { directory: '/app/docs' },
    fork: { sessionID: 'long' },
    time: { created: at('2024-03-02T09:00Z'), updated: at('2024-03-02T09:00Z') },
    cost: 0,
    tokens: tokens(7),
    messages: [
      prompt('2024-03-01T10:00Z'),
      step('2024-03-01T10:00Z', { cost: 0.25, tokens: tokens(1000, 50, 5) }),
      step('2024-03-02T09:00Z', { cost: 0, tokens: tokens(7), model: { providerID: 'own', id: 'free' } }),
    ],
  },
  {
    id: 'helper',
    // Its folder is gone.
    projectID: 'own',
    parentID: 'long',
    location: { directory: '/web' },
    time: { created: at('2024-03-02T11:00Z'), updated: at('2024-03-02T11:01Z') },
    cost: 0,
    tokens: tokens(0),
    messages: [
      prompt('2024-03-02T11:00Z'),
      step('2024-03-02T11:00Z', {}),
      step('2024-03-02T11:01Z', { content: [], error: { type: 'refused' } }),
    ],
  },
]

let room: TestRoom
let isBroken = false
let isHeld: Promise<void> | null
let read: string[]

beforeEach(async () => {
  isBroken = false
  isHeld = null
  read = []
  const request = async (address: string) => {
    if (address.startsWith('/api/project')) return Response.json([{ id: 'own', canonical: room.project }])
    const [, id, below] = /^\/api\/session(?:\/(\w+))?(\/message)?/.exec(address)!
    if (id === 'helper' && isBroken) return new Response(null, { status: 500 })
    if (below) read.push(id!)
    if (below) await isHeld
    const session = sessions.find((known) => known.id === id)
    return Response.json({ data: below ? session?.messages : (session ?? sessions) })
  }
  room = await serveTestRoom([statisticsRoom], { openCode: { request, onEvent() {}, onGap() {} } as unknown as Services['openCode'] })
})
afterEach(() => room.close())

const ask = async (query: Record<string, string> = {}) => {
  return (await room.call<UsageStats>('GET', '/api/session/stats', { to: String(at('2024-03-03T00:00Z')), ...query })).body
}

test('all sums are those of the sessions, copies of a fork count once, and what nobody reported is named', async () => {
  const stats = await ask()
  expect(stats).toMatchObject({ sessions: 2, subagents: 1, prompts: 1, streak: 2, unread: 0 })
  expect(stats.range.from).toBe(at('2024-03-01T10:00Z'))
  expect(stats.total).toEqual({
    steps: 4,
    cost: expect.closeTo(0.75),
    withoutTokens: 1,
    withoutCost: 2,
    tokens: { input: 1307, output: 60, reasoning: 5, cacheRead: 4000, cacheWrite: 200 },
  })
  // A title and the like, of which only the session's record tells.
  expect(stats.models.find((entry) => entry.model === null)).toMatchObject({ steps: 0, cost: expect.closeTo(0.1), tokens: { input: 100 } })
  for (const parts of [stats.days, stats.models, stats.folders]) {
    expect(parts.reduce((sum, { cost }) => sum + cost, 0)).toBeCloseTo(0.75)
    expect(parts.reduce((sum, part) => sum + part.tokens.input, 0)).toBe(1307)
  }
  expect(stats.tools).toEqual([{ name: 'read', calls: 2, succeeded: 1, failed: 1, medianDuration: 10 }])
})

test.each([
  [{ timezone: 'UTC' }, { '2024-03-01': 2, '2024-03-02': 2 }],
  [{ timezone: 'Asia/Tokyo' }, { '2024-03-01': 1, '2024-03-02': 3 }],
  [{ from: String(at('2024-03-02T00:00Z')) }, { '2024-03-02': 2 }],
  [{ directory: '/app' }, { '2024-03-01': 2, '2024-03-02': 1 }],
  [{ directory: '/app', except: '/app/docs' }, { '2024-03-01': 2 }],
  [{ directory: '/ap' }, {}],
])('%j counts the steps of %j', async (query, steps) => {
  const { days } = await ask(query as Record<string, string>)
  expect(Object.fromEntries(days.map((day) => [day.date, day.steps]))).toEqual(steps)
})

test('only the sessions of the period are read, and who waits for them is told how many are', async () => {
  const period = { from: String(at('2024-03-02T00:00Z')) }
  let release = () => {}
  isHeld = new Promise((resolve) => (release = resolve))
  expect(await ask(period)).toEqual({ reading: { done: 0, total: 2 } })
  release()
  expect((await ask(period)).total.steps).toBe(2)
  expect(read.toSorted()).toEqual(['fork', 'helper'])
  expect((await ask()).total.steps).toBe(4)
  expect(read).toHaveLength(3)
})

test('a session that can’t be read is missed, not taken for an empty one', async () => {
  isBroken = true
  expect((await ask()).unread).toBe(1)
  isBroken = false
  expect((await ask()).unread).toBe(0)
})

test('what was used in a folder that is gone counts for its repository', async () => {
  expect((await ask({ directory: room.project })).subagents).toBe(1)
})
