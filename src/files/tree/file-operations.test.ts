/*
 * Checks that the kept listing has lost a deleted file by the time `deleteNode` resolves, without
 * waiting for the timer that collects answers. The listing is answered from the test disk, so it
 * follows what was really deleted.
 */
import { expect, test } from 'vitest'
import { createTestDisk } from '../../kit/files/test-disk'
import { deleteNode } from './file-operations'
import { getFolders, showChanges } from './folder-listings'

test('the rows are those after a deletion once it is done: the next key may delete, too', async () => {
  const { files, connect, read } = createTestDisk({ '/p/one.md': '', '/p/other.md': '' })
  files.listDirectory = async (directory) => {
    const names = ['one.md', 'other.md'].filter((name) => read(`/p/${name}`) !== undefined)
    return { directory, entries: names.map((name) => ({ name, path: `/p/${name}`, isDirectory: false })) }
  }
  connect()
  const scope = { root: '/p', respectGitignore: true }
  const listNames = () =>
    getFolders(scope)
      .get('/p')
      ?.nodes.map(({ name }) => name)
  // Fills the listing first, so that the deletion has an old row to remove.
  await showChanges(scope, '/p')
  expect(listNames()).toEqual(['one.md', 'other.md'])
  await deleteNode(files, scope, { name: 'one.md', path: '/p/one.md', type: 'file' })
  expect(listNames()).toEqual(['other.md'])
})
