/*
 * Checks that an update of an extension happens wholly or not at all. Each test begins with
 * version 1.0.0 installed from a git repository on a temporary disk, then breaks an update: by
 * killing the server, by files that collide, or by an abort. Afterwards the store must show the
 * former version and have no folder besides those it uses.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { runTestGit } from '../git/test-git'
import { updateExtension } from './find-updates'
import { InstalledExtensions } from './installed'
import { readSourceRepository } from './package-source'
import { packageFiles } from './test-package'

let disk: string
let repository: string
beforeEach(async () => {
  // The temporary folder can lie behind a symbolic link. Its real path is taken, so that paths
  // compared as text later are equal.
  disk = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-cut-')))
  repository = join(disk, 'repository')
  mkdirSync(repository)
  runTestGit(repository, 'init')
  release('1.0.0')
  const extensions = await open()
  await extensions.install(
    await readSourceRepository(repository, new AbortController().signal),
    { kind: 'git', url: repository },
    { replace: false },
  )
})
afterEach(() => rmSync(disk, { recursive: true, force: true }))

/**
 * Reads the store from the disk each time, as the start of a server does, so nothing in the memory
 * of an earlier one can hide a loss.
 */
const open = () =>
  InstalledExtensions.open({ dataDirectory: join(disk, 'data'), version: '0.5.0', policy: null }, { info: () => {}, warn: () => {} })

/**
 * Overwrites the package in the repository and commits it. The installed copy stays as it is until
 * an update fetches this commit.
 */
function release(version: string): void {
  for (const [name, text] of Object.entries(packageFiles('tides', { version }))) writeFileSync(join(repository, name), text)
  runTestGit(repository, 'add', '.')
  runTestGit(repository, '-c', 'user.name=Test', '-c', 'user.email=test@example.org', 'commit', '--message=Release')
}

/** Everything is as before the update, and nothing of the new one is left. */
function expectFormer(extensions: InstalledExtensions): void {
  const { guest, folder, dataFolder } = extensions.get('tides')!
  expect(guest.version).toBe('1.0.0')
  // The record and the files must agree: a version of 1.0.0 in the list beside a newer page would
  // be half an update.
  expect(readFileSync(join(folder, 'panel.html'), 'utf8')).toContain('tides 1.0.0')
  const folders = readdirSync(join(disk, 'data/extensions'), { withFileTypes: true }).filter((entry) => entry.isDirectory())
  // Each folder on the disk must be one of these two, so a leftover of the broken update fails
  // here.
  expect([folder, dataFolder]).toEqual(expect.arrayContaining(folders.map(({ name }) => join(disk, 'data/extensions', name))))
}

/** Begins a server that writes one file of the new package, and no other. */
const halfAnUpdate = `
  import files from 'node:fs/promises'
  import { syncBuiltinESMExports } from 'node:module'
  const { writeFile } = files
  let count = 0
  files.writeFile = async (...args) => {
    if (++count === 1) return writeFile(...args)
    process.stdout.write('halfway')
    await new Promise(() => setInterval(() => {}, 1000))
  }
  syncBuiltinESMExports()
  const { InstalledExtensions } = await import(process.argv[1])
  const { updateExtension } = await import(process.argv[2])
  const extensions = await InstalledExtensions.open({ dataDirectory: process.argv[3], version: '0.5.0', policy: null }, console)
  await updateExtension(extensions, 'tides', new AbortController().signal)
`

test('a server that is killed in the middle of an update has the former version after its next start, and can update again', async () => {
  release('1.1.0')
  const modules = ['installed.ts', 'find-updates.ts'].map((name) => pathToFileURL(join(import.meta.dirname, name)).href)
  const loader = pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href
  // With -e there is no script path in argv, so the two modules are argv[1] and argv[2], and the
  // data folder is argv[3]. The script changes writeFile before it imports them, so they get the
  // changed one.
  const server = spawn(process.execPath, ['--import', loader, '--input-type=module', '-e', halfAnUpdate, ...modules, join(disk, 'data')], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // This word comes at the second write, when one file is on the disk and the update can't go on.
  // Killing the server earlier might hit a moment before anything was written.
  expect(String((await once(server.stdout, 'data'))[0])).toBe('halfway')
  // SIGKILL can't be caught, so no cleanup runs in that server; the next start has to do it.
  server.kill('SIGKILL')
  await once(server, 'exit')
  const extensions = await open()
  expectFormer(extensions)
  await updateExtension(extensions, 'tides', new AbortController().signal)
  expect(extensions.get('tides')?.guest.version).toBe('1.1.0')
}, 60_000)

test('an update whose files can’t all be written, or that nobody waits for any more, changes nothing', async () => {
  const extensions = await open()
  const encode = (path: string, text: string) => ({ path, content: Buffer.from(text), isExecutable: false })
  // "a" is a file and "a/b" needs a folder of that name, so no disk can hold both.
  const files = Object.entries({ ...packageFiles('tides', { version: '1.1.0' }), a: '1', 'a/b': '2' }).map(([path, text]) =>
    encode(path, text),
  )
  await expect(extensions.install(files, { kind: 'git', url: repository }, { replace: true })).rejects.toThrow('same name')
  expectFormer(extensions)

  release('1.1.0')
  const leaving = new AbortController()
  const updating = updateExtension(extensions, 'tides', leaving.signal)
  // The update has begun but not been awaited, so the abort reaches it on its way.
  leaving.abort()
  await expect(updating).rejects.toThrow()
  expectFormer(extensions)
})
