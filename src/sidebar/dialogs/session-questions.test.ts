/*
 * Checks how removals are asked about and confirmed, against the real question store but with
 * mocked server operations. A typical test requests a removal, which takes its picture from the
 * session stores, then changes those stores as another window or a new run would, and confirms.
 * What counts is the order: changes made after the request are what the confirmation has to
 * notice.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { pause } from '../../lib/pause'
import { useSidebarSelectionStore } from '../../sessions/lists/sidebar-selection-store'
import { useUIStore } from '../../shell/ui-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { knowSessions, sessionRecord } from '../rows/test-sessions'
import { dismissQuestion, useSessionQuestion } from './question-store'
import { confirmRemoval, requestBulkRemoval, requestSessionRemoval } from './session-questions'

/**
 * Hoisted, because vi.mock factories run before the ordinary constants of the module exist. The
 * archive mock never archives 'other' and reports it as failed, while the delete mock succeeds
 * with whatever it is given.
 */
const server = vi.hoisted(() => ({
  archiveSessions: vi.fn(async (ids: string[]) => ({ archivedIds: ids.filter((id) => id !== 'other'), failedIds: ['other'] })),
  deleteSessions: vi.fn(async (ids: string[]) => ({ deletedIds: ids, failedIds: [] as string[] })),
}))
vi.mock('../../sessions/operations/session-lifecycle', () => server)
const abortSessionRun = vi.hoisted(() => vi.fn())
vi.mock('../../sessions/sending/abort-session-run', () => ({ abortSessionRun }))

const root = sessionRecord('root')
/**
 * A chain of three, root, child and the archived old, plus 'other', which is related to none of
 * them.
 */
const family = [
  root,
  sessionRecord('child', { parentID: 'root' }),
  sessionRecord('old', { parentID: 'child', archived: 5 }),
  sessionRecord('other'),
]
const question = () => useSessionQuestion.getState().question

// The stores and the open question live at module level and would leak from one test into the
// next.
beforeEach(() => {
  vi.clearAllMocks()
  dismissQuestion()
  knowSessions(...family)
  useUIStore.setState({ showDeletionDialog: true })
  useSessionStatusStore.setState({ activeSessionIds: new Set() })
})

// Archiving leaves out 'old', which is in the archive already. Deleting reaches it too, through
// its parent 'child'.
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
  // The question has grown by 'new' and nothing was sent yet. Ids stand from the root downwards
  // here.
  expect(question()).toMatchObject({ sessionIds: ['root', 'child', 'new', 'old'] })
  confirmRemoval()
  // The second confirmation carries the removal out and closes the question, so this third one
  // finds none and sends nothing. The ids go out in reverse, 'root' last.
  confirmRemoval()
  expect(server.deleteSessions.mock.calls).toEqual([[['old', 'new', 'child', 'root']]])
})

test('one that another window took out of the archive meanwhile is not deleted with the others', () => {
  const [one, restored] = [sessionRecord('one', { archived: 5 }), sessionRecord('restored', { archived: 5 })]
  knowSessions(one, restored)
  requestBulkRemoval('delete', ['one', 'restored'])
  // Replaces the archived record by one that is not archived. It no longer matches what was
  // chosen, so it drops out. Less than was named is still covered, hence no second question.
  knowSessions(one, sessionRecord('restored'))
  confirmRemoval()
  expect(server.deleteSessions.mock.calls).toEqual([[['one']]])
})

test('a run that would be stopped is asked about, also with questions turned off and when it began after the question', () => {
  useUIStore.setState({ showDeletionDialog: false })
  useSessionStatusStore.setState({ activeSessionIds: new Set(['child']) })
  requestSessionRemoval('archive', root)
  expect(question()).toMatchObject({ runIds: ['child'] })
  // 'root' starts to run after the question named just 'child', so the first confirmation asks
  // again and the second one stops both runs.
  useSessionStatusStore.setState({ activeSessionIds: new Set(['root', 'child']) })
  confirmRemoval()
  expect([question()?.hasChanged, server.archiveSessions.mock.calls.length]).toEqual([true, 0])
  confirmRemoval()
  expect(abortSessionRun.mock.calls).toEqual([['root'], ['child']])
  expect(server.archiveSessions).toHaveBeenCalledOnce()
})

test('with questions turned off, what would be gone for good is still asked about', () => {
  useUIStore.setState({ showDeletionDialog: false })
  requestSessionRemoval('delete', root)
  expect(question()).toMatchObject({ kind: 'session', mode: 'delete' })
  // The new question takes the place of the open one, so the kind turns from 'session' to 'bulk'.
  requestBulkRemoval('delete', ['root'])
  expect([question()?.kind, server.deleteSessions.mock.calls.length]).toEqual(['bulk', 0])
})

test('when nothing of a selection could be deleted, it stays selected and the question open', async () => {
  server.deleteSessions.mockResolvedValueOnce({ deletedIds: [], failedIds: ['other'] })
  useSidebarSelectionStore.setState({ enabled: true, selectedIds: new Set(['other']) })
  requestBulkRemoval('delete', ['other'])
  confirmRemoval()
  // As the lists do with sessions that are on their way out.
  useSidebarSelectionStore.getState().removeMany(['other'])
  // Confirming closes the question at once. It comes back when the mocked deletion has answered
  // with no deleted ids, hence the waiting.
  await vi.waitFor(() => expect(question()).toMatchObject({ kind: 'bulk', sessionIds: ['other'] }))
  expect([...useSidebarSelectionStore.getState().selectedIds]).toEqual(['other'])
})

test('without questions a selection goes at once, and what failed stays selected', async () => {
  useUIStore.setState({ showDeletionDialog: false })
  useSidebarSelectionStore.setState({ enabled: true, selectedIds: new Set(['root', 'other']) })
  requestBulkRemoval('archive', ['root', 'other'])
  // Archiving with no run to stop and questions turned off is the one case that skips the
  // question. 'root' then leaves the selection, and 'other' stays because the mock reports it as
  // failed.
  expect(question()).toBeNull()
  await vi.waitFor(() => expect([...useSidebarSelectionStore.getState().selectedIds]).toEqual(['other']))
})

test('no other question of the window lies down over this one', async () => {
  requestSessionRemoval('delete', root)
  const other = confirmQuestion.ask({ title: 'Push to another server?', action: 'Push' })
  // This answer comes while the removal question is still open, so it must not reach the waiting
  // one. After the dismissal and a pause the waiting one is up and takes `false`. Had the early
  // `true` counted, the last line would fail.
  confirmQuestion.answer(true)
  dismissQuestion()
  await pause(300)
  confirmQuestion.answer(false)
  expect(await other).toBe(false)
})
