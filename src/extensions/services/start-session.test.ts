/*
 * Checks that `startExtensionSession` refuses an existing worktree it cannot use, and with which
 * code.
 */
import { expect, test } from 'vitest'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import { startExtensionSession } from './start-session'

// In turn: a folder that is not listed, one that is listed but missing, and a project that is not
// registered. The last has the folder of the second, which shows that the project is checked
// first.
test.each([
  ['/elsewhere', 'harbor', 'NOT_FOUND'],
  ['/trees/gone', 'harbor', 'HOST_REJECTED'],
  ['/trees/gone', 'unknown', 'NO_DIRECTORY'],
])('no session is started in %s for the project %s', async (directory, projectId, code) => {
  useProjectsStore.setState({ projects: [{ id: 'harbor', path: '/harbor' }] })
  const gone = { path: '/trees/gone', worktreeStatus: 'missing' } as WorktreeRecord
  useSessionUiStore.setState({ availableWorktreesByProject: new Map([['/harbor', [gone]]]) })
  const request = {
    id: '1',
    title: 'Lamp',
    url: 'https://lamps.example',
    projectId,
    worktree: { kind: 'existing', directory },
    navigation: 'preserve',
  } as const
  await expect(startExtensionSession('tour', request, '/harbor')).rejects.toMatchObject({ code })
})
