/*
 * Drives one open file against a test disk and compares what the editor would show with what the
 * disk holds. The disk, the file and its close function are shared, and set up anew before each
 * test with a single CRLF file and no draft. Between typing and saving, the tests change the disk
 * behind the file's back and let a check find out.
 */
import { beforeEach, expect, test } from 'vitest'
import { dropFileDraft, getFileDraft } from '../content/drafts-store'
import { createTestDisk } from '../content/test-disk'
import { createOpenFile, type OpenFile } from './open-file'

const path = '/p/a.txt'
let disk: ReturnType<typeof createTestDisk>
let file: OpenFile
let close = () => {}

const stateOf = () => {
  const { status, text, obstacle } = file.store.getState()
  return [status, text, obstacle?.status ?? null, getFileDraft(path) ? 'unsaved' : 'saved']
}

/**
 * The draft survives this, so a second call is like coming back to unsaved text. Opening starts a
 * load that nobody awaits; the later one awaited here supersedes it.
 */
async function open(): Promise<void> {
  close()
  file = createOpenFile('/p', path)
  close = file.open()
  await file.load()
}

beforeEach(async () => {
  dropFileDraft(path)
  disk = createTestDisk({ [path]: 'one\r\n' })
  disk.connect()
  await open()
  return () => close()
})

test('an untouched file follows the disk, also when it goes and comes back', async () => {
  disk.put(path, 'two\n')
  await file.check()
  expect(stateOf()).toEqual(['text', 'two\n', null, 'saved'])
  disk.remove(path)
  await file.check()
  expect(stateOf()[0]).toBe('failed')
  disk.put(path, 'three\n')
  // Going missing has cleared the known version, so whatever comes back differs from it and is
  // loaded.
  await file.check()
  expect(stateOf()).toEqual(['text', 'three\n', null, 'saved'])
})

test('unsaved text meets a change by somebody else: the user decides, and that stays so until they did', async () => {
  file.type('mine\n')
  disk.put(path, 'theirs\n')
  await Promise.all([file.check(), file.check()])
  // Only its time has changed since.
  disk.put(path, 'theirs\n')
  // The text read equals the base by now, but the draft still has the version it began with, so
  // this doesn't pass for a mere touch.
  await file.check()
  await file.saveUnasked()
  expect(await file.save()).toBe(false)
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'mine\n', 'changed', 'unsaved'], 'theirs\n'])

  await open()
  expect(stateOf()).toEqual(['text', 'mine\n', 'changed', 'unsaved'])
  const restore = file.discard()
  await file.load()
  expect(stateOf()).toEqual(['text', 'theirs\n', null, 'saved'])
  restore()
  expect(stateOf()).toEqual(['text', 'mine\n', 'changed', 'unsaved'])
  expect(await file.save({ overwrite: true })).toBe(true)
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'mine\n', null, 'saved'], 'mine\r\n'])
})

test('a file that was only touched is no change, and text that is as it was is not unsaved', async () => {
  file.type('one\nmore\n')
  disk.put(path, 'one\r\n')
  await file.check()
  expect(stateOf()).toEqual(['text', 'one\nmore\n', null, 'unsaved'])
  expect(await file.save()).toBe(true)
  file.type('one\n')
  file.type('one\nmore\n')
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'one\nmore\n', null, 'saved'], 'one\r\nmore\r\n'])
})

test('what is taken back during a save is a change to what that save wrote', async () => {
  file.type('mine\n')
  // This equals the base, which would normally drop the draft; during a save it must stay, or
  // "mine" would remain on the disk unnoticed.
  disk.whileWriting = () => file.type('one\n')
  await file.save()
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'one\n', null, 'unsaved'], 'mine\r\n'])
  disk.whileWriting = () => {}
  await file.save()
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'one\n', null, 'saved'], 'one\r\n'])
})

test('a save whose answer was lost is tried once more by itself', async () => {
  file.type('mine\n')
  disk.whileWriting = () => {
    throw new TypeError('Failed to fetch')
  }
  expect([await file.save(), stateOf()[2]]).toEqual([false, 'failed'])
  disk.whileWriting = () => {}
  // Once the disk answers again, the check saves the failed draft before it compares versions.
  await file.check()
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'mine\n', null, 'saved'], 'mine\r\n'])
})

test('the text of a deleted file stays, and can be saved again', async () => {
  file.type('mine\n')
  disk.remove(path)
  await file.check()
  expect(stateOf()).toEqual(['text', 'mine\n', 'missing', 'unsaved'])
  await open()
  expect(stateOf()).toEqual(['text', 'mine\n', 'missing', 'unsaved'])
  expect(await file.save({ overwrite: true })).toBe(true)
  expect(disk.read(path)).toBe('mine\r\n')
})

test('line ends that somebody else has changed stay changed', async () => {
  file.type('one\nmine\n')
  disk.put(path, 'one\n')
  // Both texts read as "one\n", so the draft stays and only takes over the new line ends and
  // version.
  await file.check()
  await file.save()
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'one\nmine\n', null, 'saved'], 'one\nmine\n'])
})

test('unsaved text of a file that could not be read is saved over no other version, whatever is typed', async () => {
  file.type('mine\n')
  disk.put(path, 'theirs\n')
  const { readFile } = disk.files
  disk.files.readFile = () => Promise.reject(new TypeError('Failed to fetch'))
  await open()
  // An unread base is null, not empty: otherwise clearing the text would drop the draft, and with
  // it the old version that makes the save below refuse.
  file.type('')
  file.type('new\n')
  disk.files.readFile = readFile
  expect([await file.save(), disk.read(path)]).toEqual([false, 'theirs\n'])
})
