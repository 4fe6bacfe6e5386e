/*
 * Starts whole servers on a temporary folder and checks which agent they choose while no setting
 * names a program: the OpenCode that the PATH leads to, or the demonstration agent. The folder
 * holds the home, the data and the first entry of the PATH, so a test has to install its program
 * before it starts a server. The choice is read from the launch diagnostics, which have no binary
 * for the demonstration agent, and from the settings.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { readEnvironment } from '../../environment'
import { startServer } from '../../start'
import { eventually } from '../test-opencode'
import { writeService, writeWrapper } from './test-programs'

const log = { info: () => {}, warn: () => {} }
let folder: string

/** Puts this version where a terminal finds it. */
async function install(version: string): Promise<string> {
  return writeWrapper(join(folder, 'bin', 'opencode'), await writeService(folder, version))
}

async function start() {
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(folder, 'data') })
  const server = await startServer({ ...environment, looksForOpenCode: true }, log)
  onTestFinished(server.close)
  expect(await server.services.openCode.waitUntilReady(20_000)).toBe(true)
  return server
}

beforeEach(async () => {
  // Expected paths are compared as strings, so symbolic links on the way to the temporary folder
  // are resolved first.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-found-')))
  await mkdir(join(folder, 'bin'))
  vi.stubEnv('HOME', join(folder, 'home'))
  // The search takes the first match, so this folder must come before any that holds an OpenCode
  // of the machine itself.
  vi.stubEnv('PATH', [join(folder, 'bin'), process.env.PATH].join(delimiter))
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

it('the OpenCode of this machine is at work at the first start, with its projects', { timeout: 60_000 }, async () => {
  const program = await install('2.1.0')
  const describe = (name: string, active: number, archived?: number) => ({
    id: name,
    canonical: join(folder, name),
    time: { active, archived },
  })
  for (const name of ['home', 'older', 'newer', 'archived', 'data/chats']) await mkdir(join(folder, name), { recursive: true })
  // Eight projects go in and two come out, the later active one first (2 before 1). "gone" gets no
  // folder on disk, and the empty name stands for the temporary folder itself.
  const known = [
    describe('older', 1),
    describe('newer', 2),
    describe('gone', 3),
    describe('archived', 4, 5),
    describe('home', 6),
    describe('', 7),
    // The server has asked about these itself.
    describe('data/chats', 8),
    { id: 'started here', canonical: process.cwd(), time: { active: 9 } },
  ]
  await writeFile(join(folder, 'projects.json'), JSON.stringify(known))

  const first = await start()
  expect(first.services.openCode.state().version).toBe('2.1.0')
  const paths = () => (first.services.settings.read().projects as { path: string }[] | undefined)?.map(({ path }) => path)
  await eventually(paths).toEqual([join(folder, 'newer'), join(folder, 'older')])
  await eventually(() => first.services.settings.read().opencodeBinary).toBe(program)

  // From then on both are the user's own.
  await first.services.settings.change({ projects: [], opencodeBinary: '' })
  await first.close()
  // An empty opencodeBinary is a choice too: the search runs only while the setting is undefined,
  // so the program still in the PATH is left alone.
  const second = await start()
  expect(second.services.openCode.state().history?.lastOpenCodeLaunchDiagnostics?.binary).toBeUndefined()
  expect(second.services.settings.read()).toMatchObject({ projects: [], opencodeBinary: '' })
})

// The old version is found, started and then dropped; in the other case a single entry among the
// sessions prevents the search.
it.each([
  ['it is too old', '2.0.3', () => {}],
  ['there are chats with the demonstration agent', '2.1.0', () => mkdir(join(folder, 'data/agent/sessions/ses_1'), { recursive: true })],
])('the demonstration agent answers when %s', { timeout: 60_000 }, async (_reason, version, prepare) => {
  await install(version)
  await prepare()
  const { services } = await start()
  expect(services.openCode.state().history?.lastOpenCodeLaunchDiagnostics?.binary).toBeUndefined()
  expect(services.settings.read()).not.toHaveProperty('opencodeBinary')
  // Without a project a window asks about the folder of chats, and shows no model until it has an answer.
  expect((await services.openCode.request('/api/model', { directory: services.workspace.chatsRoot })).status).toBe(200)
})
