/*
 * Runs drafts of new sessions through opening, moving, closing and coming back, and checks which
 * folder, project, agent and permission mode they end up with. The tests drive the real stores
 * through the functions of the draft and then read the result from the stores; only the home
 * folder, the making of folders, the availability check and fetch are replaced. Those stores and
 * the registered checks outlive a test. What a test registers as written or starting, it therefore
 * has to take back before it ends, as the common setup resets only projects, endpoint and mocks.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { setAgent } from '../../config/choices/choose-agent'
import { changeDirectoryConfig, useConfigStore } from '../../config/config-store'
import { makeDirectoryActive } from '../../config/loading/activate-directory'
import { testAgent } from '../../config/test-catalogue'
import { projectIdForPath } from '../../contract/projects'
import { pause } from '../../lib/pause'
import { type RuntimeApis, setActiveRuntimeApis } from '../../runtime/apis'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { createFilesApi } from '../../runtime/files/files-api'
import { serverFolders } from '../../runtime/files/server-folders'
import { opencodeClient } from '../../runtime/opencode/client'
import { chatsProjectId } from '../directories/chat-directories'
import { toast } from '../../ui/toast'
import { closeNewSessionDraft } from './close-draft'
import { registerDraftCheck } from './composer-drafts'
import { useComposerInputStore } from './composer-input-store'
import { checkDraftDirectory } from './draft-directory'
import { setCurrentSession } from '../current-session'
import { setActiveProject } from '../projects/open-projects'
import { useProjectsStore } from '../projects/projects-store'
import { synchronizeFromSettings } from '../projects/synchronize-projects'
import { useGlobalSessions } from '../lists/global-sessions'
import { useDirectoryStore } from '../directories/directory-store'
import { useDeletedSpaces } from '../spaces/deleted-spaces'
import type { WorktreeRecord } from '../worktrees/worktree-records'
import type { SessionRecord } from '../../runtime/opencode/records'
import {
  type DraftOptions,
  openDraftWhereNothingIs,
  openNewSessionDraft,
  resolvePendingDraftWorktreeTarget,
  setDraftPermissionMode,
  setDraftProjectContextPin,
  setNewSessionDraftTarget,
  wishOfNewSession,
} from './session-draft'
import { useSessionUiStore } from '../session-ui-store'
import { prepareChatDraftDirectory } from './start-session'
import { registerStartingDrafts } from './started-sessions'

const chats = { home: '/home/me', chatsRoot: '/chats', canonicalChatsRoot: '/chats', canonicalLegacyChatsRoot: '' }
vi.spyOn(serverFolders, 'getHomeInfo').mockResolvedValue(chats)
const files = createFilesApi({ getDirectory: () => null })
setActiveRuntimeApis({ files } as RuntimeApis)
/**
 * Gives back the path it was asked for, so a prepared folder can be compared with the deleted
 * ones, and its calls count how many folders were made.
 */
const createDirectory = vi.spyOn(files, 'createDirectory').mockImplementation(async (path) => ({ success: true, path }))
const availability = vi.spyOn(opencodeClient, 'getDirectoryAvailability')

/** The folders that were deleted. */
let deleted: string[] = []
// Each request is answered with an empty object, and only deletions leave a trace: their path is
// read from the JSON body.
vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
  if (address.includes('/api/fs/delete')) deleted.push((JSON.parse(String(init?.body)) as { path: string }).path)
  return new Response('{}')
})

// The two mocks are reset differently on purpose: a test may put another availability in place, so
// that one is set again, while `createDirectory` keeps its implementation and only forgets its
// calls.
beforeEach(() => {
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'here' })
  useProjectsStore.setState({ projects: [{ id: 'p', path: '/p' }], activeProjectId: 'p' })
  availability.mockReset().mockResolvedValue('available')
  createDirectory.mockClear()
  deleted = []
})

/**
 * Reads the store anew each time, because a change replaces the draft object and a reference held
 * from before would show the former state.
 */
const draft = () => useSessionUiStore.getState().newSessionDraft
/**
 * Opening a draft starts the repair of its folder without waiting for it, and folders are deleted
 * in the background too. This pause lets such work finish before the result is looked at.
 */
const soon = () => pause(5)

/**
 * Each call begins with an empty storage, so nothing remembered by one test reaches the next. The
 * event target lets code add listeners to this window as to a real one.
 */
function stubStorage(): void {
  const stored = new Map<string, string>()
  const localStorage = { getItem: (key: string) => stored.get(key), setItem: (key: string, value: string) => stored.set(key, value) }
  vi.stubGlobal('window', Object.assign(new EventTarget(), { localStorage }))
}

afterEach(() => {
  vi.stubGlobal('window', undefined)
})

test('the folder of a chat is made once and goes with its draft', async () => {
  openNewSessionDraft({ target: 'chat', initialPrompt: { text: 'Hello' } })
  // A chat that has not begun has no folder of its own, so its composer is found under the id of
  // the chats instead of a path.
  const identity = { runtimeKey: getRuntimeKey(), directory: chatsProjectId, sessionId: null }
  expect(useComposerInputStore.getState().takeHandoffs(identity)).toMatchObject([{ text: 'Hello' }])
  // Both calls start before either has finished, and they must share one folder: the same path
  // twice, and a single call of `createDirectory`.
  const [one, two] = await Promise.all([prepareChatDraftDirectory(), prepareChatDraftDirectory()])
  expect([one, createDirectory.mock.calls.length, draft().preparedChatDirectory]).toEqual([two, 1, one])
  // Going to a project drops the folder that was prepared for the chat. From then on preparing
  // gives null, as a draft in a project needs no such folder.
  setNewSessionDraftTarget({ projectId: 'p' })
  await soon()
  expect(deleted).toEqual([one])
  expect(draft()).toMatchObject({ target: 'project', selectedProjectId: 'p', preparedChatDirectory: null })
  expect(await prepareChatDraftDirectory()).toBeNull()

  setNewSessionDraftTarget({ projectId: chatsProjectId })
  const third = await prepareChatDraftDirectory()
  // Showing a session closes the draft, which is the second way to lose a prepared folder. The
  // list then holds the first and the third result, each once.
  setCurrentSession('s', '/p')
  await soon()
  expect([deleted, draft().open]).toEqual([[one, third], false])
})

test('a folder that arrives after its draft has gone is deleted again', async () => {
  openNewSessionDraft({ target: 'chat' })
  // Deliberately not awaited: the draft has to be closed while its folder is still being made. The
  // second draft is a chat as well, so the late folder must be matched with the opening it was
  // made for and not merely with the kind of draft. It is deleted, and the new draft stays without
  // one.
  const preparation = prepareChatDraftDirectory()
  closeNewSessionDraft()
  openNewSessionDraft({ target: 'chat' })
  expect(await preparation).toBeNull()
  await soon()
  expect([deleted.length, draft().preparedChatDirectory]).toEqual([1, null])
})

// The columns are the rule, what the server says about the folder, whether the folder is to be
// kept regardless, and where the draft ends. Only a certain `missing` moves a draft; `unknown`
// leaves `/p/worktree` in place, since a server that can't answer proves nothing.
test.each([
  ['moves to the root of its project when its folder is gone', 'missing', false, '/p'],
  ['stays when nobody can tell', 'unknown', false, '/p/worktree'],
  ['stays where it was put on purpose', 'missing', true, '/p/worktree'],
] as const)('a draft %s', async (_rule, state, preserveDirectoryOverride, directory) => {
  availability.mockResolvedValue(state)
  openNewSessionDraft({ directoryOverride: '/p/worktree', preserveDirectoryOverride })
  await soon()
  expect(draft()).toMatchObject({ directoryOverride: directory, selectedProjectId: 'p' })
  // The window follows, and the next one begins where it is.
  expect(useDirectoryStore.getState().currentDirectory).toBe(directory)
})

test.each([
  ['to the root', { projectId: 'p', directoryOverride: '/p' }, { directory: '/p' }],
  ['to another worktree', { projectId: 'p', directoryOverride: '/p/other' }, { status: 'aborted' }],
])('what was sent for a worktree stays there when its draft moves on %s meanwhile', async (_place, target, ofDraft) => {
  openNewSessionDraft({ directoryOverride: '/p/worktree' })
  // A copy with a session id stands for the message already sent, while the second check gets the
  // draft as it is on screen. Both begin before the target changes and are awaited only
  // afterwards, so the move falls in between.
  const sent = { ...draft(), sessionId: 'ses' }
  const checks = [sent, draft()].map((one) => checkDraftDirectory(one, '/p/worktree'))
  setNewSessionDraftTarget(target)
  expect(await Promise.all(checks)).toMatchObject([{ directory: '/p/worktree' }, ofDraft])
})

test('what was sent for a folder that is gone goes to no other one', async () => {
  openNewSessionDraft({ directoryOverride: '/p/worktree' })
  availability.mockResolvedValue('missing')
  // An unsent draft would go back to the root of its project here. With a session id there is no
  // such way out, as the message would then run in a folder it was not written for.
  expect(await checkDraftDirectory({ ...draft(), sessionId: 'ses' }, '/p/worktree')).toEqual({ status: 'gone' })
})

test('a draft waits for its own worktree only', () => {
  openNewSessionDraft({ selectedProjectId: 'p', pendingWorktreeRequestId: 'one' })
  // The request id has to match, so a worktree that was asked for by an earlier draft can't move
  // this one: after `other` the draft is still in `/p`.
  resolvePendingDraftWorktreeTarget('other', '/w')
  expect(draft()).toMatchObject({ pendingWorktreeRequestId: 'one', directoryOverride: '/p' })
  // Both paths lose their trailing slash, so `/w/` is kept as `/w`. That the folder is preserved
  // is not passed here; it is the default once a worktree has arrived.
  resolvePendingDraftWorktreeTarget('one', '/w/', { bootstrapPendingDirectory: '/w/' })
  expect(draft()).toMatchObject({
    pendingWorktreeRequestId: null,
    directoryOverride: '/w',
    bootstrapPendingDirectory: '/w',
    preserveDirectoryOverride: true,
  })
  // Pinning twice leaves one entry, and taking away a pin that was never there changes nothing.
  setDraftProjectContextPin('note', 'n', true)
  setDraftProjectContextPin('note', 'n', true)
  setDraftProjectContextPin('plan', 'x', false)
  expect(draft().projectContextPins).toEqual({ notes: ['n'], plans: [] })
  closeNewSessionDraft()
  // Compared by identity below: neither a pin nor a second closing may put a new object into the
  // store once the draft is closed.
  const closed = draft()
  setDraftProjectContextPin('note', 'n', true)
  closeNewSessionDraft()
  expect(draft()).toBe(closed)
})

test('a new session does not stay in a worktree whose last session goes, unless it was put there', () => {
  // The project `/p` lies in the subfolder `web` of this worktree, so the sessions and the draft
  // are in `/trees/fix/web` and not at the root of the worktree.
  const worktree = { path: '/trees/fix', places: { '/p': '/trees/fix/web' } } as unknown as WorktreeRecord
  useSessionUiStore.getState().setAvailableWorktrees(new Map([['/p', [worktree]]]))
  const directory = '/trees/fix/web'
  const last = { id: 'last', directory, title: '', time: { created: 1, updated: 1 } } as SessionRecord
  // Opens a draft while the worktree still has its one session, then archives that session. The
  // change of the active sessions is what makes the draft look for another place. With `follows`
  // it goes to `/p`; with `directoryOverride` somebody chose the folder, and it stays.
  const openAfter = (options: DraftOptions) => {
    useGlobalSessions.getState().setSessionLists({ activeSessions: [last], archivedSessions: [] }, 'ready')
    openNewSessionDraft(options)
    expect(draft().directoryOverride).toBe(directory)
    useGlobalSessions.getState().archiveSessions(['last'])
    return draft().directoryOverride
  }
  expect(openAfter({ follows: directory })).toBe('/p')
  expect(openAfter({ directoryOverride: directory })).toBe(directory)
})

test.each([
  ['goes on in another project', false, 1, '/q'],
  ['goes on without one after the last', false, 2, null],
  ['stays with what is written in it', true, 1, '/p'],
])('a new session whose project is closed %s', (_rule, isWritten, closedCount, directory) => {
  // With `closedCount` 1 the server still names `/q`, which becomes active and takes the draft.
  // With 2 the list is empty and the draft becomes a chat without a folder. If something is
  // written, it stays in `/p` in spite of the closed project.
  stubStorage()
  registerDraftCheck(() => isWritten)
  const both = [
    { id: 'p', path: '/p' },
    { id: 'q', path: '/q' },
  ]
  const tell = (projects: typeof both) => {
    useProjectsStore.getState().adoptServerProjects({ projects, activeProjectId: projects[0]?.id ?? null, adoptActiveProject: true })
  }
  // The server's list has to contain the project first, as the draft reacts only when its project
  // was in the former list and is missing from the new one.
  tell(both)
  openNewSessionDraft({ selectedProjectId: 'p' })
  tell(both.slice(closedCount))
  expect(draft().directoryOverride).toBe(directory)
  registerDraftCheck(() => false)
  // Another window may open them again.
  tell(both)
  // Falling back to a chat is not remembered as a choice, so once there are projects again, a new
  // session begins in one even after the row that ended without a project.
  openNewSessionDraft(wishOfNewSession())
  expect(draft().target).toBe('project')
})

test('a new session keeps its folder when another device has opened another project since', () => {
  const projects = ['/p', '/q'].map((path) => ({ id: projectIdForPath(path), path }))
  const [here, elsewhere] = projects.map(({ id }) => id)
  useProjectsStore.setState({ projects, activeProjectId: here })
  openNewSessionDraft({ selectedProjectId: here })
  // Only the active project differs from what the window has. That must not pull the open draft,
  // and the window's folder with it, over to `/q`.
  synchronizeFromSettings({ projects, activeProjectId: elsewhere })
  expect(useDirectoryStore.getState().currentDirectory).toBe('/p')
})

test('after a chat of a deleted space the next session is in its project', () => {
  const id = 's-abcdefghijkl'
  // The folder of the session leads to the id of its space, and the entry found for that space
  // names `/p`. Without the entry the new session would follow into a folder whose chats can only
  // be read.
  useDeletedSpaces.setState({ spaces: { [`/spaces/${id}`]: { name: 'Attic', projectDirectory: '/p' } } })
  setCurrentSession('s', `/spaces/${id}`)
  openNewSessionDraft(wishOfNewSession())
  expect(draft()).toMatchObject({ target: 'project', selectedProjectId: 'p', directoryOverride: '/p' })
})

test('after a session that a link has opened and nobody has placed yet, a new one begins in the last project', () => {
  useDirectoryStore.getState().setDirectory('/home/me')
  // Without a folder the session counts as not placed, so `/home/me` says nothing about where it
  // works. The wish stays empty, and the project is chosen as if no session were shown.
  setCurrentSession('linked')
  openNewSessionDraft(wishOfNewSession())
  expect(draft()).toMatchObject({ target: 'project', selectedProjectId: 'p', directoryOverride: '/p' })
})

describe('the agent that was chosen for a new session', () => {
  const agentName = () => useConfigStore.getState().currentAgentName

  // Both projects offer the same agents, so an agent that changes does so because of the draft and
  // not for want of it in the other folder. `plan` is chosen only after the draft is open, which
  // ties it to `/p`; `build` is what a draft gets without a choice.
  beforeEach(() => {
    stubStorage()
    useProjectsStore.setState({ projects: ['p', 'q'].map((id) => ({ id, path: `/${id}` })), activeProjectId: 'p' })
    for (const folder of ['/p', '/q']) changeDirectoryConfig(folder, { agents: [testAgent('build'), testAgent('plan')] })
    openNewSessionDraft({ selectedProjectId: 'p' })
    setAgent('plan')
  })

  test.each<[string, boolean, () => void]>([
    ['another project was opened', true, () => setActiveProject('q')],
    ['it could not be sent', false, () => registerStartingDrafts(() => [draft()])],
  ])('comes back with the words, also when %s', (_what, isWritten, leave) => {
    // The agent is read from the configuration of the active folder, so that has to follow the
    // window here. The store outlives the test, hence the unsubscribing at the end.
    const stopFollowing = useDirectoryStore.subscribe(({ currentDirectory }) => makeDirectoryActive(currentDirectory))
    setDraftPermissionMode('ask')
    registerDraftCheck(() => isWritten)
    // The choice has to survive for either of two reasons: there are words in the draft, or its
    // message is just being sent. In the second row nothing counts as written, and only the
    // starting draft keeps it.
    leave()
    setCurrentSession('s', '/q')
    registerStartingDrafts(() => [])
    // With the words back, `plan` and `ask` return; without them the same project starts with
    // `build` and no permission mode. The empty case comes last, which also leaves the check at
    // false for the tests after it.
    for (const [isBack, expected] of [[true, ['plan', 'ask']] as const, [false, ['build', undefined]] as const]) {
      registerDraftCheck(() => isBack)
      openNewSessionDraft({ selectedProjectId: 'p' })
      expect([agentName(), draft().permissionMode]).toEqual(expected)
    }
    stopFollowing()
  })

  test('is there again with the words when the window starts anew, though another device has opened another project since', () => {
    registerDraftCheck(({ directory }) => directory === '/p')
    closeNewSessionDraft()
    // Stands for the other device: the active project and the window's folder both point to `/q`,
    // while the last draft was in `/p`. The return has to go by that draft and make `p` active
    // again.
    useProjectsStore.setState({ activeProjectId: 'q' })
    useDirectoryStore.getState().setDirectory('/q')
    openDraftWhereNothingIs()
    expect([draft().directoryOverride, useProjectsStore.getState().activeProjectId, agentName()]).toEqual(['/p', 'p', 'plan'])
    // So they are when their project is closed.
    closeNewSessionDraft()
    // Now `p` can't be found among the projects, so the draft is opened by its folder alone. This
    // happens only because something is written for `/p`.
    useProjectsStore.setState({ projects: [{ id: 'q', path: '/q' }], activeProjectId: 'q' })
    useDirectoryStore.getState().setDirectory('/q')
    openDraftWhereNothingIs()
    expect([draft().directoryOverride, agentName()]).toEqual(['/p', 'plan'])
    registerDraftCheck(() => false)
  })

  test('comes back also to who chooses their project for an empty new session', async () => {
    setDraftPermissionMode('ask')
    registerDraftCheck(({ directory }) => directory === '/p')
    // Nothing is written for `/q`, so this draft starts with the defaults. Being empty is also the
    // condition for the next step: only a blank draft takes over the choice that waits in the
    // project it moves to.
    openNewSessionDraft({ selectedProjectId: 'q' })
    expect([agentName(), draft().permissionMode]).toEqual(['build', undefined])
    setNewSessionDraftTarget({ projectId: 'p', directoryOverride: '/p' })
    await soon()
    expect([agentName(), draft().permissionMode]).toEqual(['plan', 'ask'])
    registerDraftCheck(() => false)
  })

  test.each([
    ['they go to another project', () => setNewSessionDraftTarget({ projectId: 'q', directoryOverride: '/q' })],
    [
      'what was begun without one goes to a project',
      () => {
        openNewSessionDraft({ target: 'chat' })
        setAgent('plan')
        openNewSessionDraft({ selectedProjectId: 'q' })
      },
    ],
  ])('stays behind when %s, and the user is told', async (_what, go) => {
    // Spying again on the same method gives the spy of the former row with its calls, so it is
    // reset to let each row count its own warning.
    const tell = vi.spyOn(toast, 'warning').mockReset().mockReturnValue(1)
    go()
    await soon()
    expect(agentName()).toBe('build')
    // Exactly one warning is expected. In the second row the chat is opened first, which hands on
    // nothing from the former draft, so only the step from the chat to `/q` may tell the user.
    expect(tell).toHaveBeenCalledExactlyOnceWith(expect.anything(), { description: 'Build takes its place.' })
  })
})
