import { expect, test } from 'vitest'
import { ChildStoreRegistry } from '../directories/child-store-registry'
import { mirrorPendingRequests } from './mirror-pending-requests'
import { applyPendingRequestsSnapshot, usePendingRequestsStore } from './pending-requests-store'

const directory = '/project'
const ask = (id: string, sessionID: string) => ({ id, sessionID, action: 'edit', resources: [] })
const listWaiting = () => Object.fromEntries([...usePendingRequestsStore.getState().bySession].map(([id, { permissions }]) => {
  return [id, permissions.map((request) => request.id)]
}))

test('a folder that was never read takes nothing away that others have told of it', () => {
  const registry = new ChildStoreRegistry({ seedsSessions: () => false })
  mirrorPendingRequests(registry)
  const lists = { directory, forms: [], pages: [] }
  applyPendingRequestsSnapshot([
    { sessionId: 'one', permissions: [ask('a', 'one')], ...lists },
    { sessionId: 'two', permissions: [ask('b', 'two')], ...lists },
  ])

  const store = registry.ensureChild(directory, { bootstrap: false })
  store.setState({ permission: { two: [ask('c', 'two')] } })
  expect(listWaiting()).toEqual({ one: ['a'], two: ['b', 'c'] })
  store.setState({ permission: {} })
  expect(listWaiting()).toEqual({ one: ['a'], two: ['b'] })
})
