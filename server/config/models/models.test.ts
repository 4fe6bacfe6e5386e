/*
 * Checks two things: which model chooseModel takes from a short fixed list, and how the route for
 * model discovery talks to a service. The table calls chooseModel directly with a settings object
 * that has just a read method. The second test writes configuration files into a room, starts an
 * HTTP server on this machine and records the headers of the requests that arrive there. Its
 * requests share that one record, so their order matters: the checks by position count on the
 * calls made before them.
 */
import type { ModelInfo } from '@opencode/client'
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SmallModelRequest } from '../../../src/contract/config'
import type { SettingsFile } from '../../settings/settings-file'
import { chooseModel } from './small-model'
import { openTestRoom, type TestRoom } from '../test-room'

/**
 * A price of 0 gives an empty cost list, so such a model counts as one without a price. The cast
 * is needed because only the fields that the choice reads are filled in.
 */
const model = (name: string, price: number) => {
  const [providerID, id] = name.split('/')
  return { providerID, id, cost: price ? [{ input: price, output: price }] : [] } as unknown as ModelInfo
}
/**
 * With these prices big/small at 2 is the cheapest of all, below opencode/fast at 3. So it is
 * expected even where the preferred provider is missing.
 */
const models = [model('big/large', 9), model('big/small', 2), model('opencode/free', 0), model('opencode/fast', 3), model('home/own', 0)]

test.each<[string, Partial<SmallModelRequest>, object, string | undefined]>([
  ['the cheapest of the preferred provider', { preferredProviderID: 'big', preferredModelID: 'large' }, {}, 'big/small'],
  ['the preferred one where nothing has a price', { preferredProviderID: 'home', preferredModelID: 'own' }, {}, 'home/own'],
  ['the provider of the default model', {}, { defaultModel: 'big/large' }, 'big/small'],
  ["a free one of OpenCode's own provider", { preferredProviderID: 'opencode' }, {}, 'opencode/free'],
  ["the user's own choice", { preferredProviderID: 'big' }, { smallModelUseDefault: false, smallModelOverride: 'home/own' }, 'home/own'],
  ['another provider when the preferred one is not connected', { preferredProviderID: 'gone' }, {}, 'big/small'],
  ['none when the text may not go elsewhere', { preferredProviderID: 'gone', restrictToPreferredProvider: true }, {}, undefined],
  [
    'no choice that lies elsewhere then',
    { preferredProviderID: 'big', restrictToPreferredProvider: true },
    { smallModelUseDefault: false, smallModelOverride: 'home/own' },
    'big/small',
  ],
  ['exactly the named model', { model: 'home/own', restrictToPreferredProvider: true }, {}, 'home/own'],
  ['no other than the named model', { model: 'home/gone' }, {}, undefined],
])('takes %s', (_name, request, settings, expected) => {
  const chosen = chooseModel(models, { prompt: '', system: '', ...request }, { read: () => settings } as SettingsFile)
  // Without a chosen model this stays undefined, which the cases that expect none compare with.
  expect(chosen && `${chosen.providerID}/${chosen.id}`).toBe(expected)
})

let room: TestRoom
beforeEach(() => void (room = openTestRoom()))
afterEach(() => {
  // A variable set by one test would otherwise still be there for the next one.
  vi.unstubAllEnvs()
  room.close()
})

test('lists the models of a service, and sends a stored key only to its own address', async () => {
  const seen: IncomingHttpHeaders[] = []
  const known = 'claude-opus-4-1-20250805'
  // The headers are recorded before anything is decided, so refused and redirected requests count
  // as well. The key is judged before the path.
  const service = createServer((request, response) => {
    seen.push(request.headers)
    if (request.headers.authorization === 'Bearer wrong') {
      return void response.writeHead(401).end(JSON.stringify({ error: { message: 'No such key: wrong. Ask at the desk.' } }))
    }
    if (request.url === '/models') return void response.writeHead(404).end('404 page not found')
    if (request.url !== '/v1/models') return void response.writeHead(302, { location: '/v1/models' }).end()
    // The second entry has a number as its id. The answer expected below has exactly one model, so
    // such an entry must be dropped and not fail the whole list.
    response.end(JSON.stringify({ data: [{ id: known, context_length: 5, supported_parameters: ['tools'] }, { id: 7 }] }))
  })
  // Port 0 lets the system pick a free one, which is known only after "listening".
  service.listen(0, '127.0.0.1')
  await once(service, 'listening')
  const address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
  try {
    const settings = { baseURL: `${address}/v1`, apiKey: 'stored' }
    room.put('config/opencode/opencode.json', JSON.stringify({ providers: { mine: { settings } } }))
    const ask = (baseURL: string, apiKey = '', protocol = 'openai') => {
      const request = { providerID: 'mine', baseURL, apiKey, protocol, headers: { 'x-team': 'a' }, metadataProviderID: 'mine' }
      return room.call('POST', '/api/provider/discover-models', request)
    }
    expect(await ask(`${address}/v1`)).toMatchObject({
      status: 200,
      body: { models: [{ id: known, limit: { context: 5 }, capabilities: { tools: true }, metadata: { name: 'Claude Opus 4.1' } }] },
    })
    await ask(`${address}/v1/`, 'typed')
    expect(seen.map((headers) => headers.authorization)).toEqual(['Bearer stored', 'Bearer typed'])
    const refused = 'The service does not accept the key. No such key: …. Ask at the desk.'
    // The service repeats the key in its message. The answer must show "…" in its place, both in
    // the error and in the words quoted from the service.
    expect((await ask(`${address}/v1`, 'wrong')).body).toMatchObject({
      error: refused,
      code: 'service-key-refused',
      words: 'No such key: …. Ask at the desk.',
    })
    expect((await ask(`${address}/elsewhere`)).status).toBe(502)
    // Three requests came before, so this looks at the fourth alone. A second entry here would
    // mean that the redirect was followed, and a value instead of undefined that the stored key
    // went to another path of the same host.
    expect(seen.slice(3).map((headers) => headers.authorization)).toEqual([undefined])
    expect((await ask(address)).body).toMatchObject({ code: 'service-elsewhere' })
    expect((await ask('file:///etc')).status).toBe(400)
    expect((await ask(`${address}/v1`, '{env:MORVALEN_NO_SUCH_KEY}')).status).toBe(400)
    // With this protocol the key travels in x-api-key, and no authorization header may go along.
    await ask(`${address}/v1`, 'typed', 'anthropic')
    expect(seen.at(-1)).toMatchObject({ 'x-api-key': 'typed', 'anthropic-version': expect.any(String), 'x-team': 'a' })
    expect(seen.at(-1)).not.toHaveProperty('authorization')

    // The project only adds a model: all else stands in the user's own file, and the form has no headers of that.
    vi.stubEnv('MORVALEN_TEST_TOKEN', 'secret')
    const headers = { 'X-Token': 'Token {env:MORVALEN_TEST_TOKEN}' }
    room.put('config/opencode/opencode.json', JSON.stringify({ providers: { mine: { settings, headers } } }))
    room.put('project/opencode.json', JSON.stringify({ providers: { mine: { models: { fast: {} } } } }))
    await ask(`${address}/v1`)
    expect(seen.at(-1)).toMatchObject({ authorization: 'Bearer stored', 'x-token': 'Token secret' })
    // Headers from the configuration are bound to the stored address just as the key is.
    await ask(`${address}/elsewhere`)
    expect(seen.at(-1)).not.toHaveProperty('x-token')
  } finally {
    service.closeAllConnections()
    service.close()
  }
})
