/*
 * Checks what `deleteOrArchiveSessionTree` returns, which toasts it shows and what its undo does.
 * The session operations, the opening of a session and the toasts are mocked, while the session
 * stores are real, because counting and undo read them.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { translate, type Translate } from '../i18n/translate'
import { setCurrentSession } from '../sessions/current-session'
import { useGlobalSessions } from '../sessions/lists/global-sessions'
import { reportSessionOperationFailure } from '../sessions/operations/session-failures'
import { archiveSession, archiveSessions, deleteSessions, restoreSessions } from '../sessions/operations/session-lifecycle'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { toast } from '../ui/toast'
import { session } from './model/test-sidebar'
import { deleteOrArchiveSessionTree } from './session-tree-removal'

vi.mock('../sessions/operations/session-lifecycle')
vi.mock('../sessions/current-session')
vi.mock('../ui/toast')

/**
 * Without messages of its own the translator falls back to the English texts that the tests
 * compare with.
 */
const t: Translate = (key, params) => translate({}, key, params)
/**
 * Reduces each toast call to its text and description, so that ids, durations and actions don't
 * matter in the comparisons.
 */
const told = (kind: 'success' | 'error') => vi.mocked(toast[kind]).mock.calls.map(([text, options]) => [text, options?.description])

// The failure noted for "child" is where the description "The disk is full" comes from in the
// tests below.
beforeEach(() => {
  vi.clearAllMocks()
  reportSessionOperationFailure('child', new Error('The disk is full'))
})

// The root went and its child did not. The result still names both, but the user sees one error
// and no success.
test('a tree that was deleted in part is no success', async () => {
  vi.mocked(deleteSessions).mockResolvedValue({ deletedIds: ['one'], failedIds: ['child'] })
  expect(await deleteOrArchiveSessionTree('delete', session('one'), ['child'], t)).toEqual({ succeededIds: ['one'], failedIds: ['child'] })
  expect([told('success'), told('error')]).toEqual([[], [['The session could not be deleted', 'The disk is full']]])
})

// Two sessions were archived, yet "two" is a child of "one", so the success counts 1. "child"
// failed without its parent in the same list, so it counts as 1 itself.
test('of a tree that was archived in part both parts are told, and of what went only the row that showed is counted', async () => {
  for (const id of ['two', 'child']) useGlobalSessions.getState().upsertSession(session(id, { parentID: 'one' }))
  vi.mocked(archiveSessions).mockResolvedValue({ archivedIds: ['one', 'two'], failedIds: ['child'] })
  await deleteOrArchiveSessionTree('archive', session('one'), ['two', 'child'], t)
  expect([...told('success'), ...told('error')]).toEqual([
    ['1 session archived', undefined],
    ['1 session could not be archived', 'The disk is full'],
  ])
})

// Each row gives the session that is open when Undo is clicked and the expected calls of
// `setCurrentSession`.
test.each([
  [null, [['one', '/a']]],
  ['another', []],
])('undo opens the session again only when none is open: %s', async (openId, opened) => {
  useGlobalSessions.getState().upsertSession(session('one'))
  useSessionUiStore.setState({ currentSessionId: 'one' })
  vi.mocked(archiveSession).mockResolvedValue(true)
  vi.mocked(restoreSessions).mockResolvedValue({ restoredIds: ['one'], failedIds: [] })
  await deleteOrArchiveSessionTree('archive', session('one'), [], t)
  // "one" was open when archiving began, and that is what undo remembers. This line changes what
  // is open by the time of the click.
  useSessionUiStore.setState({ currentSessionId: openId })
  // The click handler returns nothing to await, so the test waits for the restoring itself.
  vi.mocked(toast.success).mock.calls[0]![1]!.action!.onClick()
  await vi.waitFor(() => expect(restoreSessions).toHaveResolved())
  expect(vi.mocked(setCurrentSession).mock.calls).toEqual(opened)
})
