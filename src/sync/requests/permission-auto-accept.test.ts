/*
 * Runs the processor against a small made-up tree of sessions and counts the replies it sends. The
 * cases cover whose choice a session follows, how often a failing reply is tried, and how several
 * callers with the same request share one run. The pauses are mocked, so no test waits for the
 * retry plan.
 */
import { expect, test, vi } from 'vitest'
import { type AutoAcceptDependencies, createPermissionAutoAccept } from './permission-auto-accept'

function open(policy: Record<string, boolean>, overrides: Partial<AutoAcceptDependencies> = {}) {
  const reply = vi.fn(async () => {})
  const wait = vi.fn(async () => {})
  // A chain grandchild, child, root and a circle of one and two. Only child is in the session map
  // below, so the other steps of a walk go through getSession; root has no parent, which ends the
  // walk.
  const parents: Record<string, string> = { child: 'root', grandchild: 'child', one: 'two', two: 'one' }
  const processor = createPermissionAutoAccept({
    getPolicy: () => policy,
    getSessions: () => new Map([['child', { parentID: 'root', directory: '/a' }]]),
    getSession: async (id) => {
      if (id === 'lost') throw new Error('Not found')
      return { parentID: parents[id], directory: '/a' }
    },
    // Anything but "resolved" lets the run go on to the reply.
    getPermissionState: async () => 'ok',
    reply,
    wait,
    listPendingPermissions: async () => [],
    ...overrides,
  })
  return { ...processor, reply, wait }
}

test.each([
  ['its own choice', 'root', { root: true }, true],
  ['the nearest choice above it', 'grandchild', { root: true }, true],
  ['its own refusal before all', 'child', { root: true, child: false }, false],
  ['nothing in a circle', 'one', { root: true }, false],
  ["nothing when it can't be read", 'lost', { root: true }, false],
])('a session follows %s', async (_name, sessionID, policy, expected) => {
  const { processPermission, reply } = open(policy as Record<string, boolean>)
  expect(await processPermission({ id: 'p', sessionID }, '/a')).toBe(expected)
  expect(reply).toHaveBeenCalledTimes(expected ? 1 : 0)
})

test('tries again, and leaves to the user what nobody takes', async () => {
  const reply = vi.fn().mockRejectedValueOnce(new Error()).mockResolvedValueOnce(undefined)
  const second = open({ root: true }, { reply })
  expect(await second.processPermission({ id: 'p', sessionID: 'root' }, '/a')).toBe(true)
  // The first attempt has no pause before it, so two replies need only one wait.
  expect([reply.mock.calls.length, second.wait.mock.calls.length]).toEqual([2, 1])
  const never = open({ root: true }, { reply: () => Promise.reject(new Error()) })
  expect(await never.processPermission({ id: 'p', sessionID: 'root' }, '/a')).toBe(false)
})

test('answers a request once, however many ask for it', async () => {
  const request = { id: 'p', sessionID: 'root' }
  const { processPermission, reconcilePending, reply } = open(
    { root: true },
    {
      listPendingPermissions: vi.fn(async () => [request, request]),
      getKnownPendingPermissions: () => [request],
    },
  )
  // The folder is trimmed before it becomes the key of the sweep, so both calls get the same
  // promise. The first has already started a run for the request by the time processPermission is
  // called below, which joins it or finds the request accepted.
  const sweeps = [reconcilePending('/a'), reconcilePending(' /a ')]
  expect(sweeps[0]).toBe(sweeps[1])
  await Promise.all([...sweeps, processPermission(request, '/a')])
  // The run is over by now; the answer comes from the ids remembered for 5 seconds after
  // acceptance.
  expect(await processPermission(request, '/a')).toBe(true)
  expect(reply).toHaveBeenCalledTimes(1)
  const settled = open({ root: true }, { getPermissionState: async () => 'resolved' })
  expect([await settled.processPermission(request, '/a'), settled.reply.mock.calls]).toEqual([true, []])
})
