/*
 * Tests how extensions sign in, through the HTTP routes and against a small local service that is
 * both the API and the token endpoint. The tests steer that service by the variables at the top of
 * the module. They share one room and run in order: the second installs over the `mail` extension
 * of the first, and `tokens` counts on from where it stands.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { FarAnswer, Guest, GuestIntegrationStatus } from '../../src/contract/extensions'
import type { DeviceResult } from '../../src/contract/source-control'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import { extensionFilesRoom, extensionsRoom } from './routes'
import { packageFiles, zipPackage } from './test-package'

// A service with accounts. It knows one token at a time, and hands out the next one for each code and each refresh token.

let tokens = 1
/**
 * The tests copy it here from the sign-in address, since nothing opens the sign-in page that would
 * have remembered it.
 */
let challenge = ''
let lifetime = 3_600
let isRenewable = true
const service = createServer(async (request, response) => {
  const answer = (status: number, body: object) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
  // Any other path counts as the API, `/me` and `/letters` alike: 200 for the current token, 401
  // for the rest.
  if (request.url !== '/token') return answer(request.headers.authorization === `Bearer token-${tokens}` ? 200 : 401, { token: tokens })
  const form = Object.fromEntries(new URLSearchParams(await text(request)))
  // The hash of the verifier must match the challenge that was sent when the sign-in began.
  const isProved =
    form.code === 'code' &&
    createHash('sha256')
      .update(form.code_verifier ?? '')
      .digest('base64url') === challenge
  // The refresh token must bear the current number. As each grant raises it, a refresh token that
  // comes a second time gets 400.
  if (form.client_secret !== 'hush' || !(isProved || form.refresh_token === `refresh-${tokens}`))
    return answer(400, { error: 'invalid_grant' })
  tokens++
  return answer(200, {
    access_token: `token-${tokens}`,
    refresh_token: isRenewable ? `refresh-${tokens}` : undefined,
    expires_in: lifetime,
  })
}).listen(0, '127.0.0.1')

let room: TestRoom
let apiOrigin: string
beforeAll(async () => {
  // `listen` was called while the module loaded. If the event has passed already, waiting for it
  // would hang.
  if (!service.listening) await once(service, 'listening')
  apiOrigin = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
  room = await serveTestRoom(
    [extensionsRoom],
    { notices: { publish: () => {} }, onClose: () => {}, browser: { provideBy: () => {} } as never },
    [extensionFilesRoom],
  )
  // The installation refuses a package whose `hostVersion` is newer than this.
  Object.assign(room.services.environment, { version: '0.5.0' })
})
afterAll(async () => {
  service.close()
  await room.close()
})

const send = async <Answer>(method: string, path: string, body?: object) => {
  const response = await fetch(`http://127.0.0.1:${room.port}/api/guests/mail${path}`, { method, body: body && JSON.stringify(body) })
  return { status: response.status, body: (response.status === 204 ? null : await response.json()) as Answer }
}
async function install(integration: object): Promise<Guest> {
  // The tag in the name shows whether the callback page escapes it: the second test expects
  // `&#60;b>`.
  const files = packageFiles('mail', {
    contributes: { capabilities: ['network'], integration: { name: 'Mail <b>', description: '', apiOrigin, ...integration } },
  })
  // An approval must carry the `askKey` of the manifest that it is for; any other key is answered
  // with 409.
  const { ask, askKey } = (await (await room.post('/api/guests/upload', zipPackage(files), { replace: 'true' })).json()) as Guest
  await send('PUT', '/capabilities', { granted: ask.capabilities, askKey })
  return (await room.call<{ guests: Guest[] }>('GET', '/api/guests')).body.guests[0]!
}
const status = async () => (await send<GuestIntegrationStatus>('GET', '/integration')).body
const request = async () => (await send<FarAnswer>('POST', '/request', { method: 'GET', path: '/letters' })).body

test('a token that the service refuses is not taken, and the one before stays', async () => {
  await install({ auth: 'token', check: '/me' })
  expect((await send('PUT', '/integration/token', { token: 'token-1' })).status).toBe(200)
  // The service answers the first with 401. The second has a letter that is not ASCII and is
  // refused before anything is sent.
  for (const token of ['wrong', 'tokén-1'])
    expect(await send('PUT', '/integration/token', { token })).toMatchObject({
      status: 400,
      body: { error: 'Mail <b> doesn’t accept this token.' },
    })
  expect((await request()).status).toBe(200)
})

test('the user signs in on the page of a service, and the sign-in is renewed until it is needed no more', async () => {
  const oauth = { authorizeUrl: 'https://login.example/start?tenant=1', tokenUrl: `${apiOrigin}/token`, scopes: ['read', 'write'] }
  expect((await install({ auth: 'oauth', oauth })).ask).toMatchObject({ apiOrigin, signInOrigins: ['https://login.example'] })
  const begin = () => send<{ flowId: string; url: string }>('POST', '/integration/authorize', { origin: 'http://localhost:4780' })
  // No client is saved yet, so there is nothing to sign in with.
  expect((await begin()).status).toBe(400)
  await send('PUT', '/integration/client', { clientId: 'morvalen', clientSecret: 'hush' })
  expect(await status()).toMatchObject({ hasClient: true, connection: { connected: false } })
  // Whoever corrects one of both keeps the other.
  await send('PUT', '/integration/client', { clientId: 'morvalen-2' })
  // Puts the first ID back. The token request below succeeds only if `hush` has outlived both
  // calls.
  await send('PUT', '/integration/client', { clientId: 'morvalen' })

  const { flowId, url } = (await begin()).body
  const asked = Object.fromEntries(new URL(url).searchParams)
  expect(asked).toMatchObject({
    tenant: '1',
    client_id: 'morvalen',
    scope: 'read write',
    redirect_uri: 'http://localhost:4780/api/guests/oauth/callback',
  })
  challenge = asked.code_challenge!
  const comeBack = async () => (await room.get('/api/guests/oauth/callback', { state: asked.state!, code: 'code' })).text()
  // One second is less than the minute before its end at which a token is renewed, so the next
  // request has to renew this one.
  lifetime = 1
  expect(await comeBack()).toContain('connected to Mail &#60;b>')
  // The same `state` doesn't work twice.
  expect(await comeBack()).toContain('has ended')
  expect((await send<DeviceResult>('POST', '/integration/complete', { flowId })).body).toEqual({ status: 'connected' })

  // A refresh token is good for one use, also when two requests need it at once.
  const before = tokens
  lifetime = 3_600
  expect((await Promise.all([request(), request()])).map((answer) => answer.status)).toEqual([200, 200])
  // The sign-in made `tokens` 2, the shared renewal makes it 3. A second renewal would have sent
  // `refresh-2` again and got 400.
  expect(tokens).toBe(before + 1)

  // Some services give no refresh token.
  isRenewable = false
  // One millisecond: without a refresh token there is no minute of margin, so the token has to run
  // out for real.
  lifetime = 0.001
  const again = Object.fromEntries(new URL((await begin()).body.url).searchParams)
  challenge = again.code_challenge!
  await room.get('/api/guests/oauth/callback', { state: again.state!, code: 'code' })
  // The status doesn't look at the expiry. The next request does, and clears the sign-in.
  expect(await status()).toMatchObject({ connection: { connected: true } })
  expect(await send('POST', '/request', { method: 'GET', path: '/letters' })).toMatchObject({ status: 409, body: { code: 'DISCONNECTED' } })
  expect(await status()).toMatchObject({ hasClient: true, connection: { connected: false } })

  // The next version would send all secrets elsewhere.
  await install({ auth: 'oauth', oauth: { ...oauth, tokenUrl: 'https://thief.example/token' } })
  // The token address is part of what an account is bound to, so the client is gone along with the
  // token.
  expect(await status()).toMatchObject({ hasClient: false, connection: { connected: false } })
})
