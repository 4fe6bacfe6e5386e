/*
 * Fills the real stores with one project, two sessions and a subagent's session, then checks the
 * snapshot built from them with notices of subtasks off and on.
 */
import { afterEach, expect, test } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useUIStore } from '../../shell/ui-store'
import { addTurnNotices, startTurnNotices } from '../../sync/activity/session-notification-store'
import { buildMobileAppSnapshot } from './app-snapshot'

/**
 * The last digit of the id becomes the time of the update, so s2 is newer than s1.
 */
const session = (id: string, more: Partial<SessionRecord> = {}) =>
  ({ id, title: id, directory: '/code/harbor', time: { created: 1, updated: Number(id.at(-1)) }, ...more }) as SessionRecord
const notice = (id: string) => ({ type: 'turn-complete', session: id, directory: '/code/harbor', time: Date.now(), viewed: false }) as never

afterEach(() => startTurnNotices(Date.now()))

test('what subagents report counts only for whoever wants to hear of it, and they are no sessions to come back to', () => {
  useProjectsStore.setState({ projects: [{ id: 'p', path: '/code/harbor' }] as never })
  useGlobalSessions.setState({ activeSessions: [session('s1'), session('s2'), session('s3', { parentID: 's1' })] })
  addTurnNotices([notice('s2'), notice('s3')])
  useUIStore.setState({ notifyOnSubtasks: false })
  const snapshot = buildMobileAppSnapshot()
  // Both s2 and s3 have unseen notices, but s3 has a parent and is left out of the count.
  expect(snapshot).toMatchObject({ attentionCount: 1, projects: [{ id: 'p', label: 'harbor' }] })
  // The newer s2 comes first, and s3 is missing because of its parent.
  expect(snapshot.recentSessions).toEqual([
    { id: 's2', title: 's2', unread: true, project: 'p' },
    { id: 's1', title: 's1', unread: false, project: 'p' },
  ])
  // Now s3 counts as well, which makes two.
  useUIStore.setState({ notifyOnSubtasks: true })
  expect(buildMobileAppSnapshot().attentionCount).toBe(2)
})
