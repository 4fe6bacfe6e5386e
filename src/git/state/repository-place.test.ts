/*
 * Checks how `nameFile` turns one path from git, `web/a.ts`, into a place on the disk and a label,
 * seen from five positions of the project's folder.
 */
import { expect, test } from 'vitest'
import { nameFile } from './repository-place'

// In the last row `web/a.ts` begins with `we` but not with `we/`, so it counts as outside.
test.each([
  ['at the top', { directory: '/link', root: '/link', pathInRoot: '' }, { place: '/link/web/a.ts', label: 'web/a.ts' }],
  ['in a part of it', { directory: '/link/web', root: '/link', pathInRoot: 'web' }, { place: '/link/web/a.ts', label: 'a.ts' }],
  ['beside it', { directory: '/link/docs/en', root: '/link', pathInRoot: 'docs/en' }, { place: '/link/web/a.ts', label: '../../web/a.ts' }],
  ['where a link leads into the middle', { directory: '/mine', root: '/disk', pathInRoot: 'web' }, { place: '/mine/a.ts', label: 'a.ts' }],
  ['outside of such a link', { directory: '/mine', root: '/disk', pathInRoot: 'we' }, { place: '/disk/web/a.ts', label: '../web/a.ts' }],
])('a file is named as the project knows it: %s', (_name, repository, named) => {
  expect(nameFile(repository, 'web/a.ts')).toEqual(named)
})
