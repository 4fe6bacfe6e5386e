/*
 * Checks what a move does with unsaved text. The steps share one test disk and its drafts, so
 * their order matters: the refused moves come first, and the last one needs a.txt and its draft
 * still in place.
 */
import { expect, test } from 'vitest'
import { getFileDraft, setFileDraft } from '../../kit/files/file-drafts'
import { createTestDisk } from '../../kit/files/test-disk'
import { plainForm } from '../../kit/files/text-form'
import { moveWorkspacePath } from './move-workspace-path'

test('unsaved text goes with its file, and never takes the place of another one that is nowhere else', async () => {
  const { files, connect, read } = createTestDisk({ '/p/a.txt': 'one', '/p/d.txt': 'two' })
  connect()
  setFileDraft('/p/a.txt', { text: 'mine', form: plainForm })
  setFileDraft('/p/gone/b.txt', { text: 'of a file that was deleted', form: plainForm })
  const unsaved = { status: 'unsaved', path: '/p/gone/b.txt' }
  // The second target is only a folder above the draft, yet the answer names the draft's own file.
  expect([await moveWorkspacePath(files, '/p/a.txt', '/p/gone/b.txt'), await moveWorkspacePath(files, '/p/a.txt', '/p/gone')]).toEqual([
    unsaved,
    unsaved,
  ])
  // This file can be found on the disk, so the same refusal is answered as a conflict.
  setFileDraft('/p/d.txt', { text: 'of a file that is there', form: plainForm })
  expect(await moveWorkspacePath(files, '/p/a.txt', '/p/d.txt')).toEqual({ status: 'conflict' })
  expect([read('/p/a.txt'), getFileDraft('/p/gone/b.txt')?.text]).toEqual(['one', 'of a file that was deleted'])

  expect(await moveWorkspacePath(files, '/p/a.txt', '/p/c.txt')).toEqual({ status: 'moved' })
  expect([getFileDraft('/p/a.txt'), getFileDraft('/p/c.txt')?.text]).toEqual([undefined, 'mine'])
})
