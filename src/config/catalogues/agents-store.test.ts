/*
 * Runs the agents store against a fake server and checks what is sent as well as what the lists
 * hold afterwards. One table gives the agents that OpenCode lists, another the origin of each, and
 * the store joins the two. The tests share one store, so the runtime reset before each of them has
 * to clear what the last one left.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { resetStoresForRuntimeSwitch } from '../../runtime/switch-reset'
import { isAgentListedInSettings } from './agent-definitions'
import { useAgentsStore } from './agents-store'

const blank = { request: { settings: {}, headers: {}, body: {} }, permissions: [], hidden: false, mode: 'all' }
const listed = ['build', 'writer', 'helper', 'older', 'bare'].map((id) => ({ ...blank, id, name: id, hidden: id === 'helper' }))
/**
 * One case for each way to be defined: built in, by a Markdown file, by neither file, and by JSON
 * with a scope that is neither project nor user and so becomes undefined. The agent named bare has
 * no entry, so its request fails.
 */
const origins = {
  build: { sources: { md: { exists: false }, json: { exists: false } }, isBuiltIn: true },
  writer: {
    sources: {
      md: { exists: true, scope: 'project', path: '/shop/.opencode/agents/texts/writer.md' },
      json: { exists: false },
    },
    isBuiltIn: false,
  },
  older: { sources: { md: { exists: false }, json: { exists: false } }, isBuiltIn: false },
  helper: { scope: 'elsewhere', sources: { md: { exists: false }, json: { exists: true, path: '/opencode.json' } }, isBuiltIn: false },
}

let server: ReturnType<typeof createFakeServer>
const store = () => useAgentsStore.getState()
const notice = { runtimeKey: '', previousRuntimeKey: 'old', apiBaseUrl: '', previousApiBaseUrl: '' }

beforeEach(() => {
  // Keeps the output quiet and records it; the test about keys reads these calls.
  vi.spyOn(console, 'info').mockImplementation(() => {})
  server = createFakeServer({
    'GET /api/agent': { location: {}, data: listed },
    ...Object.fromEntries(Object.entries(origins).map(([name, origin]) => [`GET /api/config/agents/${name}`, origin])),
    'GET /api/config/disabled-agents': { agents: [{ name: 'old', scope: 'user', path: null }] },
    'PATCH /api/config/agents/writer': {},
    'POST /api/config/agents/new': { requiresManualRestart: true },
  })
  resetStoresForRuntimeSwitch(notice)
})

test('agents are listed with where they are defined', async () => {
  expect(await store().loadAgents('/shop')).toBe(true)
  const agents = store().agentsByDirectory['/shop']!
  expect(
    agents.map(({ name, scope, group, isFromElsewhere, path, native }) => [name, scope, group, isFromElsewhere, path, native]),
  ).toEqual([
    ['build', undefined, undefined, false, null, true],
    ['writer', 'project', 'texts', false, '/shop/.opencode/agents/texts/writer.md', false],
    ['helper', undefined, undefined, false, '/opencode.json', false],
    ['older', undefined, undefined, true, null, false],
    // Nothing is known of this one.
    ['bare', undefined, undefined, undefined, undefined, undefined],
  ])
  // The helper is hidden, yet a JSON file defines it, so it isn't native and stays listed. A
  // hidden agent that is native, as in the next line, is not.
  expect(agents.map(isAgentListedInSettings)).toEqual([true, true, true, true, true])
  expect(isAgentListedInSettings({ ...agents[0]!, hidden: true })).toBe(false)
  expect(store().getVisibleAgents('/shop')).toHaveLength(4)
})

test('an update sends only what changes, and null for what is taken away', async () => {
  await store().updateAgent('writer', { color: '', steps: null, disabled: false, permissions: null }, '/shop')
  const [update] = server.sent
  // Empty, null and false all travel as null, except permissions, which become an empty list.
  expect(update).toMatchObject({ query: { directory: '/shop' }, body: { color: null, steps: null, disabled: null, permissions: [] } })
  // The fields that the patch doesn't name are undefined and vanish in JSON, so the server leaves
  // them alone.
  expect(Object.keys(update!.body as object)).toHaveLength(4)
  // The patch names disabled, even if as false, and that alone makes the store read the disabled
  // agents again.
  expect(store().disabledAgentsByDirectory['/shop']).toHaveLength(1)
})

test('a refusal reaches the page', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  server.answers['DELETE /api/config/agents/build'] = () => Response.json({ error: 'A built-in agent stays' }, { status: 400 })
  await expect(store().deleteAgent('build', 'user')).rejects.toThrow('A built-in agent stays')
  // No route answers for this name, so the call has to reject.
  await expect(store().createAgent({ name: 'gone' })).rejects.toThrow()
})

test('a new agent shows before OpenCode knows it, and its keys stay out of the log', async () => {
  const request = { headers: { Authorization: 'secret' } }
  const draft = { name: 'new', model: 'acme/large#deep', request }
  expect(await store().createAgent(draft, '/shop')).toEqual({ ok: true, requiresManualRestart: true })
  // The mode is filled in although the draft has none; blank fields are not sent.
  expect(server.sent[0]?.body).toEqual({ mode: 'subagent', model: 'acme/large#deep', request })
  const model = { providerID: 'acme', id: 'large', variant: 'deep' }
  // The server's list never gains this agent, so it can come just from the draft. The reference is
  // split at the slash and the hash into provider, model and variant.
  expect(store().agentsByDirectory['/shop']?.find(({ name }) => name === 'new')).toMatchObject({ mode: 'subagent', model })
  expect(JSON.stringify(vi.mocked(console.info).mock.calls)).not.toContain('secret')
})

test('a copy that is begun loses its keys and its original on the way to another server, not its text', () => {
  const request = { headers: { 'X-Token': 'secret' } }
  store().setAgentDraft({ name: 'poet', system: 'Rhyme.', request, copyOf: { name: 'writer', directory: '/shop' } })
  resetStoresForRuntimeSwitch(notice)
  // toEqual passes over keys that are undefined, which is how the reset blanks the two fields.
  expect(store().agentDraft).toEqual({ name: 'poet', system: 'Rhyme.' })
})
