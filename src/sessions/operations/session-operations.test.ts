/*
 * Drives the operations on sessions against one running test server and one window, opened before
 * the first test and closed after the last. A test makes its own sessions, acts through the app's
 * functions or behind the window's back at the server, lets the agent come to rest where it ran,
 * and then compares the window's stores with the expected or the served state. Failures are made
 * by replacing methods of the client or the global fetch for a while. Sessions outlive their
 * tests, so order counts: the retention test expects "Fork me" and "Tagged" from tests before it
 * in its list.
 */
import { mkdir, mkdtemp, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { contextMetadata, type QueueContextEntry } from '../../contract/message-queue'
import { pause } from '../../lib/pause'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import { OpenCodeApiError } from '../../runtime/opencode/errors'
import type { SessionRecord } from '../../runtime/opencode/records'
import { runtimeFetch } from '../../runtime/request'
import { useUIStore } from '../../shell/ui-store'
import { recoverDirectory } from '../../sync/session-recovery'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { installTestNetwork, openTestServer, type TestServer, type TestWindow } from '../../sync/test-window'
import { useComposerInputStore } from '../drafts/composer-input-store'
import { keepObjective, readKeptObjective } from '../metadata/goal-objective'
import { setCurrentSession } from '../current-session'
import { useGlobalSessions } from '../lists/global-sessions'
import { moveSession } from './move-session'
import { respondToPermission } from '../sending/answer-requests'
import { cancelOpenFormsOnSend, dismissOpenPermissionsOnSend } from '../sending/open-requests'
import { registerDraftCheck } from '../drafts/composer-drafts'
import { openCommentsKey, useOpenCommentsStore } from '../drafts/open-comments-store'
import { setSessionPinOnServer } from '../lists/pinned-sessions'
import { useMessageQueueStore } from '../queue/message-queue-store'
import { listRecentRejectedSends } from '../sending/rejected-sends'
import { renameSessionAndRefresh } from './rename-session'
import { keepRecentCount } from './retention-rules'
import { clearSessionRevert, forkSessionAfterMessage, forkSessionAtMessage, revertToMessage } from '../sending/revert-and-fork'
import { sendPromptOptimistic } from '../sending/optimistic-prompt'
import { getSessionActionFailure } from './session-failures'
import { archiveSession, archiveSessions, deleteSession, restoreSessions } from './session-lifecycle'
import { updateSessionMetadata } from '../metadata/session-metadata'
import { setSessionWorkState } from '../metadata/session-work'
import { runSessionRetention } from './session-retention'
import { useSessionUiStore } from '../session-ui-store'
import {
  comeToRest,
  describeLists,
  expectListsOfServer,
  makeSession,
  openSessionWindow,
  readTranscript,
  send,
} from '../test-session-window'

// Every operation against the real server and agent: what the window shows must be what the server says.

/** Of somebody on the way, who knows nothing of sessions. */
const proxyAnswer = new OpenCodeApiError('any', 'status 404', { status: 404 })

let server: TestServer
let page: TestWindow

// Many tests provoke failures on purpose, so warnings and errors are kept out of the output for
// the whole run. The window opens last because it needs the server.
beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  installTestNetwork()
  server = await openTestServer()
  page = await openSessionWindow(server)
})

// The window closes while its server still runs. Spies and stubs are undone after both are down.
afterAll(async () => {
  page.close()
  await server.close()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

/**
 * Finds the store by the folder in the record handed in, not by the session's present folder.
 * After a move, pass a record with the new directory, as the moving test does.
 */
const storeOf = ({ directory }: SessionRecord) => page.sync.registry.getChild(directory)!
/**
 * Reads the global list anew at each call, so it shows the state of that moment. Despite the
 * assertion it gives undefined for a deleted session, and some tests count on that.
 */
const known = ({ id }: SessionRecord) => useGlobalSessions.getState().entityById.get(id)!
/**
 * Undefined can mean that nothing is reverted, but also that the folder's list lacks the session.
 */
const revertOf = (session: SessionRecord) =>
  storeOf(session)
    .getState()
    .session.find(({ id }) => id === session.id)?.revert
/**
 * Ids in the order the store holds them, so tests can pick by index: two plain turns give prompt,
 * answer, prompt, answer, and index 2 is the second prompt. Throws if the history isn't held in
 * the window.
 */
const messageIds = ({ id, directory }: SessionRecord) => page.sync.registry.getState(directory)!.message[id]!.map((message) => message.id)

// ---- prompts

test('a prompt shows at once and stands there once, whatever the server then says of it', async () => {
  const session = await makeSession('Prompt')
  const shown: string[][] = []
  // Records the transcript at each change of the store, so that a prompt that vanishes or doubles
  // for a moment is caught, not just a wrong end state.
  const stop = storeOf(session).subscribe(() => shown.push(readTranscript(page, session)))
  let isSent = false
  await sendPromptOptimistic({
    sessionId: session.id,
    content: 'Hello',
    context: [{ text: 'A note' }, { text: '  ' }],
    ready: pause(50),
    async send(messageId, context) {
      isSent = true
      // The second context entry is nothing but blanks and is dropped, so a single synthetic line
      // stands before the prompt.
      expect(readTranscript(page, session)).toEqual(['synthetic: A note', 'user: Hello'])
      // The agent can't know of it yet, however long that takes.
      await recoverDirectory({ directory: session.directory, store: storeOf(session), isStale: () => false })
      // The recovery has just asked a server that has no such message yet. The prompt being sent
      // must keep the session busy all the same.
      expect(storeOf(session).getState().session_status[session.id]?.type).toBe('busy')
      await opencodeClient.sendMessage({ id: session.id, text: 'Hello', messageId, context })
    },
  })
  // Without this, the expectations inside the callback would prove nothing if it were never
  // called.
  expect(isSent).toBe(true)
  await comeToRest(page, session)
  // Reads the newest messages from the server once more, so the optimistic message must merge with
  // the served one instead of standing beside it.
  await page.sync.loader.refreshTail({ directory: session.directory, sessionID: session.id }, 30)
  stop()
  expect(readTranscript(page, session).map((line) => line.split(':')[0])).toEqual(['synthetic', 'user', 'assistant'])
  // Counts the prompt in each recorded transcript, and from the first 1 onwards nothing but 1 may
  // follow. Counts of 0, 0, 1, 1 pass; 0, 1, 0, 1 fails for the gap and 0, 1, 2 for the double.
  const counts = shown.map((lines) => lines.filter((line) => line === 'user: Hello').length)
  expect(counts.slice(counts.indexOf(1)).every((count) => count === 1)).toBe(true)
})

test('a refused prompt is taken back, and what it had replaced returns', async () => {
  const session = await makeSession('Refused')
  await send(session, 'first')
  await comeToRest(page, session)
  await send(session, 'second')
  await comeToRest(page, session)
  const before = readTranscript(page, session)
  // Two turns are there, so index 2 is the second prompt; the revert covers it and its answer.
  await revertToMessage(session.id, messageIds(session)[2]!)
  const revert = revertOf(session)
  expect(revert).toBeDefined()

  const refusal = new OpenCodeApiError('session.prompt', 'no such model', { status: 400 })
  await expect(
    sendPromptOptimistic({
      sessionId: session.id,
      content: 'third',
      async send() {
        // While the new prompt is on its way it stands in place of the reverted turn: the first
        // two lines remain, and "third" follows.
        expect(readTranscript(page, session)).toEqual([...before.slice(0, 2), 'user: third'])
        throw refusal
      },
    }),
  ).rejects.toBe(refusal)
  // The refusal brings back the messages that the prompt had replaced, and the revert mark with
  // them, so the user can still clear the revert or send again.
  expect(readTranscript(page, session)).toEqual(before)
  expect(revertOf(session)).toEqual(revert)
  expect(storeOf(session).getState().session_status[session.id]?.type).toBe('idle')
  // Status 400 is a clear answer from the agent. Nothing is in doubt, so no check is made whether
  // the prompt arrived after all.
  expect(listRecentRejectedSends().at(-1)).toMatchObject({ status: 400, ambiguous: false, confirmationChecked: false })
})

test('a prompt whose answer was lost counts as sent when the agent has it, else not', async () => {
  const session = await makeSession('Lost answer')
  const lose = (arrives: boolean) =>
    sendPromptOptimistic({
      sessionId: session.id,
      content: arrives ? 'arrived' : 'lost',
      // Both cases end in the same network error. What differs is whether the agent has the
      // message under this id, so the sender must look there to tell them apart.
      async send(messageId) {
        if (arrives) await opencodeClient.sendMessage({ id: session.id, text: 'arrived', messageId })
        throw new TypeError('fetch failed')
      },
    })
  await lose(true)
  await comeToRest(page, session)
  // Here the look at the agent finds nothing: the error reaches the caller and the prompt leaves
  // the transcript.
  await expect(lose(false)).rejects.toThrow('fetch failed')
  expect(readTranscript(page, session).filter((line) => line.startsWith('user'))).toEqual(['user: arrived'])
  expect(listRecentRejectedSends().at(-1)).toMatchObject({ ambiguous: true, confirmationChecked: true })
})

test('a new prompt closes what the agent was still asking', async () => {
  const session = await makeSession('Asks')
  // The kind also names the field of the store that holds the open requests, so one loop body
  // serves both.
  for (const [script, kind, close] of [
    ['permission', 'permission', dismissOpenPermissionsOnSend],
    ['form', 'form', cancelOpenFormsOnSend],
  ] as const) {
    await server.agent.session.command({ sessionID: session.id, name: 'show', text: script })
    const open = () => Object.values(storeOf(session).getState()[kind]).flat().length
    await expect.poll(open, { timeout: 10_000 }).toBeGreaterThan(0)
    const closing = close(session.id)
    // Checked before the closing is awaited: the requests must leave the window at once, not when
    // the server has answered.
    expect(open()).toBe(0)
    expect(await closing).toBe(true)
    // With nothing left open, a second call reports false.
    expect(await close(session.id)).toBe(false)
    // Ends this round's run, so that the next round begins with a session at rest.
    await opencodeClient.abortSession(session.id, session.directory)
    await comeToRest(page, session)
    expect(open()).toBe(0)
  }
})

test('an answer to the agent that only somebody on the way refused was not given', async () => {
  const session = await makeSession('Still asks')
  await server.agent.session.command({ sessionID: session.id, name: 'show', text: 'permission' })
  const open = () => Object.values(storeOf(session).getState().permission).flat()
  await expect.poll(() => open().length, { timeout: 10_000 }).toBeGreaterThan(0)
  const asked = open()
  // A 404 could be taken to mean that the request is no longer open. This one doesn't come from
  // the agent, so it must not count as that.
  const reply = vi.spyOn(opencodeClient, 'replyToPermission').mockRejectedValueOnce(proxyAnswer)
  await expect(respondToPermission(session.id, asked[0]!.id, 'once')).rejects.toBe(proxyAnswer)
  reply.mockRestore()
  // The question stands in the window again, unchanged, and can still be answered.
  expect(open()).toEqual(asked)
  await opencodeClient.abortSession(session.id, session.directory)
  await comeToRest(page, session)
})

// ---- lists

test('renaming, archiving, restoring and deleting', async () => {
  const [one, two, three] = [await makeSession('One'), await makeSession('Two'), await makeSession('Three')]
  await renameSessionAndRefresh(one.id, 'Uno')
  expect(known(one).title).toBe('Uno')

  // Not awaited yet, so the next line sees the list before the server has answered. The unknown id
  // ends up among the failed ones and doesn't hold back the other two.
  const archiving = archiveSessions([one.id, two.id, 'ses_unknown'])
  expect(known(one).time.archived).toBeDefined()
  expect(await archiving).toEqual({ archivedIds: [one.id, two.id], failedIds: ['ses_unknown'] })
  expect(getSessionActionFailure(['ses_unknown'])).toMatchObject({ code: 'folder-unknown' })
  // An archived session can be renamed too, and must stay in the archive under its new title.
  await renameSessionAndRefresh(one.id, 'Shelved under another name')
  await expectListsOfServer(page)

  expect(await restoreSessions([two.id])).toEqual({ restoredIds: [two.id], failedIds: [] })
  await expectListsOfServer(page)

  // The session made last is the open one. Deleting it leaves no session open instead of choosing
  // another.
  expect(useSessionUiStore.getState().currentSessionId).toBe(three.id)
  expect(await deleteSession(three.id)).toBe(true)
  expect(useSessionUiStore.getState().currentSessionId).toBeNull()
  // Removed behind the window's back first. Deleting what is already gone counts as success, since
  // the outcome is the one asked for.
  await server.agent.session.remove({ sessionID: two.id })
  expect(await deleteSession(two.id)).toBe(true)
  await expectListsOfServer(page)
})

test('sessions come back from the archive with those that worked for them', async () => {
  const session = await makeSession('Parent')
  await server.agent.session.command({ sessionID: session.id, name: 'show', text: 'subagents' })
  const children = () => useGlobalSessions.getState().structure.activeChildrenByParentId.get(session.id) ?? []
  await expect.poll(() => children().length, { timeout: 10_000 }).toBeGreaterThan(0)
  await comeToRest(page, session)
  const family = [session.id, ...children()]
  expect((await archiveSessions(family)).failedIds).toEqual([])
  // A child alone is refused, because its parent would stay in the archive. Together with the
  // parent, the whole family comes back.
  expect(await restoreSessions([family[1]!])).toEqual({ restoredIds: [], failedIds: [family[1]] })
  expect(getSessionActionFailure([family[1]!])?.message).toBe('a subsession is restored with its parent')
  // Both sides are sorted, so the order in which the sessions were restored doesn't matter.
  expect((await restoreSessions(family)).restoredIds.sort()).toEqual(family.sort())
  await expectListsOfServer(page)
})

test('what has begun to run by the time a session is in the archive is stopped', async () => {
  const session = await makeSession('Put away', { model: { providerID: 'demonstration', modelID: 'steady' } })
  await server.agent.session.command({ sessionID: session.id, name: 'show', text: 'stream seconds=60 rate=5' })
  await expect.poll(() => useSessionStatusStore.getState().activeSessionIds.has(session.id)).toBe(true)
  expect(await archiveSession(session.id)).toBe(true)
  // Left alone, the stream would run for 60 seconds. The wait can end within 5 only if archiving
  // has stopped the run; otherwise the signal makes it fail.
  await server.agent.session.wait({ sessionID: session.id }, { signal: AbortSignal.timeout(5_000) })
})

test('an archive that is refused shows the session again', async () => {
  const session = await makeSession('Stays')
  // Taken before the stub is set, so that other requests still go through; calling the global
  // fetch inside the stub would call the stub itself.
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (input: RequestInfo, init?: RequestInit) => {
    return String(input).includes('/archive') ? Promise.resolve(new Response('{}', { status: 500 })) : fetch(input, init)
  })
  const archiving = archiveSession(session.id)
  // The session leaves the screen as soon as archiving begins. The refusal then has to reopen it
  // and take the archive time away again.
  expect(useSessionUiStore.getState().currentSessionId).toBeNull()
  expect(await archiving).toBe(false)
  // Puts the earlier fetch back by hand; unstubbing all globals would also undo any stub set
  // before this test.
  vi.stubGlobal('fetch', fetch)
  expect(useSessionUiStore.getState().currentSessionId).toBe(session.id)
  expect(known(session).time.archived).toBeUndefined()
  expect(getSessionActionFailure([session.id])).toMatchObject({ status: 500 })
  await expectListsOfServer(page)
})

test('a review is forgotten when it is deleted; a side conversation shares the way of its session', async () => {
  const original = await makeSession('Original')
  // The link goes both ways: these records name the original, and the update below makes the
  // original name them.
  const linked = (kind: string) => ({ metadata: { morvalen: { kind, originalSessionID: original.id } } })
  const [review, side] = [await makeSession('Review', linked('review')), await makeSession('Side', linked('btw'))]
  await updateSessionMetadata(original.id, null, () => ({ morvalen: { reviewSessionID: review.id, btwSessionID: side.id } }))
  expect(await deleteSession(review.id)).toBe(true)
  // Just the link to the deleted review is taken out; the one to the side conversation has to
  // survive.
  expect(known(original).metadata).toEqual({ morvalen: { btwSessionID: side.id } })
  const isSideArchived = () => known(side)?.time.archived !== undefined
  expect(await archiveSession(original.id)).toBe(true)
  // Polled, since the side conversation may follow a little after the original's own archiving has
  // been reported.
  await expect.poll(isSideArchived).toBe(true)
  expect((await restoreSessions([original.id], { undo: true })).restoredIds).toEqual([original.id])
  await expect.poll(isSideArchived).toBe(false)
  expect(known(original).metadata).toEqual({ morvalen: { btwSessionID: side.id } })

  const refusal = vi.spyOn(opencodeClient, 'deleteSession').mockRejectedValueOnce(proxyAnswer)
  expect(await deleteSession(original.id)).toBe(false)
  // One call means that the refusal of the original ended the matter: no deletion of the side
  // conversation was tried, and it is still listed.
  expect([refusal.mock.calls.length, known(side)?.id]).toEqual([1, side.id])
  refusal.mockRestore()
  expect(await deleteSession(original.id)).toBe(true)
  expect(known(side)).toBeUndefined()
  await expectListsOfServer(page)
})

test('what another device does shows here, too', async () => {
  const [renamed, shelved, gone, tagged] = [
    await makeSession('Renamed'),
    await makeSession('Shelved'),
    await makeSession('Gone'),
    await makeSession('Tagged'),
  ]
  // Talks to the server's routes directly, past this window's operations, so the lists can change
  // only through what the server tells the window.
  const post = (path: string, body: object) =>
    runtimeFetch(path, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
      directory: server.project,
    })
  await server.agent.session.update({ sessionID: renamed.id, title: 'Renamed elsewhere' })
  // A time of 5 can't be mistaken for the present clock, so the check below shows that the window
  // takes the server's time and not its own.
  await post('/api/morvalen/sessions/archive', { directory: server.project, ids: [shelved.id], archivedAt: 5 })
  // Makes the session the open one, so that its removal elsewhere also has to close it here.
  setCurrentSession(gone.id, gone.directory)
  await server.agent.session.remove({ sessionID: gone.id })
  await post(`/api/morvalen/sessions/${tagged.id}/metadata`, { patch: { morvalen: { pinned: true } } })
  await server.agent.session.create({ title: 'Made elsewhere', location: { directory: server.project } })
  await expectListsOfServer(page)
  expect(useSessionUiStore.getState().currentSessionId).toBeNull()
  expect(known(shelved).time.archived).toBe(5)
  expect(known(tagged).metadata).toEqual({ morvalen: { pinned: true } })
  await post('/api/morvalen/sessions/unarchive', { ids: [shelved.id] })
  await expectListsOfServer(page)
})

test('moving a session takes along what the window holds of it', async () => {
  const session = await makeSession('Moves')
  await send(session, 'before')
  await comeToRest(page, session)
  // Makes a folder beside the project, not inside it.
  const target = await mkdtemp(join(server.project, '../target-'))
  const before = readTranscript(page, session)
  await moveSession(known(session), session.directory, target)
  expect(known(session).directory).toBe(target)
  expect(useSessionUiStore.getState().currentSessionDirectory).toBe(target)
  // The old record still names the folder it left, so the new one is put in for the lookup.
  // Comparing the first two lines leaves room for anything added after the move.
  await expect.poll(() => readTranscript(page, { ...session, directory: target }).slice(0, 2)).toEqual(before)
  await expectListsOfServer(page)
})

test('a session whose folder is gone comes back in the root of its project', async () => {
  const lost = join(server.project, 'lost')
  await mkdir(lost)
  const session = await makeSession('Stranded', { directory: lost })
  await archiveSession(session.id)
  // The folder is moved away after archiving, so the session's recorded path leads nowhere by the
  // time it is restored.
  await rename(lost, join(server.project, '..', 'away'))
  const { useProjectsStore } = await import('../projects/projects-store')
  // Restoring needs a project whose root it can fall back on; the lost folder lies below this one.
  useProjectsStore.setState({ projects: [{ id: 'p', path: server.project }] as never })
  await restoreSessions([session.id])
  await expect.poll(() => known(session).directory, { timeout: 5_000 }).toBe(server.project)
  await expectListsOfServer(page)
})

// ---- history

/** The prompts that have come back into its composer. */
function returnedTo({ id, directory }: SessionRecord): string[] {
  const identity = { runtimeKey: getRuntimeKey(), directory, sessionId: id }
  // Taking empties the store, so each call gives what came back since the last one. A prompt
  // returned twice would show up as two entries.
  return useComposerInputStore
    .getState()
    .takeHandoffs(identity)
    .map(({ text }) => text)
}

test('reverting brings the prompt back into the composer, clearing brings the messages back', async () => {
  const session = await makeSession('Revert')
  await writeFile(join(server.project, 'note.txt'), 'x')
  await send(session, 'first')
  await comeToRest(page, session)
  await send(session, 'second', [{ text: 'attached' }])
  await comeToRest(page, session)
  // Index 0 and 1 are the first turn, 2 is the attached text, 3 the prompt "second" and 4 its
  // answer.
  const ids = messageIds(session)
  expect(readTranscript(page, session).map((line) => line.split(':')[0])).toEqual(['user', 'assistant', 'synthetic', 'user', 'assistant'])

  // What was done counts, also when nobody can read it afterwards.
  const reading = vi.spyOn(opencodeClient, 'getSession').mockRejectedValue(new TypeError('fetch failed'))
  await revertToMessage(session.id, ids[3]!)
  // What was attached to the prompt goes with it.
  expect(revertOf(session)?.messageID).toBe(ids[2])
  expect(returnedTo(session)).toEqual(['second'])
  await clearSessionRevert(session.id)
  expect(revertOf(session)).toBeUndefined()
  // Until here each attempt to read the session failed, and both the revert and its clearing still
  // had to show.
  reading.mockRestore()

  const other = await makeSession('Opened meanwhile')
  setCurrentSession(session.id, session.directory)
  // Another session is opened while the revert is under way. The prompt must go to the composer of
  // the session it came from, not to the one now on screen.
  const reverting = revertToMessage(session.id, ids[3]!)
  setCurrentSession(other.id, other.directory)
  await reverting
  expect([returnedTo(other), returnedTo(session)]).toEqual([[], ['second']])
  await clearSessionRevert(session.id)
  setCurrentSession(session.id, session.directory)

  await expect(revertToMessage(session.id, 'msg_unknown')).rejects.toThrow('Cannot revert session: message msg_unknown was not found')
  vi.spyOn(opencodeClient, 'stageRevert').mockRejectedValueOnce(new Error('refused'))
  await expect(revertToMessage(session.id, ids[0]!)).rejects.toThrow('refused')
  // A refused revert leaves neither a mark on the session nor a prompt in the composer.
  expect(revertOf(session)).toBeUndefined()
  expect(returnedTo(session)).toEqual([])
})

test('what is hidden behind a prompt comes back with it, and not what is told anew with every message', async () => {
  const session = await makeSession('Conflict')
  const context: QueueContextEntry[] = [
    { kind: 'instruction', text: 'Be brief' },
    { kind: 'synthetic', text: 'diff' },
  ]
  await send(
    session,
    'Resolve the conflicts',
    context.map((entry) => ({ text: entry.text, metadata: contextMetadata(entry) })),
  )
  await comeToRest(page, session)
  // Two context messages come before the prompt, so the prompt itself is at index 2.
  await revertToMessage(session.id, messageIds(session)[2]!)
  const identity = { runtimeKey: getRuntimeKey(), directory: session.directory, sessionId: session.id }
  // The synthetic text returns as hidden, since it belongs to this prompt alone. The instruction
  // is left out: it is told again with the next message and would otherwise be there twice.
  expect(useComposerInputStore.getState().takeHandoffs(identity)).toEqual([{ text: 'Resolve the conflicts', hidden: ['diff'] }])
})

test('reverting stops a session that is at work, and waits for a prompt that has yet to arrive', async () => {
  const session = await makeSession('Busy', { model: { providerID: 'demonstration', modelID: 'steady' } })
  await send(session, 'first')
  await comeToRest(page, session)
  await server.agent.session.command({ sessionID: session.id, name: 'show', text: 'stream seconds=20 rate=50' })
  await expect.poll(() => storeOf(session).getState().session_status[session.id]?.type, { timeout: 5_000 }).toBe('busy')
  const isMissing = new OpenCodeApiError('session.revert.stage', 'There is no such message.', { tag: 'MessageNotFoundError' })
  const isBusy = new OpenCodeApiError('session.revert.stage', 'It is still at work.', { tag: 'SessionBusyError' })
  // The first attempt meets a message that is missing, the second a session still at work, and the
  // third reaches the server. Reverting must outlast both errors instead of passing them on.
  vi.spyOn(opencodeClient, 'stageRevert').mockRejectedValueOnce(isMissing).mockRejectedValueOnce(isBusy)
  await revertToMessage(session.id, messageIds(session)[0]!)
  expect(revertOf(session)?.messageID).toBe(messageIds(session)[0])
  await expect.poll(() => storeOf(session).getState().session_status[session.id]?.type).toBe('idle')
})

test('a fork keeps whole turns, and is free of what drove its parent', async () => {
  const goal = { id: 'g', objective: '', objectiveFile: true, status: 'active' }
  const session = await makeSession('Fork me', { metadata: { morvalen: { goal, btwSessionID: 'ses_side' } } })
  // The unit has 9 characters, so 200 of them make 1800, and 1799 once the last blank is trimmed.
  // The text is kept apart from the metadata, and the fork must be able to read it under its own
  // id.
  const objective = 'Ship it. '.repeat(200).trim()
  await keepObjective(session.id, session.directory, objective)
  await send(session, 'first')
  await comeToRest(page, session)
  await send(session, 'second', [{ text: 'attached' }])
  await comeToRest(page, session)
  const ids = messageIds(session)
  const read = async (fork: SessionRecord | null) => {
    // The window may not hold the fork's history yet, and a transcript can be read only once it is
    // loaded.
    await page.sync.loader.ensure({ directory: fork!.directory, sessionID: fork!.id })
    return readTranscript(page, fork!)
      .map((line) => line.split(':')[0])
      .join()
  }
  // On a busy machine the goal drives it on meanwhile.
  const both = /^user,assistant,synthetic,user,assistant(,synthetic,assistant)*$/
  // The id is that of the first prompt, yet its answer comes along: forking after a message keeps
  // the turn to its end.
  expect(await read(await forkSessionAfterMessage(session.id, ids[0]!))).toBe('user,assistant')
  expect(await read(await forkSessionAfterMessage(session.id, ids.at(-1)!))).toMatch(both)
  // Forking at a prompt leaves out that prompt and the text attached to it. The prompt goes to the
  // fork's composer, to be changed and sent there.
  const fork = await forkSessionAtMessage(session.id, ids[3]!)
  expect(await read(fork)).toBe('user,assistant')
  expect(returnedTo(fork!)).toEqual(['second'])
  // The goal comes along paused, so the fork doesn't start working by itself. The link to the side
  // conversation stays with the parent, hence the empty rest.
  const { goal: forkedGoal, ...others } = known(fork!).metadata!.morvalen as { goal: object }
  expect(forkedGoal).toMatchObject({ ...goal, status: 'paused', statusReason: 'paused in fork' })
  expect(others).toEqual({})
  expect(await readKeptObjective(fork!.id, fork!.directory)).toBe(objective)

  // The agent doesn't know it yet.
  const sending = send(session, 'third')
  const early = await forkSessionAtMessage(session.id, messageIds(session).at(-1)!)
  expect(await read(early)).toMatch(both)
  await sending
  // Else it goes on during the tests below, and is the newest session there.
  await updateSessionMetadata(session.id, null, () => ({ morvalen: { btwSessionID: 'ses_side' } }))
  await comeToRest(page, session)
  await expectListsOfServer(page)
})

test('old sessions go, those that matter stay', async () => {
  const [pinned, shown] = [await makeSession('Pinned'), await makeSession('Shown')]
  const [inWork, written, queued] = [await makeSession('In work'), await makeSession('Half written'), await makeSession('Queued')]
  const commented = await makeSession('Half commented')
  // From here on each of these sessions gets one reason to stay: open work, a begun comment, a
  // draft, a queued prompt, a pin, or being on screen.
  await setSessionWorkState(inWork.id, inWork.directory, 'open')
  const comment = { id: 'begun', source: 'file', fileLabel: 'a.ts', startLine: 1, endLine: 1, code: '', language: 'ts' } as const
  const place = openCommentsKey({ directory: commented.directory, sessionKey: commented.id })
  useOpenCommentsStore.setState({ comments: { [place]: [comment] }, texts: { begun: 'Why' } })
  registerDraftCheck(({ sessionId }) => sessionId === written.id)
  const message = { id: 'queued', content: 'commit it', text: 'commit it', createdAt: 0, sendConfig: { providerID: 'any', modelID: 'any' } }
  useMessageQueueStore.setState({ queues: { [queued.id]: { messages: [message], sendingIds: [], held: false, waitsFor: 'turn' } } })
  await setSessionPinOnServer(pinned.id, pinned.directory, true)
  // Fills the whole share of recent sessions with new ones, so that none of those above is kept
  // merely for being recent.
  for (let index = 0; index < keepRecentCount; index++) await makeSession(`Recent ${index}`)
  setCurrentSession(shown.id, shown.directory)
  useUIStore.setState({ autoDeleteAfterDays: 1, sessionRetentionAction: 'archive' })
  const today = Date.now()
  // Only the date is faked; real timers go on, and the requests to the server with them. Three
  // days ahead is well past the limit of one day.
  vi.useFakeTimers({ toFake: ['Date'], now: today + 3 * 86_400_000 })
  expect(await runSessionRetention()).toMatchObject({ skippedReason: 'disabled' })
  // A clock that was set ahead makes none of them old, and one that was set back holds nothing up.
  useUIStore.setState({ autoDeleteEnabled: true, autoDeleteLastRunAt: today - 1.5 * 86_400_000 })
  // A run that finds nothing still counts as a run, which is why the next one, at the same moment,
  // meets the cooldown.
  expect(await runSessionRetention()).toMatchObject({ skippedReason: 'no-candidates' })
  expect(await runSessionRetention()).toMatchObject({ skippedReason: 'cooldown' })
  // The last run now lies three days in the future. Taken at face value it would block further
  // runs until then.
  vi.setSystemTime(today)
  expect(await runSessionRetention()).toMatchObject({ skippedReason: 'no-candidates' })
  useUIStore.setState({ autoDeleteEnabled: false })

  vi.setSystemTime(today + 3 * 86_400_000)
  // Forcing runs although the setting is off, and takes the clock as it is: the same date that
  // gave no candidates above now makes sessions old.
  expect((await runSessionRetention({ force: true })).failedIds).toEqual([])
  vi.useRealTimers()
  // Draft check and queues are shared by the whole window, so they are emptied again for the tests
  // that follow.
  registerDraftCheck(() => false)
  useMessageQueueStore.setState({ queues: {} })
  const recent = Array.from({ length: keepRecentCount }, (_, index) => `Recent ${index}`)
  // "Fork me" has a side conversation, "Tagged" is pinned.
  expect(describeLists(page).active).toEqual([
    'Fork me',
    'Half commented',
    'Half written',
    'In work',
    'Pinned',
    'Queued',
    ...recent,
    'Shown',
    'Tagged',
  ])
})

test('a fork whose answer was lost is found, at the latest by the second press, and not made twice', async () => {
  const session = await makeSession('Forked')
  await send(session, 'first')
  await comeToRest(page, session)
  const lost = new TypeError('fetch failed')
  const { forkSession } = opencodeClient
  // The fork is really made and then its answer is lost, so the server has one more session after
  // each call while the caller sees a failure.
  const asked = vi.spyOn(opencodeClient, 'forkSession').mockImplementation(async (...input) => {
    await forkSession(...input)
    throw lost
  })
  const messageId = messageIds(session).at(-1)!
  const found = await forkSessionAfterMessage(session.id, messageId)
  expect(found?.title).toBe('Forked (fork)')

  const looked = vi.spyOn(opencodeClient, 'findFork').mockRejectedValueOnce(lost)
  // Now the search for the fork fails as well, and the error has to reach the user. The fork
  // exists, but nobody has been given it.
  await expect(forkSessionAfterMessage(session.id, messageId)).rejects.toBe(lost)
  const second = await forkSessionAfterMessage(session.id, messageId)
  // Two requests for three presses: one for the first fork, one for the second, and none for the
  // press that found it. The differing ids show that a fork already handed out isn't handed out
  // again.
  expect([asked.mock.calls.length, second?.title, second?.id === found?.id]).toEqual([2, 'Forked (fork)', false])

  looked.mockRejectedValueOnce(lost)
  // Leaves another fork behind that nobody was given. The conversation then goes on, and a later
  // fork must hold the new messages instead of being that old one.
  await expect(forkSessionAfterMessage(session.id, messageId)).rejects.toBe(lost)
  asked.mockRestore()
  looked.mockRestore()
  await send(session, 'said since')
  await comeToRest(page, session)
  const whole = await forkSessionAfterMessage(session.id, messageIds(session).at(-1)!)
  await page.sync.loader.ensure({ directory: whole!.directory, sessionID: whole!.id })
  expect(readTranscript(page, whole!).join()).toContain('said since')
})

test('a lost answer is no failure where the session is as it was meant to be', async () => {
  const session = await makeSession('Lost answers')
  const { renameSession, deleteSession: remove } = opencodeClient
  const lost = new OpenCodeApiError('any', 'status 504', { status: 504 })
  const renaming = vi.spyOn(opencodeClient, 'renameSession')
  // The server renames the session and then the answer is lost. The caller must find the title as
  // wanted and report no error.
  renaming.mockImplementationOnce((...input) => renameSession(...input).then(() => Promise.reject(lost)))
  await renameSessionAndRefresh(session.id, 'Renamed')
  expect(known(session).title).toBe('Renamed')
  // This time the request never reaches the server. The title isn't the one asked for, so the same
  // 504 is a true failure.
  renaming.mockRejectedValueOnce(lost)
  await expect(renameSessionAndRefresh(session.id, 'Again')).rejects.toBe(lost)

  const removing = vi.spyOn(opencodeClient, 'deleteSession').mockRejectedValueOnce(lost)
  // The same pair for deletion: here nothing was deleted and the result is false, while below the
  // session is gone despite the error and the result is true.
  expect(await deleteSession(session.id)).toBe(false)
  removing.mockImplementationOnce((...input) => remove(...input).then(() => Promise.reject(lost)))
  expect(await deleteSession(session.id)).toBe(true)
  renaming.mockRestore()
  removing.mockRestore()
})
