/*
 * Renders the list to static markup and compares the bare words in it, in order, for files with
 * equal names and one without counts.
 */
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'
import { ChangedFilesList } from './changed-files-list'

vi.mock('../../../i18n/i18n-provider', () => ({ useI18n: () => ({ t: String }) }))
// Without any opener the chips become plain spans.
vi.mock('../../tools/open-tool-file', () => ({ useFileOpener: () => ({}) }))

test('files of one name keep it, and are told apart by their folders; what was not counted has no numbers', () => {
  const files = [
    { file: '/p/src/app/index.ts', additions: 5, deletions: 0 },
    { file: '/p/src/lib/index.ts', additions: 1, deletions: 2 },
    { file: '/p/README.md' },
  ]
  // Splitting at the tags leaves the texts alone.
  const words = renderToStaticMarkup(createElement(ChangedFilesList, { files }))
    .split(/<[^>]*>/)
    .filter(Boolean)
  expect(words).toEqual(['index.ts', 'app', '+5', 'index.ts', 'lib', '+1', '−2', 'README.md'])
})
