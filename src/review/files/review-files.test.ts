import { expect, test } from 'vitest'
import { listComparedFiles, shownPathOf } from './review-files'

test('files beside the folder of the chat read as in the view of git, and go to the agent by their way from there', () => {
  const repository = { directory: '/quay/apps/web', root: '/quay', pathInRoot: 'apps/web' }
  const files = ['packages/ui/button.ts', 'apps/web/src/lamp.ts'].map((path) => {
    return { path, change: 'M', insertions: 1, deletions: 0, isBinary: false } as const
  })
  expect(listComparedFiles(files, repository).map((file) => [shownPathOf(file), file.label])).toEqual([
    ['packages/ui/button.ts', '../../packages/ui/button.ts'],
    ['src/lamp.ts', 'src/lamp.ts'],
  ])
})
