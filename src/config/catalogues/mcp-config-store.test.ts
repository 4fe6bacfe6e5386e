/*
 * Runs the MCP configuration store against a fake server that lists whatever `stored` holds at the
 * time. Before each test the list of `/shop` is loaded, which gives the store a known state to
 * merge drafts into and to compare with the server. The tests then change `stored` to play another
 * window, or `server.answers` to let a call succeed.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { tellFollowers } from '../../sync/events/event-followers'
import { useMcpConfigStore } from './mcp-config-store'

type Server = Record<string, unknown>

let stored: Server[]
let server: ReturnType<typeof createFakeServer>
const store = () => useMcpConfigStore.getState()
const findServer = (name: string, directory: string | null) =>
  store()
    .getMcpServersForDirectory(directory)
    .find((known) => known.name === name)
/**
 * Leaves out the GET requests, which loads and checks send as well.
 */
const sent = () => server.sent.filter(({ call }) => call.startsWith('PATCH'))

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  stored = [{ name: 'docs', scope: 'user', type: 'remote', url: 'https://docs.test', headers: { Authorization: 'mine' } }]
  // A function, so that a test can reassign `stored` and have the next read see it.
  server = createFakeServer({ 'GET /api/config/mcp': () => stored, 'PATCH /api/config/mcp/docs': { reloadFailed: true, warning: 'Later' } })
  await store().loadMcpConfigs({ directory: '/shop', force: true })
})

test('a saved server tells what became of it', async () => {
  const result = await store().updateMcp('docs', { type: 'remote', url: 'https://new.test' }, '/shop')
  expect(result).toEqual({ ok: true, reloadFailed: true, message: undefined, warning: 'Later' })
  // The draft names neither scope nor headers; both come from the loaded entry, because the server
  // takes the entry as a whole.
  expect(sent()[0]?.body).toEqual({ scope: 'user', type: 'remote', url: 'https://new.test', headers: { Authorization: 'mine' } })
})

test("somebody else's change is not replaced unseen", async () => {
  stored = [{ ...stored[0], headers: { Authorization: 'theirs' } }]
  const save = () => store().updateMcp('docs', { type: 'remote', url: 'https://new.test' }, '/shop')
  await expect(save()).rejects.toThrow('has changed "docs" meanwhile')
  expect(sent()).toHaveLength(0)
  // The failed save has also brought the other's headers into the list, so the second save passes
  // the check.
  expect(findServer('docs', '/shop')?.headers).toEqual({ Authorization: 'theirs' })
  expect(await save()).toMatchObject({ ok: true })
})

test('a deletion that fails leaves the selection', async () => {
  store().setSelectedMcp('docs')
  // DELETE has no answer yet. `deleteMcp` turns the error into a result instead of throwing.
  expect(await store().deleteMcp('docs', '/shop', 'user')).toMatchObject({ ok: false })
  server.answers['DELETE /api/config/mcp/docs'] = {}
  expect(store().selectedMcpName).toBe('docs')
  expect(await store().deleteMcp('docs', '/shop', 'user')).toMatchObject({ ok: true })
  expect(store().selectedMcpName).toBeNull()
})

test("a server that another window adds shows in the project's list and in the user's own", async () => {
  useProjectsStore.setState({ projects: [{ id: 'shop', path: '/shop' }], activeProjectId: 'shop' })
  // The event refreshes lists that have been loaded, so the user's own has to be read first;
  // `/shop` was read in `beforeEach`.
  await store().loadMcpConfigs({ directory: null })
  stored = [...stored, { name: 'lamps', scope: 'user', type: 'remote', url: 'https://lamps.test' }]
  tellFollowers({ type: 'mcp.status.changed', properties: { server: 'lamps' } }, '')
  // Polled, because the event's follower starts the refresh without anyone awaiting it.
  for (const directory of ['/shop', null]) await expect.poll(() => findServer('lamps', directory)).toBeDefined()
})
