import { execFileSync, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { chmod, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { readEnvironment } from '../../environment'
import { startServer, type RunningServer } from '../../start'
import { eventually } from '../test-opencode'

/** The least that a program must do to be taken for an OpenCode that is started as a service. Its name is its version; a beta has other calls. */
const service = `#!${process.execPath}
const { mkdirSync, writeFileSync } = require('node:fs')
const { basename, join } = require('node:path')
const version = basename(process.argv[1])
const command = process.argv.slice(2).join(' ')
if (command === '--version' && version === '1.9.0') return console.log(version)
if (version === 'broken opencode') throw new Error('The disk is full')
if (/^(1|other)/.test(version) || command !== 'serve --service') throw new Error('No such command')
const about = version.includes('beta') ? '/api/health' : '/api/info'
const authorization = 'Basic ' + btoa('opencode:secret')
const server = require('node:http').createServer((request, response) => {
  if (request.headers.authorization !== authorization) return response.writeHead(401).end()
  if (request.url === '/api/event') return response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
  if (request.url !== about) return response.writeHead(404).end()
  response.setHeader('content-type', 'application/json')
  response.end(JSON.stringify({ healthy: true, version, pid: process.pid, token: process.env.TOKEN }))
})
server.listen(0, '127.0.0.1', () => {
  const folder = join(process.env.XDG_STATE_HOME, 'opencode')
  mkdirSync(folder, { recursive: true })
  const url = 'http://127.0.0.1:' + server.address().port
  writeFileSync(join(folder, 'service.json'), JSON.stringify({ url, pid: process.pid, version, password: 'secret' }))
})
`

/** As package managers install it: a small program that starts the real one and doesn't pass on its own end. */
const wrapper = (program: string) => `#!${process.execPath}
require('node:child_process').spawn(${JSON.stringify(program)}, process.argv.slice(2), { stdio: 'inherit' }).on('exit', process.exit)
`

let folder: string
let server: RunningServer
const log = { info: () => {}, warn: () => {} }
const start = () => startServer(readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(folder, 'data') }), log)

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-installed-'))
  const names = ['2.1.0', '2.0.3', '2.0.12-beta', '1.9.0', 'other', 'broken opencode']
  const programs = { ...Object.fromEntries(names.map((name) => [name, service])), wrapped: wrapper(join(folder, '2.1.0')) }
  for (const [name, text] of Object.entries(programs)) {
    await writeFile(join(folder, name), text)
    await chmod(join(folder, name), 0o755)
  }
  server = await start()
  await server.services.openCode.waitUntilReady(20_000)
}, 30_000)
afterAll(async () => {
  await server.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** `isStored`: the settings name it already. */
async function choose(name: string, isStored = false) {
  const opencodeBinary = join(folder, name)
  if (isStored) await server.services.settings.change({ opencodeBinary })
  const body = isStored ? undefined : JSON.stringify({ opencodeBinary })
  const response = await fetch(`${server.address}/api/config/reload`, { method: 'POST', body })
  return { status: response.status, ...((await response.json()) as { error?: string }) }
}
const atWork = async () => (await fetch(`${server.address}/api/config/opencode-resolution`)).json()
const askHealth = async () => (await server.services.openCode.request('/api/info')).json() as Promise<{ version: string; pid: number; token?: string }>
const countServices = () => execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\n').filter((line) => line.includes(`${folder}/`)).length

it.each([
  ['is not there', 'nowhere', /There is no such program/],
  ['ends at once', 'broken opencode', /ended before it answered.*The disk is full/],
  ['is another one', 'other', /is not OpenCode: enter the path/],
  ['is OpenCode 1', '1.9.0', /is OpenCode 1\.9\.0: install OpenCode 2/],
  ['is a beta', '2.0.12-beta', /is a beta of OpenCode 2/],
  ['is too old', '2.0.3', /is OpenCode 2\.0\.3, which is too old/],
])('a program that %s takes nobody’s place', { timeout: 40_000 }, async (_name, program, reason) => {
  const before = server.services.openCode.state().history?.lastManagedOpenCodeProcess?.pid
  for (const isStored of [false, true]) {
    expect(await choose(program, isStored)).toEqual({ status: 422, error: expect.stringMatching(reason) })
  }
  expect(await atWork()).toMatchObject({ configured: '', source: 'demonstration' })
  expect(server.services.openCode.state()).toMatchObject({ ready: true, history: { lastManagedOpenCodeProcess: { pid: before } } })
  expect(countServices()).toBe(0)
})

it.each([['environment', 'OPENCODE_BINARY'], ['policy', null]] as const)('a program that the %s names runs whatever the settings say, and stays', async (source, variable) => {
  const binary = join(folder, '2.1.0')
  const dataDirectory = join(folder, `data-${source}`)
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: dataDirectory, ...(variable && { [variable]: binary }) })
  const other = await startServer(variable ? environment : { ...environment, fixedProgram: { binary, source } }, log)
  try {
    await other.services.settings.change({ opencodeBinary: join(folder, 'nowhere') })
    expect(await other.services.openCode.waitUntilReady(20_000)).toBe(true)
    const reload = (body?: string) => fetch(`${other.address}/api/config/reload`, { method: 'POST', body })
    expect((await reload(JSON.stringify({ opencodeBinary: '' }))).status).toBe(403)
    expect((await reload()).status).toBe(200)
    expect(await (await fetch(`${other.address}/api/config/opencode-resolution`)).json()).toMatchObject({ source, configured: binary, resolved: binary })
  } finally {
    await other.close()
  }
})

it('the user’s own OpenCode takes over with their variables, also after a start of the server, and ends with it', { timeout: 60_000 }, async () => {
  await server.services.variables.change(null, { TOKEN: 'hush hush' })
  expect((await choose('wrapped')).status).toBe(200)
  await eventually(() => server.services.openCode.state().version).toBe('2.1.0')
  expect(await atWork()).toMatchObject({ source: 'settings', resolved: join(folder, 'wrapped') })
  const first = await askHealth()
  expect(first.token).toBe('hush hush')

  // Restarted with the same program.
  await choose('wrapped')
  await vi.waitUntil(async () => (await askHealth().catch(() => first)).pid !== first.pid, { timeout: 20_000 })

  await server.close()
  expect(countServices()).toBe(0)

  // A server that was killed leaves one behind.
  const state = join(folder, 'data/opencode-services/left')
  const left = spawn(join(folder, '2.1.0'), ['serve', '--service'], { env: { ...process.env, XDG_STATE_HOME: state } })
  await eventually(() => existsSync(join(state, 'opencode/service.json'))).toBe(true)
  server = await start()
  expect(await server.services.openCode.waitUntilReady(20_000)).toBe(true)
  expect(left.signalCode).toBe('SIGTERM')
  expect((await askHealth()).version).toBe('2.1.0')
  expect(JSON.parse(await readFile(join(folder, 'data/settings.json'), 'utf8')).opencodeBinary).toBe(join(folder, 'wrapped'))
  expect(await readdir(join(folder, 'data/opencode-services'))).toHaveLength(1)
})
