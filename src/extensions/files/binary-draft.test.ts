import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import type { OpenFile } from '../../kit/files/open-file'
import { createBinaryDraft } from './binary-draft'

type Item = { id: string }
const { records } = vi.hoisted(() => ({ records: new Map<string, Item>() }))
let onDisk: Uint8Array
let uploads = 0

vi.mock('../../runtime/draft-database', () => ({
  readRecords: async () => [...records.values()],
  changeRecords: async (_owner: string, added: Item[], removed: (string | [first: string, last: string])[] = []) => {
    const ranges = removed.map((id) => (typeof id === 'string' ? ([id, id] as const) : id))
    for (const id of [...records.keys()]) if (ranges.some(([first, last]) => first <= id && id <= last)) records.delete(id)
    for (const item of added) records.set(item.id, item)
    return true
  },
}))
vi.mock('../../runtime/request', async (original) => ({
  ...(await original<object>()),
  runtimeFetch: async () => new Response(Uint8Array.from(onDisk)),
}))
vi.mock('../../kit/files/files-api', () => ({
  accessTo: () => ({}),
  getFilesApi: () => ({
    uploadFile: async (_path: string, bytes: Uint8Array) => {
      onDisk = bytes
      uploads += 1
      return { version: { mtimeMs: Date.now(), size: bytes.length } }
    },
  }),
}))

beforeEach(() => void (onDisk = Uint8Array.of(0)))
afterEach(() => records.clear())

/** A window with the file open. */
async function openFile() {
  const file = { store: createStore(() => ({ version: undefined })), check: async () => {} } as unknown as OpenFile
  const draft = createBinaryDraft('/project', '/project/a.bin', file)
  draft.open()
  await expect.poll(() => draft.read()).not.toBeNull()
  return draft
}

const contentOf = ({ store }: Awaited<ReturnType<typeof openFile>>) => [[...store.getState().bytes!], store.getState().isUnsaved]

test('what one window saves or gives up takes nothing from another one that has the same file open', async () => {
  const [one, other] = [await openFile(), await openFile()]
  other.change(Uint8Array.of(2))
  one.change(Uint8Array.of(1))
  await one.save()
  expect(contentOf(await openFile())).toEqual([[2], true])

  one.change(Uint8Array.of(3))
  one.discard()
  await expect.poll(() => contentOf(one)).toEqual([[1], false])
  expect(contentOf(await openFile())).toEqual([[2], true])
})

test('unsaved bytes outlive their window, and nothing of them comes back once they are saved', async () => {
  ;(await openFile()).change(Uint8Array.of(1))
  ;(await openFile()).change(Uint8Array.of(1, 2))
  const last = await openFile()
  expect(contentOf(last)).toEqual([[1, 2], true])
  await last.save()
  expect([[...onDisk], contentOf(await openFile())]).toEqual([
    [1, 2],
    [[1, 2], false],
  ])
})

test.each(['saves', 'changes', 'gives up'] as const)('who %s what was found leaves what its window has written since', async (step) => {
  const closed = await openFile()
  closed.change(Uint8Array.of(1))
  const other = await openFile()
  closed.change(Uint8Array.of(1, 2))
  if (step === 'saves') await other.save()
  else if (step === 'changes') other.change(Uint8Array.of(3))
  else other.discard()
  await expect.poll(() => [...records.values()].map((kept) => 'bytes' in kept && [...(kept.bytes as Uint8Array)])).toContainEqual([1, 2])
})

test('who leaves the editor and presses the keys to save writes the file once', async () => {
  const draft = await openFile()
  draft.change(Uint8Array.of(1))
  uploads = 0
  expect([await Promise.all([draft.save(), draft.save()]), uploads]).toEqual([[true, true], 1])
})
