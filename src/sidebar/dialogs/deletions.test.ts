/*
 * Checks when a worktree goes without a question, which warnings its removal calls for, and what
 * happens to its sessions. The git calls, session archiving and toasts are mocks while the stores
 * are real, so a test sets the state it needs and then looks at whether ask or the mocks were
 * called.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { useUIStore } from '../../shell/ui-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { listRemovalWarnings, takeDeletionRequest } from './deletions'
import type { DeletionRequest } from './dialog-requests'

/**
 * vi.mock is moved above the imports, so the mocks it hands out must come from vi.hoisted to exist
 * by then.
 */
const git = vi.hoisted(() => ({ getGitStatus: vi.fn(), getIgnoredFiles: vi.fn(), removeGitWorktree: vi.fn() }))
const sessions = vi.hoisted(() => ({ archiveSessions: vi.fn(async (ids: string[]) => ({ archivedIds: ids, failedIds: [] })) }))
const toast = vi.hoisted(() => ({ loading: vi.fn(), success: vi.fn(), error: vi.fn() }))
vi.mock('../../git/git-api', () => git)
vi.mock('../../sessions/operations/session-lifecycle', () => sessions)
vi.mock('../../ui/toast', () => ({ toast }))

const request: DeletionRequest = {
  mode: 'worktree',
  sessions: [{ id: 'one', title: 'One' }],
  worktree: { path: '/trees/retry', projectDirectory: '/harbor', branch: 'retry' },
  skipDialogIfSafe: true,
}
const pushed = { isClean: true, ahead: 0, behind: 0, tracking: 'origin/retry' }
const ask = vi.fn()

beforeEach(() => {
  // Forgets the calls but not the implementations, so a status or a rejection set by one test has
  // to be replaced below.
  vi.clearAllMocks()
  // With questions about sessions turned off, whatever still asks does so because of the worktree.
  useUIStore.setState({ showDeletionDialog: false })
  useSessionStatusStore.setState({ activeSessionIds: new Set() })
  git.getGitStatus.mockResolvedValue(pushed)
  git.getIgnoredFiles.mockResolvedValue({ paths: [], count: 0 })
  git.removeGitWorktree.mockResolvedValue({ success: true })
})

test.each([
  ['has uncommitted changes', async () => ({ ...pushed, isClean: false }), true],
  ['has commits of its own', async () => ({ ...pushed, ahead: 1 }), true],
  ['was never pushed', async () => ({ ...pushed, tracking: null }), true],
  ['can’t be read', () => Promise.reject(new Error('No answer')), true],
  ['was not to be skipped', async () => pushed, false],
])('a worktree that %s is asked about, also with questions turned off', async (_, status, skipDialogIfSafe) => {
  // The last row is clean and pushed, so there it is skipDialogIfSafe being false that leads to
  // the question.
  git.getGitStatus.mockImplementation(status)
  await takeDeletionRequest({ ...request, skipDialogIfSafe }, ask)
  expect(ask).toHaveBeenCalledOnce()
  expect(git.removeGitWorktree).not.toHaveBeenCalled()
})

test('one in which a session is at work is asked about, however clean', async () => {
  useSessionStatusStore.setState({ activeSessionIds: new Set(['one']) })
  await takeDeletionRequest(request, ask)
  expect([ask.mock.calls.length, git.removeGitWorktree.mock.calls.length]).toEqual([1, 0])
})

const safe = { isDirty: false, ahead: 0, behind: 0, upstream: 'origin/retry', branch: 'retry', ignored: { paths: [], count: 0 } }
test.each([
  [safe, true, []],
  [{ ...safe, ahead: 1 }, false, []],
  [{ ...safe, ahead: 1, isDirty: true }, true, ['uncommitted', 'unpushed']],
  [{ ...safe, upstream: null, branch: null }, false, ['detached']],
  [{ ...safe, ignored: { paths: ['.env'], count: 1 } }, false, ['ignored']],
  [null, true, ['unchecked', 'unpushed']],
])('the removal of %o, with its branch: %s, warns of %o', (status, deleteLocalBranch, warnings) => {
  // Without a status nothing proves the branch pushed, so null gives 'unpushed' as well as
  // 'unchecked'. One commit ahead matters only when the branch goes too.
  expect(listRemovalWarnings(status, { deleteLocalBranch, isAtWork: false })).toEqual(warnings)
})

test('one with nothing to lose goes at once, and only once', async () => {
  // Both calls start before the first status arrives, so the second finds the path taken and
  // returns without asking.
  await Promise.all([takeDeletionRequest(request, ask), takeDeletionRequest(request, ask)])
  expect(ask).not.toHaveBeenCalled()
  expect(git.removeGitWorktree.mock.calls).toEqual([['/harbor', { directory: '/trees/retry', deleteLocalBranch: true }]])
  expect(sessions.archiveSessions.mock.calls[0]?.[0]).toEqual(['one'])
})

test('when it can’t be removed its sessions stay, and the reason is told', async () => {
  git.removeGitWorktree.mockRejectedValue(new Error('It is locked'))
  await takeDeletionRequest(request, ask)
  // Archiving comes after the removal, so the rejection ends the work before any session is
  // touched.
  expect(sessions.archiveSessions).not.toHaveBeenCalled()
  expect(toast.success).not.toHaveBeenCalled()
  expect(toast.error).toHaveBeenCalledWith('The worktree could not be removed', expect.objectContaining({ description: 'It is locked' }))
})
