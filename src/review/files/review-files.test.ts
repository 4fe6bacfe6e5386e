/*
 * Checks how compared files are named and sorted when the chat's folder lies two levels below the
 * top of the repository.
 */
import { expect, test } from 'vitest'
import { listComparedFiles, shownPathOf } from './review-files'

test('changed files read as in the view of git, and go to the agent by their way from the folder of the chat', () => {
  const repository = { directory: '/quay/apps/web', root: '/quay', pathInRoot: 'apps/web' }
  const files = ['package.json', 'apps/web/package.json'].map((path) => {
    return { path, change: 'M', insertions: 1, deletions: 0, isBinary: false } as const
  })
  // Sorting goes by the shown path, not the label, so the two come out in the reverse of their
  // input order.
  expect(listComparedFiles(files, repository).map((file) => [shownPathOf(file), file.label])).toEqual([
    ['apps/web/package.json', 'package.json'],
    ['package.json', '../../package.json'],
  ])
})
