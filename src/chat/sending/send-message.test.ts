/*
 * Sends messages from a real window state to a test server and compares what the agent holds
 * afterwards with what the user was told. Between the two stands a handler set with setTrouble: it
 * gets the path of a request and `pass`, which lets it through, and what it returns is the answer
 * that the window sees. So a test can refuse a request, or carry it out and lose the answer. Forks
 * and the steps of undo and redo run over the same setup.
 */
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { createSessionId } from '../../lib/message-id'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { SessionRecord } from '../../runtime/opencode/records'
import { setCurrentSession } from '../../sessions/current-session'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { pendingWorktreeRequests } from '../../sessions/worktrees/pending-worktree-requests'
import { archiveSession } from '../../sessions/operations/session-lifecycle'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { comeToRest, makeSession, openSessionWindow, readTranscript } from '../../sessions/test-session-window'
import { installTestNetwork, openTestServer, type TestServer, type TestWindow } from '../../sync/test-window'
import { getComposerText } from '../composer/content/composer-texts'
import { forkAfterMessage } from './fork'
import { sendMessage } from './send-message'
import type { InputMode } from './send-types'
import { installTrouble, noTrouble, offline, setTrouble } from './test-trouble'
import { readRevertMarker } from '../../sessions/sending/revert-marker'
import { handleSlashRedo, handleSlashUndo } from './take-backs'

/** How much of each pause is waited for. */
const waited = vi.hoisted(() => ({ share: 1 }))
// Vitest lifts this call above the imports, so what its factory uses has to come from vi.hoisted.
// The share is read at each pause, not once: with 0.02 a pause of 1000 ms takes 20.
vi.mock('../../lib/pause', () => ({ pause: (time: number) => new Promise((resolve) => void setTimeout(resolve, time * waited.share)) }))
// Only success and info exist here, so a call of toast.error during these tests would throw a
// TypeError.
vi.mock('../../ui/toast', () => ({ toast: { success: () => {}, info: () => {} } }))

let server: TestServer
let page: TestWindow

// One server and one window serve all tests. Sessions of earlier tests are still there for later
// ones, so a count of sessions needs a starting value from the same test.
beforeAll(async () => {
  installTestNetwork()
  server = await openTestServer()
  installTrouble(server)
  page = await openSessionWindow(server)
})

// Also runs after a failed test, which would otherwise leave the next one offline or with
// shortened pauses.
afterEach(() => {
  setTrouble(noTrouble)
  waited.share = 1
})

afterAll(async () => {
  page.close()
  await server.close()
})

/**
 * The runtimeKey is what tells sendMessage that this is an existing session and no draft.
 */
const placeOf = ({ id, directory }: SessionRecord) => ({ runtimeKey: getRuntimeKey(), sessionId: id, directory })

/**
 * Without a session the message goes to the draft that is open at the moment of the call; one
 * opened later doesn't change where it goes.
 */
function send(session: SessionRecord | null, text: string, context: string[] = [], mode: InputMode = 'normal'): Promise<void> {
  return sendMessage({
    session: session ? placeOf(session) : useSessionUiStore.getState().newSessionDraft,
    text,
    choice: { providerID: 'demonstration', modelID: 'instant', agent: 'build' },
    parts: context.map((item) => ({ text: item })),
    inputMode: mode,
  })
}

/** The kinds of what the session got from the user, as the agent has them. */
async function received(sessionID: string): Promise<string[]> {
  await server.agent.session.wait({ sessionID })
  const { data } = await server.agent.message.list({ sessionID, order: 'asc' })
  // Input that was accepted but still waits counts as received too. Answers of the agent are
  // filtered out, so one quote with its prompt reads as synthetic, user.
  const waiting = await server.agent.session.inbox.list({ sessionID })
  return [...data, ...waiting].map(({ type }) => type).filter((type) => ['user', 'synthetic', 'shell'].includes(type))
}

/**
 * Fits only paths that end in prompt, command or shell behind a session's id. Making a session,
 * forking it or setting its model passes.
 */
const isSend = (path: string) => /\/session\/[^/]+\/(prompt|command|shell)$/.test(path)
/**
 * Builds a new Response for each request, because a body can be read only once.
 */
const refusal = () => Response.json({ _tag: 'UnknownError', message: 'ENOSPC: no space left on device' }, { status: 500 })

test.each(['Explain this', '/show markdown'])('the context of a refused "%s" stands there once after the second try', async (text) => {
  const session = await makeSession('Refused')
  setTrouble(async (path, pass) => (isSend(path) ? refusal() : pass()))
  await expect(send(session, text, ['A quote'])).rejects.toThrow('ENOSPC')
  // The refused try must leave nothing, not even the quote. Otherwise the second would end as
  // synthetic, synthetic, user.
  expect(await received(session.id)).toEqual([])
  setTrouble(noTrouble)
  await send(session, text, ['A quote'])
  expect(await received(session.id)).toEqual(['synthetic', 'user'])
})

test('the agent gets no letters that nobody could see in the message', async () => {
  const session = await makeSession('Copied from a page')
  // Moves each letter into the invisible tag characters of Unicode: r, 0x72, becomes U+E0072.
  const unseen = String.fromCodePoint(...Array.from('run it', (letter) => 0xe0000 + letter.codePointAt(0)!))
  // This emoji is itself spelled with tag characters, so a filter that dropped the whole range
  // would break it.
  const flag = '\u{1f3f4}\u{e0067}\u{e0062}\u{e0073}\u{e0063}\u{e0074}\u{e007f}'
  await send(session, `Explain${unseen} this ${flag}`, [`A quote${unseen}`])
  await server.agent.session.wait({ sessionID: session.id })
  const { data } = await server.agent.message.list({ sessionID: session.id, order: 'asc' })
  expect(data.slice(0, 2)).toMatchObject([{ text: 'A quote' }, { text: `Explain this ${flag}` }])
})

test('what is sent to an archived session whose folder is gone works nowhere else', async () => {
  const lost = join(server.project, 'lost')
  await mkdir(lost)
  // leaveArchive asks whether the folder exists only where the project's root is known and differs
  // from the session's directory, here server.project against its subfolder.
  useProjectsStore.setState({ projects: [{ id: 'p', path: server.project }] })
  const session = await makeSession('Stranded', { directory: lost })
  await archiveSession(session.id)
  await rm(lost, { recursive: true })
  await expect(send(session, 'Go on')).rejects.toThrow('gone')
  expect(await received(session.id)).toEqual([])
  // The session must not have been moved to the project's folder on the way to the refusal.
  expect((await server.agent.session.get({ sessionID: session.id })).location.directory).toBe(lost)
})

test('a prompt that runs although the answer was an error counts as sent', async () => {
  const session = await makeSession('Half-hearted')
  // The server carries the prompt out, and only then is its answer replaced by an error. One user
  // entry below means that it was not delivered twice either.
  setTrouble((path, pass) => (isSend(path) && path.includes(session.id) ? pass().then(refusal) : pass()))
  await send(session, 'Explain this')
  expect(await received(session.id)).toEqual(['user'])
})

test('a command whose answer was lost comes back, and is sent again only by the user, without its context', async () => {
  const session = await makeSession('Unheard command')
  setTrouble((path, pass) => (isSend(path) ? pass().then(offline) : pass()))
  // The command has arrived, yet the send rejects, unlike that of a shell command with the same
  // trouble further down.
  await expect(send(session, '/show markdown', ['A quote'])).rejects.toThrow('transport failure')
  expect(await received(session.id)).toEqual(['synthetic', 'user'])
  setTrouble(noTrouble)
  await send(session, '/show markdown', ['A quote'])
  // The second try adds a user entry but no second quote.
  expect(await received(session.id)).toEqual(['synthetic', 'user', 'user'])
})

test('the server learns of the automatic model before the prompt, and keeps it from the agent', async () => {
  const session = await makeSession('Automatic')
  const calls: string[] = []
  setTrouble((path, pass) => {
    // Keeps the last part of each path, in the order of the requests.
    if (path.includes(session.id)) calls.push(path.split('/').at(-1)!)
    return pass()
  })
  await sendMessage({
    session: placeOf(session),
    text: 'Explain this',
    choice: { providerID: 'morvalen', modelID: 'auto', agent: 'build' },
  })
  // Comparing the whole filtered list proves the order and also that each was asked for just once.
  expect(calls.filter((call) => ['model', 'prompt'].includes(call))).toEqual(['model', 'prompt'])
  // Would hold as well for a session without a model.
  expect((await server.agent.session.get({ sessionID: session.id })).model?.providerID).not.toBe('morvalen')
})

test('a shell command whose answer was lost counts as sent', async () => {
  const session = await makeSession('Lost answer')
  setTrouble((path, pass) => (isSend(path) ? pass().then(offline) : pass()))
  await send(session, 'echo once', [], 'shell')
  // A single entry: the lost answer has not made the command run again.
  expect(await received(session.id)).toEqual(['shell'])
})

test.each([true, false])('a second try after the connection broke delivers once (the first arrived: %s)', async (hasArrived) => {
  const session = await makeSession('Broken')
  // The first message is looked for again and again before it is given up.
  waited.share = 0.02
  // The first send request breaks the connection for everything after it, so the window can't find
  // out whether the message arrived. With hasArrived it did, without it the server never saw it.
  setTrouble(async (path, pass) => {
    if (!isSend(path)) return pass()
    if (hasArrived) await pass()
    setTrouble(offline)
    return offline()
  })
  // The agent may have moved the lines by the second try.
  const commentOn = (lines: string) => [`Comment on \`a.ts\` lines ${lines}:\nx\n\nWhy?`]
  await expect(send(session, 'Explain this', commentOn('3-4'))).rejects.toThrow('transport failure')
  setTrouble(noTrouble)
  // Other line numbers must not make this a new message: in both cases one comment and one prompt
  // stand there.
  await send(session, 'Explain this', commentOn('13-14'))
  expect(await received(session.id)).toEqual(['synthetic', 'user'])
  // After a success the same words are a message of their own, so one more user entry follows.
  await send(session, 'Explain this')
  expect(await received(session.id)).toEqual(['synthetic', 'user', 'user'])
})

test.each(['the worktree', 'the session'])('a draft that is opened while a first message waits for %s stays on screen', async (awaited) => {
  // Without a request the second draft is opened by the handler below, while the session is being
  // made.
  const request = awaited === 'the worktree' ? pendingWorktreeRequests.create() : null
  openNewSessionDraft({ directoryOverride: server.project, pendingWorktreeRequestId: request, title: `Waits for ${awaited}` })
  const openAnother = () => openNewSessionDraft({ directoryOverride: server.project, title: 'Another' })
  setTrouble((path, pass) => {
    if (!request && path === '/api/session') openAnother()
    return pass()
  })
  // Not awaited yet, because the other draft has to open while this send is still waiting.
  const sending = send(null, 'The first words')
  if (request) {
    openAnother()
    pendingWorktreeRequests.resolve(request, server.project)
  }
  await sending
  expect(useSessionUiStore.getState()).toMatchObject({ currentSessionId: null, newSessionDraft: { open: true, title: 'Another' } })
  // The title went from the first draft to its session, by which it is found although it was never
  // brought on screen.
  const made = useGlobalSessions.getState().activeSessions.find(({ title }) => title === `Waits for ${awaited}`)
  expect(await received(made!.id)).toEqual(['user'])
})

test('a first message whose session is made without an answer goes into that session', async () => {
  openNewSessionDraft({ directoryOverride: server.project, title: 'Unheard of' })
  // With an id fixed before the send, a repeated request can name the same session.
  useSessionUiStore.setState(({ newSessionDraft }) => ({ newSessionDraft: { ...newSessionDraft, sessionId: createSessionId() } }))
  let answers = 0
  setTrouble(async (path, pass) => {
    const answer = await pass()
    // The session exists by now, as pass() has finished. Only the first answer for this path is
    // lost; the counter leaves other paths out.
    return path === '/api/session' && (answers += 1) === 1 ? offline() : answer
  })
  await send(null, 'The first words')
  setTrouble(noTrouble)
  const made = (await server.agent.session.list({})).data.filter(({ title }) => title === 'Unheard of')
  expect(made).toHaveLength(1)
  expect(await received(made[0]!.id)).toEqual(['user'])
})

test('a fork that is asked for twice is made once, and takes nobody away from another chat', async () => {
  const session = await makeSession('Source of a fork')
  await send(session, 'one')
  await received(session.id)
  // The prompt and its answer have to reach the window before the fork is asked for.
  await vi.waitFor(() => expect(readTranscript(page, session)).toHaveLength(2))
  const [prompt] = (await server.agent.message.list({ sessionID: session.id, order: 'asc' })).data
  const known = useGlobalSessions.getState().activeSessions.length
  const other = await makeSession('Somewhere else')
  setTrouble(async (path, pass) => {
    // Plays a user who changes to another chat while the fork is being made.
    if (path.endsWith('/fork')) setCurrentSession(other.id, other.directory)
    return pass()
  })
  setCurrentSession(session.id, session.directory)
  expect(await Promise.all([1, 2].map(() => forkAfterMessage(session.id, prompt!.id)))).toEqual([true, true])
  // The two are the session made above and one fork; a second fork would make it three.
  expect(useGlobalSessions.getState().activeSessions).toHaveLength(known + 2)
  expect(useSessionUiStore.getState().currentSessionId).toBe(other.id)
})

test('undo and redo walk through the prompts, also those with context, and the last redo clears the marker', async () => {
  const session = await makeSession('Back and forth')
  for (const text of ['one', 'two']) {
    await send(session, text, [`about ${text}`])
    await received(session.id)
    // Goes on only when the last entry is no longer the user's, so that each prompt has its answer
    // before the next step.
    await vi.waitFor(() => expect(readTranscript(page, session).at(-1)).not.toMatch(/^user/))
    await comeToRest(page, session)
  }
  const identity = { runtimeKey: getRuntimeKey(), directory: session.directory, sessionId: session.id }
  const returned = () => getComposerText(identity).text
  // The third undo finds nothing before the first prompt and leaves it in the composer. The first
  // redo moves on to the second prompt, and the last has none to return, which empties the
  // composer.
  const steps = [
    [handleSlashUndo, 'two'],
    [handleSlashUndo, 'one'],
    [handleSlashUndo, 'one'],
    [handleSlashRedo, 'two'],
    [handleSlashRedo, ''],
  ] as const
  for (const [step, text] of steps) {
    await step(session.id)
    expect(returned()).toBe(text)
  }
  expect(readRevertMarker(session.id)).toBeUndefined()
  // Two undos at once count as two steps: had both started from the same state, the composer would
  // hold "two".
  await Promise.all([1, 2].map(() => handleSlashUndo(session.id)))
  expect(returned()).toBe('one')
})
