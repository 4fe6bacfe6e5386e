/*
 * Drives `submitComposer` and `queueComposerMessage` against a test server and checks where each
 * message ends up: with the agent, in the queue or back in the composer. Each test gets a new
 * session whose agent is busy with a long streamed answer, so queued messages stay queued unless a
 * test sends them. `setTrouble` steps between window and server to delay, refuse or lose answers
 * by path, `enter` writes and submits, and `whereabouts` gathers the result. The server, the page
 * and the stores are shared, so trouble is lifted after each test, and spies on toasts may need
 * clearing first.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { invalidateCommandsCache, useCommandsStore } from '../../../config/catalogues/commands-store'
import { useConfigStore } from '../../../config/config-store'
import type { MorvalenMetadata } from '../../../contract/sessions'
import { getRuntimeKey } from '../../../runtime/endpoint'
import { askServerId } from '../../../runtime/server-identity'
import { opencodeClient } from '../../../runtime/opencode/client'
import type { SessionRecord } from '../../../runtime/opencode/records'
import { popToInput } from '../../../sessions/queue/message-queue'
import { refreshQueues } from '../../../sessions/queue/message-queue-copy'
import { offerReturnedMessages } from '../../../sessions/queue/message-queue-returns'
import { getQueueForTarget, getSendableQueue } from '../../../sessions/queue/message-queue-store'
import { forkSessionAtMessage, refreshSessionMessages } from '../../../sessions/sending/revert-and-fork'
import { enterComposerCommand } from '../../../shell/chat/composer-commands'
import { enterSendCheck } from '../../../shell/chat/send-checks'
import { openChildStore } from '../../../sessions/lists/child-store-sessions'
import { makeSession, openSessionWindow } from '../../../sessions/test-session-window'
import { useSessionStatusStore } from '../../../sync/activity/session-status-store'
import { installTestNetwork, openTestServer, type TestServer, type TestWindow } from '../../../sync/test-window'
import { findSession } from '../../../sync/session-family'
import { toast } from '../../../ui/toast'
import { recoverMessages } from '../../outbox/post-message'
import { reportLateArrivals } from '../../sending/failed-sends'
import { installTrouble, noTrouble, offline, setTrouble } from '../../sending/test-trouble'
import { revertSessionToMessage } from '../../sending/undo-redo'
import type { Composer } from '../composer-types'
import { sessionContentPlace } from '../../../sessions/drafts/content-place'
import { changeComposerText, getComposerText } from '../content/composer-texts'
import { queueComposerMessage, submitComposer } from './submit-composer'

/**
 * Hoisted because `vi.mock` factories run before the ordinary constants of this module exist.
 */
const stored = vi.hoisted(() => new Map<string, string>())
/**
 * Agrees to take back unless a test makes it refuse once.
 */
const mayTakeBack = vi.hoisted(() => vi.fn(async () => true))

// Only `info` is a spy, since the tests read its calls; the other two are silent.
vi.mock('../../../ui/toast', () => ({ toast: { error: () => {}, info: vi.fn(), warning: () => {} } }))
vi.mock('../../../ui/say', () => ({ say: () => {} }))
vi.mock('../../sending/ask-beside-later-changes', () => ({ askBesideLaterChanges: mayTakeBack }))
// A prompt without an answer is asked after as often as ever, but without the seconds in between.
vi.mock('../../../lib/pause', () => ({ pause: () => new Promise((resolve) => setImmediate(resolve)) }))
// Keeps the browser's storage in a map, so that a test can copy the notes of one page and present
// them to the next.
vi.mock('../../../runtime/browser-storage', () => ({
  readText: (key: string) => stored.get(key) ?? null,
  readJson: (key: string): unknown => (stored.has(key) ? JSON.parse(stored.get(key)!) : undefined),
  writeText: (key: string, text: string) => Boolean(stored.set(key, text)),
  removeText: (key: string) => void stored.delete(key),
  storedKeys: (prefix: string) => [...stored.keys()].filter((key) => key.startsWith(prefix)),
  onTextWritten() {},
}))
// Single waits may last 10 seconds, and some tests have several of them.
vi.setConfig({ testTimeout: 40_000 })

let server: TestServer
let page: TestWindow
let session: SessionRecord
let composer: Composer

beforeAll(async () => {
  installTestNetwork()
  // Failed sends are logged with `console.error`, and many tests here provoke them.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  server = await openTestServer()
  installTrouble(server)
  page = await openSessionWindow(server)
  useConfigStore.setState({ providersLoaded: true, agentsLoaded: true })
})

beforeEach(async () => {
  // The instant model would be done at once, and the server would deliver what the tests queue.
  session = await makeSession('At work', { model: { providerID: 'demonstration', modelID: 'steady' } })
  // The answer is asked for 120 seconds, three times the 40 a test may take, so the agent does not
  // come to rest by itself.
  await server.agent.session.command({ sessionID: session.id, name: 'show', text: 'stream seconds=120 rate=1' })
  const identity = { runtimeKey: getRuntimeKey(), directory: session.directory, sessionId: session.id }
  const place = { ...identity, ...sessionContentPlace(identity) }
  composer = {
    target: {
      ...place,
      mentionDirectory: session.directory,
      draftId: null,
      queueTarget: identity,
      side: null,
      isPinned: false,
      isPromotedSide: false,
    },
    editor: { current: null },
    // Differs from the session's own model, `steady`, so a test can see whose choice went along.
    readChoice: () => ({ providerID: 'demonstration', modelID: 'instant' }),
    offerToReadback: () => false,
    onSent() {},
    openTimeline() {},
  }
})

afterEach(() => setTrouble(noTrouble))

afterAll(async () => {
  page.close()
  await server.close()
})

const loadCommands = () => useCommandsStore.getState().loadCommands(session.directory)
const written = () => getComposerText(composer.target.identity).text
/**
 * Reads the window's copy of the queue without asking the server; `whereabouts` refreshes it
 * first.
 */
const shownQueue = () => getQueueForTarget(composer.target.queueTarget).map(({ content }) => content)
const roads = { send: submitComposer, queue: queueComposerMessage }

/**
 * Without `text`, what is in the composer goes out as it stands, which is how the tests try again.
 * An empty string sends only what is queued.
 */
function enter(road: keyof typeof roads, text = written()): Promise<void> {
  changeComposerText(composer.target.identity, { text })
  return roads[road](composer)
}

/** What the agent has got, and what the server still keeps for it. */
async function whereabouts() {
  const sessionID = session.id
  // The inbox is read before the transcript: a message that moves over in between shows up in both
  // and is counted once by its id. In the other order it could be missed.
  const waiting = await server.agent.session.inbox.list({ sessionID })
  const { data } = await server.agent.message.list({ sessionID, order: 'asc' })
  // Messages that a command made are left out, among them the `show` of `beforeEach`; hence `sent`
  // can be empty.
  const read = data.flatMap((message) => (message.type === 'user' && !message.metadata?.command ? message : []))
  const unread = waiting.flatMap((item) => (item.type === 'user' && !read.some(({ id }) => id === item.id) ? item.payload : []))
  // Returned messages are offered first, so that the refreshed queue and the composer already
  // include them.
  await offerReturnedMessages()
  await refreshQueues()
  return { sent: [...read, ...unread].map(({ text }) => text), queued: shownQueue(), written: written() }
}

/** The connection breaks during this call, and stays away until `action` has failed. */
async function breakDuring(call: RegExp, hasArrived: boolean, action: () => Promise<void>): Promise<void> {
  // With `hasArrived` the server carries the request out and only its answer is lost; without it,
  // the server never hears of it. From that call on, all requests fail.
  setTrouble(async (path, pass) => {
    if (!call.test(path)) return pass()
    if (hasArrived) await pass()
    setTrouble(offline)
    return offline()
  })
  await action()
  setTrouble(noTrouble)
  // Only now can the server be reached again to settle where returned messages belong.
  await offerReturnedMessages()
}

// Both messages arrive as one prompt, but the window does not learn of it. If the second try were
// not recognised, `sent` would have a second entry.
test('queued messages in a send that arrives without an answer go out once', async () => {
  await enter('queue', 'first')
  await breakDuring(/\/prompt$/, true, () => enter('send', 'second'))
  // The queued part is not written into the composer; only the composer's own words come back.
  expect(written()).toBe('second')
  await enter('send')
  await vi.waitFor(async () => expect(await whereabouts()).toEqual({ sent: ['first\n\nsecond'], queued: [], written: '' }), 10_000)
})

test('a message that waits while its server is away is not carried out by the next one at its address', async () => {
  // The window must know the true identity first, or `another` would not stand out as a change.
  await askServerId()
  useConfigStore.setState({ isConnected: false })
  // Only the health check is answered by another server; other calls still reach the real one, so
  // a prompt sent by mistake would show up in `sent`.
  setTrouble(async (path, pass) => (path === '/health' ? Response.json({ serverId: 'another' }) : pass()))
  await enter('send', 'remove the old ones')
  expect(await whereabouts()).toEqual({ sent: [], queued: [], written: 'remove the old ones' })
  setTrouble(noTrouble)
  // The window has to ask again, as it last heard the id of the other server.
  await askServerId()
  await enter('send')
  expect(await whereabouts()).toMatchObject({ sent: ['remove the old ones'], written: '' })
})

test('a command that waits takes no other message for its words, and none goes out in its place', async () => {
  await loadCommands()
  await enter('queue', '/review the tests')
  await enter('queue', 'then rest')
  // Queued messages usually join a send, but a queued command would take the new words for its
  // own. So this one goes out alone and both stay queued.
  await enter('send', 'right now')
  expect(await whereabouts()).toEqual({ sent: ['right now'], queued: ['/review the tests', 'then rest'], written: '' })
  // With nothing written, the queue is sent: the command goes by itself, and the message behind it
  // stays.
  await enter('send', '')
  // `[^]*` also matches line breaks, so the template may have several lines before the words at
  // its end.
  const command = expect.stringMatching(/^Review [^]*\n\nthe tests$/)
  expect(await whereabouts()).toEqual({ sent: ['right now', command], queued: ['then rest'], written: '' })
})

test("a user's own command goes out and not the prompt of its name, though the window did not know of it", async () => {
  const { createCommand, deleteCommand } = useCommandsStore.getState()
  await createCommand({ name: 'debug', template: 'Find the leak in $1', scope: 'project' }, session.directory)
  // Both the store and its cache are emptied, so the window has to ask the server before it can
  // know the command.
  useCommandsStore.setState({ commandsByDirectory: {} })
  invalidateCommandsCache(session.directory)
  // Read anew at each `readChoice` call. A choice read only after the commands had loaded would
  // therefore give `swift`.
  let modelID = 'instant'
  composer = { ...composer, readChoice: () => ({ providerID: 'demonstration', modelID }) }
  const sending = enter('send', '/debug pumps')
  // While OpenCode is asked for its commands, the window goes on to a chat with another model.
  modelID = 'swift'
  await sending
  await vi.waitFor(async () => expect((await whereabouts()).sent).toEqual(['Find the leak in pumps']), 10_000)
  // Shows that the choice was read when the user sent, not when the commands came in.
  expect((await server.agent.session.get({ sessionID: session.id })).model).toMatchObject({ id: 'instant' })
  // Without the user's command, the same words fall to the prompt of that name; what the user
  // typed behind it stays visible.
  await deleteCommand('debug', session.directory)
  await enter('send', '/debug pumps')
  await vi.waitFor(async () => expect((await whereabouts()).sent.at(-1)).toMatch(/pumps$/), 10_000)
})

test('what is sent before the window shows the choice of its session goes with that choice', async ({ onTestFinished }) => {
  // The outer `session` is replaced as well, because `whereabouts` looks there.
  const sessionID = (session = await makeSession('Plans', { model: { providerID: 'demonstration', modelID: 'swift' } })).id
  await server.agent.session.switchAgent({ sessionID, agent: 'plan' })
  // The window's own record must show the agent before the send, since the choice is to come from
  // it.
  await vi.waitFor(() => expect(findSession(sessionID)).toMatchObject({ agent: 'plan' }))
  const identity = { ...composer.target.identity, sessionId: sessionID }
  const target = { ...composer.target, ...sessionContentPlace(identity), sessionId: sessionID, queueTarget: identity }
  // The composer offers a choice that differs in both model and agent, so a wrong source is
  // visible in either.
  composer = { ...composer, target, readChoice: () => ({ providerID: 'demonstration', modelID: 'instant', agent: 'build' }) }
  // Stands for a window that has yet to load its agents. The store outlives the test, so the flag
  // is set back afterwards.
  useConfigStore.setState({ agentsLoaded: false })
  onTestFinished(() => void useConfigStore.setState({ agentsLoaded: true }))
  await enter('send', 'look around')
  expect((await whereabouts()).sent).toEqual(['look around'])
  expect(await server.agent.session.get({ sessionID })).toMatchObject({ agent: 'plan', model: { id: 'swift' } })
})

test('a command of another room waits for those of OpenCode, and gives its words back when it comes to nothing', async ({
  onTestFinished,
}) => {
  // An outcome of false makes `runAction` give the words back.
  const run = vi.fn(async () => false)
  // `review` is also a command of OpenCode, `lamp` is not. Both yield, so the first must lose to
  // its namesake and the second must run.
  for (const name of ['review', 'lamp'])
    onTestFinished(enterComposerCommand({ name, descriptionKey: { text: '' }, takesWords: true, yields: true, run }))
  useCommandsStore.setState({ commandsByDirectory: {} })
  invalidateCommandsCache(session.directory)
  await enter('send', '/review the tests')
  // `run` was not called and the composer is empty: OpenCode's command has taken the words.
  expect([run.mock.calls, written()]).toEqual([[], ''])
  await enter('send', '/lamp is it broken?')
  expect([run.mock.calls, written()]).toEqual([
    [[{ sessionId: session.id, directory: session.directory }, 'is it broken?']],
    '/lamp is it broken?',
  ])
  // Some also have something to do before the first message.
  const draft = { ...composer, target: { ...composer.target, sessionId: null, draftId: 1 } }
  // The draft shares the identity of the composer, so `/lamp is it broken?` is still written
  // there. Without `worksInDraft` the command is not run, and the count stays at one.
  await submitComposer(draft)
  expect(run).toHaveBeenCalledTimes(1)
  // The same name is entered again, now with `worksInDraft`, and `run` gets a null session id.
  onTestFinished(
    enterComposerCommand({ name: 'lamp', descriptionKey: { text: '' }, worksInDraft: true, takesWords: true, yields: true, run }),
  )
  await submitComposer(draft)
  expect(run).toHaveBeenLastCalledWith({ sessionId: null, directory: session.directory }, 'is it broken?')
})

test('where nobody may be written to, the words behind a fork stay, too', async ({ onTestFinished }) => {
  // A check that returns true stops the send.
  onTestFinished(enterSendCheck(() => true))
  // The spy lets calls through, so the empty list shows that no fork was requested, not that it
  // was swallowed.
  const fork = vi.spyOn(opencodeClient, 'forkSession')
  await enter('send', '/fork do this')
  expect([written(), fork.mock.calls]).toEqual(['/fork do this', []])
})

test('a message for an agent at work waits for its turn, also when the window does not know yet that it works', async () => {
  // Both places where the window keeps the status are emptied, while the agent goes on working at
  // the server.
  openChildStore(session.directory)!.setState({ session_status: {}, sessionStatusInvalidated: { [session.id]: true } })
  useSessionStatusStore.setState({ statusById: new Map(), observedById: new Map() })
  await enter('send', 'then bake')
  expect(await whereabouts()).toEqual({ sent: [], queued: ['then bake'], written: '' })
})

test.each([true, false])('queued messages go out once when the page closed during their send (it arrived: %s)', async (hasArrived) => {
  await enter('queue', 'first')
  let notes: [string, string][] = []
  setTrouble(async (path, pass) => {
    if (!path.endsWith('/prompt')) return pass()
    // The notes are copied while the prompt is under way, for that is the moment at which the page
    // is to close. Later they could have been cleared.
    notes = [...stored].filter(([key]) => key.startsWith('morvalen.unsent.'))
    // In the second case the prompt is answered without being passed on, so the server has nothing
    // of it.
    return hasArrived ? pass() : Response.json({ data: {} })
  })
  await enter('send', 'second')

  // The next page finds what this one had written down, and no server.
  for (const [key, note] of notes) stored.set(`${key}.left`, note)
  setTrouble(offline)
  await recoverMessages()
  // Without a server nobody can tell whether the message arrived, so each part is shown where it
  // came from: `second` in the composer, `first` in the queue.
  await vi.waitFor(() => expect([written(), shownQueue()]).toEqual(['second', ['first']]))
  setTrouble(noTrouble)
  await offerReturnedMessages()
  await enter('send')
  // Both cases must end alike: one prompt with both texts, whether the first attempt had arrived
  // or not.
  await vi.waitFor(async () => expect(await whereabouts()).toEqual({ sent: ['first\n\nsecond'], queued: [], written: '' }), 10_000)
})

test.each([true, false])('queued messages are in their queue once after a take without an answer (it arrived: %s)', async (hasArrived) => {
  await enter('queue', 'first')
  await enter('queue', 'second')
  // The take fails before anything is sent, so `third` comes back to the composer and no prompt is
  // made.
  await breakDuring(/\/take$/, hasArrived, () => enter('send', 'third'))
  expect(await whereabouts()).toEqual({ sent: [], queued: ['first', 'second'], written: 'third' })
  // It is not enough that they are shown: both must also be free to be sent again.
  expect(getSendableQueue(composer.target.queueTarget)).toHaveLength(2)
})

test('a message that is taken for editing returns to its queue when the page crashes, and no sooner', async ({ onTestFinished }) => {
  await enter('queue', 'first')
  const held: { name: string }[] = []
  // Stands in for the Web Locks of the browser. A lock stays in `held` even when its holder is
  // done, so only the test decides when it is gone.
  const locks = {
    query: async () => ({ held }),
    request: (name: string, _: LockOptions, hold: (lock: { name: string }) => Promise<void>) => (held.push({ name }), hold({ name })),
  }
  const { navigator } = globalThis
  vi.stubGlobal('navigator', { locks })
  onTestFinished(() => void vi.stubGlobal('navigator', navigator))
  // The server carries out the take, but the answer never comes, as for a page that dies in
  // between. That is why `popToInput` is not awaited.
  setTrouble((path, pass) => (path.endsWith('/take') ? pass().then(() => new Promise(() => {})) : pass()))
  const queue = composer.target.queueTarget!
  void popToInput(queue, getQueueForTarget(queue)[0]!.id)
  // As long as the lock is held, the message counts as being edited and must not reappear.
  await vi.waitFor(async () => expect((await whereabouts()).queued).toEqual([]), 10_000)
  // All that others notice of a crash.
  held.length = 0
  expect((await whereabouts()).queued).toEqual(['first'])
})

test.each([
  [true, 'same', { sent: ['same'] }, [/no need to send/, /not sent again/]],
  [true, 'edited', { sent: ['same', 'edited'] }, [/no need to send/]],
  [false, 'edited', { sent: ['same', 'edited'] }, [/follows it/]],
])('the user learns that an unconfirmed message arrived (before the next send: %s, which is %s)', async (isEarly, text, result, told) => {
  await breakDuring(/\/prompt$/, true, () => enter('send', 'same'))
  // The spy is shared with earlier tests, and the failed send may have spoken, too.
  vi.mocked(toast.info).mockClear()
  // Two reports at once must lead to a single notice; the first two rows expect `no need to send`
  // once.
  if (isEarly) await Promise.all([1, 2].map(() => reportLateArrivals(composer.target.queueTarget!)))
  await enter('send', text)
  expect(await whereabouts()).toMatchObject(result)
  // The list must match in length and order, so an extra notice fails the test as well.
  expect(vi.mocked(toast.info).mock.calls.map(([title]) => title)).toEqual(told.map((words) => expect.stringMatching(words)))
})

test.each([true, false])('a message that was queued without an answer is there once after a second try (it arrived: %s)', async (has) => {
  // The break hits the request that stores the message in the queue, not a prompt.
  await breakDuring(/\/items$/, has, () => enter('queue', 'once'))
  expect(written()).toBe('once')
  // The same text is queued again. In the case where it had arrived, a plain second insert would
  // leave two entries.
  await enter('queue')
  expect(await whereabouts()).toEqual({ sent: [], queued: ['once'], written: '' })
})

test.each([
  ['send', 'send', { sent: ['slow', 'quick'], queued: [] }],
  ['send', 'queue', { sent: ['slow'], queued: ['quick'] }],
  ['queue', 'send', { sent: ['slow\n\nquick'], queued: [] }],
] as const)('behind a slow "%s" a quick "%s" waits, in sight', async (slowRoad, quickRoad, expected) => {
  // Each upload that starts leaves its release here, so the length tells how many are under way.
  const uploads: (() => void)[] = []
  setTrouble((path, pass) => {
    const isUpload = /\/(prompt|items)$/.test(path)
    return isUpload ? new Promise<void>((resolve) => uploads.push(resolve)).then(pass) : pass()
  })
  const slow = enter(slowRoad, 'slow')
  await vi.waitFor(() => expect(uploads).toHaveLength(1))
  const quick = enter(quickRoad, 'quick')
  // The quick message is shown as queued while it waits, although nothing of it has gone to the
  // server, as the next line checks.
  expect((await whereabouts()).queued.at(-1)).toBe('quick')
  expect(uploads).toHaveLength(1)
  // Lifted before the first upload is let go, so the request of the quick message is not held in
  // turn.
  setTrouble(noTrouble)
  uploads[0]!()
  await Promise.all([slow, quick])
  expect(await whereabouts()).toMatchObject(expected)
})

test.each(['send', 'queue'] as const)('what was written behind a message that is refused comes back with it ("%s")', async (road) => {
  let refuse!: () => void
  // One promise for the answer, so the first prompt hangs until `refuse` is called and then fails
  // with status 400.
  const refusal = new Promise<void>((resolve) => (refuse = resolve)).then(() => Response.json({ message: 'No' }, { status: 400 }))
  setTrouble((path, pass) => (path.endsWith('/prompt') ? refusal : pass()))
  const sending = [enter('send', 'write the migration'), enter(road, 'then run it')]
  await vi.waitFor(async () => expect((await whereabouts()).queued).toEqual(['then run it']))
  refuse()
  await Promise.all(sending)
  // The later message depends on the refused one, so it is not sent alone. Both texts come back in
  // their order with an empty line between them, and the queue is empty.
  expect(await whereabouts()).toEqual({ sent: [], queued: [], written: 'write the migration\n\nthen run it' })
})

test('a message waits for what is taken back before it', async () => {
  const calls: string[] = []
  setTrouble(async (path, pass) => {
    // Noted when the request begins, whereas `taken back` is noted after its answer. The expected
    // order thus proves that the prompt did not even start before the revert was done.
    if (path.endsWith('/prompt')) calls.push('sent')
    const answer = await pass()
    if (path.endsWith('/revert/stage')) calls.push('taken back')
    return answer
  })
  const {
    data: [first],
  } = await server.agent.message.list({ sessionID: session.id, order: 'asc' })
  await Promise.all([revertSessionToMessage(session.id, first!.id), enter('send', 'Another way')])
  expect(calls).toEqual(['taken back', 'sent'])
})

test('a message that is on its way is taken back with those before it, and can be restored like them', async () => {
  const sessionID = session.id
  const {
    data: [first],
  } = await server.agent.message.list({ sessionID, order: 'asc' })
  let arrive!: () => void
  const arrival = new Promise<void>((resolve) => (arrive = resolve))
  // Resolves once the prompt has left the window; `arrive` then decides when it reaches the
  // server.
  const leaves = new Promise<void>((resolve) => {
    setTrouble((path, pass) => {
      if (!path.endsWith('/prompt')) return pass()
      resolve()
      return arrival.then(pass)
    })
  })
  const sending = enter('send', 'On its way')
  await leaves
  const takingBack = revertSessionToMessage(sessionID, first!.id)
  // Gives the revert half a second to run ahead of the message. If it waits for the message, as it
  // should be free to do, the test goes on instead of hanging.
  await Promise.race([takingBack, wait(500)])
  arrive()
  await Promise.all([sending, takingBack])
  expect((await server.agent.session.get({ sessionID })).revert).toMatchObject({ messageID: first!.id })
  // The message must have reached the server to be restorable, so it still appears among the
  // user's messages, while the marker stands at the first one.
  expect(await whereabouts()).toMatchObject({ sent: ['On its way'] })
})

test('what another window has taken back unread never reaches the agent, although this one has yet to read the session', async () => {
  const sessionID = session.id
  const {
    data: [first],
  } = await server.agent.message.list({ sessionID, order: 'asc' })
  // These three calls go straight to the server, past the composer, as those of another window
  // would.
  await server.agent.session.prompt({ sessionID, text: 'Taken back' })
  await server.agent.session.interrupt({ sessionID })
  await server.agent.session.revert.stage({ sessionID, messageID: first!.id })
  await vi.waitFor(() => expect(findSession(sessionID)?.revert).toBeDefined())
  // The window knows of the revert but has no messages, so it cannot tell from its own copy which
  // prompts were taken back.
  openChildStore(session.directory)!.setState(({ message }) => ({ message: { ...message, [sessionID]: [] } }))
  await enter('send', 'Another way')
  expect(await whereabouts()).toMatchObject({ sent: ['Another way'] })
})

test('a prompt that the agent has yet to read can be forked, too', async () => {
  // The agent is busy, so this prompt is still unread when it is forked.
  const { id } = await server.agent.session.prompt({ sessionID: session.id, text: 'Rather elsewhere' })
  await refreshSessionMessages(session.id)
  expect(await forkSessionAtMessage(session.id, id)).toMatchObject({ directory: session.directory })
})

test('what was written behind an undo that the user calls off does not go out', async () => {
  const {
    data: [first],
  } = await server.agent.message.list({ sessionID: session.id, order: 'asc' })
  // The user declines just this once; later calls agree again.
  mayTakeBack.mockResolvedValueOnce(false)
  await Promise.all([revertSessionToMessage(session.id, first!.id), enter('send', 'Another way')])
  // The message was written on the assumption that the undo would happen, so it returns to the
  // composer instead of going out.
  expect(await whereabouts()).toMatchObject({ sent: [], written: 'Another way' })
})

test('before there is a session, an undo says that there is nothing, and goes to nobody', async () => {
  // Turns the target into that of a draft. It is built anew before each test, so nothing needs to
  // be put back.
  Object.assign(composer.target, { sessionId: null, draftId: 1, queueTarget: null })
  vi.mocked(toast.info).mockClear()
  await enter('send', '/undo')
  expect(toast.info).toHaveBeenCalledWith(expect.stringContaining('nothing for /undo yet'))
  // `runAction` returns before it clears the text.
  expect(written()).toBe('/undo')
})

test('what is to be summed up while the agent works says that it waits', async () => {
  // `compactSession` tells of the wait only if the window's status shows work when the command
  // starts, so that must be known first.
  await expect.poll(() => useSessionStatusStore.getState().activeSessionIds.has(session.id)).toBe(true)
  await enter('send', '/compact')
  expect(toast.info).toHaveBeenLastCalledWith(expect.stringContaining('finished its current step'))
  // The compaction lies in the inbox as the only entry, which confirms that it has not begun.
  expect(await server.agent.session.inbox.list({ sessionID: session.id })).toMatchObject([{ type: 'compaction' }])
})

test('what was written behind an undo that fails without a network does not go out later', async () => {
  // Loads the transcript while the server can still be reached, so that the undo has messages to
  // work on.
  await refreshSessionMessages(session.id)
  useConfigStore.setState({ isConnected: false })
  setTrouble(offline)
  const undo = enter('send', '/undo')
  const sending = enter('send', 'Another way')
  await undo
  // The network is back before the second message is settled. It could go out now, and must not,
  // because the undo before it failed.
  setTrouble(noTrouble)
  await sending
  expect(await whereabouts()).toMatchObject({ sent: [], written: '/undo\n\nAnother way' })
})

test.each([
  [true, { sent: ['first', 'second'], queued: [], written: 'first' }],
  [false, { sent: [], queued: [], written: 'first\n\nsecond' }],
])('behind an unconfirmed message the next one waits for the truth (it arrived: %s)', async (hasArrived, result) => {
  // To an agent at rest the second one would follow by the queue.
  await expect.poll(() => useSessionStatusStore.getState().activeSessionIds.has(session.id)).toBe(true)
  // Rejects after 5 milliseconds instead of at once, with the kind of error that a failed `fetch`
  // throws.
  const away = () => new Promise<Response>((_resolve, reject) => setTimeout(reject, 5, new TypeError('fetch failed')))
  let breakOff!: () => void
  // Holds the first prompt until the second message has been entered behind it.
  const broken = new Promise<void>((resolve) => (breakOff = resolve))
  setTrouble(async (path, pass) => {
    if (!path.endsWith('/prompt')) return pass()
    await broken
    if (hasArrived) await pass()
    setTrouble(away)
    return away()
  })
  const first = enter('send', 'first')
  const second = enter('send', 'second')
  breakOff()
  await first
  expect(written()).toBe('first')
  // The second message stays in the queue as long as the fate of the first one is open.
  expect(shownQueue()).toEqual(['second'])
  setTrouble(noTrouble)
  await second
  // If the first had arrived, the second follows it, and `first` is still written. If not, both
  // come back, joined in order.
  expect(await whereabouts()).toEqual(result)
  await enter('send')
  const texts = (await whereabouts()).sent
  // Sending what is written once more adds nothing in the first case, as `first` is recognised. In
  // the second case both go out as one prompt.
  expect(texts).toEqual(hasArrived ? ['first', 'second'] : ['first\n\nsecond'])
})

test('a goal goes with its message, whichever way that takes, and comes back with one that is refused', async () => {
  const goal = { tokenBudget: 5_000 }
  const { identity } = composer.target
  // Asks the server for the goal, not the window, so it shows what really was set.
  const readGoal = async () =>
    ((await opencodeClient.getSession(session.id, session.directory)).metadata as { morvalen?: MorvalenMetadata }).morvalen?.goal
  setTrouble((path, pass) => (path.endsWith('/prompt') ? Promise.resolve(Response.json({ message: 'No' }, { status: 400 })) : pass()))
  changeComposerText(identity, { goal })
  await enter('send', 'Bake bread')
  // A refused message must leave no goal behind on the server; it is back in the composer instead.
  expect([getComposerText(identity).goal, await readGoal()]).toEqual([goal, undefined])

  setTrouble(noTrouble)
  await enter('send')
  // The composer held only the budget; the objective is the text of the message.
  expect(await readGoal()).toMatchObject({ objective: 'Bake bread', tokenBudget: 5_000, status: 'active' })
  expect(getComposerText(identity).goal).toBeUndefined()

  changeComposerText(identity, { goal })
  await enter('queue', 'Bake a cake')
  // Queued, the goal waits together with its message and already has its objective.
  expect(getQueueForTarget(composer.target.queueTarget)[0]?.goal).toEqual({ ...goal, objective: 'Bake a cake' })
})

test('a goal that begins with a command counts the answer to it', async () => {
  // The agent is stopped, so that the command is carried out now and not behind the running
  // answer.
  await server.agent.session.interrupt({ sessionID: session.id })
  await loadCommands()
  changeComposerText(composer.target.identity, { goal: { tokenBudget: null } })
  await enter('send', '/show read')
  const { metadata } = await opencodeClient.getSession(session.id, session.directory)
  const { lastAccountedMessageID } = (metadata as { morvalen: MorvalenMetadata }).morvalen.goal!
  const { data } = await server.agent.message.list({ sessionID: session.id, order: 'asc' })
  // Takes what follows the last message already counted. An id that is not found gives -1, so the
  // slice would start with the oldest message and the check below would fail.
  const counted = data.slice(data.findIndex(({ id }) => id === lastAccountedMessageID) + 1)
  expect(counted[0]).toMatchObject({ type: 'user', text: expect.stringContaining('read') })
})
