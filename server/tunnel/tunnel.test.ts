import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { PairingCreated } from '../../src/contract/devices'
import type { TunnelStarted, TunnelStatus } from '../../src/contract/tunnel'
import { createVisitor, type Visitor } from '../access/test-visitor'
import { readEnvironment } from '../environment'
import { type RunningServer, startServer } from '../start'

/** Speaks like the provider's program, and says what a test has laid down for it. */
const provider = `#!/usr/bin/env node
const { appendFileSync, readFileSync } = require('node:fs')
appendFileSync(__dirname + '/runs', JSON.stringify({ pid: process.pid, args: process.argv.slice(2), token: process.env.TUNNEL_TOKEN }) + '\\n')
const words = readFileSync(__dirname + '/words', 'utf8')
console.error(words)
if (words === 'broken') process.exit(1)
setInterval(() => {}, 1000)
`
const quickWords = '2026-01-01T00:00:00Z INF |  https://calm-river.trycloudflare.com  |'
const standingWords = '2026-01-01T00:00:00Z INF Registered tunnel connection connIndex=0'

let folder: string
let server: RunningServer
let owner: Visitor

const start = (more: Record<string, string> = {}) =>
  startServer(
    readEnvironment({
      PORT: '0',
      MORVALEN_DATA_DIR: join(folder, 'data'),
      OPENCODE_URL: 'http://127.0.0.1:9',
      MORVALEN_TUNNEL_PROGRAMS: folder,
      ...more,
    }),
    { info() {}, warn() {} },
  )
const say = (words: string) => writeFile(join(folder, 'words'), words)
const runs = async () =>
  (await readFile(join(folder, 'runs'), 'utf8'))
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
const open = (wish: object = {}) =>
  owner.ask<TunnelStarted & { error?: string }>('POST', '/api/morvalen/tunnel/start', { provider: 'cloudflare', mode: 'quick', ...wish })
const readStatus = async (visitor = owner) => (await visitor.ask<TunnelStatus>('GET', '/api/morvalen/tunnel/status')).body

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-tunnel-'))
  await writeFile(join(folder, 'cloudflared'), provider)
  await chmod(join(folder, 'cloudflared'), 0o755)
  server = await start()
  owner = createVisitor(server.services)
})
afterAll(async () => {
  await server.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** What the provider passes on, whatever name it gives this server. */
async function come(path: string, headers: Record<string, string> = {}, method = 'GET') {
  const { localPort } = await readStatus()
  return fetch(`http://127.0.0.1:${localPort}${path}`, {
    method,
    redirect: 'manual',
    headers: { 'x-forwarded-proto': 'https', ...headers },
  })
}

test('strangers get in by the link alone, also where this machine needs no password, and out when the tunnel ends', async () => {
  await say(quickWords)
  const { body } = await open()
  expect(body).toMatchObject({ ok: true, url: 'https://calm-river.trycloudflare.com', activeTunnelMode: 'quick' })
  expect((await runs()).at(-1).args).toContain(`http://127.0.0.1:${body.localPort}`)
  expect(await (await come('/auth/session')).json()).toMatchObject({ authenticated: false, tunnelLocked: true })
  expect((await come('/api/version')).status).toBe(401)
  expect((await come('/auth/tunnel?token=guess')).status).toBe(410)

  const link = new URL(body.connectUrl)
  expect(link.origin).toBe(body.url)
  await come(link.pathname + link.search)
  const entrance = await come(link.pathname + link.search)
  expect([entrance.status, entrance.headers.get('location')]).toEqual([303, '/'])
  const cookie = entrance.headers.get('set-cookie')!
  expect(cookie).toMatch(/Max-Age=28800; .*HttpOnly; Secure/)
  const guest = { cookie: cookie.split(';')[0]! }
  expect((await come('/api/version', guest)).status).toBe(200)
  // The messenger that looked at the link is no guest.
  expect((await readStatus()).activeSessions).toHaveLength(1)
  expect(await (await come('/api/morvalen/tunnel/status', guest)).json()).not.toHaveProperty('connectUrl')
  expect((await come('/api/morvalen/tunnel/link', { ...guest, origin: body.url }, 'POST')).status).toBe(403)

  // A window without cookies shows what it got for the link, which counts here alone.
  const { clientToken } = (await (await come(link.pathname + link.search, {}, 'POST')).json()) as { clientToken: string }
  const bearer = { authorization: `Bearer ${clientToken}` }
  expect((await come('/api/version', bearer)).status).toBe(200)
  expect((await fetch(`${server.address}/api/version`, { headers: bearer })).status).toBe(401)
  expect((await come('/auth/tunnel?token=guess', {}, 'POST')).status).toBe(410)

  const invitation = await owner.ask<PairingCreated>('POST', '/api/client-auth/pairing/sessions', { label: '', serverUrl: body.url })
  expect(invitation.body.pairing.candidates).toEqual([{ type: 'tunnel', url: body.url }])

  const again = (await open()).body
  expect(again).toMatchObject({ replacedTunnel: true, revokedBootstrapCount: 1, invalidatedSessionCount: 2, localPort: body.localPort })
  for (const headers of [guest, bearer]) expect((await come('/api/version', headers)).status).toBe(401)
  await owner.ask('POST', '/api/morvalen/tunnel/stop')
  expect(await readStatus()).toMatchObject({ active: false, localPort: body.localPort })
  await expect(come('/health')).rejects.toThrow()
  for (const { pid } of await runs()) await expect.poll(() => isRunning(pid)).toBe(false)
})

test('a new link lets the former one expire, and a program that ends takes the tunnel with it', async () => {
  const { connectUrl } = (await open()).body
  const { body } = await owner.ask<{ connectUrl: string }>('POST', '/api/morvalen/tunnel/link')
  const enter = async (address: string) => (await come(address.slice(new URL(address).origin.length))).status
  expect([await enter(connectUrl), await enter(body.connectUrl)]).toEqual([410, 303])
  process.kill((await runs()).at(-1).pid)
  await expect.poll(readStatus).toMatchObject({ active: false, lastWords: expect.stringContaining('calm-river') })
  await open()
  await owner.ask('POST', '/api/morvalen/tunnel/stop')
  expect(await readStatus()).not.toHaveProperty('lastWords')
})

test('a program that ends without an address says why, and no secret with it', async () => {
  await say('broken')
  const remote = { mode: 'managed-remote', managedRemoteTunnelHostname: 'desk.example', managedRemoteTunnelToken: 'broken' }
  expect((await open(remote)).body.error).toBe('The program of the provider ended: ••••')
})

test('a tunnel that does not come about can be stopped', async () => {
  await say('nothing of use')
  const starting = open()
  await expect.poll(async () => isRunning((await runs()).at(-1).pid)).toBe(true)
  await owner.ask('POST', '/api/morvalen/tunnel/stop')
  expect((await starting).body).toMatchObject({ ok: false, error: expect.stringContaining('stopped') })
})

test('a tunnel that can not be replaced is there again', async () => {
  await open({ provider: 'local' })
  await say('broken')
  expect((await open()).body.ok).toBe(false)
  await expect.poll(readStatus).toMatchObject({ active: true, provider: 'local' })
  await owner.ask('POST', '/api/morvalen/tunnel/stop')
  expect(await readStatus()).toMatchObject({ active: false })
})

test('a configuration of the user’s that leads past the port for tunnels is not used', async () => {
  const config = join(folder, 'config.yml')
  await writeFile(config, 'ingress:\n  - hostname: desk.example\n    service: http://localhost\n  - service: http_status:404\n')
  await say(standingWords)
  const { port } = server.services.environment
  let target = port
  const reallyFetch = globalThis.fetch
  vi.stubGlobal('fetch', (address: string, init: RequestInit) =>
    reallyFetch(String(address).replace('https://desk.example', `http://127.0.0.1:${target}`), init),
  )
  onTestFinished(() => void vi.unstubAllGlobals())

  const refused = await open({ mode: 'managed-local', configPath: config })
  const { active, localPort } = await readStatus()
  expect([refused.body.ok, refused.body.error, active]).toEqual([false, expect.stringContaining(`http://127.0.0.1:${localPort}`), false])
  target = localPort
  vi.stubEnv('HOME', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  expect((await open({ mode: 'managed-local', configPath: '~/config.yml' })).body).toMatchObject({ ok: true, url: 'https://desk.example' })

  const remote = { mode: 'managed-remote', managedRemoteTunnelPresetId: 'a', managedRemoteTunnelHostname: 'https://Desk.example/' }
  expect((await open(remote)).body.error).toBe('Managed remote tunnel token is required')
  // What is missing is noticed before the running tunnel ends.
  expect((await readStatus()).active).toBe(true)
  expect((await open({ ...remote, managedRemoteTunnelToken: 's3cret' })).body).toMatchObject({
    ok: true,
    managedRemoteTunnelTokenPresetIds: ['a'],
  })
  expect((await runs()).at(-1)).toMatchObject({ token: 's3cret', args: expect.not.arrayContaining(['s3cret']) })
  expect((await open(remote)).body.ok).toBe(true)
  await owner.ask('POST', '/api/morvalen/tunnel/stop')
})

test.each([
  [{ provider: 'ngrok' }, 'ngrok is not installed'],
  [{ provider: '__proto__' }, 'There is no tunnel provider'],
  [{ mode: 'managed-local', configPath: 'config.yml' }, 'configuration file'],
  [{ mode: 'managed-local', configPath: '/dev/null' }, 'names no hostname'],
])('%j is refused with the reason', async (wish, reason) => {
  expect((await open(wish)).body).toMatchObject({ ok: false, error: expect.stringContaining(reason) })
})

test('the administrator of the machine can forbid tunnels', async () => {
  const { environment } = server.services
  onTestFinished(() => void (environment.policy = null))
  environment.policy = { networkAccessBlocked: true } as typeof environment.policy
  expect(await open()).toMatchObject({ status: 403, body: { ok: false } })
  expect(await readStatus()).toMatchObject({ active: false, enterpriseMode: true })
})

test('the tunnel is there again after a restart that was asked for, and after no other', async () => {
  await say(quickWords)
  await open()
  for (const [variables, active] of [
    [{ MORVALEN_RESTARTED: '1' }, true],
    [{}, false],
  ] as const) {
    await server.close()
    expect(isRunning((await runs()).at(-1).pid)).toBe(false)
    server = await start(variables)
    owner = createVisitor(server.services)
    if (active) await expect.poll(async () => (await readStatus()).active).toBe(true)
    else expect((await readStatus()).active).toBe(false)
  }
})
