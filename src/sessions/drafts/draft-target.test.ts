/*
 * Checks where a new session goes, one row per rule: each row states a wish, what differs from the
 * common surroundings, and the expected kind, project and folder. The function gets all it needs
 * as arguments, so no store is set up and the rows do not affect each other.
 */
import { expect, test } from 'vitest'
import { chatsProjectId } from '../directories/chat-directories'
import { chooseDraftTarget, type DraftSurroundings, type DraftWish } from './draft-target'
import type { ProjectRecord } from '../projects/projects-store'

const projects = [
  { id: 'a', path: '/a' },
  { id: 'b', path: '/b' },
] as ProjectRecord[]
/**
 * The folder on screen lies in "a" while the last draft went to "b", so each result shows which of
 * the two decided.
 */
const surroundings: DraftSurroundings = {
  projects,
  activeProjectId: 'a',
  worktrees: new Map(),
  currentDirectory: '/a/src',
  lastTarget: { projectId: 'b', directory: '/b', target: 'project' },
  isInEditor: false,
  isChatFolder: (path) => path?.startsWith('/chats') ?? false,
}

/**
 * Lies in none of the projects, yet is recognized as an isolated space. The rows expect it to be
 * kept as a folder without a project, and not to turn into a chat.
 */
const space = '/spaces/s-abcdefghijkl'

type Case = [rule: string, wish: DraftWish, changes: Partial<DraftSurroundings>, expected: [string, string | null, string | null]]

// In the second row "/chats/x" does not count as a folder on screen, so the last target supplies
// both "b" and "/b". In the last row there is neither folder, last target nor active project,
// which leaves the first project and its path.
test.each<Case>([
  ['the folder on screen decides about the project', {}, {}, ['project', 'a', '/a/src']],
  ['in a chat the last project does', {}, { currentDirectory: '/chats/x' }, ['project', 'b', '/b']],
  ['a chat follows a chat', {}, { lastTarget: { projectId: null, directory: null, target: 'chat' } }, ['chat', null, null]],
  [
    'a new device goes on with the project that another one used last',
    { automatic: true },
    { lastTarget: null },
    ['project', 'a', '/a/src'],
  ],
  ['a folder that belongs to nothing makes a chat', {}, { currentDirectory: '/elsewhere' }, ['chat', null, null]],
  ['unless the application opens the draft', { automatic: true }, { currentDirectory: '/elsewhere' }, ['project', null, '/elsewhere']],
  ['a chosen project', { selectedProjectId: 'b' }, {}, ['project', 'b', '/b']],
  ['the chats, chosen as a project', { selectedProjectId: chatsProjectId }, {}, ['chat', null, null]],
  ['a chosen folder', { directoryOverride: '/b/deep' }, {}, ['project', 'b', '/b/deep']],
  ['a chosen folder outside of all projects', { directoryOverride: '/elsewhere' }, {}, ['project', null, '/elsewhere']],
  ['the folder of a chat is no choice', { directoryOverride: '/chats/x' }, {}, ['chat', null, null]],
  ['no folder asks for a project', { directoryOverride: null }, {}, ['project', 'a', '/a/src']],
  [
    'after a session of a project, also when the last draft was a chat',
    { follows: '/b/deep' },
    {
      lastTarget: { projectId: null, directory: null, target: 'chat' },
    },
    ['project', 'b', '/b/deep'],
  ],
  ['after a chat', { follows: '/chats/x', automatic: true }, {}, ['chat', null, null]],
  ['after a session outside of all projects', { follows: '/elsewhere' }, {}, ['chat', null, null]],
  ['after a space that is not listed yet', { follows: space }, {}, ['project', null, space]],
  ['in a space that is not listed yet', {}, { currentDirectory: space }, ['project', null, space]],
  ['an editor knows no chats', { target: 'chat' }, { isInEditor: true }, ['project', 'a', '/a/src']],
  [
    'nothing is known yet',
    { target: 'project' },
    { currentDirectory: null, lastTarget: null, activeProjectId: null },
    ['project', 'a', '/a'],
  ],
])('%s', (_rule, wish, changes, [target, projectId, directory]) => {
  // Changes replace whole fields, so a row that gives a last target has to give all of it.
  const chosen = chooseDraftTarget(wish, { ...surroundings, ...changes })
  expect([chosen.target, chosen.project?.id ?? null, chosen.directory]).toEqual([target, projectId, directory])
  // Whether a result is stray is read from the row's name, so rewording a name can change what is
  // expected. The wish is looked at as well because the row of a chosen folder also ends in
  // "outside of all projects", but a folder that someone chose is not stray.
  expect(chosen.isStray).toBe(/belongs to nothing|outside of all projects$|not listed/.test(_rule) && !wish.directoryOverride)
})
