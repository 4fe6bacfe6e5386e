/*
 * Checks the order of the rail's surfaces and the filter that decides which of them are offered.
 * The filter's rows each change a few facts of one shared starting set, and name the surfaces that
 * then drop out of the full list.
 */
import { expect, test } from 'vitest'
import { createContextTab } from './context-panel-tabs'
import { contextRailSurfaces, railSurfacesInOrder, visibleRailSurfaces, type ContextRailSurface } from './context-rail'

const board: ContextRailSurface = { id: 'board', mode: 'plugin:board', icon: 'apps', availability: 'always' }

test('the user orders the surfaces, and new ones follow', () => {
  const ids = railSurfacesInOrder(['git', 'gone', 'diff', 'git'], [board]).map((surface) => surface.id)
  // Context and pr come next because they are the first rows of the table that the given order
  // does not name.
  expect(ids.slice(0, 4)).toEqual(['git', 'diff', 'context', 'pr'])
  expect([ids.length, ids.at(-1)]).toEqual([contextRailSurfaces.length + 1, 'board'])
})

const facts = {
  railOrder: [],
  hiddenSurfaces: [],
  extras: [board],
  isVSCode: false,
  screenWidth: 1000,
  tabs: [],
  sourceControlConnected: true,
}

test.each([
  ['no chat yet', {}, 'chat'],
  ['a narrow screen', { screenWidth: 700 }, 'chat walkthrough'],
  ['hidden by the user', { hiddenSurfaces: ['git', 'board'] }, 'board chat git'],
  ['in an editor', { isVSCode: true }, 'board browser chat walkthrough'],
  ['no source control', { sourceControlConnected: false, tabs: [createContextTab({ mode: 'pr' })] }, 'chat pr'],
  [
    'a pull request and a chat are open',
    {
      sourceControlConnected: false,
      tabs: [createContextTab({ mode: 'pr', targetPath: 'https://x/1' }), createContextTab({ mode: 'chat', dedupeKey: 'session:a' })],
    },
    '',
  ],
])('not offered: %s', (_name, change, missing) => {
  const offered = visibleRailSurfaces({ ...facts, ...change }).map((surface) => surface.id)
  const all = railSurfacesInOrder([], [board]).map((surface) => surface.id)
  // The ids are sorted, so each row lists them alphabetically and not in rail order. An empty text
  // means that nothing is missing.
  expect(
    all
      .filter((id) => !offered.includes(id))
      .toSorted()
      .join(' '),
  ).toBe(missing)
})
