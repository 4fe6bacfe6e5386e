/*
 * Checks the cache of file contents against a disk in memory that records each call. The tests
 * read through `files`, change the disk through it or behind its back, and compare the recorded
 * calls with the contents that come out. `hold` delays one kind of call, so that reads, writes and
 * a change of server can overlap in a known order.
 */
import { beforeEach, expect, test } from 'vitest'
import { setRuntimeEndpoint } from '../../runtime/endpoint'
import type { FilesApi } from '../../runtime/files/files-api'
import { createCachedFilesApi } from './cached-files-api'
import { createTestDisk } from './test-disk'

type Disk = ReturnType<typeof createTestDisk>

let disk: Disk
let files: FilesApi
const read = async (path: string) => (await files.readFile!(path)).content

beforeEach(() => {
  // The last test switches the server, so each one starts by going back to this one.
  setRuntimeEndpoint({ apiBaseUrl: '', runtimeKey: 'local' })
  disk = createTestDisk({ '/p/a': 'one', '/p/src/b': 'b', '/p/src-old/c': 'c' })
  files = createCachedFilesApi(disk.files)
})

/** Holds a call back until `go` is called. */
function hold<Name extends 'writeFile' | 'delete' | 'readFile'>(name: Name): () => void {
  // The call reaches the disk at once and only its answer is held back.
  const run = disk.files[name] as (...args: unknown[]) => Promise<unknown>
  let go = () => {}
  const held = new Promise<void>((resolve) => (go = resolve))
  const late = async (...args: unknown[]) => {
    const result = await run(...args)
    await held
    return result
  }
  // This is a new, empty cache over the same disk, so `hold` has to come before the calls under
  // test.
  files = createCachedFilesApi({ ...disk.files, [name]: late })
  return go
}

test('an unchanged file is read once, a changed one again', async () => {
  expect([await read('/p/a'), await read('/p/a')]).toEqual(['one', 'one'])
  // The second read costs only a `stat`.
  expect(disk.calls).toEqual(['read /p/a', 'stat /p/a'])
  disk.put('/p/a', 'two')
  expect(await read('/p/a')).toBe('two')
})

test('changing a folder forgets what lies in it, and nothing beside it', async () => {
  await read('/p/src/b')
  await read('/p/src-old/c')
  await files.rename!('/p/src/b', '/p/b')
  // Only what is asked after the renaming counts.
  disk.calls.length = 0
  await expect(read('/p/src/b')).rejects.toThrow('File not found')
  await read('/p/src-old/c')
  // "/p/src-old" begins with the same letters as "/p/src" but is no part of it: its content is
  // still cached.
  expect(disk.calls).toEqual(['read /p/src/b', 'stat /p/src-old/c'])
})

test('a read waits for a change of its file, and for no other', async () => {
  const finish = hold('writeFile')
  const writing = files.writeFile!('/p/a', 'new')
  const reading = read('/p/a')
  // The state of a folder waits too, as the file being written lies in it.
  const asking = files.readState!('/p')
  expect(await read('/p/src/b')).toBe('b')
  expect(disk.calls).not.toContain('read /p/a')
  expect(disk.calls).not.toContain('state /p')
  finish()
  await writing
  expect(await reading).toBe('new')
  await asking
})

test('an answer that a change has overtaken is fetched again', async () => {
  const finish = hold('readFile')
  const reading = read('/p/a')
  await files.writeFile!('/p/a', 'new')
  finish()
  expect(await reading).toBe('new')
})

test('what waits does not reach the same path on another server', async () => {
  const finish = hold('writeFile')
  const asked = [files.writeFile!('/p/a', 'mine'), files.writeFile!('/p/a', 'mine too'), read('/p/a')]
  const outcomes = Promise.allSettled(asked)
  await read('/p/src/b')
  setRuntimeEndpoint({ apiBaseUrl: 'http://other.test', runtimeKey: 'host:other' })
  finish()
  // The first write had already reached the disk. The second and the read were still waiting
  // behind it when the server changed.
  expect((await outcomes).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'rejected'])
  expect(disk.read('/p/a')).toBe('mine')
})
