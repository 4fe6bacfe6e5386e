import { OpenCode } from '@opencode/client'
import { cp, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest'
import { serverHealth, sessionAuth, systemInfo, urlToken } from '../src/contract/access'
import { meantServerHeader } from '../src/contract/meant-server'
import { damagedFilesSchema } from '../src/contract/damaged-files'
import { readEnvironment } from './environment'
import { eventually } from './opencode/test-opencode'
import { settingsAnswer } from './settings/settings-answer'
import { startServer, type RunningServer } from './start'

const lines: string[] = []
const log = { info: (...line: unknown[]) => void lines.push(line.join(' ')), warn: (...line: unknown[]) => void lines.push(line.join(' ')) }

let folder: string
let server: RunningServer
// Nothing listens there: the server must work without OpenCode.
const environment = (more: Record<string, string> = {}) =>
  readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(folder, 'data'), OPENCODE_URL: 'http://ada:s3cret@127.0.0.1:9', ...more })

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-start-'))
  server = await startServer(environment(), log)
})
afterAll(async () => {
  await server.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

const ask = async (path: string, init?: RequestInit) => {
  const response = await fetch(server.address + path, init)
  return { status: response.status, body: await response.json() }
}

describe('the server itself', () => {
  it('answers although OpenCode is down, and names no credentials', async () => {
    const { status, body } = await ask('/health')
    expect(status).toBe(200)
    expect(serverHealth.parse(body)).toMatchObject({ isOpenCodeReady: false, openCodeAuthSource: 'environment' })
    expect((await ask('/api/info')).status).toBe(503)
    expect(JSON.stringify(body) + lines.join()).not.toMatch(/s3cret|ada/)
  })

  it('tells more about OpenCode only to callers with authority', async () => {
    const { body } = await ask('/health', { headers: { authorization: 'Bearer unknown' } })
    expect(Object.keys(body).sort()).toEqual(['isOpenCodeReady', 'openCodeRunning', 'serverId'])
  })

  it('knows its port, its callers and URL tokens', async () => {
    expect(systemInfo.parse((await ask('/api/system/info')).body).port).toBe(Number(new URL(server.address).port))
    expect(sessionAuth.parse((await ask('/auth/session')).body)).toEqual({ authenticated: true, disabled: true })
    expect(await ask('/auth/session', { headers: { authorization: 'Bearer unknown' } })).toMatchObject({
      status: 401,
      body: { authenticated: false },
    })
    const { expiresAt } = urlToken.parse((await ask('/auth/url-token', { method: 'POST' })).body)
    expect(expiresAt).toBeGreaterThan(Date.now() + 50 * 60_000)
    expect((await ask('/auth/url-token?scope=guest:notes', { method: 'POST' })).status).toBe(400)
  })

  it('keeps its identity over a restart', async () => {
    const { serverId } = server.services
    await server.close()
    server = await startServer(environment(), log)
    expect(server.services.serverId).toBe(serverId)
  })

  it('carries out no call that was meant for another server, and knows itself by a former identity', async () => {
    const call = (serverId: string) => fetch(`${server.address}/api/system/info`, { headers: { [meantServerHeader]: serverId } })
    const { serverId } = server.services
    await server.services.relay.resetIdentity()
    expect(server.services.serverId).not.toBe(serverId)
    expect((await call(serverId)).status).toBe(200)
    const refusal = await call('another')
    expect([refusal.status, refusal.headers.get(meantServerHeader)]).toEqual([412, server.services.serverId])
  })

  it('puts damaged settings aside, goes on with their copy, and says so', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    onTestFinished(() => warn.mockRestore())
    await server.services.settings.change({ messageSearchEnabled: false })
    await server.close()
    await writeFile(join(folder, 'data', 'settings.json'), '{ "edited": by hand }')
    server = await startServer(environment(), log)
    const aside = (await readdir(join(folder, 'data'))).find((name) => name.startsWith('settings.json.damaged'))!
    expect(await readFile(join(folder, 'data', aside), 'utf8')).toContain('by hand')
    expect(warn).toHaveBeenCalledWith(expect.stringContaining(aside))
    expect(server.services.settings.read().messageSearchEnabled).toBe(false)
    const { damagedFiles } = damagedFilesSchema.parse((await ask('/api/system/damaged-files')).body)
    expect(damagedFiles).toEqual([{ file: 'settings.json', keptAs: aside, restoredFrom: 'copy' }])
  })

  it('tells the windows whose work an end of its agent has interrupted, planned or not', { timeout: 60_000 }, async () => {
    const own = await startServer(readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(folder, 'own') }), log)
    onTestFinished(() => own.close())
    const { openCode, stream } = own.services
    const publish = vi.spyOn(stream, 'publish')
    const notices = () => publish.mock.calls.filter(([{ type }]) => type === 'morvalen:notification').map(([{ properties }]) => properties)
    const client = OpenCode.make({ baseUrl: own.address })
    const started: unknown[] = []
    openCode.onEvent(({ type, data }) => type === 'session.execution.started' && started.push(data.sessionID))
    for (const signal of ['SIGTERM', 'SIGKILL']) {
      await openCode.waitUntilReady(20_000)
      const { id, location } = await client.session.create({ location: { directory: folder } })
      await client.session.command({ sessionID: id, name: 'show', text: 'stream seconds=30' })
      await eventually(() => started).toContain(id)
      publish.mockClear()
      process.kill(openCode.state().history!.lastManagedOpenCodeProcess!.pid!, signal)
      await eventually(notices).toEqual([{ kind: 'opencode-restart-interrupted', sessionId: id, directory: location.directory }])
    }
  })

  it('closes at once although streams are open', async () => {
    const stream = await fetch(`${server.address}/api/event`)
    expect(stream.status).toBe(200)
    const begin = performance.now()
    await server.close()
    expect(performance.now() - begin).toBeLessThan(1_500)
    await stream.text().catch(() => {})
    server = await startServer(environment(), log)
  })
})

it('stands closed when a password was set, by its environment or in the settings', async () => {
  const statusOf = async (address: string) => (await fetch(`${address}/api/config/settings`)).status
  await ask('/api/config/settings', {
    method: 'PUT',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ desktopUiPassword: 'open sesame' }),
  })
  expect(await statusOf(server.address)).toBe(401)
  await cp(join(folder, 'data', 'settings.json'), join(folder, 'copy', 'settings.json'))
  for (const variables of [
    { MORVALEN_DATA_DIR: join(folder, 'copy'), MORVALEN_UI_PASSWORD: '' },
    { MORVALEN_DATA_DIR: join(folder, 'fresh'), MORVALEN_UI_PASSWORD: 'open sesame' },
  ]) {
    const other = await startServer(environment(variables), log)
    expect(await statusOf(other.address)).toBe(401)
    await other.close()
  }
})

it.each([
  [
    'the settings ask for that and there is a password',
    { desktopLanAccessEnabled: true, desktopUiPassword: 'a hash' },
    {},
    '0.0.0.0',
    null,
  ],
  ['but not without a password', { desktopLanAccessEnabled: true }, {}, '127.0.0.1', 'missing-password'],
  [
    'nor where HOST keeps it to its machine',
    { desktopLanAccessEnabled: true, desktopUiPassword: 'a hash' },
    { HOST: '127.0.0.1' },
    '127.0.0.1',
    null,
  ],
  ['nor unasked', { desktopUiPassword: 'a hash' }, {}, '127.0.0.1', null],
])('lets the network in when %s', async (_, stored, variables, host, reason) => {
  const data = await mkdtemp(join(folder, 'lan-'))
  await writeFile(join(data, 'settings.json'), JSON.stringify(stored))
  const other = await startServer(environment({ MORVALEN_DATA_DIR: data, ...variables }), log)
  onTestFinished(() => other.close())
  expect(other.services.environment.host).toBe(host)
  expect(settingsAnswer(other.services)).toMatchObject({
    desktopLanAccessActive: host === '0.0.0.0',
    desktopLanAccessBlockedReason: reason,
  })
})

describe('a server that cannot start', () => {
  it('says that the port is taken, and touches no data', async () => {
    const { port } = new URL(server.address)
    const second = startServer(environment({ PORT: port, MORVALEN_DATA_DIR: join(folder, 'second') }), log)
    await expect(second).rejects.toThrow(`Port ${port} is already in use.`)
    await expect(readFile(join(folder, 'second', 'identity.json'))).rejects.toThrow('ENOENT')
  })

  it('says that another server uses the data folder', async () => {
    await expect(startServer(environment(), log)).rejects.toThrow(`Morvalen already runs at ${server.address}`)
  })

  it('says that the data folder cannot be written', async () => {
    await writeFile(join(folder, 'file'), '')
    await expect(startServer(environment({ MORVALEN_DATA_DIR: join(folder, 'file', 'data') }), log)).rejects.toThrow(
      /data folder .* cannot be written/,
    )
  })

  it('asks for a password before it lets other machines in', async () => {
    const open = { HOST: '0.0.0.0', MORVALEN_DATA_DIR: join(folder, 'open') }
    await expect(startServer(environment(open), log)).rejects.toThrow('Set one with MORVALEN_UI_PASSWORD')
    const own = await startServer(environment({ ...open, MORVALEN_UI_PASSWORD: 'open sesame' }), log)
    onTestFinished(() => own.close())
    expect((await fetch(`${own.address}/api/version`)).status).toBe(401)
  })

  it.each([
    [{ PORT: 'http' }, 'PORT must be a number'],
    [{ OPENCODE_URL: 'localhost:4096' }, 'OPENCODE_URL must be an address'],
    [{ MORVALEN_ALLOWED_ORIGINS: 'https://a.example, *' }, 'MORVALEN_ALLOWED_ORIGINS must hold addresses'],
  ])('names the value that makes no sense: %o', (variables, message) => {
    expect(() => environment(variables)).toThrow(message)
  })
})
