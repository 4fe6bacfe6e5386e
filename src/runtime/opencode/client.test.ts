/*
 * Drives the client against a fake server and checks what leaves it: the folder header, the
 * address, how long a request may take and how often one is sent. The tests set answers by method
 * and path, ask through the client and then look at the results or at the recorded requests. Where
 * timing matters, a held answer keeps a request open, so that a cache can be cleared or the server
 * switched before that answer arrives.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { setRuntimeEndpoint } from '../endpoint'
import { createApiClient } from './api-client'
import { createFakeServer, heldAnswer, location } from './test-server'

// Globals replaced through `vi.stubGlobal` would otherwise outlive the test that replaced them.
afterEach(() => vi.unstubAllGlobals())

/**
 * A single document entry is enough: merged with nothing before it, it comes out as `{ model }`.
 */
const config = (model: string) => [{ type: 'document', info: { model } }]
const agents = { location, data: [{ id: 'build', name: 'Build', mode: 'primary', hidden: false, permissions: [], request: {} }] }

test('an operation works in the folder it is given, else in the current one, else in none', async () => {
  const { client, sent } = createFakeServer({ 'GET /api/vcs': { location, data: { branch: { current: 'main' } } } })
  await client.getVcs()
  client.setDirectory('/current/')
  await client.getVcs()
  // The slash at the end of a folder is dropped and the rest is percent-encoded: ä becomes its two
  // UTF-8 bytes, %C3%A4.
  await client.getVcs('/dir with ä/')
  expect(sent.map(({ headers }) => headers.get('x-opencode-directory'))).toEqual([null, '%2Fcurrent', '%2Fdir%20with%20%C3%A4'])
  expect(client.getScopedSdkClient('/a/')).toBe(client.getScopedSdkClient('/a'))
})

test('the server may lie below a path', async () => {
  const { client } = createFakeServer({ 'GET /below/api/config': config('a/b') })
  // The base ends in a slash, which must not be doubled when `/api` is put behind it.
  setRuntimeEndpoint({ apiBaseUrl: 'https://server.test/below/', runtimeKey: 'first' })
  client.reconnectToRuntimeBaseUrl()
  expect(await client.getConfig()).toEqual({ model: 'a/b' })
  expect(client.getBaseUrl()).toBe('https://server.test/below/api')
})

test('a read is given up after its time, what writes or works is not', async () => {
  // Settles only when the request's signal aborts, so a call without a time limit stays open.
  const never = (request: { signal: AbortSignal }) =>
    new Promise((_, reject) => {
      request.signal.addEventListener('abort', () => reject(request.signal.reason))
    })
  createFakeServer({
    'GET /api/session/x': never,
    'POST /api/session/x/generate': never,
    'DELETE /api/session/x/revert': never,
    'GET /api/command': never,
  })
  const sdk = createApiClient({ requestTimeoutMs: 20 })
  const cause = (call: Promise<unknown>) => call.catch((failure: Error) => failure.cause)
  expect(await cause(sdk.session.get({ sessionID: 'x' }))).toMatchObject({ message: 'OpenCode request timed out after 20ms' })
  const work = [sdk.session.generate({ sessionID: 'x', prompt: 'Hi' }), sdk.session.revert.clear({ sessionID: 'x' })]
  // Both outcomes become plain words, so the race tells that a call has settled, whichever way it
  // went.
  const ended = Promise.race(
    work.map((call) =>
      call.then(
        () => 'answered',
        () => 'failed',
      ),
    ),
  )
  // 60 ms is three times the limit of 20 ms, so a limit that also covered the POST or the DELETE
  // would have ended the race first.
  expect(await Promise.race([ended, new Promise((resolve) => setTimeout(resolve, 60, 'waiting'))])).toBe('waiting')
  const stop = new AbortController()
  const cancelled = cause(sdk.command.list({}, { signal: stop.signal }))
  // This comes in the same turn as the call, before the 20 ms can pass, so the cause is the
  // caller's reason and not the timeout.
  stop.abort(new Error('Not wanted any more'))
  expect(await cancelled).toMatchObject({ message: 'Not wanted any more' })
})

// ---- sharing and keeping

test('what many ask at once is asked once for each folder', async () => {
  const { client, calls } = createFakeServer({
    'GET /api/config': config('a/b'),
    'GET /api/agent': agents,
    'GET /api/model': { location, data: [{ id: 'm' }] },
    'GET /api/provider': { location, data: [] },
  })
  const ask = (directory: string) => [client.getConfig(directory), client.listAgents(directory), client.getProvidersForConfig(directory)]
  // Nine calls, but `/a` and `/a/` are one folder: two folders make two requests for each path.
  // The catalog of `/a` is `answers[2]`.
  const answers = await Promise.all([...ask('/a'), ...ask('/a/'), ...ask('/b')])
  expect(
    calls()
      .filter((call) => call !== 'GET /api/model/default')
      .toSorted(),
  ).toEqual([
    'GET /api/agent',
    'GET /api/agent',
    'GET /api/config',
    'GET /api/config',
    'GET /api/model',
    'GET /api/model',
    'GET /api/provider',
    'GET /api/provider',
  ])
  // The default model could not be read, and that is no reason to have none.
  expect(answers[2]).toEqual({ providers: [], models: [{ id: 'm', variants: [] }] })
})

test('a configuration is kept for a moment, but not one that was asked for before a change', async () => {
  const { client, answers, calls } = createFakeServer()
  const old = heldAnswer(config('old/model'))
  answers['GET /api/config'] = old.answer
  const early = client.getConfig()
  client.clearConfigCache()
  answers['GET /api/config'] = config('new/model')
  expect(await client.getConfig()).toEqual({ model: 'new/model' })
  // The old answer arrives after the new one was cached. Its own caller still gets it, but it must
  // not replace the newer entry, which the next call reads without a third request.
  old.release()
  expect(await early).toEqual({ model: 'old/model' })
  expect(await client.getConfig()).toEqual({ model: 'new/model' })
  expect(calls()).toHaveLength(2)
})

test('a fresh catalog and an invalidated agent list do not join a request that is already running', async () => {
  const { client, answers, calls } = createFakeServer({ 'GET /api/provider': { location, data: [] } })
  const models = heldAnswer({ location, data: [] })
  answers['GET /api/model'] = models.answer
  const running = client.getProvidersForConfig()
  const fresh = client.getProvidersForConfig(null, { fresh: true })
  models.release()
  // Both catalogs have the same content, so only their identity shows that the fresh one came from
  // a second read.
  expect(await running).not.toBe(await fresh)

  answers['GET /api/agent'] = agents
  const first = client.listAgents('/a')
  // The first request is still running here. Forgetting it under the other spelling of the folder
  // makes the next caller send its own.
  client.invalidateAgentList('/a/')
  await Promise.all([first, client.listAgents('/a')])
  expect(calls().filter((call) => call === 'GET /api/agent')).toHaveLength(2)
})

test("the providers of a space are the runtime's own, its models are not", async () => {
  const { client, sent } = createFakeServer({
    'GET /api/model': { location, data: [] },
    'GET /api/provider': { location, data: [] },
  })
  await client.getProvidersForConfig('/spaces/s-1/sub')
  // Undefined would mean that the request was not sent at all, null that it was sent without a
  // folder.
  const folderOf = (call: string) => sent.find((request) => request.call === call)?.headers.get('x-opencode-directory')
  expect([folderOf('GET /api/model'), folderOf('GET /api/provider')]).toEqual(['%2Fspaces%2Fs-1%2Fsub', null])
})

// ---- another server in the middle

test('after a switch nobody gets what the old server was asked for', async () => {
  const { client, answers, switchServer } = createFakeServer()
  const old = heldAnswer(config('old/model'))
  answers['GET /api/config'] = old.answer
  const before = client.getSdkClient()
  const early = client.getConfig()
  switchServer()
  answers['GET /api/config'] = config('new/model')
  // Released after the switch, the old answer still reaches the caller that waited for it, but the
  // next `getConfig` must ask the new server.
  old.release()
  expect(await early).toMatchObject({ model: 'old/model' })
  expect(await client.getConfig()).toMatchObject({ model: 'new/model' })
  expect(client.getSdkClient()).not.toBe(before)
})
