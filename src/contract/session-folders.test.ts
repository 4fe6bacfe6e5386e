/*
 * Checks how stored folders are read and how two states are joined. Reading is tried with
 * malformed input, and what it yields is joined with an empty state, which must change nothing.
 */
import { expect, test } from 'vitest'
import { type FolderState, joinFolderStates, readFolderState } from './session-folders'

/**
 * The time is 1 because reading falls back to 0, so a lost time would show.
 */
const folder = (id: string, name: string, ...sessionIds: string[]) => ({ id, name, sessionIds, createdAt: 1, parentId: null })
/**
 * Reading null gives an empty state, so a case names only the fields it is about.
 */
const state = (fields: Partial<FolderState>): FolderState => ({ ...readFolderState(null), ...fields })

test.each([
  ['nothing', null, {}],
  ['a list in place of the map', { foldersMap: [folder('a', 'A')] }, {}],
  ['a scope that is no list', { foldersMap: { x: { id: 'a' }, y: [folder('a', 'A')] } }, { y: [folder('a', 'A')] }],
  [
    'folders that are none',
    { foldersMap: { x: [null, 'a', {}, { id: ' ', name: 'A' }, { id: 'b' }, folder('a', 'A')] } },
    { x: [folder('a', 'A')] },
  ],
  [
    'fields of the wrong form',
    { foldersMap: { x: [{ id: ' a ', name: ' A ', sessionIds: [1, ' ', 's'], createdAt: 'now', parentId: 7 }] } },
    { x: [{ ...folder('a', 'A', 's'), createdAt: 0 }] },
  ],
  [
    'a scope named like a member of all objects',
    JSON.parse('{"foldersMap":{"__proto__":[{"id":"a","name":"A"}]}}'),
    JSON.parse('{"__proto__":[{"id":"a","name":"A","sessionIds":[],"createdAt":0,"parentId":null}]}'),
  ],
])('reads %s', (_name, value, expected) => {
  // Compared as JSON text, which lists an object's own keys, so that "__proto__" counts as a scope
  // like any other.
  const { foldersMap } = readFolderState(value)
  expect(JSON.stringify(foldersMap)).toBe(JSON.stringify(expected))
  // It can be joined and written again like any other.
  expect(JSON.stringify(joinFolderStates(state({ foldersMap }), state({})).foldersMap)).toBe(JSON.stringify(expected))
})

test('joining keeps the folders of both, the newer form of each, and a session in one folder of a scope', () => {
  const newer = state({
    foldersMap: { x: [folder('a', 'Renamed', 's1', 's2')], y: [folder('d', 'D', 's1')] },
    collapsedFolderIds: ['d'],
    deletedFolderIds: { gone: 5 },
    updatedAt: 2,
  })
  const older = state({
    foldersMap: { x: [folder('b', 'B', 's2', 's3'), folder('a', 'A', 's4'), folder('gone', 'Gone', 's5')], z: [folder('old', 'Old')] },
    collapsedFolderIds: ['a', 'b', 'gone'],
    deletedFolderIds: { old: 1, gone: 3 },
    updatedAt: 1,
  })
  // In x, s2 is already filed in "a", so "b" keeps only s3, and s4 goes with the older form of
  // "a". Scope z vanishes with its deleted folder. "a" is no longer collapsed, as the newer state
  // knows it and doesn't list it. The later mark, 5, stays for "gone".
  expect(joinFolderStates(newer, older)).toEqual({
    foldersMap: { x: [folder('a', 'Renamed', 's1', 's2'), folder('b', 'B', 's3')], y: [folder('d', 'D', 's1')] },
    collapsedFolderIds: ['d', 'b'],
    deletedFolderIds: { gone: 5, old: 1 },
    updatedAt: 2,
  })
})
