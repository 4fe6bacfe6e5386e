/*
 * Starts a listener on a free local port, with an app made of one open and one guarded room, and
 * sends it real HTTP calls and web sockets. The cases check who gets in, how answers and failures
 * look, and what happens to open connections when a right ends. They share one listener, one
 * authority and the password below, so a case that sets the password has to clear it again. The
 * small routes of the rooms exist to bring about one situation each, such as a full disk or an
 * upload that stops halfway.
 */
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import { request as sendRaw } from 'node:http'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { windowHeader } from '../../src/contract/window-header'
import { signAddress } from '../../src/lib/signed-address'
import { type AccessControl, openAuthority } from '../access/authority'
import type { AllServices, Room } from '../services'
import { createApp } from './app'
import { noteArrival } from './arrival'
import { readJsonBody } from './body'
import { requestDirectory } from './directory'
import { HttpFailure } from './failure'
import { listen, type Listener } from './listener'
import { createOriginRules } from './origin-rules'
import { createSocketTable, type SocketTable } from './socket-table'

/**
 * The tunnel and relay calls at the end carry this header too and still get 401, so it gives no
 * right by itself.
 */
const asWindow = { [windowHeader]: '1' }
/**
 * Keeps the message of each warning and drops the room and the error, which is enough to check
 * what the log names.
 */
const warnings: string[] = []
const log = { info: () => {}, warn: (_room: string, message: string) => void warnings.push(message) }
/**
 * Long enough to be worth packing, while the 13 bytes of the answer at /open are not.
 */
const longList = Array.from({ length: 500 }, (_, index) => ({ index, name: `entry ${index}` }))
/**
 * Stays true once set, so a second case that waits for it would pass at once unless it is set back
 * first.
 */
let streamWasCancelled = false
let uploadsBegun = 0

/**
 * Goes in among the open rooms: its route answers even a caller with an unknown token or a call
 * from a foreign page.
 */
const openRoom: Room = ({ http }) => {
  http.get('/open', (context) => context.json({ open: true }))
}

const room: Room = ({ http, socket }) => {
  http.get('/api/list', (context) => context.json(longList))
  // The limit of 64 bytes is small so that a short body can exceed it.
  http.post('/api/change', async (context) => context.json({ received: await readJsonBody(context.req.raw, 64) }))
  http.post('/api/any', async (context) => {
    // Counted before the body is read, so a rise tells that the handler is waiting for an upload
    // that is still incomplete.
    uploadsBegun += 1
    return context.json(await readJsonBody(context.req.raw))
  })
  http.post('/api/set-password', (context) => {
    // Set before the telling, because the settings below hand out whatever this variable holds
    // when they are read.
    password = 'a hash'
    tellOfPassword(new Set(['desktopUiPassword']))
    return context.json({ set: true })
  })
  http.get('/api/fs/raw', (context) => context.body('pixels'))
  // Throws an error with the code from the address, as a failing write to the disk would.
  http.get('/api/broken-disk/:code', (context) => {
    throw Object.assign(new Error('write'), { code: context.req.param('code') })
  })
  http.get('/api/directory', (context) => context.json({ directory: requestDirectory(context.req.raw) }))
  http.get('/api/refused', () => {
    throw new HttpFailure(409, 'This name is taken.', { code: 'taken' })
  })
  http.get('/api/broken/:grant', () => {
    throw new Error('secret detail')
  })
  http.get('/api/event', () => {
    // Sends one event and never closes, so a second read waits until the connection is cut. A
    // cancellation passes back through the encoder to this source.
    const body = new ReadableStream({ start: (stream) => stream.enqueue('data: {}\n\n'), cancel: () => void (streamWasCancelled = true) })
    return new Response(body.pipeThrough(new TextEncoderStream()), { headers: { 'content-type': 'text/event-stream' } })
  })
  socket('/api/rooms/:id/ws', (client, { url }) => {
    client.on('message', (text) => client.send(`${url.pathname} heard ${text}`))
  })
}

let listener: Listener
let folder: string
let authority: AccessControl
/**
 * Undefined means that no password is set, and calls from this machine then need no sign-in.
 */
let password: string | undefined
let tellOfPassword: (keys: ReadonlySet<string>) => void
let sockets: SocketTable
/**
 * A function, because the port is known only once the listener has been opened in beforeAll.
 */
const at = (path: string) => `http://127.0.0.1:${listener.port}${path}`

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-http-'))
  const settings = {
    read: () => ({ desktopUiPassword: password }),
    // The assignment yields the function itself, which is truthy, so the expression returns the
    // empty function that stands for unsubscribing.
    onChange: (tell: typeof tellOfPassword) => (tellOfPassword = tell) && (() => {}),
  }
  authority = await openAuthority({ environment: { dataDirectory: folder, port: 1, uiPassword: null }, settings, serverId: 'test', log })
  // Port 0 lets the system choose a free one. This comes before the services are put together,
  // since they are given the port.
  listener = await listen('127.0.0.1', 0)
  const rules = createOriginRules({
    allowedOrigins: ['morvalen-ui://app', 'https://desk.example'],
    boundName: '127.0.0.1',
    machineName: 'workshop',
  })
  sockets = createSocketTable(rules, authority, log, 50)
  // Holds only what these rooms and the app need here. The cast hides that any other service would
  // be undefined.
  const services = { environment: { port: listener.port }, authority, log } as unknown as AllServices
  listener.serve(createApp(services, rules, { open: [openRoom], guarded: [room] }, sockets.add), sockets)
})
// The folder goes last, since the authority has it as its data directory.
afterAll(async () => {
  await sockets.close()
  await listener.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

/**
 * Identifies a request that is never sent. Its arrival has to be noted by hand, as no connection
 * has done so.
 */
async function callerHere() {
  const request = new Request(at('/'), { headers: asWindow })
  noteArrival(request, { way: 'machine', address: '127.0.0.1' })
  return (await authority.identify(request, { allowUrlToken: false }))!
}

/** fetch() sends neither a Host nor an Origin of one's own. */
async function send(method: string, path: string, headers: Record<string, string>) {
  // The given headers come last and may replace the usual one. No body is sent, which the JSON
  // routes read as an empty object.
  const request = sendRaw(at(path), { method, headers: { ...asWindow, ...headers } }).end()
  const [response] = await once(request, 'response')
  // Waits for the end of the answer, so a stream that stays open would hang here. The event
  // address is asked this way only where it is refused.
  const chunks: Buffer[] = await response.toArray()
  return { status: response.statusCode as number, headers: response.headers, body: Buffer.concat(chunks) }
}

const signPicture = (token: string, query: object) => signAddress(token, '/api/fs/raw', Object.entries(query))

describe('who may call', () => {
  it.each([
    ['127.0.0.1:4780', 200],
    ['[::1]:4780', 200],
    ['localhost:4780', 200],
    ['LOCALHOST', 200],
    ['workshop', 200],
    ['workshop.local:4780', 200],
    ['desk.example', 200],
    ['192.168.1.20:4780', 200],
    ['evil.example:4780', 403],
    ['localhost.evil.example', 403],
    ['127.0.0.1.evil.example', 403],
    ['app', 403],
  ])('a request to Host %s gets %i', async (host, status) => {
    expect((await send('GET', '/open', { host })).status).toBe(status)
  })

  // An origin is compared with the Host that the call names, not with the real port:
  // localhost:4780 passes although the listener has another one. A missing origin passes, but the
  // word "null" is a foreign one.
  it.each([
    ['a page of this server', { host: 'localhost:4780', origin: 'http://localhost:4780' }, 200],
    ['a page of this server behind a proxy', { host: 'desk.example', origin: 'https://desk.example' }, 200],
    ['an allowed shell', { host: 'localhost:4780', origin: 'morvalen-ui://app' }, 200],
    ['a program that names no origin', { host: 'localhost:4780' }, 200],
    ['a page of another port', { host: 'localhost:4780', origin: 'http://localhost:3000' }, 403],
    ['a foreign page', { host: 'localhost:4780', origin: 'https://evil.example' }, 403],
    ['a sandboxed page', { host: 'localhost:4780', origin: 'null' }, 403],
  ])('a change by %s', async (_name, headers, status) => {
    expect((await send('POST', '/api/change', headers)).status).toBe(status)
    // Sockets follow the same rule as changes; where a change gets 200, the handshake gets 101.
    expect(await socketStatus('/api/rooms/7/ws', headers)).toBe(status === 200 ? 101 : status)
  })

  it.each([
    ['a picture in a foreign page', { 'sec-fetch-site': 'cross-site' }, 403],
    ['a picture in a page of another port', { 'sec-fetch-site': 'same-site' }, 403],
    ['a call of a foreign page', { 'sec-fetch-site': 'cross-site', origin: 'https://evil.example' }, 403],
    ['a call of an allowed shell', { 'sec-fetch-site': 'cross-site', origin: 'morvalen-ui://app' }, 200],
    ['a picture in a page of this server', { 'sec-fetch-site': 'same-origin' }, 200],
    ['a typed address', { 'sec-fetch-site': 'none' }, 200],
  ])('%s may read or not', async (_name, headers, status) => {
    expect((await send('GET', '/api/list', headers)).status).toBe(status)
    // The open room answers all of these, even those that the guarded one refuses.
    expect((await send('GET', '/open', headers)).status).toBe(200)
  })

  it('shows pictures in pages of others only by an address that was signed for them with a token of this server', async () => {
    const { token } = authority.mintUrlToken(await callerHere())
    const load = (query: object, right: string) =>
      send('GET', `/api/fs/raw?${new URLSearchParams({ ...query, mv_url_token: right }).toString()}`, { 'sec-fetch-site': 'cross-site' })
    const file = { path: '/my project/ä+b.png' }
    const signature = signPicture(token, file)
    // Only the first has a signature that fits. The next ones change the path, add a parameter,
    // sign with a token that was never minted, and use the bare token. The last two write the "r"
    // of raw as %72, which must not slip past the rule for pictures, and use a picture's signature
    // for the stream.
    const answers = [
      await load(file, signature),
      await load({ path: '/home/me/.ssh/id_ed25519' }, signature),
      await load({ ...file, allowOutsideWorkspace: 'true' }, signature),
      await load(file, signPicture('guessed', file)),
      // What opens streams stands in no address that people copy.
      await load(file, token),
      await send('GET', `/api/fs/%72aw?path=/a.png&mv_url_token=${token}`, { 'sec-fetch-site': 'cross-site' }),
      await send('GET', `/api/event?mv_url_token=${signature}`, { 'sec-fetch-site': 'cross-site' }),
    ]
    expect(answers.map(({ status }) => status)).toEqual([200, 403, 403, 403, 403, 403, 403])
    // The same route answers with two policies: a signed address may be embedded anywhere, an
    // ordinary call only in pages of this origin.
    const policies = [answers[0]!, await send('GET', '/api/fs/raw', {})].map(({ headers }) => headers['cross-origin-resource-policy'])
    expect(policies).toEqual(['cross-origin', 'same-origin'])
  })

  it('names allowed origins back, and only those', async () => {
    // A failure has to carry these headers too, or the page could not read why it was refused.
    const allowed = await send('GET', '/api/refused', { origin: 'morvalen-ui://app' })
    expect(allowed.headers).toMatchObject({
      'access-control-allow-origin': 'morvalen-ui://app',
      'access-control-allow-credentials': 'true',
      'access-control-expose-headers': 'content-length, content-range, etag',
    })
    const foreign = await send('GET', '/open', { origin: 'https://evil.example' })
    expect(foreign.headers).not.toHaveProperty('access-control-allow-origin')
    // The answer depends on the origin even when none is named back, so a cache must not hand it
    // to a page of another origin.
    expect(foreign.headers.vary).toContain('Origin')
  })

  // Browsers send preflights without credentials, so these have to be answered before anybody is
  // identified. The unknown token would otherwise bring 401.
  it('answers preflights without any authority', async () => {
    const preflight = { 'access-control-request-method': 'PATCH', 'access-control-request-headers': 'authorization, x-own-header' }
    const answer = await send('OPTIONS', '/api/change', { ...preflight, origin: 'morvalen-ui://app', authorization: 'Bearer unknown' })
    expect(answer.status).toBe(204)
    expect(answer.headers['access-control-allow-headers']).toBe('authorization, x-own-header')
    expect(answer.headers['access-control-allow-methods']).toContain('PATCH')
  })

  it('refuses an unknown client token, but not at open calls', async () => {
    const headers = { authorization: 'Bearer unknown' }
    expect((await send('GET', '/api/list', headers)).status).toBe(401)
    // The caller is checked before the address, so a stranger gets 401 here and not the 404 that
    // would tell which routes exist.
    expect((await send('GET', '/api/nowhere', headers)).status).toBe(401)
    expect((await send('GET', '/open', headers)).status).toBe(200)
    expect(await socketStatus('/api/rooms/7/ws', headers)).toBe(401)
  })
})

describe('answers', () => {
  it.each([
    ['/api/refused', 409, { error: 'This name is taken.', code: 'taken' }],
    ['/api/nowhere', 404, { error: 'There is nothing at this address.' }],
    ['/nowhere', 404, { error: 'There is nothing at this address.' }],
    ['/api/broken-disk/ENOSPC', 507, { error: 'The disk of the server is full.', code: 'disk-full' }],
    ['/api/broken-disk/EROFS', 507, { error: 'The server cannot write its data.' }],
    ['/api/broken/x', 500, { error: 'Something went wrong in the server.', code: 'server-failed' }],
  ])('%s tells its failure as JSON', async (path, status, body) => {
    const response = await fetch(at(path))
    expect(response.status).toBe(status)
    // Compares the whole body, so the text "secret detail" of the thrown error would fail the last
    // row.
    expect(await response.json()).toEqual(body)
  })

  it('keeps what broke for the log, which names the call and not its address', async () => {
    await fetch(at('/api/broken/secret-grant'))
    // The route's pattern stands in the log, since the address itself may hold a secret.
    expect(warnings).toContain('GET /api/broken/:grant failed')
  })

  it('refuses bodies that are too large or no JSON', async () => {
    const post = (body: string) => fetch(at('/api/change'), { method: 'POST', body })
    // The 64 letters and their two quotes make 66 bytes, two more than allowed.
    expect((await post(JSON.stringify('x'.repeat(64)))).status).toBe(413)
    expect((await post('{')).status).toBe(400)
    // Well-formed JSON, but nested 20,000 deep. It goes to the route without the small limit, so
    // that the depth and not the size is what gets refused.
    const deep = '['.repeat(20_000) + ']'.repeat(20_000)
    expect((await fetch(at('/api/any'), { method: 'POST', body: deep })).status).toBe(400)
    expect(await (await post('')).json()).toEqual({ received: {} })
  })

  it('packs long JSON on its way to other machines only', async () => {
    // A Host whose port is not the listener's counts as another machine. Without a Host of its
    // own, the call below names the real address and is left unpacked.
    const remote = await send('GET', '/api/list', { host: '127.0.0.1:1', 'accept-encoding': 'gzip, br' })
    expect(remote.headers['content-encoding']).toBe('gzip')
    expect(JSON.parse(gunzipSync(remote.body).toString())).toEqual(longList)
    const local = await send('GET', '/api/list', { 'accept-encoding': 'gzip, br' })
    expect(local.headers).not.toHaveProperty('content-encoding')
    const short = await send('GET', '/open', { host: '127.0.0.1:1', 'accept-encoding': 'gzip' })
    expect(short.body.toString()).toBe('{"open":true}')
  })

  it('tells a stream that its reader has gone', async () => {
    const reader = new AbortController()
    const response = await fetch(at('/api/event'), { signal: reader.signal })
    // The first piece has to arrive before the abort, so that there is a running stream to cancel.
    await response.body?.getReader().read()
    reader.abort()
    await expect.poll(() => streamWasCancelled).toBe(true)
  })

  it('reads the folder from the query, then from the header in either form', async () => {
    // The query wins over the header. In the header, a path that begins with a plain slash stays
    // as it is, so a folder named "100%25 sure" keeps its percent sign. One that begins with %2F
    // is decoded, and so is any that the second header declares as encoded.
    const cases: [string, Record<string, string>, string | null][] = [
      ['', {}, null],
      ['?directory=%2Fa%20b', { 'x-opencode-directory': '/other' }, '/a b'],
      ['?location%5Bdirectory%5D=%2Fa', {}, '/a'],
      ['', { 'x-opencode-directory': '/100%25 sure' }, '/100%25 sure'],
      ['', { 'x-opencode-directory': '%2Fpr%C3%A4zise' }, '/präzise'],
      ['', { 'x-opencode-directory': '/pr%C3%A4zise', 'x-opencode-directory-encoding': 'uri' }, '/präzise'],
      ['', { 'x-opencode-directory': 'C:\\work' }, 'C:\\work'],
    ]
    for (const [query, headers, directory] of cases) {
      const { body } = await send('GET', `/api/directory${query}`, headers)
      expect(JSON.parse(body.toString())).toEqual({ directory })
    }
  })
})

describe('sockets', () => {
  it('reach the handler of their path', async () => {
    // The token in the query was never minted, yet it doesn't keep out a caller who may come in
    // anyway.
    const socket = new WebSocket(at('/api/rooms/7/ws?mv_url_token=old'), { headers: asWindow })
    await once(socket, 'open')
    socket.send('hello')
    const [answer] = await once(socket, 'message')
    expect(String(answer)).toBe('/api/rooms/7/ws heard hello')
    socket.close()
  })

  it('are dropped when their window is gone without a word', async () => {
    // The client leaves pings unanswered, as a vanished window would. Code 1006 means that the
    // connection ended without a closing frame.
    const socket = new WebSocket(at('/api/rooms/7/ws'), { headers: asWindow, autoPong: false })
    const [code] = await once(socket, 'close')
    expect(code).toBe(1006)
  })

  it('are refused with an answer where there is none, and for other protocols', async () => {
    expect(await socketStatus('/api/rooms/7/other', {})).toBe(404)
    // Written by hand on a bare connection, to ask for an upgrade to something other than a web
    // socket.
    const raw = connect(listener.port, '127.0.0.1')
    raw.write('GET /open HTTP/1.1\r\nHost: localhost\r\nConnection: Upgrade\r\nUpgrade: h2c\r\n\r\n')
    const [head] = await once(raw, 'data')
    expect(String(head)).toMatch(/^HTTP\/1.1 400/)
    await once(raw, 'close')
  })
})

describe('a right that ends', () => {
  it('ends all that is open with it at once, but for the answer to the call that ended it', async () => {
    const { token } = authority.mintUrlToken(await callerHere())
    const socket = new WebSocket(at('/api/rooms/7/ws'), { headers: asWindow })
    await once(socket, 'open')
    const stream = (await fetch(at('/api/event'))).body!.getReader()
    await stream.read()
    const before = uploadsBegun
    const upload = sendRaw(at('/api/any'), { method: 'POST', headers: asWindow })
    // Half a JSON object, and no end() after it, keeps the handler reading.
    upload.write('{ "half":')
    await expect.poll(() => uploadsBegun).toBe(before + 1)

    // Listening begins before the password is set, so that no ending is missed. The read waits,
    // since the stream's only event has already been taken.
    const ends = [
      once(socket, 'close').then(([code]) => code as number),
      stream.read().catch(() => 'cut'),
      once(upload, 'error').then(() => 'cut'),
    ]
    const answer = await send('POST', '/api/set-password', {})
    expect(JSON.parse(answer.body.toString())).toEqual({ set: true })
    // 1008 is the close code for a breach of policy; the other two connections are simply cut.
    expect(await Promise.all(ends)).toEqual([1008, 'cut', 'cut'])

    // Later cases need to get in without signing in. Clearing the password doesn't bring the old
    // token back: its signature is still refused, while a call from this machine passes again.
    password = undefined
    const address = `/api/fs/raw?mv_url_token=${signPicture(token, {})}`
    expect((await send('GET', address, { 'sec-fetch-site': 'cross-site' })).status).toBe(403)
    expect((await send('GET', '/api/list', {})).status).toBe(200)
  })
})

it.each(['tunnel', 'relay'] as const)('nobody is trusted for merely coming through a %s', async (way) => {
  const ask = (path: string) =>
    new Promise<number | undefined>((resolve) => {
      // Each call gets a connection of its own that the listener takes as coming by that way,
      // although all of it happens in one process.
      const createConnection = () => listener.connect({ way, address: 'somebody' })
      sendRaw(at(path), { createConnection, headers: asWindow }, (response) => resolve(response.resume().statusCode)).end()
    })
  expect([await ask('/open'), await ask('/api/list')]).toEqual([200, 401])
  const socket = new WebSocket(at('/api/rooms/7/ws'), { createConnection: () => listener.connect({ way, address: 'somebody' }) as never })
  socket.on('error', () => {})
  const [, refusal] = await once(socket, 'unexpected-response')
  expect(refusal.statusCode).toBe(401)
})

it('a proxy on this machine makes nobody one of its own people', async () => {
  // The connection does come from this machine, but either header shows that it was passed on for
  // somebody else.
  for (const name of ['x-forwarded-for', 'forwarded']) {
    expect((await send('GET', '/api/list', { [name]: '203.0.113.7' })).status).toBe(401)
    expect(await socketStatus('/api/rooms/7/ws', { [name]: '203.0.113.7' })).toBe(401)
  }
})

it('lets people in with all the cookies of their projects on the same host', async () => {
  // About 240,000 characters, far above the 16 KiB that Node allows for headers by default.
  const cookie = Array.from({ length: 60 }, (_, index) => `sign-in.${index}=${'x'.repeat(4_000)}`).join('; ')
  expect((await send('GET', '/api/list', { cookie })).status).toBe(200)
  expect(await socketStatus('/api/rooms/7/ws', { cookie })).toBe(101)
})

async function socketStatus(path: string, headers: Record<string, string>): Promise<number> {
  const socket = new WebSocket(at(path), { headers: { ...asWindow, ...headers } })
  // Without a listener, an error event would be thrown. Ending a socket that was refused, and so
  // never opened, raises one.
  socket.on('error', () => {})
  // Whichever comes first decides: an opened socket counts as 101, a refused one gives the status
  // of its answer.
  const status = await Promise.race([
    once(socket, 'open').then(() => 101),
    once(socket, 'unexpected-response').then(([, response]) => response.statusCode as number),
  ])
  socket.terminate()
  return status
}
