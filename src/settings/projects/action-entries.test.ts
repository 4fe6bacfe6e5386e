/*
 * Checks the changes to a project's actions by applying them to small made-up setups and looking
 * at the first write they return. The setups hold just the lists that the functions read, hence
 * the casts.
 */
import { expect, test } from 'vitest'
import type { ProjectSetup } from '../../contract/project-setup'
import { type ActionEntry, listActions, moveAction, offerAction, type ProjectAction } from './action-entries'

const action: ProjectAction = { id: 'serve', name: 'Serve', command: 'npm start' }
const entry: ActionEntry = { scope: 'personal', action, isHidden: false }

function offer(platforms: ProjectAction['platforms'], platform: 'darwin' | 'linux' | 'win32', isOffered: boolean) {
  const setup = { personal: { projectActions: [{ ...action, platforms }] } } as ProjectSetup
  const [write] = offerAction(entry, platform, isOffered)(setup)
  return write?.lists.projectActions?.[0]?.platforms
}

// Undefined stands for all systems. Taking 'linux' from ['linux'] leaves an empty list, which is
// stored as undefined again, and so is a list that has become complete.
test.each([
  ['from all, one less', undefined, 'win32', false, ['darwin', 'linux']],
  ['on what another window has left', ['darwin', 'linux'], 'darwin', false, ['linux']],
  ['the last one can’t go', ['linux'], 'linux', false, undefined],
  ['with the last missing one it is for all', ['darwin', 'win32'], 'linux', true, undefined],
] as const)('where an action is offered: %s', (_name, before, platform, isOffered, after) => {
  expect(offer(before && [...before], platform, isOffered)).toEqual(after)
})

test('an action that is shared again replaces the shared one, and never one of the user’s own', () => {
  const other = { ...action, command: 'other' }
  const setup = { shared: { projectActions: [other] }, personal: { projectActions: [action], hiddenSharedActionIds: [] } }
  const move = (scope: 'shared' | 'personal') => {
    const [added] = moveAction({ ...entry, scope })(setup as unknown as ProjectSetup)
    return added?.lists.projectActions?.map(({ command }) => command)
  }
  // Both actions have the id 'serve'. Moved to the shared list, 'npm start' replaces 'other'; the
  // other way round, 'other' gets a new id and is appended.
  expect([move('personal'), move('shared')]).toEqual([['npm start'], ['npm start', 'other']])
  expect(listActions(setup as unknown as ProjectSetup)).toEqual([entry])
})
