/*
 * Sends requests, streams and sockets from tunnel clients through a relay to one Hono application,
 * and checks what arrives at both ends. The relay and its server start once, while the clients
 * that `connect` makes are closed after each test. The routes leave their traces in shared state:
 * `prompts` holds the bodies that arrived, `aborted` notes streams that ended, and `right` carries
 * the authority of known devices. A bad relay or network is played by the socket handed to a
 * client, which may drop, change, hold back or record messages.
 */
import { Hono } from 'hono'
import { streamSSE } from 'hono/streaming'
import { gzipSync } from 'node:zlib'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { arrivalOf } from '../../../server/http/arrival'
import type { Bytes } from '../../lib/relay/bytes'
import { isTransientNetworkError } from '../opencode/errors'
import { isRelayLimitStatus } from '../relay-status'
import type { RuntimeSocket } from '../transport'
import type { RelayClientOptions } from './relay-connection'
import { createRelayTunnelClient, type RelayTunnelClient } from './relay-tunnel-client'
import { type Meddling, openTestSocket, startRelayedServer } from './test-relay'
import type { WireSocket } from './wire-socket'

// The whole way: application, relay service, server.

const sumOf = (bytes: Uint8Array) => bytes.reduce((sum, byte) => (sum + byte) % 65_521, 0)
/**
 * Holds what `/prompt` received, in that order. A body that stands here twice has reached the
 * server twice.
 */
const prompts: string[] = []
const aborted = vi.fn()
/**
 * Each element keeps the low byte of seven times its index: index 37 gives 259, and so 3. `/echo`
 * answers with length and sum, which spares the way back for three megabytes.
 */
const large = new Uint8Array(3 * 1024 * 1024).map((_, index) => index * 7)
const text = 'a packed answer '.repeat(500)

const app = new Hono()
app.all('/echo', async (context) => {
  const { method } = context.req
  const { pathname, search } = new URL(context.req.url)
  const header = (name: string) => context.req.header(name)
  const body = Buffer.from(await context.req.arrayBuffer())
  // JSON leaves out what is undefined. A header that did not arrive is therefore missing from the
  // answer, and an exact comparison notices one that did.
  return context.json({
    method,
    path: pathname + search,
    type: header('content-type'),
    token: header('authorization'),
    cookie: header('cookie'),
    origin: header('origin'),
    length: body.length,
    sum: sumOf(body),
  })
})
app.post('/prompt', async (context) => {
  prompts.push(await context.req.text())
  return context.body(null, 204)
})
/**
 * `/known` hands out the signal of whatever controller stands here. Whoever aborts it has to put a
 * new one in its place first, or later devices would arrive with an authority that has already
 * ended.
 */
let right = new AbortController()
/** As the server does when somebody shows a token. */
app.get('/known', ({ req, body }) => {
  arrivalOf(req.raw).onAuthority?.({ kind: 'client', id: 'device', way: 'relay', ended: right.signal })
  return body(null, 204)
})
app.get('/large', () => new Response(large))
// The route packs the body itself, so the test can tell whether the client hands on plain text, as
// `fetch` does without a tunnel.
app.get('/packed', () => new Response(gzipSync(text), { headers: { 'content-encoding': 'gzip' } }))
app.get('/early', () => new Response('No', { status: 413 }))
app.get('/endless', (context) => {
  context.req.raw.signal.addEventListener('abort', aborted)
  return streamSSE(context, async (stream) => {
    for (let number = 1; !stream.aborted; number += 1) {
      await stream.writeSSE({ data: String(number) })
      await stream.sleep(20)
    }
  })
})
app.get(
  '/broken',
  () =>
    new Response(
      new ReadableStream({
        async pull(controller) {
          controller.enqueue(new TextEncoder().encode('half'))
          // Gives the first bytes time to leave, so that the error falls into an answer that has
          // begun.
          await new Promise((resolve) => setTimeout(resolve, 20))
          controller.error(new Error('broken'))
        },
      }),
    ),
)

let server: Awaited<ReturnType<typeof startRelayedServer>>
const clients: RelayTunnelClient[] = []

beforeAll(async () => {
  server = await startRelayedServer(app)
  // The host gets its route in its own time. Without this wait the first test might ask before the
  // server can be reached.
  await vi.waitFor(() => expect(server.host.routes()).toHaveLength(1))
})
afterAll(() => server.close())
afterEach(() => {
  vi.restoreAllMocks()
  // `splice(0)` empties the list as it hands the clients out, so the next test doesn't close them
  // again.
  for (const client of clients.splice(0)) client.close()
  prompts.length = 0
})

/**
 * The given options come last and win over these defaults, so a test can bring its own socket or
 * another route. The base delay of 50 ms keeps the tests that reconnect short.
 */
function connect(options: Partial<RelayClientOptions> = {}): RelayTunnelClient {
  const client = createRelayTunnelClient({ ...server.relay, createWireSocket: openTestSocket, reconnectBaseDelayMs: 50, ...options })
  clients.push(client)
  return client
}

test.each<[string, Partial<RelayClientOptions>]>([
  ['offered', {}],
  ['declined', { batch: false, flowControl: false }],
])('requests of all kinds reach the server and their answers come back, with batches and acknowledgements %s', async (_name, options) => {
  const client = connect(options)
  const ask = async (init?: RequestInit) => (await client.fetch('/echo?a=1&b=%2F', init)).json()
  // A browser doesn't let a page set `cookie` or `origin`. The comparison below is exact, so it
  // fails if either of them gets through the tunnel beside the token.
  const headers = { authorization: 'Bearer mine', cookie: 'session=stolen', origin: 'https://evil.test' }
  expect(await ask({ headers })).toEqual({ method: 'GET', path: '/echo?a=1&b=%2F', token: 'Bearer mine', length: 0, sum: 0 })
  // `fetch` makes `POST` of a method in small letters, and the tunnel has to do the same.
  expect(await ask({ method: 'post', body: '{}', headers: { 'content-type': 'application/json' } })).toMatchObject({
    method: 'POST',
    type: 'application/json',
    length: 2,
  })
  expect(await ask({ method: 'DELETE', body: '{}' })).toMatchObject({ method: 'DELETE', length: 2 })
  const form = new FormData()
  form.set('file', new Blob(['x'.repeat(100)]))
  expect(await ask({ method: 'PUT', body: form })).toMatchObject({ type: expect.stringMatching(/^multipart\/form-data; boundary=/) })
  expect(await ask({ method: 'PUT', body: large })).toMatchObject({ length: large.length, sum: sumOf(large) })
  expect(await (await client.fetch(new Request('http://page.test/echo', { method: 'POST', body: 'text' }))).json()).toMatchObject({
    length: 4,
  })

  const answer = await client.fetch('/large')
  expect(answer.headers.get('content-length')).toBe(String(large.length))
  expect(sumOf(new Uint8Array(await answer.arrayBuffer()))).toBe(sumOf(large))
  expect(await (await client.fetch('/packed')).text()).toBe(text)
  // An empty body still makes a request that arrives, once and as an empty text. An answer with
  // status 204 must have null as its body, not an empty stream.
  const empty = await client.fetch('/prompt', { method: 'POST', body: '' })
  expect([empty.status, empty.body, prompts]).toEqual([204, null, ['']])
  expect((await client.fetch('/missing')).status).toBe(404)
})

test('streams come as they are written, and end at the server when nobody reads on', async () => {
  const client = connect()
  const stop = new AbortController()
  const reader = (await client.fetch('/endless', { signal: stop.signal })).body!.getReader()
  const first = new TextDecoder().decode((await reader.read()).value)
  expect(first).toContain('data: 1')
  // What was on its way may still be read after the abort, so the loop below reads on until a read
  // fails. Ending with `done` would pass a stream that was cut off for a complete one.
  stop.abort()
  await expect(
    (async () => {
      while (!(await reader.read()).done) {
        /* what was on its way */
      }
    })(),
  ).rejects.toMatchObject({ name: 'AbortError' })
  await vi.waitFor(() => expect(aborted).toHaveBeenCalledOnce())

  // Giving up the body without a signal has to reach the server just the same, as the second call
  // of `aborted`.
  await (await client.fetch('/endless')).body!.cancel()
  await vi.waitFor(() => expect(aborted).toHaveBeenCalledTimes(2))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Half an answer must not pass for a whole one.
  const failure = await client
    .fetch('/broken')
    .then((response) => response.text())
    .catch((error: unknown) => error)
  expect(isTransientNetworkError(failure)).toBe(true)
})

/**
 * Puts all that happens to a socket into one list, so that order counts, too: texts as they are,
 * bytes as their sum, and the end as its code.
 */
function follow(socket: RuntimeSocket) {
  const events: unknown[] = []
  socket.onopen = () => events.push('open')
  socket.onmessage = ({ data }) => events.push(typeof data === 'string' ? data : sumOf(new Uint8Array(data)))
  socket.onerror = () => events.push('error')
  socket.onclose = ({ code }) => events.push(code)
  return events
}

test('sockets carry texts and bytes of any length, and tell how they ended', async () => {
  const client = connect()
  const socket = client.openWebSocket('/echo?a=1')
  const events = follow(socket)
  expect(() => socket.send('too early')).toThrow('relay tunnel socket is not open')
  await vi.waitFor(() => expect(events).toEqual(['open']))
  // In UTF-8 this letter takes two bytes, so 100,000 letters become 200,000 bytes. A text cut
  // between the two must come out whole.
  const long = 'ä'.repeat(100_000)
  socket.send(long)
  // A view that begins at byte 5 of a larger buffer. Sending the buffer behind it instead of the
  // view would change the sum.
  socket.send(large.subarray(5, 200_000))
  socket.send('')
  await vi.waitFor(() => expect(events).toHaveLength(4))
  expect(events.slice(1)).toEqual([long, sumOf(large.subarray(5, 200_000)), ''])
  socket.close(3001, 'done')
  // There is no wait before this line: a socket that closes itself hears of it at once, without an
  // answer from the server.
  expect(events.at(-1)).toBe(3001)

  const refused = follow(client.openWebSocket('/nowhere'))
  // A path without a socket gives an error before the close, with 1006 for an end without a
  // closing handshake.
  await vi.waitFor(() => expect(refused).toEqual(['error', 1006]))
  const early = client.openWebSocket('/echo')
  const told = follow(early)
  early.close()
  // Closed before it was open, the socket tells only its end, with neither `open` nor `error`.
  expect(told).toEqual([1000])
})

// ---- a relay that isn't honest

const isLong = (message: Uint8Array) => message.length > 400
/**
 * The padding makes `one` 403 characters long, which takes the message that carries it over the
 * 400 bytes of `isLong`.
 */
const prompt = (name: string) => name + ' '.repeat(400)

test.each<[string, { up?: Meddling; down?: Meddling }]>([
  ['drops a piece', { up: (message, number) => (number === 2 ? [] : [message]) }],
  ['repeats a request', { up: (message) => [message, message] }],
  [
    'exchanges two pieces',
    (() => {
      // Kept between the calls: the first message is held back, and the second goes on ahead of
      // it.
      let held: Parameters<Meddling>[0] | null = null
      return {
        up: (message) => {
          if (held) return [message, held]
          held = message
          return []
        },
      }
    })(),
  ],
  ['changes a letter', { up: (message) => [isLong(message) ? message.map((byte, index) => (index === 300 ? byte ^ 1 : byte)) : message] }],
  ['sends back what it got', { down: (message) => [message, message] }],
  ['changes an answer', { down: (message) => [message.map((byte, index) => (index === 20 ? byte ^ 1 : byte))] }],
])('a relay that %s gets nothing but a closed connection out of it', async (_name, meddling) => {
  const client = connect({ createWireSocket: (url) => openTestSocket(url, meddling), batchWindowMs: 0 })
  const outcomes = await Promise.allSettled(
    ['one', 'two', 'three'].map((name) => client.fetch('/prompt', { method: 'POST', body: prompt(name) })),
  )
  const statuses: string[] = []
  client.subscribeStatus(({ state }) => statuses.push(state))
  // At least one request has to fail, but which one stays open: others may have been answered
  // before the meddling was noticed. Those that arrived must match a prompt letter by letter, and
  // none may have arrived twice.
  expect(outcomes.some(({ status }) => status === 'rejected')).toBe(true)
  for (const name of prompts) expect(['one', 'two', 'three'].map(prompt)).toContain(name)
  expect(new Set(prompts).size).toBe(prompts.length)
})

test('a recorded connection can not be played again, not even after a restart of the server', async () => {
  const recorded: (string | Uint8Array)[] = []
  const client = connect({
    createWireSocket(url) {
      const wire = openTestSocket(url)
      const { send } = wire
      // Notes each message before it goes out, so the list begins with the hello and keeps the
      // order of sending.
      wire.send = (data) => {
        recorded.push(data)
        send(data)
      }
      return wire
    },
  })
  const body = 'Delete the old files'
  const count = () => prompts.filter((text) => text === body).length
  await client.fetch('/prompt', { method: 'POST', body })
  client.close()
  expect(count()).toBe(1)

  // Sends the recording over a new socket with `first` in place of its hello, and waits for the
  // other side to close. An empty list of answers means that not even the hello was answered.
  const play = async (first: string) => {
    const wire = openTestSocket(`${server.relay.relayUrl}?v=1&role=client&serverId=${server.relay.serverId}`)
    const answers: unknown[] = []
    wire.onmessage = ({ data }) => answers.push(data)
    await new Promise<void>((resolve) => {
      wire.onclose = () => resolve()
      wire.onopen = () => [first, ...recorded.slice(1)].forEach((message) => wire.send(message as string))
    })
    return answers
  }
  const hello = recorded[0] as string
  expect(await play(hello)).toEqual([])
  // The same key with the other sign leads to the same secret.
  const key = (JSON.parse(hello) as { clientPubJwk: { y: string } }).clientPubJwk
  // The prime of the P-256 field. The points with `y` and `prime - y` share their x, and the
  // secret is taken from the x of the result alone. A server that compared whole keys would
  // therefore take the second one for new.
  const prime = 2n ** 256n - 2n ** 224n + 2n ** 192n + 2n ** 96n - 1n
  const negated = prime - BigInt(`0x${Buffer.from(key.y, 'base64url').toString('hex')}`)
  // A coordinate has 32 bytes, so 64 hex digits. `toString(16)` drops leading zeros, and without
  // the padding the key would sometimes come out too short.
  expect(await play(hello.replace(key.y, Buffer.from(negated.toString(16).padStart(64, '0'), 'hex').toString('base64url')))).toEqual([])
  expect(count()).toBe(1)
  // Opens the keys anew from the server's folder, as a restart does, so a refusal must come from
  // what was stored there.
  const { RelayKeys } = await import('../../../server/relay/relay-keys')
  const { clientPubJwk, nonce } = JSON.parse(hello) as { clientPubJwk: JsonWebKey; nonce: string }
  expect(await (await RelayKeys.open(server.folder)).admit(clientPubJwk, nonce)).toBe(false)
})

test('whoever lacks the right key of the server learns nothing and opens nothing', async () => {
  const other = {
    kty: 'EC',
    crv: 'P-256',
    x: '0S37UonI1PgSCLcCcDmMNCKWlwoLzLdMc2_HVUSUv2M',
    y: 'VvvzyjZswj6BV4VME8WNaqwj8Eatow-DU-dPMwOYcqs',
  }
  // Address and id still lead to the server. Only the key differs, so it is the encryption that
  // stops the request and not the way.
  const client = connect({ hostEncPubJwk: other })
  await expect(client.fetch('/prompt', { method: 'POST', body: 'x' })).rejects.toThrow('relay tunnel reset')
  expect(prompts).not.toContain('x')
})

// ---- coming back

test('a broken connection fails what ran on it, and comes back by itself', async () => {
  let wire: ReturnType<typeof openTestSocket> | undefined
  // The variable follows the newest socket, so closing it breaks the connection from below,
  // without a call to the client.
  const client = connect({ createWireSocket: (url) => (wire = openTestSocket(url)) })
  const states: string[] = []
  client.subscribeStatus(({ state }) => states.push(state))
  const running = client.fetch('/endless').then((response) => response.text())
  await vi.waitFor(() => expect(client.getStatus().state).toBe('connected'))
  const socket = follow(client.openWebSocket('/echo'))
  await vi.waitFor(() => expect(socket).toEqual(['open']))
  wire!.close()
  const failure = await running.catch((error: unknown) => error)
  expect(failure).toMatchObject({ message: expect.stringMatching(/^relay tunnel reset: relay socket closed/) })
  expect(isTransientNetworkError(failure)).toBe(true)
  // A socket that breaks with the tunnel ends with 1012, unlike the 1006 of one that was refused.
  // It isn't opened again, though the tunnel comes back.
  expect(socket).toEqual(['open', 'error', 1012])
  // Nothing waits for the new connection here: a request made during the pause has to wait for it
  // by itself.
  expect((await client.fetch('/missing')).status).toBe(404)
  expect(states).toEqual(['connected', 'reconnecting', 'connected'])
})

test('a refusal for good is told at once, until somebody asks to try again', async () => {
  const connectFrom = (from: string) => connect({ createWireSocket: (url) => openTestSocket(url, { from }) })
  // All devices of a home have one address.
  const connectAtHome = () => connectFrom('::ffff:203.0.113.7')
  const others: RelayTunnelClient[] = []
  // Each device is known before the next one comes, so the 32 places are taken one after the other
  // and for certain.
  while (others.length < 32) {
    others.push(connectAtHome())
    await others.at(-1)!.fetch('/known')
  }
  expect((await connectFrom('::ffff:198.51.100.4').fetch('/known')).status).toBe(204)
  const client = connectAtHome()
  await expect(client.fetch('/missing')).rejects.toThrow('Too many devices')
  expect(isRelayLimitStatus(client.getStatus())).toBe(true)
  // The client doesn't try again by itself after a final refusal, so this request fails with the
  // same text.
  await expect(client.fetch('/missing')).rejects.toThrow('Too many devices')
  for (const other of others) other.close()
  // The relay hears of the freed places a little later. Each round needs its own `retry`, since a
  // refusal in the round before is final again.
  await vi.waitFor(async () => {
    client.retry()
    expect((await client.fetch('/missing')).status).toBe(404)
  }, 5_000)
})

test('a device that is removed loses its places, also when it has taken all', async () => {
  for (let places = 0; places < 32; places += 1) await connect().fetch('/known')
  const client = connect()
  await expect(client.fetch('/known')).rejects.toThrow('Too many devices')
  // The old controller is put aside before its abort. The 32 connections lose their authority with
  // it, while the device that comes next gets the new signal.
  const former = right
  right = new AbortController()
  former.abort()
  await vi.waitFor(async () => {
    client.retry()
    expect((await client.fetch('/known')).status).toBe(204)
  }, 5_000)
})

test('strangers take no places from devices that are known', async () => {
  const device = connect()
  const states: string[] = []
  device.subscribeStatus(({ state }) => states.push(state))
  await device.fetch('/known')
  // These 60 sockets are nearly twice the 32 places, and none of them sends a hello.
  const strangers = Array.from({ length: 60 }, () =>
    openTestSocket(`${server.relay.relayUrl}?v=1&role=client&serverId=${server.relay.serverId}`),
  )
  // A `readyState` above 0 means open or already closed, so the relay has dealt with each of the
  // strangers in one way or the other.
  await vi.waitFor(() => expect(strangers.every(({ readyState }) => readyState > 0)).toBe(true))
  const next = connect()
  await vi.waitFor(async () => {
    next.retry()
    expect((await next.fetch('/known')).status).toBe(204)
  }, 5_000)
  expect((await device.fetch('/missing')).status).toBe(404)
  // A request would also succeed after a new connection. Only the states show that the device kept
  // the one it had.
  expect(states).not.toContain('reconnecting')
  for (const stranger of strangers) stranger.close()
})

test('however fast somebody opens connections, a device elsewhere gets in and has time to say who it is', async () => {
  const address = `${server.relay.relayUrl}?v=1&role=client&serverId=${server.relay.serverId}`
  const strangers: WireSocket[] = []
  const flood = setInterval(() => strangers.push(openTestSocket(address, { from: 'spoofed, 203.0.113.7' })), 5)
  try {
    await vi.waitFor(() => expect(strangers.length).toBeGreaterThan(50), 10_000)
    const states: string[] = []
    const device = connect({ createWireSocket: (url) => openTestSocket(url, { from: '198.51.100.4' }) })
    device.subscribeStatus(({ state }) => states.push(state))
    // A hundred more sockets, about half a second at 5 ms each, come in before the device asks for
    // anything.
    await vi.waitFor(() => expect(strangers.length).toBeGreaterThan(150), 10_000)
    expect((await device.fetch('/missing')).status).toBe(404)
    expect(states).toEqual(['connected'])
  } finally {
    clearInterval(flood)
    for (const stranger of strangers) stranger.close()
  }
})

test('a way that is no longer taken closes after its last request', async () => {
  const client = connect()
  const answer = await client.fetch('/large')
  // The head of the answer is here, but its body isn't read yet. The request counts as running
  // until then, so the close has to wait.
  client.closeWhenIdle()
  expect(new Uint8Array(await answer.arrayBuffer())).toHaveLength(large.length)
  await vi.waitFor(() => expect(client.isClosed).toBe(true))
  await expect(client.fetch('/missing')).rejects.toThrow('relay tunnel closed')
})

test('what is sent in the last moment gets through, also right after a sleep', async () => {
  const page = new EventTarget()
  // `onReturn` leaves out its listeners where there is no `window`. The target therefore has to be
  // in place before the client is made.
  vi.stubGlobal('window', page)
  const client = connect()
  await client.fetch('/missing')
  page.dispatchEvent(new Event('morvalen:system-resume'))
  const last = client.fetch('/prompt', { method: 'POST', body: 'saved' })
  client.closeWhenIdle()
  expect((await last).status).toBe(204)
  // Exactly one entry: the request neither got lost in the check after the sleep nor was sent
  // twice.
  expect(prompts.splice(0)).toEqual(['saved'])
  await vi.waitFor(() => expect(client.isClosed).toBe(true))
  vi.unstubAllGlobals()
})

test('a silent connection is given up', async () => {
  let isDead = false
  // Swallows what comes down but leaves the socket open. No close tells the client, so it has to
  // notice the missing pong.
  const wire = (url: string) => openTestSocket(url, { down: (message) => (isDead ? [] : [message]) })
  const client = connect({ createWireSocket: wire, pingIntervalMs: 100, pingTimeoutMs: 2_000 })
  expect((await client.fetch('/missing')).status).toBe(404)
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect(client.getStatus().state).toBe('connected')
  isDead = true
  await vi.waitFor(() => expect(client.getStatus().lastError).toBe('relay keepalive timeout'))
})

test('after a sleep a dead connection is replaced at once, and one that is only slow goes on', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  // While `held` is a list, the first socket collects its messages there; null lets them pass.
  // Later sockets are never held back, so a second connection works at once.
  let [held, opened]: [Bytes[] | null, number] = [null, 0]
  let letThrough = () => {}
  const wire = (url: string) => {
    const isFirst = (opened += 1) === 1
    const socket: WireSocket = openTestSocket(url, { down: (message) => (isFirst && held ? (held.push(message), []) : [message]) })
    if (isFirst)
      letThrough = () => {
        for (const data of held?.splice(0) ?? []) socket.onmessage?.({ data })
        held = null
      }
    return socket
  }
  const wake = () => page.dispatchEvent(new Event('morvalen:system-resume'))
  const client = connect({ createWireSocket: wire })
  const running = client
    .fetch('/endless')
    .then((response) => response.text())
    .catch((error: Error) => error.message)
  await vi.waitFor(() => expect(client.getStatus().state).toBe('connected'))

  // First the slow case: the answers come 50 ms late, and the request must still be met over the
  // same connection.
  held = []
  wake()
  const waiting = client.fetch('/missing')
  setTimeout(() => letThrough(), 50)
  expect((await waiting).status).toBe(404)
  expect(opened).toBe(1)

  // Now the dead case: nobody calls `letThrough`, so the request can only be answered over a
  // second socket.
  held = []
  wake()
  const startedAt = Date.now()
  expect((await client.fetch('/missing')).status).toBe(404)
  expect(opened).toBe(2)
  // After five seconds it would have been given up anyway.
  expect(Date.now() - startedAt).toBeLessThan(5_000)
  expect(await running).toContain('relay tunnel reset')
  vi.unstubAllGlobals()
})

test('a large upload leaves room for what is said meanwhile', async () => {
  let isSlow = true
  const wire = (url: string) => {
    const socket = openTestSocket(url)
    // The socket claims 300,000 unsent bytes, which holds the upload back. The small request must
    // get through while that lasts; once the amount reads 0, the upload can finish.
    return Object.defineProperty(socket, 'bufferedAmount', { get: () => (isSlow ? 300_000 : 0) })
  }
  const client = connect({ createWireSocket: wire })
  const upload = client.fetch('/echo', { method: 'PUT', body: large })
  expect((await client.fetch('/missing')).status).toBe(404)
  isSlow = false
  expect(await (await upload).json()).toMatchObject({ length: large.length })
})

test('of two servers with the same keys one is reached, and the other says why it is not, until it gets keys of its own', async () => {
  const other = server.openHost()
  await vi.waitFor(() => expect(other.status()).toEqual({ identityConflict: true }))
  // The second host changes nothing for the first, which still answers under the shared keys.
  expect((await connect().fetch('/missing')).status).toBe(404)
  await other.resetIdentity()
  await vi.waitFor(() => expect(other.routes()).toHaveLength(1))
  expect(other.status()).toEqual({ identityConflict: false })
  const [route] = other.routes()
  if (route?.type !== 'relay') throw new Error('No way through the relay')
  // The fields of `route` replace those of `server.relay`, so this client goes to the second host
  // under its new identity.
  expect((await connect(route).fetch('/missing')).status).toBe(404)
  other.close()
  await expect(connect(route).fetch('/missing')).rejects.toThrow('The server is not connected to the relay.')
})
