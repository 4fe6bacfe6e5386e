/*
 * Tests the store of permission modes against a fetch that answers only when told to. Each request
 * is put in a list together with a function that resolves it, so a test can let answers arrive
 * late, in reverse order or as errors. The store and the endpoint are shared by the whole module,
 * which is why both are set anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PermissionMode } from '../../contract/permissions'
import { pause } from '../../lib/pause'
import { setRuntimeEndpoint } from '../../runtime/endpoint'
import { usePermissionStore } from './permission-store'

/**
 * Without a revision the answer stands for a server that doesn't count its changes.
 */
type Answer = { modes: Record<string, PermissionMode>; revision?: number }
type Call = { method: string; path: string; body?: { mode: PermissionMode }; answer(answer: Answer | number): void }

let calls: Call[]
const store = () => usePermissionStore.getState()
const settle = () => pause(0)

beforeEach(() => {
  calls = []
  vi.stubGlobal(
    'fetch',
    (address: string, { method = 'GET', body }: RequestInit = {}) =>
      new Promise((resolve) => {
        // Only the part after the common path is kept: "/sessions/a" for a change of one session,
        // an empty string for the whole table.
        const path = decodeURIComponent(new URL(address).pathname).replace('/api/permission-auto-accept', '')
        calls.push({
          method,
          path,
          ...(body != null && { body: JSON.parse(String(body)) }),
          // A number answers with that status and no content, anything else with JSON.
          answer: (answer) => resolve(typeof answer === 'number' ? new Response('', { status: answer }) : Response.json(answer)),
        })
      }),
  )
  setRuntimeEndpoint({ apiBaseUrl: 'http://one.test' })
  // Emptied again, so that a request recorded while the endpoint was set can't be mistaken for one
  // of the test.
  calls = []
  store().reset()
  usePermissionStore.setState({ legacyCandidate: null, legacyRuntimeKey: null })
})

afterEach(() => vi.unstubAllGlobals())

/**
 * Waits until a request for the path is recorded, then takes the oldest one out. A second call
 * with the same path therefore gets the next request.
 */
async function call(path: string): Promise<Call> {
  await vi.waitFor(() => expect(calls.find((one) => one.path === path)).toBeDefined())
  return calls.splice(
    calls.findIndex((one) => one.path === path),
    1,
  )[0]!
}

test.each<[string, { revision?: number; space?: string; server?: string }[], { modes: string[]; spaces: Record<string, string[]> }]>([
  ['an older table after a newer one', [{ revision: 5 }, { revision: 4 }], { modes: ['0'], spaces: {} }],
  ['an equal one again', [{ revision: 5 }, { revision: 5 }], { modes: ['1'], spaces: {} }],
  ['one without a revision only while there was none', [{}, {}, { revision: 0 }, {}], { modes: ['2'], spaces: {} }],
  [
    'each space by its own count',
    [
      { revision: 5, space: 'a' },
      { revision: 4, space: 'a' },
      { revision: 1, space: 'b' },
    ],
    { modes: [], spaces: { a: ['0'], b: ['2'] } },
  ],
  ['nothing of another server', [{ revision: 5, server: 'url:http://two.test' }], { modes: [], spaces: {} }],
])('takes over %s', (_name, snapshots, expected) => {
  snapshots.forEach(({ revision, space, server }, index) => {
    // Each snapshot names one mode after its own index, so the keys left at the end tell which
    // snapshots counted. With revisions 5 and 4 only "0" remains; in the third case "1" replaces
    // "0", revision 0 brings "2", and the last one, without a revision, is refused.
    store().applySnapshot({ modes: { [index]: 'auto' }, revision }, server, space)
  })
  const { modes, spaceModes } = store()
  const spaces = Object.fromEntries(Object.entries(spaceModes).map(([id, table]) => [id, Object.keys(table)]))
  expect({ modes: Object.keys(modes), spaces }).toEqual(expected)
})

test('of two quick changes the later one counts, in whatever order a server without revisions answers', async () => {
  const changes = [store().setSessionMode('a', 'auto'), store().setSessionMode('a', 'safety')]
  const [first, second] = [await call('/sessions/a'), await call('/sessions/a')]
  second.answer({ modes: { a: 'safety' } })
  await changes[1]
  // The later change is answered, but saving stays true until the earlier one is answered too.
  expect([store().modes, store().saving]).toEqual([{ a: 'safety' }, true])
  first.answer({ modes: { a: 'auto' } })
  await changes[0]
  expect([store().modes, store().saving]).toEqual([{ a: 'safety' }, false])
})

test('a refused change rejects and leaves the mode as it was', async () => {
  const change = store().setSessionMode('a', 'auto')
  ;(await call('/sessions/a')).answer(500)
  await expect(change).rejects.toMatchObject({ status: 500 })
  expect([store().getSessionMode('a'), store().saving]).toEqual(['ask', false])
})

test('an answer that comes after a change of the server lands nowhere', async () => {
  const change = store().setSessionMode('a', 'auto')
  const sent = await call('/sessions/a')
  setRuntimeEndpoint({ apiBaseUrl: 'http://two.test' })
  // The reset ends saving at once, although the request is still open. Its late answer must
  // neither reject the change nor fill the table.
  store().reset()
  expect(store().saving).toBe(false)
  sent.answer({ modes: { a: 'auto' }, revision: 1 })
  await change
  expect(store().modes).toEqual({})
})

test.each<[string, Record<string, PermissionMode>, string[]]>([
  ['move to a server that has none, in their order', {}, ['a auto', 'b auto', 'c ask']],
  ['give way to those of the server', { x: 'ask' }, []],
])('choices of an older version %s', async (_name, modes, expected) => {
  usePermissionStore.setState({ legacyCandidate: { a: true, b: true, c: false } })
  const hydration = store().hydrate()
  ;(await call('')).answer({ modes, revision: 0 })
  const sent: string[] = []
  // Exactly one request may be open at a time: the next choice is sent only after the answer to
  // the one before. True moves as auto and false as ask. In the second case nothing is expected
  // and the loop doesn't run.
  for (const [revision] of expected.entries()) {
    await vi.waitFor(() => expect(calls).toHaveLength(1))
    const { path, body, answer } = calls.pop()!
    sent.push(`${path.replace('/sessions/', '')} ${body!.mode}`)
    answer({ modes: { done: 'ask' }, revision: revision + 1 })
  }
  await hydration
  // Gives a surplus request the time to show up in the calls, which must be empty.
  await settle()
  expect([sent, store().legacyCandidate, calls]).toEqual([expected, null, []])
})
