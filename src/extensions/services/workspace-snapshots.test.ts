/*
 * Checks what a snapshot of sessions tells different extensions about one session that is linked
 * to items of two of them. The stores are filled directly, and the same query is read for each
 * extension.
 */
import { expect, test } from 'vitest'
import { useConfigStore } from '../../config/config-store'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { linkedWorkOf } from './link-item'
import { readWorkspaceSnapshot } from './workspace-snapshots'

test('an extension sees which sessions are about its items, and nothing of those of others', () => {
  const linkedWork = {
    ...linkedWorkOf('tides', { id: '12', title: 'High water', url: 'https://a.example/12' }),
    ...linkedWorkOf('mail', { id: 'secret', title: 'A letter', url: 'https://b.example/1' }),
  }
  const session = {
    id: 'ses_1',
    title: 'Dams',
    directory: '/harbor',
    time: { created: 1, updated: 2 },
    metadata: { morvalen: { linkedWork } },
  }
  // Connected, so that the first `unknown` below comes from a session not yet observed and not
  // from the missing connection.
  useConfigStore.setState({ isConnected: true })
  useProjectsStore.setState({ projects: [{ id: 'p', path: '/harbor' }] as never, hasServerSnapshot: true })
  useGlobalSessions.setState({ activeSessions: [session as unknown as SessionRecord], status: 'ready' })
  const read = (guestId: string) => readWorkspaceSnapshot({ kind: 'sessions', projectId: 'p' }, guestId)
  expect(read('tides')).toMatchObject({ sessions: [{ id: 'ses_1', items: [{ id: '12' }], activity: 'unknown' }] })
  // Having been observed without any status is enough to count as idle.
  useSessionStatusStore.setState({ observedById: new Map([['ses_1', { directory: '/harbor' }]]) })
  expect(read('tides')).toMatchObject({ sessions: [{ activity: 'idle' }] })
  // Searches the whole text, so the foreign id may not turn up in any other field either.
  expect(JSON.stringify(read('tides'))).not.toContain('secret')
  expect(read('other')).toMatchObject({ sessions: [{ items: [] }] })
})
