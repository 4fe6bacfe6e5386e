/*
 * Checks how a folder's store and the list of all folders follow each other. Each test connects a
 * registry to the list, feeds the list through snapshots and the folder through plain state
 * changes, and compares the request ids that remain. The tests differ in when the folder's status
 * becomes complete, which ends its taking over from the list.
 */
import { beforeEach, expect, test } from 'vitest'
import { ChildStoreRegistry } from '../directories/child-store-registry'
import { mirrorPendingRequests } from './mirror-pending-requests'
import { applyPendingRequestsSnapshot, usePendingRequestsStore } from './pending-requests-store'

const directory = '/project'
const ask = (id: string, sessionID: string) => ({ id, sessionID, action: 'edit', resources: [] })
const listWaiting = () =>
  Object.fromEntries(
    [...usePendingRequestsStore.getState().bySession].map(([id, { permissions }]) => {
      return [id, permissions.map((request) => request.id)]
    }),
  )

const lists = { directory, forms: [], pages: [] }

beforeEach(() => usePendingRequestsStore.setState({ bySession: new Map() }))

test('a folder takes nothing away that others have told of it since it was read', () => {
  const registry = new ChildStoreRegistry({ seedsSessions: () => false })
  mirrorPendingRequests(registry)
  const store = registry.ensureChild(directory, { bootstrap: false })
  // Complete before the snapshot comes, so the folder adopts neither a nor b. If it held them, the
  // next state without them would take them out of the list.
  store.setState({ status: 'complete' })
  applyPendingRequestsSnapshot([
    { sessionId: 'one', permissions: [ask('a', 'one')], ...lists },
    { sessionId: 'two', permissions: [ask('b', 'two')], ...lists },
  ])

  store.setState({ permission: { two: [ask('c', 'two')] } })
  expect(listWaiting()).toEqual({ one: ['a'], two: ['b', 'c'] })
  store.setState({ permission: {} })
  expect(listWaiting()).toEqual({ one: ['a'], two: ['b'] })
})

test('a folder that is not read yet has what is known of its requests, and its own reading corrects that', () => {
  const registry = new ChildStoreRegistry({ seedsSessions: () => false })
  mirrorPendingRequests(registry)
  // The list is filled before the folder has a store, so ensureChild has to bring the adoption
  // about. Only session one is adopted, as elsewhere belongs to /other.
  applyPendingRequestsSnapshot([
    { sessionId: 'one', permissions: [ask('a', 'one')], ...lists },
    { sessionId: 'elsewhere', permissions: [ask('x', 'elsewhere')], ...lists, directory: '/other' },
  ])
  const store = registry.ensureChild(directory, { bootstrap: false })
  const listHeld = () =>
    Object.fromEntries(Object.entries(store.getState().permission).map(([id, asked]) => [id, asked.map((request) => request.id)]))
  expect(listHeld()).toEqual({ one: ['a'] })

  applyPendingRequestsSnapshot([
    { sessionId: 'one', permissions: [], ...lists },
    { sessionId: 'two', permissions: [ask('b', 'two')], ...lists },
  ])
  expect(listHeld()).toEqual({ two: ['b'] })

  // The folder had adopted b, so dropping it removes b from the list as well. It never held x,
  // which therefore stays.
  store.setState({ permission: {}, status: 'complete' })
  expect(listWaiting()).toEqual({ elsewhere: ['x'] })
})
