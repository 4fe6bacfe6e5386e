/*
 * Drives the MCP status store against a fake OpenCode server whose answers come from one shared
 * record, `states`. Connecting and disconnecting change that record, and the next refresh reads it
 * back, so the tests see the same round trip as a view would. Events are fed in by hand to check
 * which folders are read again.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import { createFakeServer, heldAnswer } from '../../runtime/opencode/test-server'
import { tellFollowers, tellStreamFollowers } from '../../sync/events/event-followers'
import { mcpStatusKey, useMcpStatusStore } from './mcp-status-store'

let states: Record<string, string>
let server: ReturnType<typeof createFakeServer>
const store = () => useMcpStatusStore.getState()
/**
 * Built anew for each request, so a test can change `states` and expect the next refresh to show
 * it.
 */
const list = () => ({ data: Object.entries(states).map(([name, status]) => ({ name, status: { status } })) })
const stateOf = (name: string) => store().getStatusForDirectory('/shop')[name]?.status.status

beforeEach(() => {
  states = { docs: 'disabled', files: 'connected' }
  const turn = (name: string, state: string) => () => {
    states[name] = state
    return null
  }
  server = createFakeServer({
    'GET /api/mcp': list,
    'POST /api/experimental/mcp/docs/connect': turn('docs', 'connected'),
    'POST /api/experimental/mcp/docs/disconnect': turn('docs', 'disabled'),
    'POST /api/experimental/mcp/files/connect': null,
    'POST /api/experimental/mcp/lost/connect': () => Response.json({ _tag: 'UnknownError', message: 'No such program' }, { status: 500 }),
  })
  opencodeClient.reconnectToRuntimeBaseUrl()
  // `true` replaces the state instead of merging into it, so that folders from an earlier test
  // don't linger. The methods survive because the initial state holds them too.
  useMcpStatusStore.setState(useMcpStatusStore.getInitialState(), true)
})

test.each([
  ['/shop/', '/shop'],
  ['C:\\shop\\', 'C:/shop'],
  [' ', '__global__'],
  [null, '__global__'],
])('%s has the key %s', (directory, key) => {
  expect(mcpStatusKey(directory)).toBe(key)
})

// "docs" was off, so the test connects it, reads "connected" and turns it off again. "files" was
// connected before, so it must not be disconnected.
test('a test leaves each server as it was', async () => {
  await store().refresh({ directory: '/shop' })
  expect(await store().testConnection('docs', '/shop')).toMatchObject({ status: { status: { status: 'connected' } } })
  expect(stateOf('docs')).toBe('disabled')
  await store().testConnection('files', '/shop')
  expect(stateOf('files')).toBe('connected')
})

test('why a server could not be reached is known until its own state says so', async () => {
  await expect(store().connect('lost', '/shop')).rejects.toThrow('No such program')
  await store().refresh({ directory: '/shop' })
  // "lost" is not in the server's list yet, and a refresh drops only the diagnostics of servers
  // that the list names.
  expect(store().diagnosticsByDirectory['/shop']).toEqual({ lost: { status: 'failed', error: 'No such program' } })
  states.lost = 'failed'
  await store().refresh({ directory: '/shop' })
  expect(store().diagnosticsByDirectory['/shop']).toEqual({})
})

test('an older answer does not replace a newer one', async () => {
  const slow = heldAnswer({ data: [{ name: 'docs', status: { status: 'pending' } }] })
  server.answers['GET /api/mcp'] = slow.answer
  // Not awaited: this refresh has to be still under way when `connect` starts a newer one for the
  // same folder.
  const first = store().refresh({ directory: '/shop' })
  server.answers['GET /api/mcp'] = list
  await store().connect('docs', '/shop')
  slow.release()
  await first
  // The older refresh returns without touching the state, so the loading sign must have been
  // cleared by the newer one.
  expect([stateOf('docs'), store().loadingKeys]).toEqual(['connected', { '/shop': false }])
})

test('a change at the server concerns only folders that somebody looks at', async () => {
  await store().refresh({ directory: '/shop' })
  states.docs = 'needs_auth'
  for (const directory of ['/shop', '/blog', '']) tellFollowers({ type: 'mcp.status.changed', properties: { server: 'docs' } }, directory)
  await expect.poll(() => stateOf('docs')).toBe('needs_auth')
  expect(Object.keys(store().byDirectory)).toEqual(['/shop'])
  // One call is the first refresh, the other follows the event for "/shop". "/blog" was never
  // read, so its event costs no request.
  expect(server.calls()).toHaveLength(2)
})

test('what could not be read while OpenCode was away is read when it is back', async () => {
  server.answers['GET /api/mcp'] = () => Response.json({ message: 'Away' }, { status: 503 })
  await store().refresh({ directory: '/shop' })
  expect(store().getErrorForDirectory('/shop')).not.toBeNull()
  server.answers['GET /api/mcp'] = list
  // With no events missed, only folders whose last reading failed are read again.
  tellStreamFollowers({ type: 'connected', runtimeKey: 'local', eventsMissed: false })
  await vi.waitFor(() => expect(stateOf('files')).toBe('connected'))
  expect(store().getErrorForDirectory('/shop')).toBeNull()
})

test('what was read from an OpenCode that was still starting is read again when its events were missed', async () => {
  server.answers['GET /api/mcp'] = { data: [] }
  await store().refresh({ directory: '/shop' })
  server.answers['GET /api/mcp'] = list
  // The empty list was a valid answer and left no error, so `eventsMissed` alone must bring about
  // the second reading.
  tellStreamFollowers({ type: 'connected', runtimeKey: 'local', eventsMissed: true })
  await vi.waitFor(() => expect(stateOf('files')).toBe('connected'))
})
