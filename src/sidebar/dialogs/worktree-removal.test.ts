/*
 * Checks when a worktree is removed without asking, what the warnings say, and what the window
 * tidies up afterwards. Git, session operations, remote deletion and toasts are mocked, while the
 * stores for sessions, projects, drafts and questions are real. Most tests start from a clean
 * worktree in which nothing runs, change one thing, request the removal, and look at the question
 * or the mocked calls.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { changeComposerText, getComposerText } from '../../chat/composer/content/composer-texts'
import { getWorktreeStatus } from '../../git/worktrees/remove-worktree'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { setCurrentSession } from '../../sessions/current-session'
import { openNewSessionDraft, setDraftPermissionMode, unlessHalfWritten } from '../../sessions/drafts/session-draft'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import { ServerCallError } from '../../runtime/call-server'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { createTestBrowser } from '../../shell/test-browser'
import { knowSessions, sessionRecord } from '../rows/test-sessions'
import { dismissQuestion, useSessionQuestion } from './question-store'
import { findOwnRemoteBranch, listRemovalWarnings, removeWorktreeInBackground, requestWorktreeRemoval } from './worktree-removal'

const git = vi.hoisted(() => ({ getGitStatus: vi.fn(), getIgnoredFiles: vi.fn(), getWorktreeState: vi.fn(), removeGitWorktree: vi.fn() }))
/**
 * Archives whatever it is given, so the calls tell which sessions the window took for those of the
 * worktree.
 */
const sessions = vi.hoisted(() => ({ archiveSessions: vi.fn(async (ids: string[]) => ({ archivedIds: ids, failedIds: [] })) }))
const toast = vi.hoisted(() => ({ loading: vi.fn(), success: vi.fn(), error: vi.fn(), dismiss: vi.fn() }))
const remote = vi.hoisted(() => ({ planDeletionOnRemote: vi.fn(), deleteOnRemote: vi.fn() }))
vi.mock('../../git/sync/delete-on-remote', () => remote)
vi.mock('../../git/api/repository-api', () => git)
// One object stands in for both git modules, so a test needn't know which of them a function comes
// from.
vi.mock('../../git/worktrees/worktrees-api', () => git)
vi.mock('../../sessions/operations/session-lifecycle', () => sessions)
vi.mock('../../ui/toast', () => ({ toast }))

/**
 * The directories of sessions and projects below are chosen relative to this path: inside it,
 * beside it, or with the same beginning.
 */
const worktree = { path: '/trees/retry', projectDirectory: '/harbor', branch: 'retry' }
const clean = { isClean: true, files: [], ahead: 0, behind: 0, tracking: null }
const question = () => useSessionQuestion.getState().question

beforeEach(() => {
  vi.clearAllMocks()
  dismissQuestion()
  // The helper was sent there by a session that works elsewhere, another session has left the worktree.
  const there = { directory: '/trees/retry/web' }
  // Its parent is outside the worktree, but its own directory is inside, and by that it belongs to
  // the removal.
  const helper = { ...sessionRecord('helper', { parentID: 'elsewhere' }), ...there }
  knowSessions({ ...sessionRecord('one'), ...there }, helper, sessionRecord('elsewhere'), sessionRecord('left'))
  // This still ties 'left' to the worktree although its record doesn't work there. The tests below
  // expect it in no list.
  useSessionUiStore.setState({ worktreeMetadata: new Map([['left', worktree]]) })
  useSessionStatusStore.setState({ activeSessionIds: new Set() })
  // vi.clearAllMocks empties the recorded calls but leaves the implementations, so answers that a
  // test has overridden are set again here.
  git.getGitStatus.mockResolvedValue(clean)
  git.getIgnoredFiles.mockResolvedValue({ paths: [], count: 0 })
  // `state` comes back in the removal call, where the tests expect the same 'now'. With
  // `ownCommits` 0 there is nothing that the branch alone holds.
  git.getWorktreeState.mockResolvedValue({ state: 'now', ownCommits: 0 })
  git.removeGitWorktree.mockResolvedValue({ success: true })
})

// The last row is clean, but its caller did not allow skipping. The first two allow it, and the
// state of the worktree forbids it.
test.each([
  ['has uncommitted changes', async () => ({ ...clean, isClean: false }), true],
  ['can’t be read', () => Promise.reject(new Error('No answer')), true],
  ['was not to be skipped', async () => clean, false],
])('a worktree that %s is asked about, also with questions turned off', async (_, status, skipIfSafe) => {
  git.getGitStatus.mockImplementation(status)
  await requestWorktreeRemoval(worktree, { skipIfSafe })
  // toMatchObject compares arrays by length too, so this also proves that 'elsewhere' and 'left'
  // are not among the sessions.
  expect(question()).toMatchObject({ kind: 'worktree', worktree, sessions: [{ id: 'one' }, { id: 'helper' }] })
  expect(git.removeGitWorktree).not.toHaveBeenCalled()
})

// The files are clean here. It is the one commit of its own that calls for the question, since
// removing without asking takes the local branch along.
test('one with commits that exist nowhere else is asked about', async () => {
  git.getWorktreeState.mockResolvedValue({ state: 'now', ownCommits: 1 })
  await requestWorktreeRemoval(worktree, { skipIfSafe: true })
  expect([question()?.kind, git.removeGitWorktree.mock.calls.length]).toEqual(['worktree', 0])
})

// Run for the helper too: a run counts by where the session works, not by where its parent does.
test.each(['one', 'helper'])('one in which a session is at work is asked about, however clean: %s', async (id) => {
  useSessionStatusStore.setState({ activeSessionIds: new Set([id]) })
  await requestWorktreeRemoval(worktree, { skipIfSafe: true })
  expect([question()?.kind, git.removeGitWorktree.mock.calls.length]).toEqual(['worktree', 0])
})

/**
 * A status with nothing to lose. Each case below spreads it and changes just what it is about.
 */
const safe = {
  isDirty: false,
  ahead: 0,
  behind: 0,
  upstream: null,
  branch: 'retry',
  commit: 'c',
  ignored: { paths: [], count: 0 },
  state: 'now',
  ownCommits: 0,
  commands: [] as string[],
  unsavedCount: 0,
  submoduleCommits: 0,
}
// Own commits are no loss while the branch stays, so the second row has no warning. With the
// branch deleted they are 'unpushed', and without any branch they are 'detached' even if no
// deletion is wanted. A null status warns that nothing could be checked, and takes commits for
// lost as soon as the branch goes.
test.each([
  [safe, true, []],
  [{ ...safe, ownCommits: 1 }, false, []],
  [{ ...safe, ownCommits: 1, isDirty: true }, true, ['uncommitted', 'unpushed']],
  [{ ...safe, ownCommits: 1, branch: null }, false, ['detached']],
  [{ ...safe, ignored: { paths: ['.env'], count: 1 } }, false, ['ignored']],
  [{ ...safe, commands: ['npm'] }, false, ['commands']],
  [{ ...safe, unsavedCount: 1 }, false, ['unsaved']],
  [null, true, ['unchecked', 'unpushed']],
])('the removal of %o, with its branch: %s, warns of %o', (status, deleteLocalBranch, warnings) => {
  expect(listRemovalWarnings(status, { deleteLocalBranch, isAtWork: false })).toEqual(warnings)
})

// The worktree is at commit 'c'. If the pull request merged 'c', its two own commits are no loss.
// Being one behind means that the remote branch has a commit which isn't here, so deleting it
// there warns 'everywhere'. If 'b' was merged, the commits here are not accounted for, and both
// warnings appear.
test('what a pull request has merged is lost to nobody, unless others have pushed since', () => {
  const warningsOf = (status: Partial<typeof safe>, mergedCommit = 'c') =>
    listRemovalWarnings(
      { ...safe, ownCommits: 2, ...status },
      { deleteLocalBranch: true, deletedOnRemote: 'origin/retry', mergedCommit, isAtWork: false },
    )
  expect([warningsOf({}), warningsOf({ behind: 1 }), warningsOf({}, 'b')]).toEqual([[], ['everywhere'], ['unpushed', 'everywhere']])
})

test('one with nothing to lose goes at once, and only once', async () => {
  // Both requests start before either has finished its checks. The single call below shows that
  // the second does not lead to another removal.
  await Promise.all([1, 2].map(() => requestWorktreeRemoval(worktree, { skipIfSafe: true })))
  expect(question()).toBeNull()
  // The removal names what was checked: the state as it was read, the sessions found inside, and
  // `onlyIfIdle`, as this path is for worktrees in which nothing runs.
  expect(git.removeGitWorktree.mock.calls).toEqual([
    ['/harbor', { directory: '/trees/retry', deleteLocalBranch: true, onlyIfIdle: true, state: 'now', sessions: ['one', 'helper'] }],
  ])
  expect(sessions.archiveSessions.mock.calls[0]?.[0]).toEqual(['one', 'helper'])
})

test('the window also leaves what the server has archived with it, and nothing that was moved elsewhere', async () => {
  // The records change while the removal is under way: 'one' is archived by the server, and
  // 'helper' now has a directory outside the worktree. The window must look again afterwards
  // instead of using its earlier list, and then takes 'one' alone.
  git.removeGitWorktree.mockImplementation(async () => {
    knowSessions(sessionRecord('one', { archived: 2 }), sessionRecord('helper'))
    return { success: true }
  })
  await requestWorktreeRemoval(worktree, { skipIfSafe: true })
  expect(sessions.archiveSessions.mock.calls.map(([ids]) => ids)).toEqual([['one']])
})

test('one of a bare repository is removed by way of its project', async () => {
  // The path of a bare repository is no project here. The worktree is listed under '/trees/main',
  // so the removal is expected to be sent from there.
  const ofBare = { ...worktree, projectDirectory: '/shared.git' }
  // beforeEach does not reset these parts of the stores, so the test puts them back itself at the
  // end.
  const known = useSessionUiStore.getState()
  useProjectsStore.setState({ projects: [{ id: 'main', path: '/trees/main' }] as ProjectRecord[] })
  useSessionUiStore.setState({ availableWorktreesByProject: new Map([['/trees/main', [ofBare as WorktreeRecord]]]) })
  await requestWorktreeRemoval(ofBare, { skipIfSafe: true })
  expect(git.removeGitWorktree.mock.calls.map(([directory]) => directory)).toEqual(['/trees/main'])
  useProjectsStore.setState({ projects: [] })
  useSessionUiStore.setState(known)
})

test('what was opened as a project in it is closed, and whoever was about to write there goes on in the project around it', async () => {
  const known = useSessionUiStore.getState()
  // '/trees/retry/lib' lies in the worktree and must be closed. '/trees/retry-2' merely begins
  // with the same letters and must stay. '/dock' comes first, so ending up in '/harbor' can't be
  // the result of taking the first project.
  const projects = ['/dock', '/harbor', '/trees/retry/lib', '/trees/retry-2'].map((path) => ({ id: path, path }))
  useProjectsStore.setState({ projects: projects as ProjectRecord[], activeProjectId: '/trees/retry/lib', hasServerSnapshot: true })
  useSessionUiStore.setState({
    availableWorktreesByProject: new Map([['/harbor', [worktree as WorktreeRecord]]]),
    newSessionDraft: {
      ...known.newSessionDraft,
      open: true,
      target: 'project',
      selectedProjectId: '/trees/retry/lib',
      directoryOverride: '/trees/retry/lib',
    },
  })
  // The key of a text that belongs to no session yet. The same words are looked up under another
  // directory after the removal.
  const wordsIn = (directory: string) => ({ runtimeKey: getRuntimeKey(), directory, sessionId: null })
  changeComposerText(wordsIn('/trees/retry'), { text: 'Half a task' })
  await requestWorktreeRemoval(worktree, { skipIfSafe: true })
  expect(useProjectsStore.getState().projects.map(({ path }) => path)).toEqual(['/dock', '/harbor', '/trees/retry-2'])
  expect(getComposerText(wordsIn('/harbor')).text).toBe('Half a task')
  expect(useSessionUiStore.getState().newSessionDraft).toMatchObject({ selectedProjectId: '/harbor', directoryOverride: '/harbor' })
  expect(useProjectsStore.getState().activeProjectId).toBe('/harbor')
  useProjectsStore.setState({ projects: [], activeProjectId: null, hasServerSnapshot: false })
  useSessionUiStore.setState(known)
})

// The first run has the project at the root of the repository. In the second it is a subfolder, so
// '/trees/retry/web' has to lead back to '/harbor/web', not to '/harbor'.
test.each(['', '/web'])(
  'a new session that was left half written in it goes on in the project at "%s", with what it may do',
  async (place) => {
    createTestBrowser().openWindow()
    setRuntimeEndpoint({ apiBaseUrl: 'http://local.invalid', runtimeKey: 'local' })
    const known = useSessionUiStore.getState()
    const [project, left] = [`/harbor${place}`, `/trees/retry${place}`]
    useProjectsStore.setState({ projects: [{ id: project, path: project }] as ProjectRecord[], activeProjectId: project })
    // `places` maps the project to its folder within each worktree, for example '/harbor/web' to
    // '/trees/retry/web'.
    const listed = [worktree, { ...worktree, path: '/trees/other', branch: 'other' }].map((tree) => {
      return { ...tree, places: { [project]: tree.path + place } } as unknown as WorktreeRecord
    })
    useSessionUiStore.setState({ availableWorktreesByProject: new Map([[project, listed]]) })
    openNewSessionDraft({ selectedProjectId: project, directoryOverride: left })
    setDraftPermissionMode('ask')
    changeComposerText({ runtimeKey: getRuntimeKey(), directory: left, sessionId: null }, { text: 'Half a task' })
    // The current session is in another worktree, and the draft opened after the removal is told
    // to follow it there. The half-written one has to win, and to keep its permission mode 'ask'.
    setCurrentSession('elsewhere', '/trees/other')
    await requestWorktreeRemoval(worktree, { skipIfSafe: true })
    openNewSessionDraft(unlessHalfWritten({ follows: `/trees/other${place}` }))
    expect(useSessionUiStore.getState().newSessionDraft).toMatchObject({ directoryOverride: project, permissionMode: 'ask' })
    useProjectsStore.setState({ projects: [], activeProjectId: null })
    useSessionUiStore.setState(known)
    vi.unstubAllGlobals()
  },
)

// The server's 404 means that the goal is reached already, so the user sees a success and no
// error.
test('one that another window has just removed counts as removed', async () => {
  git.removeGitWorktree.mockRejectedValue(new ServerCallError('Gone', 404, 'gone'))
  await requestWorktreeRemoval(worktree, { skipIfSafe: true })
  expect([toast.success.mock.calls.length, toast.error.mock.calls.length]).toEqual([1, 0])
})

// The branch follows 'upstream/retry' but is pushed to origin, and the push place decides. With
// `isToBeFollowed` set, or without a `distance`, no remote branch is offered.
test.each([
  ['where it is pushed, whatever it follows', { remote: 'origin', branch: 'retry', distance: { ahead: 0, behind: 2 } }, 'origin/retry'],
  [
    'none that was never its own',
    { remote: 'origin', branch: 'retry', distance: { ahead: 0, behind: 2 }, isToBeFollowed: true },
    undefined,
  ],
  ['none that isn’t there', { remote: 'origin', branch: 'retry' }, undefined],
])('of the remote a removal offers to delete the branch %s', async (_rule, pushPlace, expected) => {
  git.getGitStatus.mockResolvedValue({ ...clean, current: 'retry', tracking: 'upstream/retry', pushPlace })
  expect(findOwnRemoteBranch(await getWorktreeStatus('/trees/retry'))).toBe(expected)
})

test('when it can’t be removed its sessions stay, and the reason is told', async () => {
  git.removeGitWorktree.mockRejectedValue(new Error('It is locked'))
  await requestWorktreeRemoval(worktree, { skipIfSafe: true })
  // Sessions may be archived only after the worktree has gone. Otherwise a failed removal would
  // leave them archived beside a worktree that still exists.
  expect(sessions.archiveSessions).not.toHaveBeenCalled()
  expect(toast.success).not.toHaveBeenCalled()
  expect(toast.error).toHaveBeenCalledWith('The worktree could not be removed', expect.objectContaining({ description: 'It is locked' }))
})

// The question was skipped on the strength of the earlier check. When the server answers CHANGED,
// that check no longer holds, so a question opens instead of an error toast.
test('when something was written in it meanwhile, the user is asked anew', async () => {
  git.removeGitWorktree.mockRejectedValue(new ServerCallError('It has changed', 409, 'CHANGED'))
  await requestWorktreeRemoval(worktree, { skipIfSafe: true })
  expect(question()).toMatchObject({ kind: 'worktree', hasChanged: true })
  expect([sessions.archiveSessions.mock.calls.length, toast.error.mock.calls.length]).toEqual([0, 0])
})

// The numbers are removal calls and error toasts. A switch while the remote deletion is planned
// stops everything before the worktree is touched: no removal, one error. A switch during the
// removal itself comes too late to stop it, so there is one removal and no error.
test.each([
  ['before the removal has begun keeps the worktree, and the user is told', remote.planDeletionOnRemote, [0, 1]],
  ['after that calls no removal failed', git.removeGitWorktree, [1, 0]],
])('a change of server %s', async (rule, call, expected) => {
  call.mockImplementation(async () => {
    setRuntimeEndpoint({ apiBaseUrl: 'http://other.test', runtimeKey: rule })
    return { success: true }
  })
  // Called directly, without a request, because the switch has to happen inside the removal. The
  // remote branch is named so that planning takes place at all, and in neither case may it be
  // deleted after the switch.
  await removeWorktreeInBackground({ worktree, sessions: [] }, { deleteLocalBranch: true, deletedOnRemote: 'origin/retry', state: 'now' })
  expect([git.removeGitWorktree.mock.calls.length, toast.error.mock.calls.length]).toEqual(expected)
  expect(remote.deleteOnRemote).not.toHaveBeenCalled()
})
