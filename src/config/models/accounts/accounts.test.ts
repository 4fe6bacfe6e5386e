/*
 * Drives the account code end to end against a fake server: a table maps "METHOD path" to an
 * answer or to a function that makes one, and the tests look at the stores and at the calls the
 * server recorded. Before each test the server is new and the clock is fake, so that polling moves
 * only when a test advances it. Sign-ins come first, then keys, the list of integrations and the
 * saving of a provider of one's own. Tests whose code has to pause by itself go back to the real
 * clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../../../runtime/opencode/client'
import { createFakeServer } from '../../../runtime/opencode/test-server'
import { beginCustomProvider } from '../custom/draft-store'
import { saveCustomProvider } from '../custom/save-provider'
import { connectWithKey } from './connect-with-key'
import type { SignInMethod } from './integrations'
import { loadIntegrations, useIntegrationsStore } from './integrations-store'
import { cancelSignIn, extractDeviceCode, signInKey, startSignIn, submitSignInCode, useSignInStore } from './sign-ins'

let server: ReturnType<typeof createFakeServer>
const method: SignInMethod = { id: 'web', type: 'oauth', label: 'Web' }
const mill = '/api/integration/mill'
const attempt = `${mill}/connect/oauth/a1`
/**
 * The envelope that OpenCode's lists and records come in; the code under test unwraps `data`.
 */
const answer = (data: unknown) => ({ location: { directory: '/', project: { id: 'p', directory: '/', canonical: '/' } }, data })
/**
 * From `created` to `expires` are 600,000 ms, ten minutes, which the test of an ending sign-in
 * counts on. `paste` is set in both modes, so a code may be handed in while the mode is "auto",
 * too.
 */
const begun = (mode: 'auto' | 'code') =>
  answer({ attemptID: 'a1', url: '', instructions: '', mode, paste: true, time: { created: 0, expires: 600_000 } })
const refusal = (message: string) => Response.json({ _tag: 'InvalidRequestError', message }, { status: 400 })
/**
 * Looks under the plain key `mill`, so a sign-in of an isolated space doesn't show here.
 */
const phase = () => useSignInStore.getState().mill?.phase

beforeEach(() => {
  vi.useFakeTimers()
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // The DELETE needs an answer in nearly every test, since cancelling and running out of time both
  // send it.
  server = createFakeServer({ [`POST ${mill}/connect/oauth`]: begun('auto'), [`DELETE ${attempt}`]: null })
  opencodeClient.reconnectToRuntimeBaseUrl()
})
afterEach(async () => {
  // Cancels while the clock is still fake, so that no sign-in left waiting goes on asking during
  // the next test.
  await cancelSignIn('mill')
  vi.useRealTimers()
})

/**
 * Resolves once the sign-in has begun, not once it is done, and hands back the spy. Passing
 * undefined first keeps the default spy while choosing another method.
 */
const begin = (onConnected = vi.fn(), by: SignInMethod = method) => {
  return startSignIn({ integrationID: 'mill', name: 'Mill', method: by, onConnected }).then(() => onConnected)
}

test('a status that can not be read ends no sign-in, its answer does', async () => {
  const statuses = [new Response(null, { status: 503 }), answer({ status: 'pending', time: {} }), answer({ status: 'complete', time: {} })]
  // Each question takes the next status from the list, so the order above is the order in which
  // they are seen.
  server.answers[`GET ${attempt}`] = () => statuses.shift()!
  const onConnected = await begin()
  // The times fit a question every two seconds: the 503 at 2 s and "pending" at 4 s fall within
  // 4.5 s, "complete" at 6 s within the 2 s that follow.
  await vi.advanceTimersByTimeAsync(4_500)
  expect(phase()).toMatchObject({ kind: 'waiting' })
  await vi.advanceTimersByTimeAsync(2_000)
  expect(phase()).toBeUndefined()
  expect(onConnected).toHaveBeenCalledOnce()
})

test('a sign-in ends when OpenCode stops waiting or when it is cancelled, and OpenCode hears of both', async () => {
  server.answers[`GET ${attempt}`] = answer({ status: 'pending', time: {} })
  await begin()
  await vi.advanceTimersByTimeAsync(9 * 60_000)
  expect(phase()).toMatchObject({ kind: 'waiting' })
  // Nine minutes plus 62 s make 602 s: past the limit of 600 s, with room for one more question to
  // notice it.
  await vi.advanceTimersByTimeAsync(60_000 + 2_000)
  expect(phase()).toMatchObject({ kind: 'failed' })
  expect(server.calls().at(-1)).toBe(`DELETE ${attempt}`)

  await begin()
  await cancelSignIn('mill')
  // Counted after the cancelling, so its own DELETE is included. Ten more seconds would hold
  // several questions; an equal count shows that none was sent.
  const asked = server.calls().length
  expect(server.calls().at(-1)).toBe(`DELETE ${attempt}`)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([phase(), server.calls().length]).toEqual([undefined, asked])
})

test('a program signs in, and what it says on the way shows', async () => {
  server.answers[`POST ${mill}/connect/command`] = answer({ attemptID: 'a1', time: {} })
  const statuses = [answer({ status: 'pending', message: 'Enter ABCD-1234', time: {} }), answer({ status: 'complete', time: {} })]
  // Commands are asked about under another path than OAuth attempts, though the attempt has the
  // same id.
  server.answers[`GET ${mill}/connect/command/a1`] = () => statuses.shift()!
  const onConnected = await begin(undefined, { id: 'program', type: 'command', label: 'Program', command: ['mill', 'login'] })
  await vi.advanceTimersByTimeAsync(2_000)
  // The start gave no instructions; the message of the first status has taken their place.
  expect(phase()).toMatchObject({ kind: 'waiting', attempt: { instructions: 'Enter ABCD-1234' } })
  await vi.advanceTimersByTimeAsync(2_000)
  expect(onConnected).toHaveBeenCalledOnce()
})

test.each([
  ['code', 'awaitingCode'],
  ['auto', 'waiting'],
] as const)('a wrong code can be corrected, with the mode %s', async (mode, kind) => {
  server.answers[`POST ${mill}/connect/oauth`] = begun(mode)
  // Any code but "right" is refused with status 400 and the words "No.", which have to arrive as
  // `problem`.
  server.answers[`POST ${attempt}/complete`] = ({ body }) => ((body as { code: string }).code === 'right' ? null : refusal('No.'))
  const onConnected = await begin()
  await submitSignInCode('mill', 'wrong')
  // The phase returns to the kind it had before, with `isSubmitting` false, so the second code can
  // be handed in without a new sign-in. No timer is advanced, so no status is asked for either.
  expect(phase()).toMatchObject({ kind, problem: 'No.', isSubmitting: false })
  await submitSignInCode('mill', 'right')
  expect(onConnected).toHaveBeenCalledOnce()
})

test('the accounts of an isolated space are its own', async () => {
  server.answers[`POST ${mill}/connect/oauth`] = begun('code')
  await startSignIn({ integrationID: 'mill', name: 'Mill', method, onConnected: vi.fn(), directory: '/spaces/s-1/app' })
  expect(phase()).toBeUndefined()
  // Begun in `/spaces/s-1/app` but found under `/spaces/s-1`: folders within one space share a
  // key.
  expect(useSignInStore.getState()[signInKey('mill', '/spaces/s-1')]).toBeDefined()
  // The general clean-up cancels the plain key `mill` only, so this sign-in has to be ended here.
  await cancelSignIn(signInKey('mill', '/spaces/s-1'))
})

// Small letters don't count, and a code may not begin inside a longer word: `XAB12-CD34` must not
// yield `AB12-CD34`.
test.each([
  ['Enter AB12-CD345 there.', 'AB12-CD345'],
  ['Enter ab12-cd34 there.', undefined],
  ['See XAB12-CD34.', undefined],
])('the device code of %j', (instructions, code) => expect(extractDeviceCode(instructions)).toBe(code))

// The 403 is doubtful because `isAboutKey` sees "model" before it looks at the number. The
// complaint about credit matches none of its words. In the refused case the key within the reason
// has become "…".
test.each([
  ['taken', null, { kind: 'connected' }, false],
  [
    'refused with the first request',
    'Incorrect API key provided: s3cret',
    { kind: 'refused', reason: 'Incorrect API key provided: …' },
    true,
  ],
  [
    'good for other models',
    '403: model is not enabled for your project',
    { kind: 'doubtful', reason: '403: model is not enabled for your project' },
    false,
  ],
  ['good without credit', 'Your credit is used up', { kind: 'doubtful', reason: 'Your credit is used up' }, false],
] as const)('a key that is %s', async (_name, complaint, outcome, isTakenBack) => {
  const old = { type: 'credential', id: 'old', label: 'Old' }
  const connections = [old]
  // A function, because the integration is read before and after the key is given, and the
  // difference tells which credential is new.
  server.answers[`GET ${mill}`] = () => answer({ id: 'mill', name: 'Mill', methods: [], connections: [...connections] })
  server.answers[`POST ${mill}/connect/key`] = () => {
    connections.push({ ...old, id: 'new' })
    return null
  }
  // A 502 is no 404, so `tryProvider` reports the words at once instead of pausing for models and
  // trying again.
  server.answers['POST /api/small-model/generate'] = () =>
    complaint ? Response.json({ error: complaint }, { status: 502 }) : { text: 'ready' }
  server.answers['DELETE /api/credential/new'] = null
  expect(await connectWithKey({ providerId: 'mill', integrationID: 'mill', key: 's3cret' })).toEqual(outcome)
  // Only `new` may be taken back; `old` was there before and has to survive a refused key.
  expect(server.calls().filter((call) => call.startsWith('DELETE'))).toEqual(isTakenBack ? ['DELETE /api/credential/new'] : [])
})

const integration = (id: string) => ({ id, name: id, methods: [{ type: 'key' }], connections: [] })

test('MCP servers and search services are no model providers, unless they have models as well', async () => {
  server.answers['GET /api/provider'] = answer([{ id: 'finder', name: 'Finder', activation: 'auto' }])
  server.answers['GET /api/integration'] = answer(['mill', 'tickets', 'atlas', 'finder'].map(integration))
  server.answers['GET /api/mcp'] = answer([{ name: 'Tickets', status: { status: 'needs_auth' }, integrationID: 'tickets' }])
  server.answers['GET /api/websearch/provider'] = answer([
    { id: 'atlas', name: 'Atlas' },
    { id: 'finder', name: 'Finder' },
  ])
  await loadIntegrations('/')
  // `tickets` belongs to an MCP server, and `atlas` is a search service without models. `finder`
  // is one as well, but stands among the providers. `mill` stays without being listed there, since
  // it is neither.
  expect(useIntegrationsStore.getState().integrations?.map(({ id }) => id)).toEqual(['mill', 'finder'])
})

// The third entry holds the `apiKey` of each configuration write in order, the last one the number
// of keys given to OpenCode. With an integration there is one write without the key; without one,
// a second write carries it.
test.each([
  ['OpenCode, where that keeps keys for it', [integration('mill')], [undefined], 1],
  ['the configuration, where nobody else keeps it', [], [undefined, 's3cret'], 0],
])('the key of a provider of one’s own goes to %s', async (_name, integrations, written, given) => {
  // The lists that follow are read with pauses.
  vi.useRealTimers()
  Object.assign(server.answers, {
    'GET /api/provider': answer([{ id: 'mill', name: 'Mill', activation: 'auto' }]),
    'GET /api/integration': answer(integrations),
    [`GET ${mill}`]: answer(integration('mill')),
    [`POST ${mill}/connect/key`]: null,
    'PUT /api/provider': {},
    'POST /api/small-model/generate': { text: 'ready' },
  })
  beginCustomProvider()
  const config = { name: 'Mill', package: 'p', settings: { baseURL: 'http://mill.test' }, models: {} }
  expect(await saveCustomProvider({ providerID: 'mill', name: 'Mill', icon: null, apiKey: 's3cret', config })).toBe(true)
  const writes = server.sent
    .filter(({ call }) => call === 'PUT /api/provider')
    .map(({ body }) => body as { config: typeof config & { settings: { apiKey?: string } } })
  expect(writes.map((body) => body.config.settings.apiKey)).toEqual(written)
  expect(server.calls().filter((call) => call === `POST ${mill}/connect/key`)).toHaveLength(given)
})

test('a key goes to no other server that the window goes to while OpenCode starts anew with its provider', async () => {
  vi.useRealTimers()
  Object.assign(server.answers, {
    'GET /api/provider': answer([{ id: 'mill', name: 'Mill', activation: 'auto' }]),
    'GET /api/integration': answer([]),
    'PUT /api/provider': { requiresReload: true, reloadDelayMs: 1 },
    'GET /api/opencode/health': () => {
      // The window moves to another server while the save waits for OpenCode to be healthy again,
      // and the old wait still gets a good answer.
      server.switchServer()
      opencodeClient.reconnectToRuntimeBaseUrl()
      return { healthy: true }
    },
    'POST /api/small-model/generate': { text: 'ready' },
  })
  beginCustomProvider()
  const config = { name: 'Mill', package: 'p', settings: { baseURL: 'http://mill.test' }, models: {} }
  expect(await saveCustomProvider({ providerID: 'mill', name: 'Mill', icon: null, apiKey: 's3cret', config })).toBe(false)
  // Without an integration a second write would carry the key, as in the test above. One write
  // means that it was never sent.
  expect(server.calls().filter((call) => call === 'PUT /api/provider')).toHaveLength(1)
})
