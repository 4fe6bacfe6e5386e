/*
 * Runs the JSON file, the draft clean-up and the folder claim against a real temporary directory,
 * and spoils what lies on disk between one step and the next. Each test begins with its own folder
 * and an empty `damagedFiles`, because that list belongs to the module and would carry entries
 * over. The file tests open the path anew to see what comes back from disk, while the last test
 * lets eight HTTP servers compete for one folder.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { z } from 'zod'
import { pause } from '../../src/lib/pause'
import { claimFolder } from './claim-folder'
import { damagedFiles, JsonFile, removeDrafts } from './json-file'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-storage-'))
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  damagedFiles.length = 0
})
afterEach(async () => {
  vi.restoreAllMocks()
  await rm(folder, { recursive: true, force: true })
})

/**
 * The schema is why `{}` counts as damaged: it is valid JSON, but no list of numbers.
 */
const open = () => JsonFile.open(join(folder, 'list.json'), [] as number[], z.array(z.number()).parse)

test.each([
  ['cut off', '[1, 2', [1, 2, 3], 'copy'],
  ['emptied', '', [1, 2, 3], 'copy'],
  ['of another form', '{}', [1, 2, 3], 'copy'],
  ['damaged together with its copy', null, [], null],
])('a file that was %s is kept, and nothing more is lost than must be', async (_name, damaged, value, restoredFrom) => {
  const file = await open()
  // Each `change` resolves after the writes of both the file and its copy, so `[1, 2, 3]` lies on
  // disk twice before the damage.
  for (const number of [1, 2, 3]) await file.change((list) => [...list, number])
  for (const name of damaged === null ? ['list.json', 'list.json.copy'] : ['list.json']) await writeFile(join(folder, name), damaged ?? '?')

  expect((await open()).value).toEqual(value)
  const [told] = damagedFiles
  expect(told).toEqual({ file: 'list.json', keptAs: expect.stringMatching(/^list\.json\.damaged-\d+$/), restoredFrom })
  expect(await readFile(join(folder, told!.keptAs!), 'utf8')).toBe(damaged ?? '?')
  // A second opening reports nothing new: the file was written again from its copy or, without
  // one, removed, and a missing file gives the initial `[]`.
  expect([(await open()).value, damagedFiles.length]).toEqual([value, 1])
})

test('a file that cannot even be opened is kept, and its copy is taken', async () => {
  await (await open()).change(() => [1])
  await rm(join(folder, 'list.json'))
  // Reading a folder as a file fails with EISDIR, so the whole folder is moved aside with its one
  // entry.
  await mkdir(join(folder, 'list.json', 'what somebody put there'), { recursive: true })
  expect((await open()).value).toEqual([1])
  expect(damagedFiles).toMatchObject([{ file: 'list.json', restoredFrom: 'copy' }])
  expect(await readdir(join(folder, damagedFiles[0]!.keptAs!))).toHaveLength(1)
  expect(JSON.parse(await readFile(join(folder, 'list.json'), 'utf8'))).toEqual([1])
})

test('what was edited by hand and makes sense counts, and is the copy from then on', async () => {
  await (await open()).change(() => [1])
  await writeFile(join(folder, 'list.json'), '[7]')
  expect((await open()).value).toEqual([7])
  // The copy holds `[7]` by now, written when the edited file was opened. Without that step this
  // would give `[1]`.
  await writeFile(join(folder, 'list.json'), '[7')
  expect((await open()).value).toEqual([7])
})

test('leftovers of killed writes go, the files of others stay', async () => {
  const paths = [
    'settings.json.0a1b2c3d.new',
    'agent/sessions/index.jsonl.0a1b2c3d.new',
    'chats/one/plan.0a1b2c3d.new',
    'settings.json',
    'my.new',
  ]
  for (const path of paths) {
    await mkdir(join(folder, path, '..'), { recursive: true })
    await writeFile(join(folder, path), '')
  }
  await removeDrafts(folder)
  // The first two go, the second one from the deepest level that is searched. `chats` is not
  // entered, and `my.new` lacks the eight hex digits of a draft.
  expect(paths.filter((path) => existsSync(join(folder, path)))).toEqual(paths.slice(2))
})

test('of many servers that start at the same moment one gets the folder, also after a crash', async () => {
  // Each answers for its server only after a while, as one that is being started.
  const ready = new Promise((resolve) => setTimeout(resolve, 300))
  const servers = await Promise.all(
    Array.from({ length: 8 }, async () => {
      const server = createServer((_request, response) => void ready.then(() => response.end('{"serverId":"ours"}')))
      onTestFinished(() => void server.close().closeAllConnections())
      await once(server.listen(0, '127.0.0.1'), 'listening')
      return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    }),
  )
  const start = (address: string) => claimFolder(folder, address, async () => 'ours')
  // One of them may have the address of the crashed server.
  const crashes = ['http://127.0.0.1:9', servers[4]!].flatMap((gone) => [
    () => start(gone),
    () => writeFile(join(folder, 'running.txt'), gone),
  ])
  // Each crash many times over: who is first differs.
  for (let round = 0; round < 60; round += 1) {
    // Odd rounds leave only the note, even ones a whole claim that was not released. When it names
    // `servers[4]`, which does answer, the others refuse and only that server can get in, as it
    // doesn't ask itself.
    if (round) await crashes[round % crashes.length]!()
    const claims = await Promise.allSettled(servers.map((address, index) => pause(index % 3).then(() => start(address))))
    const winners = claims.flatMap((claim, index) => (claim.status === 'fulfilled' ? [{ ...claim.value, address: servers[index] }] : []))
    expect(winners).toHaveLength(1)
    expect(await readFile(join(folder, 'running.txt'), 'utf8')).toBe(winners[0]!.address)
    await winners[0]!.release()
    expect(await readdir(folder)).toEqual([])
  }
})
