/*
 * Checks who gets into the server, by password, passkey, device token, connect link or as a guest,
 * and that they are out again once what let them in is gone. One server is started for the file
 * and shared by nearly all tests; visitors with addresses of their own send it calls. Since the
 * password and the environment are shared too, a test that changes them registers the way back
 * before it does so. Many tests make something happen in the middle of a call, by a mock or a body
 * held back, to see that a right is looked at again at the end. The last test starts servers of
 * its own, to go through a restart.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { get, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { SignedIn } from '../../src/contract/access'
import { windowHeader } from '../../src/contract/window-header'
import { portTunnelPath } from '../../src/contract/browser-control'
import type { Client, ClientCreated, PairingCreated, PairingRedeemed } from '../../src/contract/devices'
import { messageStreamPath } from '../../src/contract/opencode'
import { signAddress } from '../../src/lib/signed-address'
import { hashToken, proveToken } from '../../src/lib/token-proof'
import { readEnvironment } from '../environment'
import { type RunningServer, startServer } from '../start'
import { JsonFile } from '../storage/json-file'
import type { Arrival } from './caller'
import { createVisitor, type Visitor } from './test-visitor'

/**
 * `vi.mock` is moved above the imports, so its factory can only reach what is hoisted as well. It
 * is an object and not a bare function so that a test can put another `whileVerified` in later.
 */
const happening = vi.hoisted(() => ({ whileVerified: async () => {} }))
// The rest of the library stays real. Only the check of a new passkey is replaced, since no
// authenticator is here to sign anything.
vi.mock('@simplewebauthn/server', async (load) => ({
  ...(await load<object>()),
  // Waiting here holds a registration open between its check and its end, which is where a test
  // can change the password. The random id keeps the passkeys of several tests apart.
  async verifyRegistrationResponse() {
    await happening.whileVerified()
    return { registrationInfo: { credential: { id: randomUUID(), publicKey: new Uint8Array(), counter: 0 } } }
  },
}))

const password = 'open sesame'
/** What a browser makes of a passkey, as far as the calls look at it. */
const credential = { id: 'key', response: {} }
let folder: string
let server: RunningServer
let addresses = 0

/** From an address of its own, so that one test's wrong passwords slow down no other. */
const visit = (way: Arrival['way'] = 'network', token?: string) =>
  createVisitor(server.services, { way, address: `10.0.0.${(addresses += 1)}` }, token)
/**
 * Goes straight to the settings, past the route that asks for the present password and refuses
 * short ones. So a test can also take the password away or put it back when nobody is signed in.
 */
const setPassword = (text: string) => server.services.settings.change({ desktopUiPassword: text })

/**
 * Fails the test at once when the server refuses. What is in `more` goes into the body beside the
 * password, such as `issueClientToken`; the visitor comes back signed in.
 */
async function signIn(visitor: Visitor = visit(), more: object = {}): Promise<Visitor> {
  expect(await visitor.ask('POST', '/auth/session', { password, ...more })).toMatchObject({ status: 200 })
  return visitor
}

/**
 * Has the owner make a connect link and returns the server's answer together with `redeem`, which
 * plays the device that uses it. `more` is spread last, so it can replace the label or narrow down
 * the kinds of device.
 */
async function pair(owner: Visitor, more: object = {}) {
  const { body } = await owner.ask<PairingCreated>('POST', '/api/client-auth/pairing/sessions', {
    label: 'Couch',
    serverUrl: 'https://desk.example',
    ...more,
  })
  const device = { clientLabel: 'Phone', clientKind: 'mobile', deviceName: 'Phone', devicePlatform: 'android' }
  // Each call comes from a new visitor, so nothing but the body tells one device from another.
  // `change` is spread last: `{ secret: 'guess' }` spoils the secret and leaves the right pairing
  // id.
  const redeem = (change: object = {}) =>
    visit().ask<PairingRedeemed>('POST', '/api/client-auth/pairing/redeem', {
      pairingId: body.pairing.id,
      secret: body.pairing.secret,
      ...device,
      ...change,
    })
  return { ...body, redeem }
}

/** The browser that keeps it plays no part here. */
async function addPasskey(madeBy?: string): Promise<string> {
  const { passkeys } = server.services.authority
  // The request id ties the end of the registration to its start. The empty response below gets
  // through only because the library's check of it is replaced above.
  const { requestId } = await passkeys.startRegistration({ origin: 'http://localhost', rpID: 'localhost' }, 'Key')
  return (await passkeys.finishRegistration(requestId, {}, madeBy)).id
}

/** The headers of a browser that has signed in by this passkey. */
async function enterBy(passkeyId: string): Promise<Record<string, string>> {
  const { authority, environment } = server.services
  // The sign-in notes both the passkey and the device that made it. Tests below remove the one or
  // the other and look at what goes along.
  const { cookie, windowKey } = await authority.signIns.begin(false, { passkeyId, deviceId: authority.passkeys.makerOf(passkeyId) })
  // The cookie's name holds the port of the server. The window key has to come beside it in a
  // header, as the cookie alone is not enough.
  return { cookie: `morvalen_session_${environment.port}=${cookie}`, [windowHeader]: windowKey }
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-access-'))
  // Port 0 lets the system pick a free one, and the data go to a fresh folder, so that runs side
  // by side do not meet.
  const variables = { PORT: '0', MORVALEN_DATA_DIR: join(folder, 'data'), OPENCODE_URL: 'http://127.0.0.1:9' }
  server = await startServer(readEnvironment(variables), { info() {}, warn() {} })
  // Set while the server runs and not by its environment, because the tests change it in the same
  // way.
  await setPassword(password)
})
// The server ends first, since it still writes to the folder until then. The retries help where
// the system holds on to a file for a moment longer.
afterAll(async () => {
  await server.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

describe('a password', () => {
  it('is asked of everybody, and without one only this machine gets in', async () => {
    const ways = ['machine', 'network', 'tunnel', 'relay'] as const
    expect(await Promise.all(ways.map((way) => visit(way).isIn()))).toEqual([false, false, false, false])
    // Registered before the change, so that the password comes back even if an expectation fails.
    // Otherwise each later test that signs in would fail as well.
    onTestFinished(() => setPassword(password))
    await setPassword('')
    expect(await Promise.all(ways.map((way) => visit(way).isIn()))).toEqual([true, false, false, false])
  })

  it('is missing for windows of this machine alone, not for a tool that reads whatever address it is given', async () => {
    onTestFinished(() => setPassword(password))
    await setPassword('')
    // A plain request instead of a visitor, so that it carries no headers of the application but
    // those given here. Without the window header the answer is 401, with it 200.
    const read = (headers: Record<string, string>) =>
      new Promise((resolve) => {
        // `resume` throws the body away. An answer that nobody reads would keep its connection
        // busy.
        get(`${server.address}/api/config/settings`, { headers }, (answer) => resolve(answer.resume().statusCode))
      })
    expect([await read({}), await read({ [windowHeader]: '1' })]).toEqual([401, 200])
  })

  it('gives a cookie that no script reads, for as long as was asked for', async () => {
    const visitor = visit()
    expect(await visitor.ask('GET', '/auth/session')).toMatchObject({ status: 401, body: { authenticated: false } })
    expect(await visitor.ask('POST', '/auth/session', { password: 'open sesam' })).toMatchObject({
      status: 401,
      body: { error: 'This password is wrong.' },
    })
    const short = await visitor.ask('POST', '/auth/session', { password })
    // Kept now, because the second sign-in gives this visitor another cookie. The end of the test
    // needs the former one.
    const first = visitor.cookie()
    // The 43 characters are what 32 bytes come to in base64url without padding. The pattern ends
    // after `SameSite=Lax`, so there is no `Max-Age`: the browser drops this cookie when its
    // session ends.
    expect(String(short.headers['set-cookie'])).toMatch(/^morvalen_session_\d+=[\w-]{43}; Path=\/; HttpOnly; SameSite=Lax$/)
    const long = await visitor.ask(
      'POST',
      '/auth/session',
      { password, trustDevice: true },
      { origin: `https://localhost:${server.services.environment.port}` },
    )
    // 2592000 seconds are 30 days, which `trustDevice` brings. `Secure` comes with the origin,
    // which is an https one this time.
    expect(String(long.headers['set-cookie'])).toMatch(/Max-Age=2592000; .*Secure/)
    expect(await visitor.ask('GET', '/auth/session')).toMatchObject({ status: 200, body: { authenticated: true } })
    // Signing in anew makes the former cookie worthless.
    expect((await visit().ask('GET', '/api/version', undefined, { cookie: first })).status).toBe(401)
  })

  it('gives a cookie that is of no use to the other ports of its host, which get it as well', async () => {
    const browser = await signIn()
    const cookie = browser.cookie()
    // Sent by a new visitor, who has no sign-in of its own: what gets through does so by the
    // cookie and the key given here.
    const call = (key: string) => visit().ask('GET', '/api/version', undefined, { cookie, [windowHeader]: key })
    expect([(await call('1')).status, (await call(browser.windowKey())).status]).toEqual([401, 200])
  })

  it('knows its cookie among others of the same name, which pages of other ports can set for some of its paths', async () => {
    const browser = await signIn()
    const [name] = browser.cookie().split('=')
    // The foreign cookie stands first, so a server that looked only at the first one of this name
    // would answer 401.
    const headers = { cookie: `${name}=foreign; ${browser.cookie()}`, [windowHeader]: browser.windowKey() }
    const call = async () => (await visit().ask('GET', '/api/version', undefined, headers)).status
    expect(await call()).toBe(200)
    // Signing in with both cookies has to end the sign-in that the second one belongs to. That is
    // why the same headers get 401 afterwards.
    await visit().ask('POST', '/auth/session', { password }, headers)
    expect(await call()).toBe(401)
  })

  it('can be changed and removed only by whoever gives the present one, which counts as a guess', async () => {
    onTestFinished(() => setPassword(password))
    const thief = await signIn()
    // Without an argument the present password is undefined, and JSON leaves such a field out. So
    // `change()` sends none at all, which is something else than a wrong one.
    const change = (presentUiPassword?: string) =>
      thief.ask('PUT', '/api/config/settings', { desktopUiPassword: 'mine from now on', presentUiPassword })
    expect((await change()).status).toBe(403)
    // Each guess takes the server long, on purpose.
    const matches = vi.spyOn(server.services.authority.password, 'matches').mockResolvedValue(false)
    // The call without a password before this does not count as a guess. If it did, the fifth turn
    // here would already get 429.
    for (let count = 0; count < 5; count += 1) expect((await change('guess')).status).toBe(403)
    matches.mockRestore()
    // The real comparison is back and the password is right, but the tries are used up, so it is
    // not even considered.
    expect((await change(password)).status).toBe(429)
    // A new visitor has an address of its own and therefore all its tries. This also shows that
    // the present password is what the change was lacking.
    const owner = await signIn()
    expect((await owner.ask('PUT', '/api/config/settings', { desktopUiPassword: '', presentUiPassword: password })).status).toBe(200)
  })

  it('can be guessed five times, also by many tries at once, and whoever is in notices nothing', async () => {
    const visitor = await signIn()
    const guess = () => visitor.ask<{ retryAfter: number }>('POST', '/auth/session', { password: 'guess' })
    // Sorted, because calls made at once may be answered in any order. Of the eight, five are told
    // that the password is wrong and three are turned away. Counting only after the slow
    // comparison would let all eight through.
    const statuses = (await Promise.all(Array.from({ length: 8 }, guess))).map(({ status }) => status)
    expect(statuses.sort()).toEqual([401, 401, 401, 401, 401, 429, 429, 429])
    expect((await guess()).body.retryAfter).toBeGreaterThan(20)
    // The right password gets no further than a wrong one while the tries are used up, yet the
    // sign-in from before goes on working.
    expect((await visitor.ask('POST', '/auth/session', { password })).status).toBe(429)
    expect(await visitor.isIn()).toBe(true)
    // Somebody at another address is not held up by these guesses.
    await signIn()
  })

  it('that others guess locks out nobody who has been here before', async () => {
    // The owner and the first stranger share this address, like two people behind one router. The
    // count of wrong tries can't go by the address alone.
    const shared = { way: 'network', address: '10.1.0.1' } as const
    const owner = await signIn(createVisitor(server.services, shared))
    const { token } = (await owner.ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Notebook' })).body
    // Signs the owner out before the guessing starts, so that the password is really needed again
    // below.
    await owner.ask('POST', '/auth/sign-out-everywhere')

    const matches = vi.spyOn(server.services.authority.password, 'matches').mockResolvedValue(false)
    // One stranger for each way on which the owner comes back: the shared address, and the relay.
    const strangers = [createVisitor(server.services, shared), visit('relay')]
    for (const stranger of strangers)
      for (let count = 0; count < 6; count += 1) await stranger.ask('POST', '/auth/session', { password: 'guess' })
    // From here on the password is really compared, so the 429 below is due to the used-up tries
    // and not to the mock.
    matches.mockRestore()
    const enter = async (visitor: Visitor) => (await visitor.ask('POST', '/auth/session', { password })).status
    expect(await Promise.all(strangers.map(enter))).toEqual([429, 429])
    // Same address and same relay as the strangers, but these two bring something from their
    // earlier visit: the one is the visitor who was signed in, the other shows the notebook's
    // token.
    expect([await enter(owner), await enter(visit('relay', token))]).toEqual([200, 200])
  })

  it('also opens a server whose disk is full, since somebody has to make room', async () => {
    // Put on the prototype, so it reaches the files that the server has already opened. ENOSPC is
    // the system's code for a full disk.
    const save = vi.spyOn(JsonFile.prototype, 'save').mockRejectedValue(Object.assign(new Error('No room'), { code: 'ENOSPC' }))
    onTestFinished(() => save.mockRestore())
    const visitor = await signIn()
    expect(await visitor.isIn()).toBe(true)
    // With room on the disk again, the sign-in that could not be saved has to end like any other.
    save.mockRestore()
    await visitor.ask('POST', '/auth/sign-out-everywhere')
    expect(await visitor.isIn()).toBe(false)
  })

  it('that is changed while somebody gives it lets them in no more', async () => {
    onTestFinished(() => setPassword(password))
    // Plays the slow comparison during which the password changes, and still answers yes to the
    // former one. Only a second look after the comparison can turn the visitor away.
    vi.spyOn(server.services.authority.password, 'matches').mockImplementationOnce(async () => {
      await setPassword('changed meanwhile')
      return true
    })
    const visitor = visit()
    expect((await visitor.ask('POST', '/auth/session', { password })).status).toBe(401)
    expect(await visitor.isIn()).toBe(false)
  })

  it('that is new leaves nothing to whoever has held back the end of a call until then', async () => {
    const thief = await signIn()
    // Only watches: the real method still runs. Its calls tell when the server has made out who is
    // asking.
    const identify = vi.spyOn(server.services.authority, 'identify')
    const { requestId } = await server.services.authority.passkeys.startRegistration({ origin: 'http://localhost', rpID: 'localhost' }, '')
    const calls = Object.entries({
      '/api/client-auth/clients': { label: 'Spare' },
      '/auth/passkey/register/finish': { requestId, response: credential },
    }).map(([path, body]) => {
      const text = JSON.stringify(body)
      // The length is that of the whole text, so the server waits for the character that is held
      // back. Counting characters is enough, as the bodies are plain ASCII.
      const headers = { cookie: thief.cookie(), [windowHeader]: thief.windowKey(), 'content-length': text.length }
      const call = request(server.address + path, { method: 'POST', headers })
      // A connection that the server cuts off is as good as a refusal. It gives a word in place of
      // a status, so that the test does not end with an error.
      const status = new Promise((resolve) => {
        call.once('response', (answer) => resolve(answer.resume().statusCode))
        call.once('error', () => resolve('cut off'))
      })
      // All but the last character: the headers have arrived and the caller can be identified, but
      // the body is not complete.
      call.write(text.slice(0, -1))
      return { status, finish: () => call.end(text.slice(-1)) }
    })
    // The password must not change before both callers have been identified as signed in.
    // Otherwise they would simply be refused at the door, and the test would show nothing.
    await vi.waitFor(() => expect(identify).toHaveBeenCalledTimes(2))
    identify.mockRestore()
    onTestFinished(() => setPassword(password))
    await setPassword(`${password}!`)
    // Polled, because the sign-ins end a little after the setting is saved.
    await expect.poll(() => thief.isIn()).toBe(false)
    for (const { finish } of calls) finish()
    // A 200 would mean that a token or passkey was made by somebody who was already out.
    expect(await Promise.all(calls.map(({ status }) => status))).not.toContain(200)
  })

  it('that is new leaves nothing to whoever makes tokens and a passkey just then', async () => {
    const thief = await signIn()
    const { devices, passkeys } = server.services.authority
    const spares = () => devices.list().filter(({ label, revokedAt }) => label === 'Hoard' && !revokedAt)
    // Makes one token after the other until the server says no or the call fails. The work is done
    // in the condition, so the loop has no body.
    const hoard = async () => {
      while ((await thief.ask('POST', '/api/client-auth/clients', { label: 'Hoard' }).catch(() => null))?.status === 200);
    }
    const hoards = Promise.all(Array.from({ length: 8 }, hoard))
    // Eight loops run side by side, so a ninth token proves that at least one is in its second
    // turn. The password then changes in the midst of it.
    await vi.waitFor(() => expect(spares().length).toBeGreaterThan(8))

    onTestFinished(() => setPassword(password))
    // Runs while the server checks the new passkey. It returns only when the caller is out, so the
    // passkey would be stored too late.
    happening.whileVerified = async () => {
      await setPassword(`${password}!`)
      await expect.poll(() => thief.isIn()).toBe(false)
    }
    // Put back for the later tests, whose passkeys go through the same mock. `void` keeps the
    // function from returning anything.
    onTestFinished(() => void (happening.whileVerified = async () => {}))
    const { requestId } = await passkeys.startRegistration({ origin: 'http://localhost', rpID: 'localhost' }, '')
    expect((await thief.ask('POST', '/auth/passkey/register/finish', { requestId, response: credential })).status).toBe(401)
    // Only when the loops have ended can no more tokens appear, so an empty list afterwards is
    // final.
    await hoards
    await expect.poll(spares).toEqual([])
    expect(passkeys.list()).toEqual([])
  })

  it('that is new sends everybody away who knew the former one, and spares paired devices', async () => {
    const browser = await signIn()
    const desktop = visit(
      'network',
      (await visit().ask<SignedIn>('POST', '/auth/session', { password, issueClientToken: true })).body.clientToken,
    )
    // The phone came by a link and never gave the password. The browser and the desktop
    // application both did, the one for a cookie and the other for a token.
    const phone = visit('network', (await (await pair(browser)).redeem()).body.clientToken)
    const everybody = () => Promise.all([browser, desktop, phone].map((one) => one.isIn()))
    expect(await everybody()).toEqual([true, true, true])
    onTestFinished(() => setPassword(password))
    await setPassword(`${password}!`)
    await expect.poll(everybody).toEqual([false, false, true])
  })
})

it('a new password must not be short, nor missing where other machines reach the server, nor chosen by a guest', async () => {
  const { environment } = server.services
  const owner = await signIn()
  // Sends no present password. That the answers below are 400 and 409, and not 403, shows that
  // these rules are looked at first.
  const save = (visitor: Visitor, desktopUiPassword: string) => visitor.ask('PUT', '/api/config/settings', { desktopUiPassword })
  // Seven characters are too few.
  expect((await save(owner, 'seven 7')).status).toBe(400)
  const { host, isHostOpen } = environment
  // The server reads this very object while it runs, so the values are put back into it and the
  // object is not replaced.
  onTestFinished(() => void Object.assign(environment, { host, isHostOpen }))
  Object.assign(environment, { host: '0.0.0.0', isHostOpen: false })
  expect((await save(owner, '')).status).toBe(409)
  // Besides the password, a guest could otherwise open the server to the local network or lengthen
  // the stay of tunnel visitors.
  for (const change of [{ desktopUiPassword: 'mine from now on' }, { desktopLanAccessEnabled: true }, { tunnelSessionTtlMs: 1e12 }]) {
    expect(await askAsGuest('PUT', '/api/config/settings', change)).toBe(403)
  }
})

/**
 * Each call begins a guest sign-in of its own, so one refusal has no bearing on the next. The
 * cookie is all that the guest is given to get in with.
 */
async function askAsGuest(method: string, path: string, body?: object): Promise<number> {
  const { authority, environment } = server.services
  const { cookie } = await authority.signIns.beginAsGuest(60_000)
  return (await visit('tunnel').ask(method, path, body, { cookie: `morvalen_session_${environment.port}=${cookie}` })).status
}

it.each([
  ['POST', '/auth/sign-out-everywhere'],
  ['DELETE', '/auth/passkey/any'],
  ['DELETE', '/api/client-auth/clients/any'],
  ['POST', '/api/client-auth/pairing/sessions'],
  ['POST', '/api/morvalen/relay/reset-identity'],
  ['DELETE', '/api/morvalen/tunnel/tokens/any'],
])('a guest of a tunnel has no say in who gets in: %s %s', async (method, path) => {
  // The first call shows that the guest is signed in, so the 403 is about this route. The ids
  // named `any` do not exist: the refusal has to come before the look-up.
  expect([await askAsGuest('GET', '/api/version'), await askAsGuest(method, path)]).toEqual([200, 403])
})

it('a passkey that is removed while somebody comes by it lets them in no more', async () => {
  const access = server.services.authority
  const id = await addPasskey()
  // Takes the place of the check. It picks out the record, has the passkey removed, and then
  // returns the record as if all had gone well, so the server has to look once more before it
  // begins a sign-in.
  vi.spyOn(access.passkeys, 'finishSignIn').mockImplementationOnce(async () => {
    const record = access.passkeys.usableOn({ origin: 'http://localhost', rpID: 'localhost' }).find((one) => one.id === id)!
    await access.removePasskey(id)
    return record
  })
  const visitor = visit()
  const answer = await visitor.ask('POST', '/auth/passkey/authenticate/finish', {
    requestId: 'any',
    response: credential,
    issueClientToken: true,
  })
  // Neither a cookie nor a token may come of it, though the call asked for a token too.
  expect([answer.status, await visitor.isIn()]).toEqual([401, false])
})

it('passkeys are offered where the server knows which page asks, and a password is never denied', async () => {
  const statuses = await Promise.all((['network', 'relay', 'tunnel'] as const).map((way) => visit(way).ask('GET', '/auth/passkey/status')))
  // Passkeys are enabled on all three ways. Only the network visit is told an `rpID`; the other
  // two get null.
  expect(statuses.map(({ body }) => [body.enabled, body.rpID])).toEqual([
    [true, 'localhost'],
    [true, null],
    [true, null],
  ])
})

describe('signing out everywhere', () => {
  it('ends sockets, addresses with a token and previews at once, and answers whoever asked for it', async () => {
    const visitor = await signIn()
    const { chatsRoot } = server.services.workspace
    // Lies in the folder of the chats, and is read below both as a raw file and as a preview.
    const page = join(chatsRoot, 'page.html')
    await mkdir(chatsRoot, { recursive: true })
    await writeFile(page, '<p>hello')
    const socket = await visitor.openSocket(messageStreamPath)
    const { token } = (await visitor.ask<{ token: string }>('POST', '/auth/url-token')).body
    const { grant } = (await visitor.ask<{ grant: string }>('POST', '/api/fs/preview', { path: page })).body
    const stranger = visit()
    // The signature covers the path and its parameters. Whoever holds the signed address can read
    // this one page and does not learn the token.
    const signature = signAddress(token, '/api/fs/raw', [['path', page]])
    const look = async () => {
      const paths = [`/api/fs/raw?path=${encodeURIComponent(page)}&mv_url_token=${signature}`, `/api/fs/preview/${grant}${page}`]
      // A call that fails counts as 200. Otherwise a broken connection could pass for the refusal
      // that the test waits for.
      return Promise.all(paths.map(async (path) => (await stranger.ask('GET', path).catch(() => ({ status: 200 }))).status))
    }
    expect(await look()).toEqual([200, 200])
    // Whoever was sent the address of a picture gets no further.
    await expect(stranger.openSocket(`${messageStreamPath}?mv_url_token=${signature}`)).rejects.toThrow('401')
    // Nor does what opens other streams open a port.
    await expect(stranger.openSocket(`${portTunnelPath}?port=9&mv_url_token=${token}`)).rejects.toThrow('401')

    // Listened for before signing out, as the event could come before the answer does and would
    // then be missed.
    const closed = once(socket, 'close')
    expect((await visitor.ask('POST', '/auth/sign-out-everywhere')).status).toBe(204)
    // 1008 is the WebSocket code for a breach of policy, so the server closed it on purpose and
    // the connection did not just drop.
    expect((await closed)[0]).toBe(1008)
    // The signed address is void with its token, which gives 401; the preview's grant is no longer
    // known, which gives 403.
    expect(await look()).toEqual([401, 403])
    expect(await visitor.isIn()).toBe(false)
  })

  it('reaches applications that came by the password, and spares paired devices', async () => {
    const desktop = visit(
      'network',
      (await visit().ask<SignedIn>('POST', '/auth/session', { password, issueClientToken: true })).body.clientToken,
    )
    const phone = visit('network', (await (await pair(await signIn())).redeem()).body.clientToken)
    expect((await desktop.ask('POST', '/auth/sign-out-everywhere')).status).toBe(204)
    // The desktop application puts itself out by its own call. The phone stays, although the
    // browser that made its link is out as well.
    expect([await desktop.isIn(), await phone.isIn()]).toEqual([false, true])
  })
})

describe('a device', () => {
  it('gets in by its token on every way, without cookies through the relay, and out when it is revoked', async () => {
    const owner = await signIn()
    const { client, token } = (await owner.ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Notebook' })).body
    const ways = ['network', 'tunnel', 'relay'] as const
    // New visitors each time, so that only the token counts and nothing is left over from an
    // earlier call.
    const enter = () => Promise.all(ways.map((way) => visit(way, token).isIn()))
    expect(await enter()).toEqual([true, true, true])
    // This cookie is good on the network, but the relay does not accept it.
    expect((await visit('relay').ask('GET', '/api/version', undefined, { cookie: owner.cookie() })).status).toBe(401)

    const device = visit('relay', token)
    // Finds the notebook in the list as this visitor gets it, since the list differs by who asks.
    const seen = async (visitor: Visitor) =>
      (await visitor.ask<{ clients: Client[] }>('GET', '/api/client-auth/clients')).body.clients.find(({ id }) => id === client.id)
    // The call for the list came through the relay itself, and so it is already the last way
    // noted.
    expect(await seen(device)).toMatchObject({ label: 'Notebook', lastTransport: 'relay', isCaller: true })
    expect(await seen(owner)).not.toHaveProperty('isCaller')
    await owner.ask('PATCH', `/api/client-auth/clients/${client.id}`, { label: 'Train' })

    const socket = await device.openSocket(messageStreamPath)
    // Listened for before the device is revoked, so the closing can't be missed.
    const closed = once(socket, 'close')
    // A revoked device is marked with the time and stays in the list, under the name it was given
    // last.
    expect(await owner.ask('DELETE', `/api/client-auth/clients/${client.id}`)).toMatchObject({
      body: { client: { label: 'Train', revokedAt: expect.any(String) } },
    })
    await closed
    expect(await enter()).toEqual([false, false, false])
    // Without an id the call clears away the devices that are revoked, and says how many. Only
    // after this is the notebook gone from the list.
    expect((await owner.ask('DELETE', '/api/client-auth/clients')).body).toMatchObject({ purged: expect.any(Number) })
    expect(await seen(owner)).toBeUndefined()
  })

  it('keeps the name it was given when it signs in anew, though it has nothing but its former token to be known by', async () => {
    // Signs in by the password and then looks itself up by the new token. There is no `dedupeKey`,
    // so a visitor's former token is the only link to its earlier entry.
    const enter = async (visitor: Visitor) => {
      const wish = { password, issueClientToken: true, clientLabel: 'Desktop', clientKind: 'desktop' }
      const { clientToken } = (await visitor.ask<SignedIn>('POST', '/auth/session', wish)).body
      const device = visit('network', clientToken)
      const { clients } = (await device.ask<{ clients: Client[] }>('GET', '/api/client-auth/clients')).body
      return { device, ...clients.find(({ isCaller }) => isCaller)! }
    }
    const { device, id } = await enter(visit())
    await device.ask('PATCH', `/api/client-auth/clients/${id}`, { label: 'Study' })
    // The device removes itself, so its token no longer lets it in. It still tells the server who
    // is signing in.
    await device.ask('DELETE', `/api/client-auth/clients/${id}`)
    // The one with the former token is called Study again; a newcomer with the same wish gets the
    // name it asked for.
    expect([(await enter(device)).label, (await enter(visit())).label]).toEqual(['Study', 'Desktop'])
  })

  it('that is removed leaves no token or passkey behind for itself, and spares whom it has invited', async () => {
    const owner = await signIn()
    // A token that a visitor makes for itself, as opposed to a link that it gives to another
    // device.
    const makeToken = async (visitor: Visitor) =>
      (await visitor.ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Spare' })).body.token
    const access = server.services.authority
    const phone = visit('network', (await (await pair(owner)).redeem()).body.clientToken)
    const spare = visit('network', await makeToken(phone))
    // Two steps away from the phone: the phone made the spare token, and that one made this.
    // Removing the phone has to follow the whole chain.
    const second = visit('network', await makeToken(spare))
    const tablet = visit('network', (await (await pair(phone)).redeem()).body.clientToken)
    const { clients } = (await phone.ask<{ clients: Client[] }>('GET', '/api/client-auth/clients')).body
    const { id } = clients.find(({ isCaller }) => isCaller)!
    // Only the tablet counts as invited. The spare tokens belong to the phone itself and are not
    // marked so.
    expect(clients.filter(({ invitedBy }) => invitedBy === id)).toHaveLength(1)
    const byPasskey = await enterBy(await addPasskey(id))
    const stay = () => visit().ask('GET', '/api/version', undefined, byPasskey)
    expect((await stay()).status).toBe(200)

    await owner.ask('DELETE', `/api/client-auth/clients/${id}`)
    // The tablet alone is left: it came by a link, and is a device in its own right.
    expect(await Promise.all([phone, spare, second, tablet].map((one) => one.isIn()))).toEqual([false, false, false, true])
    expect((await stay()).status).toBe(401)
    expect(access.passkeys.list()).toEqual([])
  })

  it('that is removed takes along whoever came by its passkey, and what it has renewed by itself', async () => {
    const owner = await signIn()
    const phone = visit('network', (await (await pair(owner)).redeem()).body.clientToken)
    const { id } = (await phone.ask<{ clients: Client[] }>('GET', '/api/client-auth/clients')).body.clients.find(
      ({ isCaller }) => isCaller,
    )!
    const byPasskey = await enterBy(await addPasskey(id))
    // The `dedupeKey` is the same each time, so a second call renews the entry that the first one
    // made.
    const add = async (visitor: Visitor, headers?: Record<string, string>) =>
      visit(
        'network',
        (await visitor.ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Spare', dedupeKey: 'spare' }, headers)).body.token,
      )
    const spare = await add(visit(), byPasskey)
    // The spare token renews itself here. The new one was made by a token and no longer directly
    // by the passkey's sign-in, yet it must still be traced back to the phone.
    const renewed = await add(spare)
    const { clients } = (
      await (
        await pair(renewed, { label: 'Tablet' })
      )
        .redeem()
        .then(() => owner.ask<{ clients: Client[] }>('GET', '/api/client-auth/clients'))
    ).body
    // The tablet was added last and so stands at the end. Its inviter is the phone, though the
    // link was made by the renewed token.
    expect(clients.at(-1)).toMatchObject({ invitedBy: id })
    expect(await renewed.isIn()).toBe(true)
    await owner.ask('DELETE', `/api/client-auth/clients/${id}`)
    expect(await renewed.isIn()).toBe(false)
  })

  it('that is removed takes along whoever came by its passkey and then removed that', async () => {
    const owner = await signIn()
    const { client } = (await owner.ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Notebook' })).body
    const passkey = await addPasskey(client.id)
    const byPasskey = await enterBy(passkey)
    // Removing the passkey does not end the sign-in that came by it. From now on only the device
    // noted in the sign-in leads back to the notebook.
    expect((await visit().ask('DELETE', `/auth/passkey/${passkey}`, undefined, byPasskey)).status).toBe(204)
    const made = await visit().ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Spare' }, byPasskey)
    const spare = visit('network', made.body.token)
    expect(await spare.isIn()).toBe(true)

    await owner.ask('DELETE', `/api/client-auth/clients/${client.id}`)
    expect((await visit().ask('GET', '/api/version', undefined, byPasskey)).status).toBe(401)
    // The token was made after the passkey was gone, so it can be found only through the notebook.
    expect(await spare.isIn()).toBe(false)
  })

  it('that is removed takes along the passkeys made by a sign-in of an earlier version, which names only its passkey', async () => {
    const owner = await signIn()
    const { client } = (await owner.ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Notebook' })).body
    const { passkeys } = server.services.authority
    const own = await addPasskey(client.id)
    // Used up by `enterBy` just below, so the sign-in is stored with its passkey but without a
    // device. The server's own later calls get the real answer, and can still find the notebook by
    // the passkey.
    vi.spyOn(passkeys, 'makerOf').mockReturnValueOnce(undefined)
    const byPasskey = await enterBy(own)
    const { requestId } = await passkeys.startRegistration({ origin: 'http://localhost', rpID: 'localhost' }, 'Second')
    const made = await visit().ask('POST', '/auth/passkey/register/finish', { requestId, response: credential }, byPasskey)
    expect(made.status).toBe(200)

    await owner.ask('DELETE', `/api/client-auth/clients/${client.id}`)
    // Both are gone: the notebook's own passkey, and the second one made by the browser that came
    // by it.
    expect(passkeys.list()).toEqual([])
  })

  it('gets no token that outlives it by signing in where there is no password', async () => {
    const owner = await signIn()
    const { client, token } = (await owner.ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Notebook' })).body
    const access = server.services.authority
    // Makes the server believe that it has no password. Really taking it away would also remove
    // the notebook's token, as a test below shows, and leave nothing to try.
    const hash = vi.spyOn(access.password, 'hash').mockReturnValue(null)
    onTestFinished(() => hash.mockRestore())
    const { clientToken } = (await visit('network', token).ask<SignedIn>('POST', '/auth/session', { password: '', issueClientToken: true }))
      .body
    expect(await visit('network', clientToken).isIn()).toBe(true)
    // Nor while it is being removed.
    const spares = () => access.devices.list().filter(({ label, revokedAt }) => label === 'Spare token' && !revokedAt)
    const wish = { password: '', issueClientToken: true, clientLabel: 'Spare token' }
    // Signs in again and again with the notebook's token, and makes a new token each time, until
    // the notebook is no longer let in.
    const hoard = async () => {
      while ((await visit('network', token).ask('POST', '/auth/session', wish)).status === 200);
    }
    const hoards = Promise.all(Array.from({ length: 8 }, hoard))
    // More than eight tokens from eight loops: at least one loop is in its second turn when the
    // notebook is removed.
    await vi.waitFor(() => expect(spares().length).toBeGreaterThan(8))
    await access.revokeDevice(client.id)
    // The loops have to end before the count, or a token could still be added after it.
    await hoards
    expect(await visit('network', clientToken).isIn()).toBe(false)
    expect(spares()).toEqual([])
  })

  it('that a browser has made goes with the password, like its passkeys', async () => {
    const owner = await signIn()
    const spare = visit('network', (await owner.ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Spare' })).body.token)
    // Made by no device, so it hangs on the password like the browser's token.
    await addPasskey()
    onTestFinished(() => setPassword(password))
    await setPassword('another password')
    await expect.poll(() => spare.isIn()).toBe(false)
    await expect.poll(() => server.services.authority.passkeys.list()).toEqual([])
  })

  it('that somebody has made who came by a passkey goes with that', async () => {
    const owner = await signIn()
    const passkey = await addPasskey()
    const made = await visit().ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Spare' }, await enterBy(passkey))
    const spare = visit('network', made.body.token)
    expect(await spare.isIn()).toBe(true)
    await owner.ask('DELETE', `/auth/passkey/${passkey}`)
    // No polling here: by the time the removal is answered, the token made through the passkey
    // must be void.
    expect(await spare.isIn()).toBe(false)
  })

  it('that comes again takes the place of its earlier self', async () => {
    const owner = await signIn()
    const add = async () =>
      (await owner.ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Desk', dedupeKey: 'desktop:7' })).body.token
    const former = visit('network', await add())
    const next = visit('network', await add())
    // Both calls used the same `dedupeKey`, so the second token replaced the first and did not
    // join it.
    expect([await former.isIn(), await next.isIn()]).toEqual([false, true])
  })

  it('keeps the name that it was given here when it signs in anew', async () => {
    const owner = await signIn()
    const phone = { issueClientToken: true, clientLabel: 'iPhone', deviceName: 'iPhone', dedupeKey: 'mobile:7' }
    await signIn(visit(), phone)
    const read = async () => (await owner.ask<{ clients: Client[] }>('GET', '/api/client-auth/clients')).body.clients
    const { id } = (await read()).find(({ label }) => label === 'iPhone')!
    await owner.ask('PATCH', `/api/client-auth/clients/${id}`, { label: 'Kitchen' })
    // A new visitor without the former token: the `dedupeKey` alone tells the server that this is
    // the same phone.
    await signIn(visit(), phone)
    // The id is still the same, so the entry was renewed, and the name given by the owner
    // outweighs the one that the phone sends.
    expect((await read()).find((one) => one.id === id)).toMatchObject({ label: 'Kitchen' })
    // One that nobody has named goes by what it is called now.
    for (const name of ['Morvalen Mobile', 'Pixel 8'])
      await signIn(visit(), { ...phone, clientLabel: name, deviceName: name, dedupeKey: 'mobile:8' })
    // Both sign-ins share the key `mobile:8`. Nobody renamed that entry, so the second name
    // replaces the first.
    expect((await read()).map(({ label }) => label)).toContain('Pixel 8')
  })
})

describe('a connect link', () => {
  it('lets in one device, which may ask again when the answer was lost', async () => {
    const owner = await signIn()
    const { redeem, connectUrl, pairing } = await pair(owner)
    // The link carries all that a device needs in its parameter `p`, as JSON in base64url.
    const payload = JSON.parse(Buffer.from(new URL(connectUrl).searchParams.get('p')!, 'base64url').toString())
    expect(payload).toMatchObject({
      v: 2,
      pairingId: pairing.id,
      secret: pairing.secret,
      candidates: [{ type: 'lan', url: 'https://desk.example' }],
    })

    // Two devices at once, and either may be first. So the statuses are sorted, and the winner is
    // read from the answer: one gets 200, the other 410 for a link that is used up.
    const [one, two] = await Promise.all([redeem({ dedupeKey: 'a' }), redeem({ dedupeKey: 'b' })])
    expect([one.status, two.status].sort()).toEqual([200, 410])
    const winner = one.status === 200 ? 'a' : 'b'
    // The same key as before, so the server takes it for the same device and answers with a token
    // that works, though the link has been used.
    const again = await redeem({ dedupeKey: winner, challenge: 'c' })
    const device = visit('network', again.body.clientToken)
    expect(await device.isIn()).toBe(true)

    const { clients } = (await device.ask<{ clients: Client[] }>('GET', '/api/client-auth/clients')).body
    await owner.ask('DELETE', `/api/client-auth/clients/${clients.find(({ isCaller }) => isCaller)!.id}`)
    // Once the device is removed, its link does not bring it back.
    expect((await redeem({ dedupeKey: winner })).status).toBe(410)

    // A device that comes back knows by the proof that this server has let it in before.
    const {
      body: { proof },
    } = await (await pair(owner)).redeem({ dedupeKey: winner, challenge: 'c' })
    // The server made the proof from the token of the former pairing, which is revoked by now. A
    // device that kept this token can work out the same value from its hash and the challenge `c`.
    expect(proof).toBe(proveToken(hashToken(again.body.clientToken), 'c'))
  })

  // Each row gives a name, what the link is made with, what the device changes when it redeems it,
  // and the status. In the second row the link is for desktops, while the device of `pair` says
  // `mobile`.
  it.each([
    ['a wrong secret', {}, { secret: 'guess' }, 403],
    ['another kind of device', { allowedClientKinds: ['desktop'] }, {}, 403],
    ['an unknown link', {}, { pairingId: 'x' }, 404],
  ])('refuses %s', async (_name, wish, change, status) => {
    const { redeem } = await pair(await signIn(), wish)
    expect((await redeem(change)).status).toBe(status)
  })

  it('is void after five wrong secrets, when it is cancelled, and when whoever made it may not be here any more', async () => {
    const owner = await signIn()
    const guessed = await pair(owner)
    // Five wrong secrets use the link up. The right one comes too late below.
    for (let count = 0; count < 5; count += 1) await guessed.redeem({ secret: 'guess' })
    const cancelled = await pair(owner)
    expect((await owner.ask('DELETE', `/api/client-auth/pairing/sessions/${cancelled.pairing.id}`)).body).toEqual({ cancelled: true })
    const orphaned = await pair(owner)
    await owner.ask('POST', '/auth/sign-out-everywhere')
    // All three now send the right secret, so the 404 can only come from the state of the links.
    const answers = await Promise.all([guessed, cancelled, orphaned].map(({ redeem }) => redeem()))
    expect(answers.map(({ status }) => status)).toEqual([404, 404, 404])
  })

  it('can be used by a page of anywhere, and says so when there is no way to the server', async () => {
    const owner = await signIn()
    // The body is empty, so the call fails with 400. The header that lets any origin read the
    // answer must be there all the same, or the page could not show what went wrong.
    const answer = await visit().ask(
      'POST',
      '/api/client-auth/pairing/redeem',
      {},
      { origin: 'https://elsewhere.example', 'sec-fetch-site': 'cross-site' },
    )
    expect(answer).toMatchObject({ status: 400, headers: { 'access-control-allow-origin': '*' } })
    // No `serverUrl` is given here, unlike in `pair`, so the server has no address to put into the
    // link.
    expect((await owner.ask('POST', '/api/client-auth/pairing/sessions', { label: '' })).status).toBe(409)
  })
})

it('a browser stays signed in over a restart of the server, unless that has another password then', async () => {
  // Each start uses the same data folder, apart from that of the shared server, so what one run
  // saved is there for the next. The port may differ each time.
  const start = (uiPassword: string) =>
    startServer(
      readEnvironment({
        PORT: '0',
        MORVALEN_DATA_DIR: join(folder, 'restarted'),
        OPENCODE_URL: 'http://127.0.0.1:9',
        MORVALEN_UI_PASSWORD: uiPassword,
      }),
      { info() {}, warn() {} },
    )
  let own = await start(password)
  const browser = createVisitor(own.services)
  await signIn(browser)
  // Only the value is kept. The name holds the port, and has to be put together anew after each
  // start.
  const [, value] = browser.cookie().split('=')
  const key = { [windowHeader]: browser.windowKey() }
  for (const [next, status] of [
    [password, 200],
    ['another', 401],
  ] as const) {
    // The former server must be closed before the next one opens the same folder.
    await own.close()
    own = await start(next)
    const cookie = `morvalen_session_${own.services.environment.port}=${value}`
    // With the same password the saved sign-in still counts and gives 200. Then the server comes
    // back with `another`, and the same cookie and key get 401.
    expect((await createVisitor(own.services).ask('GET', '/api/version', undefined, { cookie, ...key })).status).toBe(status)
  }
  await own.close()
})
