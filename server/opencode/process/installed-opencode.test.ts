/*
 * Runs servers with small programs from a temporary folder and checks how an OpenCode is chosen,
 * refused, restarted and ended. Most tests share one server and its data, and their order matters:
 * the refusals expect the demonstration agent at work, which the takeover test later replaces for
 * good. Choices go through the HTTP interface, while process numbers and the process table show
 * what really runs. The last test needs no server and calls the cleanup of left services directly.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { readEnvironment } from '../../environment'
import { startServer, type RunningServer } from '../../start'
import { eventually } from '../test-opencode'
import { endLeftServices } from './installed-opencode'
import { writeService, writeWrapper } from './test-programs'

let folder: string
/**
 * The takeover test closes this server and puts a new one here, so that afterAll closes the one
 * that runs last.
 */
let server: RunningServer
const log = { info: () => {}, warn: () => {} }
const start = () => startServer(readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(folder, 'data') }), log)

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-installed-'))
  const names = ['2.1.0', '2.0.3', '2.0.12-beta', '1.9.0', 'other', 'broken opencode']
  for (const name of names) await writeService(folder, name)
  await writeWrapper(join(folder, 'wrapped'), join(folder, '2.1.0'))
  server = await start()
  // The refusal tests compare the process number of the demonstration agent, so it has to be at
  // work before they begin.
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
  // Without a body the reload has to take the program from the settings; with one, the program is
  // proposed before anything is stored.
  const body = isStored ? undefined : JSON.stringify({ opencodeBinary })
  const response = await fetch(`${server.address}/api/config/reload`, { method: 'POST', body })
  return { status: response.status, ...((await response.json()) as { error?: string }) }
}
const atWork = async () => (await fetch(`${server.address}/api/config/opencode-resolution`)).json()
const askHealth = async () =>
  (await server.services.openCode.request('/api/info')).json() as Promise<{ version: string; pid: number; token?: string }>
/**
 * Counts the processes whose command line has a path inside the temporary folder. The
 * demonstration agent has none there, so 0 means that no OpenCode is left running.
 */
const countServices = () =>
  execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes(`${folder}/`)).length

// "nowhere" fails to start with ENOENT. "broken opencode" has the agent's name in its own, so it
// is not called a foreign program and the message that it ended stays.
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
  // The second round had stored the refused name, yet nothing is configured afterwards.
  expect(await atWork()).toMatchObject({ configured: '', source: 'demonstration' })
  // The same process number as before both rounds: an agent that was ended and started again would
  // have another.
  expect(server.services.openCode.state()).toMatchObject({ ready: true, history: { lastManagedOpenCodeProcess: { pid: before } } })
  expect(countServices()).toBe(0)
})

it.each([
  ['environment', 'OPENCODE_BINARY'],
  ['policy', null],
] as const)('a program that the %s names runs whatever the settings say, and stays', async (source, variable) => {
  const binary = join(folder, '2.1.0')
  const dataDirectory = join(folder, `data-${source}`)
  // For the policy the variable is null, and spreading null adds nothing, so the next line sets
  // fixedProgram itself.
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: dataDirectory, ...(variable && { [variable]: binary }) })
  const other = await startServer(variable ? environment : { ...environment, fixedProgram: { binary, source } }, log)
  try {
    // This program does not exist, so the server could not get ready with it if the settings had a
    // say.
    await other.services.settings.change({ opencodeBinary: join(folder, 'nowhere') })
    expect(await other.services.openCode.waitUntilReady(20_000)).toBe(true)
    const reload = (body?: string) => fetch(`${other.address}/api/config/reload`, { method: 'POST', body })
    // Proposing a program is forbidden, even the empty name, but a reload without a body is still
    // allowed.
    expect((await reload(JSON.stringify({ opencodeBinary: '' }))).status).toBe(403)
    expect((await reload()).status).toBe(200)
    expect(await (await fetch(`${other.address}/api/config/opencode-resolution`)).json()).toMatchObject({
      source,
      configured: binary,
      resolved: binary,
    })
  } finally {
    // Its service runs from the shared folder and would be counted by later tests if a failed
    // expectation left it behind.
    await other.close()
  }
})

it(
  'the user’s own OpenCode takes over with their variables, also after a start of the server, and ends with it',
  { timeout: 60_000 },
  async () => {
    // Variables are read at each start of the agent, so this one is stored before the program is
    // chosen.
    await server.services.variables.change(null, { TOKEN: 'hush hush' })
    expect((await choose('wrapped')).status).toBe(200)
    await eventually(() => server.services.openCode.state().version).toBe('2.1.0')
    expect(await atWork()).toMatchObject({ source: 'settings', resolved: join(folder, 'wrapped') })
    const first = await askHealth()
    expect(first.token).toBe('hush hush')

    // Restarted with the same program.
    await choose('wrapped')
    // While the agents change over, a request may fail. It then counts as the old answer, whose
    // process number is equal, so the waiting goes on instead of throwing.
    await vi.waitUntil(async () => (await askHealth().catch(() => first)).pid !== first.pid, { timeout: 20_000 })

    await server.close()
    // Closing signals the whole process group, so neither the wrapper nor the program behind it
    // may remain.
    expect(countServices()).toBe(0)

    // A server that was killed leaves one behind.
    const state = join(folder, 'data/opencode-services/left')
    const left = spawn(join(folder, '2.1.0'), ['serve', '--service'], { env: { ...process.env, XDG_STATE_HOME: state } })
    // The cleanup knows a service only by this file, so the server must not start before it is
    // written.
    await eventually(() => existsSync(join(state, 'opencode/service.json'))).toBe(true)
    server = await start()
    expect(await server.services.openCode.waitUntilReady(20_000)).toBe(true)
    expect(left.signalCode).toBe('SIGTERM')
    expect((await askHealth()).version).toBe('2.1.0')
    expect(JSON.parse(await readFile(join(folder, 'data/settings.json'), 'utf8')).opencodeBinary).toBe(join(folder, 'wrapped'))
    // The folders of earlier services are gone with them; the one that remains belongs to the
    // service now running.
    expect(await readdir(join(folder, 'data/opencode-services'))).toHaveLength(1)
  },
)

// A service counts as still there only if an answer from its port names the registered process
// number. The first case has no body to read, and the other two name 1, which is not the
// bystander's number, whatever their status.
it.each<[string, number, object | undefined]>([
  ['another program', 404, undefined],
  ['another OpenCode', 200, { version: '2.1.0', pid: 1 }],
  ['an OpenCode that could not start', 500, { version: '2.1.0', pid: 1 }],
])('ends nobody who has the process number of an earlier service by now, while %s has its port', async (_who, status, about) => {
  const stranger = createServer((_request, response) => response.writeHead(status).end(JSON.stringify(about))).listen(0, '127.0.0.1')
  const bystander = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1_000)'])
  try {
    // The port is known only once the stranger listens.
    await Promise.all([once(stranger, 'listening'), once(bystander, 'spawn')])
    const services = join(folder, 'strangers')
    await mkdir(join(services, 'left/opencode'), { recursive: true })
    const url = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}`
    await writeFile(join(services, 'left/opencode/service.json'), JSON.stringify({ url, pid: bystander.pid, password: 'secret' }))
    await endLeftServices(services)
    // The bystander lives on, but the outdated registration is removed all the same.
    expect([bystander.signalCode, await readdir(services)]).toEqual([null, []])
  } finally {
    bystander.kill()
    stranger.close()
  }
})
