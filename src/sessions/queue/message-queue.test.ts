/*
 * Runs the queue calls against a mocked `callServer` and checks what the window shows and what it
 * sends. A test usually gives the window a state through `applyServerSession`, prepares the next
 * answers of the server, acts, and then reads the store through `shown` or the request bodies
 * through `sentBodies`. The queue modules keep their maps and the last snapshot revision from one
 * test to the next, so every test works with its own session and with revisions above the earlier
 * ones. Prepared answers are used up in the order of the calls.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { useSelectionStore } from '../../config/choices/selection-store'
import { noteSentChoice } from '../../config/choices/sent-choices'
import type { QueueAddition, QueueItem } from '../../contract/message-queue'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { tellStreamFollowers } from '../../sync/events/event-followers'
import { chooseQueued } from './choose-queued'
import { followMessageQueues } from './follow-queues'
import { addToQueue, keepQueueHeld, removeFromQueue, reorderQueue, takeForSend } from './message-queue'
import { returnToQueue } from './return-to-queue'
import { applyQueueSnapshot, applyServerSession } from './message-queue-copy'
import { offerReturnedMessages } from './message-queue-returns'
import { getQueueForTarget, type QueueTarget } from './message-queue-store'

// Only `callServer` is replaced. The rest of the module stays real, since `ServerCallError` is
// constructed below. Vitest hoists this call above the imports, so the queue modules get the mock,
// too.
vi.mock('../../runtime/call-server', async (original) => ({ ...(await original<object>()), callServer: vi.fn() }))

const server = vi.mocked(callServer)
const sendConfig = { providerID: 'p', modelID: 'm' }
/**
 * Stands for a lost connection rather than a refusal, so `insist` makes the same call a second
 * time before it gives up.
 */
const offline = new TypeError('Failed to fetch')
/**
 * Revisions must rise from test to test: `snapshotRevision` is shared by all sessions. After a
 * snapshot at 107 in the first test, a plain revision 1 would be ignored, while 201 in the second
 * is accepted.
 */
let base = 0
let target: QueueTarget

beforeEach(() => {
  base += 100
  target = { runtimeKey: getRuntimeKey(), directory: '/p', sessionId: `ses_${base}` }
  // The reset also drops prepared answers that the former test did not use. A call without a
  // prepared answer fails as if offline, such as the snapshot that is read after a failed change.
  server.mockReset().mockRejectedValue(offline)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

/**
 * The content repeats the id, so `shown` still names a message after it has returned under a new
 * id.
 */
const item = (id: string, requestId?: string): QueueItem => ({
  id,
  requestId,
  createdAt: 1,
  content: id,
  text: id,
  sendConfig,
  attachments: [],
})
/**
 * Without items this is an empty queue, which `publish` removes from the store as long as it is
 * not held.
 */
const change = (revision: number, ...items: QueueItem[]) => {
  return { revision: base + revision, session: { sessionId: target.sessionId, directory: '/p', items, sendingId: null, held: false } }
}
const shown = () => getQueueForTarget(target).map(({ content }) => content)
/**
 * Only additions end in `/items`: taking, removing, ordering and holding use longer or other paths
 * and are left out.
 */
const sentBodies = () => server.mock.calls.flatMap(([path, , { body } = {}]) => (path.endsWith('/items') ? (body as QueueAddition) : []))

test('an older word of the server never replaces a newer one', () => {
  const { runtimeKey } = target
  applyServerSession(change(5, item('a')), runtimeKey)
  applyServerSession(change(4), runtimeKey)
  // This snapshot lists no session, yet the queue stays, because its own revision, base + 5, is
  // above base + 4.
  applyQueueSnapshot({ revision: base + 4, sessions: [] }, runtimeKey)
  applyServerSession(change(9), 'another server')
  expect(shown()).toEqual(['a'])
  applyQueueSnapshot({ revision: base + 7, sessions: [] }, runtimeKey)
  // The snapshot at base + 7 has deleted the queue from `told`, so `snapshotRevision` alone keeps
  // base + 6 from bringing the message back.
  applyServerSession(change(6, item('a')), runtimeKey)
  expect(shown()).toEqual([])
})

test('a message that the server has changed shows and goes out so', () => {
  const { runtimeKey } = target
  applyServerSession(change(1, item('a'), item('b')), runtimeKey)
  const [, untouched] = getQueueForTarget(target)
  const renamed = { content: '/dust', text: '/dust', sendConfig: { ...sendConfig, agent: 'crier' } }
  applyServerSession(change(2, { ...item('a'), ...renamed }, item('b')), runtimeKey)
  const messages = getQueueForTarget(target)
  expect(messages[0]).toMatchObject(renamed)
  // Identity, not equality: an item that the server repeats unchanged must keep its object.
  expect(messages[1]).toBe(untouched)
})

test('a message that is put back after its session has moved names the files of the new folder', async () => {
  const { runtimeKey } = target
  const attach = (id: string, url: string) => {
    return { id, url, filename: id, mimeType: 'text/plain', size: 1, source: 'server' as const, serverPath: url }
  }
  // Only addresses that begin with `file:` follow the session. The data URL holds the content
  // itself and must come through unchanged.
  const [picture, before, after] = ['data:text/plain;base64,QQ==', 'file:///p/a.ts', 'file:///moved/a.ts']
  const holding = (url: string) => ({ ...item('a'), attachments: [attach('a.ts', url), attach('b.txt', picture)] })
  applyServerSession(change(1, holding(before)), runtimeKey)
  const [known] = getQueueForTarget(target)
  applyServerSession(change(2, holding(before)), runtimeKey)
  expect(getQueueForTarget(target)[0]).toBe(known)
  applyServerSession(change(3, holding(after)), runtimeKey)
  server.mockResolvedValueOnce({ ...change(4), isRemoved: true })
  // What is put back is the copy that the window held before the removal, so that copy must
  // already have the address from revision 3.
  const putBack = await removeFromQueue(target, 'a')
  server.mockResolvedValueOnce(change(5, holding(after)))
  await putBack()
  expect(sentBodies().at(-1)!.item.attachments).toMatchObject([
    { url: after, serverPath: after },
    { url: picture, serverPath: picture },
  ])
})

test('a message whose answer got lost is offered again under the same id, and never shows twice', async () => {
  // The server takes the message and its event arrives, but the answer is lost. The call is
  // already recorded when this runs, so the first body can be read here.
  server.mockImplementationOnce(async () => {
    applyServerSession(change(1, item('a', sentBodies()[0]!.item.requestId)), target.runtimeKey)
    throw offline
  })
  // `seen` records the queue during the second attempt, when the message is both unsent and in the
  // server's copy. `publish` leaves out the unsent one, as its id equals the item's `requestId`.
  server.mockImplementationOnce(async () => ({ ...change(2, item('a', sentBodies()[1]!.item.requestId)), seen: shown() }))
  await addToQueue(target, { content: 'a', sendConfig })
  expect((await server.mock.results[1]!.value).seen).toEqual(['a'])
  expect(sentBodies()[1]).toEqual(sentBodies()[0])
  expect(shown()).toEqual(['a'])
})

test('a refused message leaves the queue and the call rejects', async () => {
  server.mockRejectedValue(new ServerCallError('The disk of the server is full.', 507))
  const adding = addToQueue(target, { content: 'a', sendConfig })
  // Nothing has been awaited yet: `addToQueue` shows the message before its first pause.
  expect(shown()).toEqual(['a'])
  await expect(adding).rejects.toThrow('full')
  expect(shown()).toEqual([])
})

test('a move shows at once and is taken back when the server is away', async () => {
  applyServerSession(change(1, item('a'), item('b'), item('c')), target.runtimeKey)
  const moving = reorderQueue(target, 'a', 'c')
  // Without "a" the ids are b, c. The index of "c" in the full list is 2, so "a" is inserted after
  // both.
  expect(shown()).toEqual(['b', 'c', 'a'])
  await expect(moving).rejects.toBe(offline)
  expect(shown()).toEqual(['a', 'b', 'c'])
})

test('what was removed stays out of sight while the server answers an earlier change, or somebody else makes one', async () => {
  const { runtimeKey } = target
  applyServerSession(change(1, item('a'), item('b'), item('c')), runtimeKey)
  server.mockResolvedValueOnce({ ...change(2, item('b'), item('c')), isRemoved: true })
  const first = removeFromQueue(target, 'a')
  let answer = (_: object) => {}
  // Keeps the second removal open, so that its anticipated change must hide "b" through the next
  // two words of the server.
  server.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  const second = removeFromQueue(target, 'b')
  await first
  // The answer to the first removal still lists "b", as the server has not made the second change.
  expect(shown()).toEqual(['c'])
  applyServerSession(change(3, item('b'), item('c'), item('d')), runtimeKey)
  expect(shown()).toEqual(['c', 'd'])
  answer({ ...change(4, item('c'), item('d')), isRemoved: true })
  await second
  expect(shown()).toEqual(['c', 'd'])
})

test('a taken message returns to its place, and waits there until the server has it again', async () => {
  applyServerSession(change(1, item('a'), item('b'), item('c')), target.runtimeKey)
  server.mockResolvedValueOnce({ ...change(2, item('a'), item('c')), item: { ...item('b'), isCommandSent: true } })
  await returnToQueue(target, await takeForSend(target, 'b'))
  // The server still lacks "b" here. It shows because it waits as unsent with position 1, between
  // "a" and "c".
  applyQueueSnapshot({ revision: base + 3, sessions: [change(3, item('a'), item('c')).session] }, target.runtimeKey)
  expect(shown()).toEqual(['a', 'b', 'c'])

  server.mockResolvedValueOnce(change(4, item('a'), item('b'), item('c')))
  await offerReturnedMessages()
  // Nothing waits any more in this round, so the bodies must stay at two: the failed attempt and
  // the one that succeeded.
  await offerReturnedMessages()
  expect(sentBodies()).toMatchObject([{ position: 1 }, { position: 1, item: { text: 'b', isCommandSent: true } }])
  expect(shown()).toEqual(['a', 'b', 'c'])
})

test('what a page puts back that ends before it hears of that is not there twice once the next page has done the same', async () => {
  applyServerSession(change(1, item('a')), target.runtimeKey)
  server.mockResolvedValueOnce({ ...change(2), item: item('a') })
  const taken = await takeForSend(target, 'a')
  server.mockResolvedValue(change(3, item('b')))
  await returnToQueue(target, taken)
  // Returning the same taken message twice plays the two pages. Both must use one request id, by
  // which the server can know the second as a repetition.
  await returnToQueue(target, taken)
  const [first, second] = sentBodies()
  expect(second!.item.requestId).toBe(first!.item.requestId)
})

test.each<[string, boolean, (answer: ReturnType<typeof change>) => unknown]>([
  ['to be edited', false, () => takeForSend(target, 'a')],
  ['for good', false, () => removeFromQueue(target, 'a')],
  ['on another device', false, (answer) => applyServerSession(answer, target.runtimeKey)],
  ['by the server, which sends it', true, (answer) => applyServerSession(answer, target.runtimeKey)],
])('the session is expected to work with the agent of a message until that is taken out: %s', async (_way, isExpected, take) => {
  const { sessionId, runtimeKey } = target
  noteSentChoice(sessionId, 'own', { ...sendConfig, agent: 'plan' })
  const { revision, session } = change(1, item('a', 'own'))
  // `applyServerSession` looks at the `sendingId` known before the item went. Where it was "a",
  // the message counts as sent and its choice stays.
  applyServerSession({ revision, session: { ...session, sendingId: isExpected ? 'a' : null } }, runtimeKey)
  // One answer fits all rows: `item` is for taking, `isRemoved` for removing, and the empty queue
  // for the events.
  const answer = { ...change(2), item: item('a', 'own'), isRemoved: true }
  server.mockResolvedValueOnce(answer)
  await take(answer)
  expect(useSelectionStore.getState().sessionSentChoices.has(sessionId)).toBe(isExpected)
})

test('the release of a queue never overtakes its hold', async () => {
  let answerHold = () => {}
  server.mockReturnValueOnce(new Promise((resolve) => (answerHold = () => resolve(null)))).mockResolvedValue(null)
  const held = () => server.mock.calls.map(([, , { body } = {}]) => body)
  // Holds and releases at once, while the hold has no answer. Until `answerHold` is called, the
  // release must not appear among the bodies.
  keepQueueHeld(target, 'a')()
  await vi.waitFor(() => expect(held()).toMatchObject([{ held: true }]))
  answerHold()
  await vi.waitFor(() => expect(held()).toMatchObject([{ held: true }, { held: false }]))
})

test('a window reads the queues once it hears of changes, again after every break, and without a stream all the same', () => {
  vi.useFakeTimers()
  const connect = () => tellStreamFollowers({ type: 'connected', runtimeKey: target.runtimeKey, eventsMissed: false })
  const readings = (act: () => void) => {
    // Clears the counted calls but keeps the rejecting default, so each reading starts from zero.
    server.mockClear()
    const stop = followMessageQueues()
    act()
    vi.advanceTimersByTime(60_000)
    stop()
    return server.mock.calls.length
  }
  // One connection gives one reading, a second connection another, and a minute without any
  // connection still gives one.
  expect([readings(connect), readings(() => [connect(), connect()]), readings(() => {})]).toEqual([1, 2, 1])
  vi.useRealTimers()
})

// `precedes` holds the ids that stood behind the message. With ["b"], "a" stood before it and goes
// along; an empty list means that both did, whereas undefined marks a new message, which takes
// none.
test.each<[string, string[] | undefined, string[]]>([
  ['is new', undefined, []],
  ['was its first one before it was edited', ['a', 'b'], []],
  ['was the second', ['b'], ['a']],
  ['was the last', [], ['a', 'b']],
])('a queue that waits for its user stays behind a message, but for what stood before it: one that %s', (_name, precedes, taken) => {
  const { revision, session } = change(1, item('a'), item('b'))
  applyServerSession({ revision, session: { ...session, waitsFor: 'turn' } }, target.runtimeKey)
  expect(chooseQueued(target, { isAccompanied: true, precedes }).map(({ id }) => id)).toEqual(taken)
})
