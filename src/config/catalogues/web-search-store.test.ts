/*
 * Checks how search results and key forms are read, and how the store handles a choice of
 * provider. The first tests call plain functions with tables of input. The later ones share a fake
 * server and a store that lives on between tests, so the setup loads it anew each time. They swap
 * entries in `server.answers` to make a request slow or let it fail, then compare the shown
 * selection and the calls sent.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import { createFakeServer, heldAnswer } from '../../runtime/opencode/test-server'
import { readWebSearchCredentialAccess, readWebSearchKeyForm } from './web-search-credentials'
import { parseWebSearchResults } from './web-search-output'
import { useWebSearchStore, type WebSearchSnapshot } from './web-search-store'

// ---- what the chat reads

test.each([
  ['No search results found. Try other words.', { kind: 'empty' }],
  ['Nothing of the kind', null],
  ['## [A](ftp://a.test)', null],
  [
    '## [Notes [2]](https://www.a.test/x(1))\nPublished: 2025-01-31\n\nFirst\nSecond\n## [https://b.test](https://b.test)\nPublished: long ago',
    {
      kind: 'results',
      results: [
        { url: 'https://www.a.test/x(1)', host: 'a.test', title: 'Notes [2]', published: '2025-01-31', snippet: 'First\nSecond' },
        { url: 'https://b.test', host: 'b.test', title: null, published: null, snippet: 'Published: long ago' },
      ],
    },
  ],
])('%j', (text, expected) => {
  // A heading may have brackets in its title and its address, while an ftp address makes it no
  // heading at all. "Published: long ago" is more than one word, so it stays in the snippet
  // instead of becoming a date.
  expect(parseWebSearchResults(text)).toEqual(expected)
})

// ---- keys

const connections = [
  { type: 'env', name: 'A_KEY' },
  { type: 'credential', id: 'c1', label: 'Key' },
] as const
const textField = { key: 'url', type: 'string', format: 'uri' } as const

// In the last case the form is empty, so there is no way to connect and the stored c1 doesn't
// count.
test.each([
  ['a stored key', [{ type: 'key' }], connections, { kind: 'stored', ids: ['c1'] }, 'key'],
  ['a key of the environment', [{ type: 'key' }], connections.slice(0, 1), { kind: 'env', name: 'A_KEY' }, 'key'],
  ['no key yet', [{ type: 'external', id: 'm', form: [textField] }], [], { kind: 'none' }, 'form'],
  ['a key that can not be given here', [{ type: 'external', id: 'm', form: [] }], connections, { kind: 'unsupported' }, undefined],
] as const)('a service has %s', (_, methods, connected, key, connect) => {
  // The variable method is added to every case, to show that `envNames` is filled even when the
  // key is 'unsupported'.
  const integration = { id: 'a', name: 'A', methods: [...methods, { type: 'env', names: ['A_KEY'] }], connections: [...connected] }
  const access = readWebSearchCredentialAccess(integration as Parameters<typeof readWebSearchCredentialAccess>[0])
  expect([access.key, access.connect?.kind, access.envNames]).toEqual([key, connect, ['A_KEY']])
})

test('only forms of plain texts can be filled in', () => {
  // The hidden field is dropped without spoiling the form, and a field without a title is labelled
  // with its key.
  expect(readWebSearchKeyForm([textField, { key: 'x', type: 'string', hidden: true }])).toEqual([
    { key: 'url', label: 'url', description: null, placeholder: null, required: false, url: true },
  ])
  expect(readWebSearchKeyForm([textField, { key: 'seats', type: 'number' }])).toBeNull()
  expect(readWebSearchKeyForm([{ ...textField, options: [{ value: 'a', label: 'A' }] }])).toBeNull()
})

// ---- the choice

let server: ReturnType<typeof createFakeServer>
const store = () => useWebSearchStore.getState()
/**
 * The cast holds only after a successful `load`, which the setup has awaited.
 */
const snapshot = () => (store().state as { snapshot: WebSearchSnapshot }).snapshot

beforeEach(async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  server = createFakeServer({
    'GET /api/websearch/provider': { data: [{ id: 'a', name: 'A' }] },
    'GET /api/config': [{ type: 'document', info: { websearch: { provider: 'a' } } }],
    'GET /api/integration': { data: [{ id: 'b', name: '', methods: [], connections: [], metadata: { websearch: true } }] },
    'GET /api/config/websearch': { projectPath: null },
    'PUT /api/config/websearch': null,
  })
  opencodeClient.reconnectToRuntimeBaseUrl()
  await store().load()
})

test('a choice shows at once, and a failed one goes back unless there is a newer one', async () => {
  // The service has an empty name, so its id is shown in its place.
  expect(snapshot()).toMatchObject({ selection: { kind: 'provider', id: 'a' }, connectable: [{ id: 'b', name: 'b' }] })
  const slow = heldAnswer(Response.json({ error: 'Read-only' }, { status: 500 }))
  server.answers['PUT /api/config/websearch'] = slow.answer
  const first = store().setSelection({ kind: 'off' })
  // Checked without awaiting `first`: the choice has to show before the server has answered.
  expect(snapshot().selection).toEqual({ kind: 'off' })
  // The first PUT must have reached the held answer before the entry is swapped; otherwise it
  // would get the quick one meant for the second.
  await vi.waitFor(() => expect(server.calls()).toContain('PUT /api/config/websearch'))
  server.answers['PUT /api/config/websearch'] = null
  const second = store().setSelection({ kind: 'random' })
  // The first choice fails only now, when 'random' is already chosen, so going back to provider a
  // would overwrite the newer choice.
  slow.release()
  expect(await Promise.all([first, second])).toEqual([false, true])
  expect(snapshot().selection).toEqual({ kind: 'random' })
  server.answers['PUT /api/config/websearch'] = () => new Response(null, { status: 500 })
  expect(await store().setSelection({ kind: 'default' })).toBe(false)
  // Goes back to 'random', the last choice that was saved, and not to the provider loaded at the
  // start.
  expect(snapshot().selection).toEqual({ kind: 'random' })
  // The choices 'off', 'random' and 'default' are sent as false, 'random' and null.
  expect(server.sent.filter(({ call }) => call.startsWith('PUT')).map(({ body }) => body)).toEqual([
    { selection: false },
    { selection: 'random' },
    { selection: null },
  ])
})

test('of two choices that both fail neither stays', async () => {
  server.answers['PUT /api/config/websearch'] = () => new Response(null, { status: 500 })
  // When the second choice is made, the first is shown but not saved. Going back to what was shown
  // before would leave 'off', which failed too.
  await Promise.all([store().setSelection({ kind: 'off' }), store().setSelection({ kind: 'random' })])
  expect(snapshot().selection).toEqual({ kind: 'provider', id: 'a' })
})

test("a project's own choice can't be changed here, and a failed reading keeps what is shown", async () => {
  server.answers['GET /api/config/websearch'] = { projectPath: '/shop' }
  await store().load()
  // Only the list of providers fails in this second load, yet the override from the first one must
  // still be there.
  server.answers['GET /api/websearch/provider'] = () => new Response(null, { status: 500 })
  await store().load()
  expect(snapshot().projectOverride).toBe('/shop')
  // Refused before any request: the answer is false and no PUT is sent.
  expect(await store().setSelection({ kind: 'off' })).toBe(false)
  expect(server.calls()).not.toContain('PUT /api/config/websearch')
})
