/*
 * Checks, row by row, which scope, project and directory a draft gets from the project chosen for
 * it, the one shown and the list of open ones.
 */
import { expect, test } from 'vitest'
import { findNewItemPlace } from './new-item-place'

const harbor = { id: 'harbor', path: '/projects/harbor' }
const lumen = { id: 'lumen', path: '/projects/lumen' }
const ofHarbor = { scope: 'project', projectPath: harbor.path }

// In the first row harbor's path is found in the list, so it wins over the lumen shown. In the
// last, scope "user" leaves harbor's path unused.
test.each([
  ['for a project stays there while another one is shown', ofHarbor, lumen, [harbor, lumen], 'project', harbor],
  ['for a project that was closed is the user’s own', ofHarbor, lumen, [lumen], 'user', lumen],
  ['for a project is the user’s own where none is open', ofHarbor, null, [], 'user', null],
  // As earlier versions have left it.
  ['for a project that nobody knows is the user’s own', { scope: 'project' }, lumen, [harbor, lumen], 'user', lumen],
  ['for all projects can go to the one that is shown', { ...ofHarbor, scope: 'user' }, lumen, [harbor, lumen], 'user', lumen],
] as const)('a new item %s', (_name, draft, shown, projects, scope, project) => {
  expect(findNewItemPlace(draft, 'user', shown, projects)).toEqual({ scope, project, directory: project?.path ?? null })
})
