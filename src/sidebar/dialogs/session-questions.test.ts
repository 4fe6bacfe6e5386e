import { beforeEach, expect, test, vi } from 'vitest'
import { useSidebarSelectionStore } from '../../sessions/lists/sidebar-selection-store'
import { useUIStore } from '../../shell/ui-store'
import { knowSessions, sessionRecord } from '../rows/test-sessions'
import { confirmRemoval, dismissQuestion, requestBulkRemoval, requestSessionRemoval, useSessionQuestion } from './session-questions'

const server = vi.hoisted(() => ({
  archiveSessions: vi.fn(async (ids: string[]) => ({ archivedIds: ids.filter((id) => id !== 'other'), failedIds: ['other'] })),
  deleteSessions: vi.fn(async (ids: string[]) => ({ deletedIds: ids, failedIds: [] })),
}))
vi.mock('../../sessions/operations/session-lifecycle', () => server)

const root = sessionRecord('root')
const family = [
  root, sessionRecord('child', { parentID: 'root' }), sessionRecord('old', { parentID: 'child', archived: 5 }), sessionRecord('other'),
]
const question = () => useSessionQuestion.getState().question

beforeEach(() => {
  vi.clearAllMocks()
  dismissQuestion()
  knowSessions(...family)
  useUIStore.setState({ showDeletionDialog: true })
})

test.each([
  ['archive', ['child']],
  ['delete', ['child', 'old']],
] as const)('the question whether to %s counts %o', (mode, descendantIds) => {
  requestSessionRemoval(mode, root)
  expect(question()).toMatchObject({ descendantIds })
})

test('a sub-session that came while the question was open does not go unasked', () => {
  requestBulkRemoval('delete', ['root'])
  knowSessions(...family, sessionRecord('new', { parentID: 'root' }))
  confirmRemoval()
  expect(server.deleteSessions).not.toHaveBeenCalled()
  expect(question()).toMatchObject({ sessionIds: ['root', 'child', 'old', 'new'] })
  confirmRemoval()
  confirmRemoval()
  expect(server.deleteSessions.mock.calls).toEqual([[['root', 'child', 'old', 'new']]])
})

test('without questions a selection goes at once, and what failed stays selected', async () => {
  useUIStore.setState({ showDeletionDialog: false })
  useSidebarSelectionStore.setState({ enabled: true, selectedIds: new Set(['root', 'other']) })
  requestBulkRemoval('archive', ['root', 'other'])
  expect(question()).toBeNull()
  await vi.waitFor(() => expect([...useSidebarSelectionStore.getState().selectedIds]).toEqual(['other']))
})
