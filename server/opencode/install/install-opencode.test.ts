/*
 * Lets npm itself install a tiny package from a registry that runs inside the test, so that its
 * real messages are what gets explained. Before each test the package is packed in a fresh folder,
 * and the environment points npm to the registry and to an empty cache. The tests change `answer`
 * as they go to decide what npm meets next, and look into `opencode-programs` to see what is left.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { chmod, mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { eventually } from '../test-opencode'
import { findMovedProgram, OpenCodeInstaller } from './install-opencode'

/** A registry of packages on this machine. */
let registry: Server
let address: string
/**
 * Read anew at each request. With 'nothing' the package's description is missing, though its
 * archive would still be served; 'silence' leaves the request open, so npm hangs in its download.
 */
let answer: 'package' | 'nothing' | 'silence'
let folder: string

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-install-'))
  const source = join(folder, 'source')
  await mkdir(source)
  await writeFile(join(source, 'package.json'), JSON.stringify({ name: '@opencode/cli', version: '2.3.0', bin: { opencode: 'main.js' } }))
  await writeFile(join(source, 'main.js'), '#!/usr/bin/env node\nconsole.log("the program")\n')
  await chmod(join(source, 'main.js'), 0o755)
  execFileSync('npm', ['pack', '--silent'], { cwd: source })
  const archive = await readFile(join(source, 'opencode-cli-2.3.0.tgz'))
  registry = createServer(({ url = '' }, response) => {
    if (answer === 'silence') return
    if (url.endsWith('.tgz')) return void response.end(archive)
    if (answer === 'nothing') return void response.writeHead(404).end('{}')
    const manifest = { name: '@opencode/cli', version: '2.3.0', bin: { opencode: 'main.js' }, dist: { tarball: `${address}/cli.tgz` } }
    response.setHeader('content-type', 'application/json')
    response.end(JSON.stringify({ name: '@opencode/cli', 'dist-tags': { latest: '3.0.0' }, versions: { '2.3.0': manifest } }))
  })
  await new Promise<void>((resolve) => registry.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(registry.address() as AddressInfo).port}`
  answer = 'package'
  // As if the server had been started by hand, by somebody with this registry.
  vi.stubEnv('npm_lifecycle_event', undefined)
  vi.stubEnv('npm_config_registry', address)
  vi.stubEnv('npm_config_cache', join(folder, 'cache'))
})
afterEach(async () => {
  vi.unstubAllEnvs()
  registry.closeAllConnections()
  registry.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

const programs = () => readdir(join(folder, 'opencode-programs')).catch(() => [])

it('brings the program, once for all who ask, beside the one in use', async () => {
  const begun: string[] = []
  const installer = new OpenCodeInstaller(folder, async (program) => void begun.push(program))
  // The second call finds the entry that the first one has set before awaiting anything, and gets
  // the same promise.
  await Promise.all([installer.install([]), installer.install([])])
  expect(begun).toHaveLength(1)
  const [first = ''] = begun
  expect(execFileSync(first, { encoding: 'utf8' })).toBe('the program\n')

  answer = 'nothing'
  // From its cache npm could bring the package without ever meeting the 404.
  await rm(join(folder, 'cache'), { recursive: true })
  await expect(installer.install([first])).rejects.toMatchObject({ fields: { code: 'not-found' } })
  // Named as in use, the first program survives the clearing before the download; the failed
  // attempt removes only its own folder.
  expect(existsSync(first)).toBe(true)

  answer = 'package'
  await installer.install([first])
  expect(existsSync(first)).toBe(false)
  expect(await programs()).toHaveLength(1)
})

it('leaves nothing behind that can’t be used', async () => {
  const installer = new OpenCodeInstaller(folder, () => Promise.reject(new Error('It does not start.')))
  await expect(installer.install([])).rejects.toThrow('It does not start.')
  expect(await programs()).toEqual([])
})

it('is called off in the middle, and says what keeps it from the registry', async () => {
  const installer = new OpenCodeInstaller(folder, () => Promise.resolve())
  answer = 'silence'
  const installing = installer.install([])
  const ended = expect(installing).rejects.toMatchObject({ fields: { code: 'called-off' } })
  // `callOff` does nothing once the step is 'start'; the silent registry keeps it at 'download'.
  await eventually(async () => (await installer.state())?.step).toBe('download')
  await installer.callOff()
  await ended
  expect([await programs(), await installer.state()]).toEqual([[], null])

  // Counts on nobody listening at this port: the refused connection appears as ECONNREFUSED in
  // what npm says.
  vi.stubEnv('npm_config_registry', 'http://127.0.0.1:9')
  await expect(installer.install([])).rejects.toMatchObject({ fields: { code: 'network' } })
})

it('finds its program again once the data folder has been moved', async () => {
  const data = join(folder, 'data')
  const settings = { opencodeBinary: '' }
  const file = { read: () => settings, change: async (patch: object) => void Object.assign(settings, patch) }
  await new OpenCodeInstaller(data, (opencodeBinary) => file.change({ opencodeBinary })).install([])
  const moved = join(folder, 'moved')
  await rename(data, moved)
  // The part of the saved path after `opencode-programs` is joined to the new place:
  // data/opencode-programs/x/node_modules becomes moved/opencode-programs/x/node_modules.
  await findMovedProgram(moved, file)
  expect(settings.opencodeBinary.startsWith(moved)).toBe(true)
  expect(execFileSync(settings.opencodeBinary, { encoding: 'utf8' })).toBe('the program\n')

  // Without that folder name in the path there is no second piece to join, so a program from
  // elsewhere stays as it is.
  settings.opencodeBinary = '/usr/bin/opencode'
  await findMovedProgram(moved, file)
  expect(settings.opencodeBinary).toBe('/usr/bin/opencode')
})
