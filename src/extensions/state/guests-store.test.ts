/*
 * Runs reloadGuests against a fake server and checks how the store divides the answer into
 * readable and unreadable guests.
 */
import { expect, test } from 'vitest'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { reloadGuests, useGuestsStore } from './guests-store'

test('an extension that this page can’t read takes none of the others along', async () => {
  const readable = {
    id: 'tides',
    name: 'Tides',
    source: 'upload',
    enabled: true,
    storageId: 'a',
    filesKey: 'f',
    ask: { capabilities: [], filesystem: [], origins: [], apiOrigin: null, command: [], sockets: [] },
    askKey: 'k',
    granted: [],
    fileEditors: [],
    commands: [],
    actions: [],
    tools: [],
    surface: false,
    providesBrowser: false,
  }
  // The unknown source fails the guest schema, so the union falls back to unreadableGuest, and the
  // missing filesKey then sorts the entry out.
  const newer = { ...readable, id: 'moon', storageId: 'b', source: 'somewhere new' }
  createFakeServer({ 'GET /api/guests': { guests: [readable, newer], unreadable: [] } })
  await reloadGuests()
  const { guests, unreadable, status } = useGuestsStore.getState()
  // An entry that can't be read still leaves the status ready.
  expect([guests.map(({ id }) => id), unreadable.map(({ id }) => id), status]).toEqual([['tides'], ['moon'], 'ready'])
})
