/*
 * Tests the move of a root session with two sub-sessions against a fake server that records
 * successful moves and refuses those it is told to. The stores are the real ones, so the tests
 * also check which worktree each session is tied to afterwards and that no session stays pending.
 * They cover the order of moves, the way back after a failure, and when a new worktree is cleaned
 * up or kept.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { markNetworkFailure } from '../../../runtime/opencode/errors'
import { setWorktreeMetadata } from '../../../sessions/current-session'
import { useSessionMoveStore } from '../../../sessions/operations/session-move-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { useSessionStatusStore } from '../../../sync/activity/session-status-store'
import { knowSessions, sessionRecord } from '../test-sessions'
import {
  moveSessionTree,
  moveSessionTreeToWorktree,
  SessionAtWorkError,
  SessionMoveOutcomeUnknownError,
  SessionMoveRollbackError,
} from './move-session-tree'

/**
 * Hoisted because vitest lifts the vi.mock calls above the imports. Failures are keyed by session
 * and destination, such as 'root /new'.
 */
const server = vi.hoisted(() => ({ moves: [] as string[], failures: {} as Record<string, Error> }))
vi.mock('../../../sessions/lists/load-sessions', () => ({ refreshSessionsForDirectories: async () => {} }))
vi.mock('../../../sessions/operations/move-session', () => ({
  async moveSession({ id }: { id: string }, _from: string, to: string) {
    const move = `${id} ${to}`
    // Throws before it records, so the list holds only moves that succeeded.
    if (server.failures[move]) throw server.failures[move]
    server.moves.push(move)
  },
}))

const tree = { root: sessionRecord('root'), sourceDirectory: '/old' }
const worktreesOfTree = () => ['one', 'two', 'root'].map((id) => useSessionUiStore.getState().worktreeMetadata.get(id)?.path)
const cleanUp = vi.fn(async () => {})
const move = () => moveSessionTree(tree, async () => ({ directory: '/new', metadata: { path: '/new' }, onMoveFailure: cleanUp }))

beforeEach(() => {
  // Changes the object in place, since the mocked moveSession holds on to this very one.
  Object.assign(server, { moves: [], failures: {} })
  cleanUp.mockClear()
  useSessionStatusStore.setState({ activeSessionIds: new Set() })
  knowSessions(tree.root, ...['one', 'two'].map((id) => sessionRecord(id, { parentID: 'root' })))
  // 'two' begins without a worktree, which shows that the way back restores a missing tie as well
  // and doesn't put '/old' everywhere.
  for (const id of ['one', 'two', 'root']) setWorktreeMetadata(id, id === 'two' ? null : { path: '/old' })
})

test('the root moves last, and not a second time meanwhile', async () => {
  // The first call marks all three sessions as pending before it first waits, so the second
  // already finds them taken.
  const [first, second] = [move(), move()]
  await expect(second).rejects.toThrow('Session move already in progress')
  expect(await first).toBe('/new')
  expect(server.moves).toEqual(['one /new', 'two /new', 'root /new'])
  expect(worktreesOfTree()).toEqual(['/new', '/new', '/new'])
  expect(useSessionMoveStore.getState().pendingSessionIds.size).toBe(0)
})

test('an agent that has begun while its new worktree was made stays where it is', async () => {
  const prepare = async () => {
    // Set inside the preparation: the check that must notice it runs after the destination exists
    // and before the first move.
    useSessionStatusStore.setState({ activeSessionIds: new Set(['two']) })
    return { directory: '/new', metadata: { path: '/new' }, onMoveFailure: cleanUp }
  }
  await expect(moveSessionTree(tree, prepare)).rejects.toBeInstanceOf(SessionAtWorkError)
  expect(server.moves).toEqual([])
  expect(cleanUp).toHaveBeenCalledOnce()
})

test('a refused move puts everything back, takes its new worktree away and is still a failure', async () => {
  server.failures['root /new'] = new Error('Refused')
  await expect(move()).rejects.toThrow('Refused')
  // The root is refused after 'one' and 'two' have moved, so these two go back in reverse order.
  expect(server.moves).toEqual(['one /new', 'two /new', 'two /old', 'one /old'])
  expect(worktreesOfTree()).toEqual(['/old', undefined, '/old'])
  expect(cleanUp).toHaveBeenCalledOnce()
  expect(useSessionMoveStore.getState().pendingSessionIds.size).toBe(0)
})

// After a timeout the root itself may have arrived; in the other case 'one' is left in '/new'.
// Cleaning up would take the folder from under them.
test.each([
  ['the server did not answer', { 'root /new': markNetworkFailure(new Error('Request timed out')) }, SessionMoveOutcomeUnknownError],
  ['one could not be moved back', { 'root /new': new Error('Refused'), 'one /old': new Error('Refused') }, SessionMoveRollbackError],
])('the new worktree stays while a session may be in it: %s', async (_, failures, kind) => {
  server.failures = failures
  await expect(move()).rejects.toBeInstanceOf(kind)
  expect(cleanUp).not.toHaveBeenCalled()
})

// '/old/' differs from '/old' only by its slash and counts as the same folder.
test.each([
  [{ path: '/old/', worktreeStatus: 'ready' }, 'Source and destination are the same'],
  [{ path: '/new', worktreeStatus: 'pending' }, 'Destination worktree is not ready'],
] as const)('nothing moves to %o', async (destination, message) => {
  await expect(moveSessionTreeToWorktree(tree, destination)).rejects.toThrow(message)
  expect(server.moves).toEqual([])
})
