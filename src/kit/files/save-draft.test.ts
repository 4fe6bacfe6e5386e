/*
 * Drives `saveFileDraft` against a test disk and checks the outcome, what the disk then holds and
 * which draft is left. A test loads the file for its form and version, types by replacing the
 * draft, and disturbs the disk before or while it saves. Drafts and disk outlive a single test, so
 * both are set anew before each one.
 */
import { beforeEach, expect, test } from 'vitest'
import { beginWorkspacePathMove } from './tabs/workspace-path-moves'
import { getRuntimeKey } from '../../runtime/endpoint'
import { countSaves, dropFileDraft, getFileDraft, setFileDraft, settleSavedDraft } from './file-drafts'
import { getFilesApi } from './files-api'
import { saveFileDraft } from './save-draft'
import { createTestDisk } from './test-disk'
import { readText } from './text-form'

const path = '/p/a.txt'
let disk: ReturnType<typeof createTestDisk>

async function open(): Promise<(text: string) => void> {
  const { content, version } = await getFilesApi()!.readFile!(path)
  const { form } = readText(content)
  return (text) => setFileDraft(path, { text, form, version })
}

beforeEach(() => {
  dropFileDraft(path)
  dropFileDraft('/p/b.txt')
  // The mark at the start and the `\r\n` are the form: text typed with plain `\n` shows whether a
  // save puts both back.
  disk = createTestDisk({ [path]: '\uFEFFone\r\n' })
  disk.connect()
})

test('saves the text in the form of the file, and then there is nothing unsaved', async () => {
  const type = await open()
  type('one\ntwo\n')
  expect(await saveFileDraft('/p', path)).toMatchObject({ status: 'saved', text: 'one\ntwo\n' })
  expect([disk.read(path), getFileDraft(path)]).toEqual(['\uFEFFone\r\ntwo\r\n', undefined])
  expect(await saveFileDraft('/p', path)).toEqual({ status: 'unchanged' })
})

test.each([
  ['changed', () => disk.put(path, 'theirs')],
  ['missing', () => disk.remove(path)],
])('writes nothing when the file is %s, until the user says so', async (status, happen) => {
  const type = await open()
  type('mine')
  happen()
  // Taken after the disturbance, so that the comparison below shows that the refused save neither
  // replaced the other text nor brought the deleted file back.
  const found = disk.read(path)
  expect(await saveFileDraft('/p', path)).toEqual({ status })
  expect([disk.read(path), getFileDraft(path)?.text]).toEqual([found, 'mine'])
  // With `overwrite` no expected version is sent, so neither another file nor an absent one stops
  // the write.
  expect(await saveFileDraft('/p', path, { overwrite: true })).toMatchObject({ status: 'saved' })
  expect([disk.read(path), getFileDraft(path)]).toEqual(['\uFEFFmine', undefined])
})

test('what is typed during a save stays unsaved, and is saved over what that save made', async () => {
  const type = await open()
  type('first')
  disk.whileWriting = () => type('first, second')
  expect(await saveFileDraft('/p', path)).toMatchObject({ status: 'saved', text: 'first' })
  expect(getFileDraft(path)?.text).toBe('first, second')
  disk.whileWriting = () => {}
  expect(await saveFileDraft('/p', path)).toMatchObject({ status: 'saved' })
  expect([disk.read(path), getFileDraft(path)]).toEqual(['\uFEFFfirst, second', undefined])
})

test('a save whose answer was lost is no change by somebody else', async () => {
  const type = await open()
  type('mine')
  // The disk already has the very content the save will send, under another version. The write is
  // refused as changed; `writeContent` then reads the file, finds its own content and takes over
  // that version.
  disk.put(path, '\uFEFFmine')
  expect(await saveFileDraft('/p', path)).toMatchObject({ status: 'saved' })
})

test('what a cut-off save has written is no change by somebody else, also when more was typed and tried since', async () => {
  const { content, version } = await getFilesApi()!.readFile!(path)
  const { text: base, form } = readText(content)
  // Spreads the present draft, so that fields such as the `sent` that `write` looks at live on
  // between tries.
  const type = (text: string) => setFileDraft(path, { ...(getFileDraft(path) ?? { form, base, version }), text })
  const fail = () => {
    throw new Error('The server does not answer.')
  }
  type('first\nand one\n')
  disk.whileWriting = fail
  expect(await saveFileDraft('/p', path)).toMatchObject({ status: 'failed' })
  const { readFile, writeFile } = disk.files
  // With a sent text noted, the second try begins by reading the disk and fails there, before any
  // write. The first text thus remains the one that may have arrived.
  Object.assign(disk.files, { readFile: fail, writeFile: fail })
  type('first\nand second\nand one\n')
  expect(await saveFileDraft('/p', path)).toMatchObject({ status: 'failed' })
  Object.assign(disk.files, { readFile, writeFile })
  disk.whileWriting = () => {}
  type('first\nand second\nand third\nand one\n')
  expect(await saveFileDraft('/p', path)).toMatchObject({ status: 'saved' })
  expect([disk.read(path), getFileDraft(path)]).toEqual(['\uFEFFfirst\r\nand second\r\nand third\r\nand one\r\n', undefined])
})

test('a save during a rename reaches the new path, with the text', async () => {
  const type = await open()
  type('mine')
  const move = beginWorkspacePathMove('/p/a.txt')
  // Not awaited: the save waits in `placeAfterMoves` until the commit below, so awaiting it here
  // would never end.
  const saving = saveFileDraft('/p', path)
  await disk.files.rename!(path, '/p/b.txt')
  move.commit('/p/b.txt')
  expect(await saving).toMatchObject({ status: 'saved' })
  expect([disk.read('/p/b.txt'), disk.read(path), getFileDraft('/p/b.txt')]).toEqual(['\uFEFFmine', undefined, undefined])
})

test('how often a file was saved is known under its new name, which may be another spelling', () => {
  settleSavedDraft({ runtimeKey: getRuntimeKey(), path: 'C:/p/Readme.md', text: '', form: readText('').form, changedAt: 0 }, undefined)
  // The count goes from `C:/p/Readme.md` to `C:/p/README.md` and on to `C:/q/README.md`, where
  // `readme.md` finds it too.
  beginWorkspacePathMove('C:/p/Readme.md').commit('C:/p/README.md')
  beginWorkspacePathMove('C:/p').commit('C:/q')
  expect([countSaves('C:/p/README.md'), countSaves('C:/q/readme.md')]).toEqual([0, 1])
})
