/*
 * Drives the message queue from end to end: the tests call its HTTP routes within the process,
 * while an agent started in a temporary folder keeps the transcript that is checked. `openServer`
 * stands for one run of the server; closing it and opening another plays a restart over the same
 * stored book. What the queue asks of OpenCode passes through an interceptor that can lose, delay,
 * count or forge it, whereas `client` speaks to the agent directly. `folder`, `agent`, `client`
 * and `sessionID` are made anew before each test. Deliveries run in the background, so their
 * outcome is awaited with `eventually`.
 */
import { OpenCode, type OpenCodeClient, type SessionInfo } from '@opencode/client'
import { Hono } from 'hono'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { NewQueueItem, QueueChange, QueueItem, QueueSnapshot } from '../../src/contract/message-queue'
import { toFileUrl } from '../../src/lib/paths'
import { pause } from '../../src/lib/pause'
import { startAgent } from '../agent/start-agent'
import type { HttpFailure } from '../http/failure'
import { createFolderServices } from '../opencode/folder-services'
import { OpenCodeDownError } from '../opencode/link/down-error'
import { createOpenCodeLink } from '../opencode/link/link'
import type { OpenCodeLink } from '../opencode/link/open-code-link'
import type { MessageStream } from '../opencode/stream/message-stream'
import type { Environment } from '../environment'
import type { AllServices } from '../services'
import { SessionActivityView } from '../sessions/session-activity'
import { JsonFile } from '../storage/json-file'
import { QueueBook } from './queue-book'
import { queueRoom } from './routes'

// A single `eventually` may wait 15 seconds, which is more than the five that vitest grants a
// whole test by default.
vi.setConfig({ testTimeout: 30_000 })

const sendConfig = { providerID: 'demonstration', modelID: 'instant' }
const cleanUp: (() => unknown)[] = []
let folder: string
let agent: { url: string; close(): Promise<unknown> }
let client: OpenCodeClient
let sessionID: string

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'queue-'))
  // Stubbed before the agent starts, so that whatever reads it at the start is pointed into the
  // temporary folder and not at the settings of this machine.
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(folder, 'config'))
  agent = await startAgent(agentOptions())
  client = OpenCode.make({ baseUrl: agent.url, headers: { 'x-opencode-directory': encodeURIComponent(folder) } })
  sessionID = (await client.session.create({ location: { directory: folder }, model: { providerID: 'demonstration', id: 'instant' } })).id
})

/**
 * A function, because `folder` is only known once `beforeEach` has run. Port 0 lets the system
 * pick a free one; the test that restarts the agent overrides it with the port of the first run
 * and keeps the same data directory.
 */
const agentOptions = () => ({ port: 0, dataDirectory: join(folder, 'agent'), secret: null, workingDirectory: folder })

afterEach(async () => {
  // `splice(0)` empties the list while handing it out, so no step runs again after the next test.
  // The links close before the agent they talk to, and the folder goes last, when nothing should
  // write there any more.
  for (const step of cleanUp.splice(0)) await step()
  await agent.close()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true, force: true, maxRetries: 3 })
})

/**
 * `passOn` makes the real request. An interceptor that never calls it keeps the request from
 * OpenCode; one that calls it and then throws lets the request arrive and loses only the answer.
 */
type Interceptor = (path: string, passOn: () => Promise<Response>) => Promise<Response>

/**
 * Each call opens the book in the same `server` folder, so a second call within a test finds what
 * the first one wrote. What is kept in memory, such as holds and `archivedAt`, starts afresh.
 */
async function openServer(intercept: Interceptor = (_path, passOn) => passOn()) {
  const log = { info: vi.fn(), warn: vi.fn() }
  const link = createOpenCodeLink({ environment: { openCodeUrl: agent.url } as Environment, log })
  const openCode: OpenCodeLink = {
    request: (path, init) => intercept(path, () => link.request(path, init)),
    state: () => link.state(),
    spaceOf: () => null,
    endAgent: () => link.endAgent(),
    waitUntilReady: (time) => link.waitUntilReady(time),
    // Events and gaps come straight from the link. A test that tampers with requests therefore
    // still lets the queue hear when a turn ends.
    onEvent: (listener) => link.onEvent(listener),
    onGap: (listener) => link.onGap(listener),
  }
  const published: QueueChange[] = []
  let archivedAt: number | null = null
  let tellRestored = (_sessionId: string) => {}
  const queues = await QueueBook.open(join(folder, 'server'), { publish: (_type, change) => published.push(change as QueueChange) })
  const folders = createFolderServices({ openCode, stream: { publish() {} } as unknown as MessageStream, log })
  const http = new Hono().onError((error) => (error as HttpFailure).toResponse())
  queueRoom({ http, socket: () => {} }, {
    openCode,
    log,
    activity: new SessionActivityView(openCode, { list: () => [] }, log),
    queues,
    folders,
    notifier: { keepQuietWhile() {} },
    routing: { setRouted() {}, noteAgent() {}, returnAgent() {} },
    sessions: {
      metadata: () => ({}),
      archivedAt: () => archivedAt,
      // There are two ways to be archived: by the time in the session that OpenCode answers, which
      // is read here, and by the server's own `archivedAt` above. The tests use each on its own.
      isArchived: ({ time }: SessionInfo) => time.archived !== undefined,
      onRestored(listener: typeof tellRestored) {
        tellRestored = listener
      },
    },
    settings: { read: () => ({}) },
  } as unknown as AllServices)
  cleanUp.push(() => link.close())
  await link.waitUntilReady(5_000)
  const call = async (method: string, suffix: string, body?: object) => {
    return http.request(`/api/message-queue/sessions/${sessionID}${suffix}`, { method, body: body && JSON.stringify(body) })
  }
  const snapshot = async () => (await (await http.request('/api/message-queue')).json()) as QueueSnapshot
  // A session whose queue has run empty leaves the snapshot unless it is held, hence the fallback
  // to an empty list.
  const items = async () => (await snapshot()).sessions[0]?.items ?? []
  return {
    log,
    queues,
    folders,
    published,
    call,
    snapshot,
    items,
    // Closes the link alone; the book needs no closing, as each change was written when it was
    // made. Clean-up closes the same link once more.
    close: () => link.close(),
    archive: () => void (archivedAt = 1),
    // The time is cleared before the listener is called, so that a listener that looks at once
    // finds the session restored. `archive` tells nobody.
    restore() {
      archivedAt = null
      tellRestored(sessionID)
    },
    texts: async () => (await items()).map(({ text }) => text),
    // `item` is spread last, so a test can replace the text or the receiver as well as add to
    // them. Without a position the field is undefined, and `JSON.stringify` leaves it out. The
    // answer says that the item was taken in, not that it was delivered.
    add: (text: string, item?: Partial<NewQueueItem>, position?: number) => {
      return call('POST', '/items', { directory: folder, position, item: { content: text, text, sendConfig, ...item } })
    },
  }
}

/** The session works until the answered function is called. */
async function keepBusy(): Promise<() => Promise<unknown>> {
  await client.session.command({ sessionID, name: 'show', text: 'form' })
  // As long as no form is listed, `[0]!.id` throws, and `eventually` takes that as "not yet". Once
  // the form is there, the session stays at work until it is cancelled.
  const formID = await eventually(async () => (await client.session.form.list({ sessionID }))[0]!.id)
  return () => client.session.form.cancel({ sessionID, formID })
}

/**
 * Whatever the check throws, a failed `expect` as well as a missing value, leads to another try
 * until the time is up. A check may therefore run many times, and what it does must bear
 * repeating.
 */
const eventually = <Value>(check: () => Promise<Value>) => vi.waitFor(check, { timeout: 15_000 })

async function transcript() {
  return (await client.message.list({ sessionID, order: 'asc' })).data
}

/**
 * Commands become user messages, too, but carry `metadata.command` and are left out here. What a
 * test prompts through `client` is included, so the order of direct and queued prompts can be
 * compared.
 */
async function prompts(): Promise<string[]> {
  return (await transcript()).flatMap((message) => (message.type === 'user' && !message.metadata?.command ? message.text : []))
}

/**
 * Replaces `save` on the prototype, so files that are already open fail as well. The book turns
 * `ENOSPC` into a 507 and goes back to its earlier state, except for changes that are facts. It
 * lasts until the spy is restored.
 */
function fillDisk() {
  return vi.spyOn(JsonFile.prototype, 'save').mockImplementation(() => Promise.reject(Object.assign(new Error('full'), { code: 'ENOSPC' })))
}

test('messages outlast a restart and go out whole, one a turn, when the session is idle', async () => {
  // A busy session keeps both messages in the queue, so that there is something to find after the
  // restart.
  const finish = await keepBusy()
  const before = await openServer()
  const file = { id: 'f', filename: 'a.txt', mimeType: 'text/plain', size: 2, url: 'data:text/plain;base64,aGk=', source: 'local' as const }
  // By then it has been deleted.
  const gone = { ...file, id: 'g', filename: 'gone.txt', url: pathToFileURL(join(folder, 'gone.txt')).href, source: 'server' as const }
  await before.add('first', {
    attachments: [file, gone],
    context: [{ kind: 'context', text: 'a quote', metadata: { morvalenContext: { kind: 'x' } } }],
  })
  await before.add('second', { sendConfig: { ...sendConfig, agent: 'plan' } })
  // A hold is kept in memory and not in the stored book. The second server starts without it, or
  // nothing would go out after `finish`.
  await before.call('PUT', '/hold', { held: true })
  await before.close()

  const after = await openServer()
  // Holds raise the revision without being written, so the number in the file can lag behind what
  // the windows have seen. The new book starts from the clock where that is ahead; a lower
  // revision would look like old news.
  expect((await after.snapshot()).revision).toBeGreaterThan(before.published.at(-1)!.revision)
  expect(await after.texts()).toEqual(['first', 'second'])
  await finish()
  await eventually(async () => expect(await prompts()).toEqual(['first', 'second']))
  await eventually(async () =>
    expect((await transcript()).findLast(({ type }) => type !== 'idle')).toMatchObject({ type: 'assistant', agent: 'plan' }),
  )

  const messages = await transcript()
  const sent = messages.slice(messages.findIndex(({ type }) => type === 'synthetic'))
  // `toMatchObject` wants arrays of equal length, so the single entry in `files` also proves that
  // `gone.txt` was left out. The assistant in third place shows that "second" did not slip into
  // the same turn.
  expect(sent.slice(0, 3)).toMatchObject([
    { text: 'a quote', metadata: { morvalenContext: { kind: 'x' } } },
    { text: 'first', files: [{ name: 'a.txt' }] },
    { type: 'assistant' },
  ])
  await eventually(async () => expect(await after.texts()).toEqual([]))
})

// In the first row OpenCode never sees the prompt, so it has to be sent again. In the second it
// has the prompt already, and another attempt must not add it twice.
test.each<[string, Interceptor]>([
  ['the request', () => Promise.reject(new Error('lost'))],
  ['the answer', (_path, passOn) => passOn().then(() => Promise.reject(new Error('lost')))],
])('a message arrives once when %s gets lost', async (_what, lose) => {
  let losses = 1
  // Only requests that end in `/prompt` use up the loss, because `&&` stops before `losses--` for
  // all others. The first compares 1 with 0 and is lost; the next compares 0 with 0 and passes.
  const server = await openServer((path, passOn) => (path.endsWith('/prompt') && losses-- > 0 ? lose(path, passOn) : passOn()))
  await server.add('once', { context: [{ kind: 'synthetic', text: 'note' }] })
  await eventually(async () => expect(await server.texts()).toEqual([]))
  expect((await transcript()).flatMap((message) => ('text' in message ? message.text : []))).toEqual(['note', 'once'])
})

test('a full disk refuses changes and loses nothing', async () => {
  const finish = await keepBusy()
  const server = await openServer()
  await server.add('kept')
  const disk = fillDisk()
  expect((await server.add('refused', { requestId: 'r' })).status).toBe(507)
  expect((await server.call('POST', '/take')).status).toBe(507)
  // The session is free now, yet nothing may go out: the message ids have to be on disk before the
  // first attempt. The warning is awaited first, since an empty transcript right after `finish`
  // would prove nothing.
  await finish()
  await eventually(async () => expect(server.log.warn).toHaveBeenCalled())
  expect([await server.texts(), await prompts()]).toEqual([['kept'], []])
  disk.mockRestore()
  // The same request id as in the refused attempt. The book put its list of requests back along
  // with the queue, so this one counts as new; had the id stayed, the message would be lost
  // silently.
  await server.add('refused', { requestId: 'r' })
  await eventually(async () => expect(await prompts()).toEqual(['kept', 'refused']))
})

test('a delivery that could not be noted is not repeated after a restart', async () => {
  const before = await openServer((path, passOn) => {
    // The disk fills just as the prompt leaves. The ids were written before, but the removal is
    // not: it holds in memory as a fact, while the file still lists the message for the next
    // server.
    if (path.endsWith('/prompt')) fillDisk()
    return passOn()
  })
  await before.add('once')
  await eventually(async () => expect(await before.texts()).toEqual([]))
  await before.close()
  // Ends the full disk, so that the second server can write down that the message has gone.
  vi.restoreAllMocks()
  const asked: string[] = []
  const after = await openServer((path, passOn) => {
    asked.push(path)
    return passOn()
  })
  await eventually(async () => expect(await after.texts()).toEqual([]))
  expect(asked.filter((path) => path.endsWith('/prompt'))).toEqual([])
  expect(await prompts()).toEqual(['once'])
})

test('a message on its way can be neither taken nor removed', async () => {
  let arrive = () => {}
  // Keeps the prompt on its way until `arrive` is called, which leaves time to try taking and
  // deleting it.
  const gate = new Promise<void>((resolve) => (arrive = resolve))
  const server = await openServer((path, passOn) => (path.endsWith('/prompt') ? gate.then(passOn) : passOn()))
  await server.add('going')
  await server.add('waiting')
  // `sendingId` is null until the delivery begins, and calling `toString` on null throws, so this
  // waits for that moment. Before it, the item could still be taken.
  const id = await eventually(async () => (await server.snapshot()).sessions[0]!.sendingId!.toString())
  expect((await server.call('POST', `/items/${id}/take`)).status).toBe(409)
  // Taking the whole queue passes over the item on its way and hands out the rest, and so does
  // deleting the queue below. Only asking for that very item is refused, with 409.
  expect(await (await server.call('POST', '/take')).json()).toMatchObject({ items: [{ text: 'waiting' }] })
  await server.call('DELETE', '')
  expect(await server.texts()).toEqual(['going'])
  arrive()
  await eventually(async () => expect(await server.texts()).toEqual([]))
})

test('a take that comes after its sender has given up takes nothing', async () => {
  await keepBusy()
  const server = await openServer()
  await server.add('stays')
  // Settling changes no item, but notes the id with an empty list. When the take arrives with that
  // id, the book recognises it and skips its update, so the words can't end up in two places.
  expect(await (await server.call('POST', '/requests/late/settle')).json()).toEqual({ itemIds: [] })
  expect(await (await server.call('POST', '/take', { requestId: 'late' })).json()).toMatchObject({ items: [] })
  expect(await server.texts()).toEqual(['stays'])
})

test('a message names the files of the folder to which its session moves, as far as they are there', async () => {
  const next = join(folder, 'next folder')
  await mkdir(join(next, 'src'), { recursive: true })
  await writeFile(join(next, 'src/a b.ts'), '')
  const server = await openServer()
  await server.call('PUT', '/hold', { held: true })
  const attach = (path: string) => {
    const file = { id: 'a', filename: 'a.ts', mimeType: 'text/plain', size: 1, source: 'server' as const }
    return { ...file, url: toFileUrl(path), serverPath: path }
  }
  // One file that exists in the next folder, one that does not, and one outside the session's
  // folder. Only the first may be pointed elsewhere, in `url` and `serverPath` alike; its spaces
  // also test how the URL is encoded.
  const attachments = ['src/a b.ts', 'src/new.ts', '../outside.ts'].map((path) => attach(join(folder, path)))
  await server.add('Mend them', { attachments })
  await client.session.move({ sessionID, directory: next })
  await eventually(async () =>
    expect((await server.items())[0]!.attachments).toEqual([attach(join(next, 'src/a b.ts')), ...attachments.slice(1)]),
  )
})

test('a hold and a working subagent keep the queue back, and a deleted session takes it along', async () => {
  let looks = 0
  let isChildAtWork = true
  const server = await openServer(async (path, passOn) => {
    if (path === '/api/session/child') return Response.json({ data: { id: 'child', parentID: sessionID, looks: ++looks } })
    return path === '/api/session/active' && isChildAtWork ? Response.json({ data: { child: {} } }) : passOn()
  })
  await server.add('later')
  await eventually(async () => expect(looks).toBe(1))
  // Two windows hold it, and one lets go.
  for (const holder of ['one', 'other']) await server.call('PUT', '/hold', { held: true, holder })
  await server.call('PUT', '/hold', { held: false, holder: 'one' })
  // From here on only the hold of "other" keeps the queue back. A whole turn goes by to give the
  // queue its chance, and "later" still has to be there.
  isChildAtWork = false
  await client.session.prompt({ sessionID, text: 'direct' })
  await client.session.wait({ sessionID })
  expect(await server.texts()).toEqual(['later'])
  await server.call('PUT', '/hold', { held: false, holder: 'other' })
  await eventually(async () => expect(await prompts()).toEqual(['direct', 'later']))

  await keepBusy()
  await server.add('never')
  await client.session.remove({ sessionID })
  await eventually(async () => expect(server.published.at(-1)!.session.items).toEqual([]))
  // Whoever writes on is told, and keeps the words.
  expect([(await server.add('too late')).status, await server.texts()]).toEqual([404, []])
})

test('messages outlast another OpenCode that does not know their session for a while', async () => {
  let isOther = true
  const unknown = () => Response.json({ _tag: 'SessionNotFoundError', message: 'Session not found' }, { status: 404 })
  let asked = 0
  const server = await openServer(async (path, passOn) => {
    if (!isOther || path !== `/api/session/${sessionID}`) return passOn()
    asked += 1
    // The window that adds it still reaches the right one.
    return asked === 1 ? passOn() : unknown()
  })
  await server.add('patient')
  // The first question passes, so a count above two means that "not found" was answered at least
  // twice. Not even a repeated answer of that kind may drop the message.
  await eventually(async () => expect(asked).toBeGreaterThan(2))
  expect(await server.texts()).toEqual(['patient'])
  isOther = false
  await eventually(async () => expect(await prompts()).toEqual(['patient']))
})

test('what waited for a session that was deleted unheard is dropped some weeks later, also where it rests', async () => {
  const finish = await keepBusy()
  const server = await openServer()
  // What is added while the clock stands back counts as 29 days old. The clock is right again
  // before the next server opens and judges its age.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 29 * 24 * 60 * 60_000)
  await server.add('never')
  clock.mockRestore()
  await server.close()
  await finish()
  const sameFolder = await openServer()
  // As long as the session exists, even so old a message is kept and merely rests. The session is
  // then removed while no server is open to hear of it, which leaves only the next start to
  // notice.
  await eventually(async () => expect((await sameFolder.snapshot()).sessions[0]!.waitsFor).toBe('turn'))
  await sameFolder.close()
  await client.session.remove({ sessionID })
  const next = await openServer()
  await eventually(async () => expect((await next.snapshot()).sessions).toEqual([]))
})

test('while messages are taken back the queue waits until they are restored', async () => {
  await client.session.prompt({ sessionID, text: 'first' })
  await client.session.wait({ sessionID })
  const messageID = (await transcript()).find(({ type }) => type === 'user')!.id
  // Staging leaves "first" in the transcript, as the check further down shows. Clearing it
  // restores the session and is also what sets the queue going.
  await client.session.revert.stage({ sessionID, messageID })
  let looks = 0
  const server = await openServer((path, passOn) => {
    if (path === `/api/session/${sessionID}`) looks += 1
    return passOn()
  })
  await server.add('follow-up')
  // Whether the session is there, and whether it has time.
  await eventually(async () => expect(looks).toBe(2))
  // Whatever ends anywhere lets the server look again: by then its first look has led to nothing.
  const other = await client.session.create({ location: { directory: folder }, model: { providerID: 'demonstration', id: 'instant' } })
  await client.session.prompt({ sessionID: other.id, text: 'elsewhere' })
  await eventually(async () => expect(looks).toBe(3))
  expect([await server.texts(), await prompts()]).toEqual([['follow-up'], ['first']])
  await client.session.revert.clear({ sessionID })
  await eventually(async () => expect(await prompts()).toEqual(['first', 'follow-up']))
})

test('what waits in an archived session goes on only after the next turn of the restored one', async () => {
  const finish = await keepBusy()
  const server = await openServer()
  await server.add('follow-up')
  server.archive()
  await finish()
  await client.session.wait({ sessionID })
  // Whatever ends anywhere lets the server look again.
  const endElsewhere = async () => {
    const other = await client.session.create({ location: { directory: folder }, model: { providerID: 'demonstration', id: 'instant' } })
    await client.session.prompt({ sessionID: other.id, text: 'elsewhere' })
    await client.session.wait({ sessionID: other.id })
  }
  await endElsewhere()
  expect([await server.texts(), await prompts()]).toEqual([['follow-up'], []])
  server.restore()
  await eventually(async () => expect(server.published.at(-1)!.session.waitsFor).toBe('turn'))
  await server.close()
  // That the queue rests is on disk, whereas this server's `archivedAt` begins as null. So it is
  // the rest alone that keeps the message back here, and the end of a turn in another session must
  // not lift it.
  const next = await openServer()
  await endElsewhere()
  expect([await next.texts(), await prompts()]).toEqual([['follow-up'], []])
  await client.session.prompt({ sessionID, text: 'go on' })
  await eventually(async () => expect(await prompts()).toEqual(['go on', 'follow-up']))
})

test('what was written on another day waits for the next turn when the server comes back', async () => {
  const finish = await keepBusy()
  const server = await openServer()
  // Thirteen hours back is enough to make the message rest after a restart. The test of an answer
  // that ended while the server was away has the same course with a fresh message, and there it
  // goes out by itself.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 13 * 60 * 60_000)
  await server.add('now delete the old folder')
  clock.mockRestore()
  await server.close()
  await finish()
  await client.session.wait({ sessionID })
  const next = await openServer()
  await eventually(async () => expect((await next.snapshot()).sessions[0]!.waitsFor).toBe('turn'))
  expect(await prompts()).toEqual([])
  await client.session.prompt({ sessionID, text: 'go on' })
  await eventually(async () => expect(await prompts()).toEqual(['go on', 'now delete the old folder']))
})

// The first flag says whether the server restarts along with OpenCode, the second whether the
// message is added only after that. In the last row nothing was waiting when the answer was cut
// off, and still the late message has to rest.
test.each([
  ['OpenCode', false, false],
  ['the whole program', true, false],
  // A window that has lost its server sends it when that is back.
  ['the whole program, before it came,', true, true],
])('what was to follow an answer that a restart of %s cut off waits for the next turn', async (_what, isWhole, isLate) => {
  await keepBusy()
  let server = await openServer()
  if (!isLate) await server.add('commit it')
  if (isWhole) await server.close()
  await agent.close()
  // The same port as before, because `client` and a server that stayed open still use the old
  // address. The right side is evaluated first, so `agent.url` is that of the agent just closed.
  agent = await startAgent({ ...agentOptions(), port: Number(new URL(agent.url).port) })
  if (isWhole) server = await openServer()
  if (isLate) await server.add('commit it')
  await eventually(async () => expect((await server.snapshot()).sessions[0]).toMatchObject({ waitsFor: 'turn' }))
  expect(await prompts()).toEqual([])
  await client.session.prompt({ sessionID, text: 'go on' })
  await eventually(async () => expect(await prompts()).toEqual(['go on', 'commit it']))
})

test('what was to follow an answer that ended while the server was away goes out when it is back', async () => {
  const finish = await keepBusy()
  const server = await openServer()
  await server.add('commit it')
  await server.close()
  await finish()
  await client.session.wait({ sessionID })
  await openServer()
  await eventually(async () => expect(await prompts()).toEqual(['commit it']))
})

test('an answer that fails lets what was to follow it wait for the next turn, but not the prompt of a scheduled task', async () => {
  const finish = await keepBusy()
  const before = await openServer()
  // All three wait behind the form. The command goes first and its turn fails, which must stop the
  // two behind it; one good turn later releases both.
  for (const text of ['/show error', 'commit it', 'and push it']) await before.add(text)
  await finish()
  await eventually(async () => expect(before.published.at(-1)!.session).toMatchObject({ sendingId: null, waitsFor: 'turn' }))
  await before.close()
  const after = await openServer()
  // Whatever was still to go out would do so within a moment.
  await pause(1_000)
  expect([await after.texts(), await prompts()]).toEqual([['commit it', 'and push it'], []])
  await client.session.prompt({ sessionID, text: 'try again' })
  await eventually(async () => expect(await prompts()).toEqual(['try again', 'commit it', 'and push it']))

  await eventually(async () => expect(await after.texts()).toEqual([]))
  const finishAgain = await keepBusy()
  await after.add('/show error')
  await after.add('nightly')
  const scheduledTask = { projectId: 'project', taskId: 'task' }
  const ofTask = (item: QueueItem) => (item.text === 'nightly' ? { ...item, scheduledTask } : item)
  // The session is busy, so the item can be changed before it goes out. The ids stay the same, so
  // the book writes the change but reports nothing as added or gone.
  await after.queues.change(sessionID, (queue) => ({ ...queue, items: queue.items.map(ofTask) }))
  await finishAgain()
  await eventually(async () => expect((await prompts()).at(-1)).toBe('nightly'))
})

test('a message never goes to another agent than the one it is for, and holds up the next one only while it is there', async () => {
  let tries = 0
  const server = await openServer((path, passOn) => {
    // Counts how often the server looks for the agent, which tells the tries apart without
    // measuring time.
    if (path.startsWith('/api/agent')) tries += 1
    return passOn()
  })
  await server.add('for one that is gone', { sendConfig: { ...sendConfig, agent: 'careful' } })
  await eventually(async () => expect(server.published.at(-1)!.session).toMatchObject({ sendingId: null, waitsFor: 'agent' }))
  expect(await prompts()).toEqual([])
  await server.add('next')
  // The third try would come four seconds later.
  await eventually(async () => expect(tries).toBe(2))
  const [first] = await server.items()
  // While it is on its way it can't be deleted.
  await eventually(async () => expect(await (await server.call('DELETE', `/items/${first!.id}`)).json()).toMatchObject({ isRemoved: true }))
  // Three seconds are less than the four until the next try. "next" must therefore go out because
  // the message before it was removed, not because a retry came round.
  await vi.waitFor(async () => expect(await prompts()).toEqual(['next']), { timeout: 3_000 })
})

test('a message never goes to another provider than the one it is for, and waits until that is connected again', async () => {
  let providerID = 'other'
  const server = await openServer(async (path, passOn) => {
    // The model keeps its id and only the provider differs, so a match by model id alone would
    // send the message to the wrong one. The variable is read at each request, and changing it
    // later connects the right provider.
    return path === '/api/model' ? Response.json({ data: [{ providerID, id: 'instant' }] }) : passOn()
  })
  await server.add('for the demonstration alone')
  await eventually(async () => expect(server.published.at(-1)!.session).toMatchObject({ sendingId: null, waitsFor: 'provider' }))
  expect(await prompts()).toEqual([])
  providerID = 'demonstration'
  await eventually(async () => expect(await prompts()).toEqual(['for the demonstration alone']))
})

test('a message waits in a session that was archived in a terminal while nobody heard of it', async () => {
  let asked = 0
  let archived: number | undefined = 1
  const server = await openServer(async (path, passOn) => {
    const answer = await passOn()
    if (path !== `/api/session/${sessionID}`) return answer
    asked += 1
    const { data } = (await answer.json()) as { data: SessionInfo }
    // Here the time stands in the session itself, while the server's own `archivedAt` stays null.
    // Once `archived` is undefined, JSON drops the field and the session counts as open again.
    return Response.json({ data: { ...data, time: { ...data.time, archived } } })
  })
  await server.add('later')
  // The first question is that of the addition.
  await eventually(async () => expect(asked).toBeGreaterThan(1))
  await pause(500)
  expect([await prompts(), await server.texts()]).toEqual([[], ['later']])
  archived = undefined
  await server.add('now')
  await eventually(async () => expect(await prompts()).toEqual(['later', 'now']))
})

test('a command that waited is carried out as one', async () => {
  const server = await openServer()
  await server.add('/review the tests')
  await server.add('/nothing of that name')
  await eventually(async () => expect(await server.texts()).toEqual([]))
  // A known command leaves a user message with its name and arguments in the metadata. An unknown
  // name goes out as a plain prompt, slash included, so that the words are not lost.
  const [command, prompt] = (await transcript()).filter(({ type }) => type === 'user')
  expect(command).toMatchObject({
    text: expect.stringContaining('the tests'),
    metadata: { command: { name: 'review', arguments: 'the tests' } },
  })
  expect(prompt).toMatchObject({ text: '/nothing of that name' })
})

test('what waits goes out only when OpenCode has read its folder anew: it would end with what is dropped', async () => {
  const finish = await keepBusy()
  const calls: string[] = []
  const server = await openServer(async (path, passOn) => {
    // The delay gives the prompt time to overtake the reading of the folder. Paths are noted only
    // after their answer, so `calls` shows that the reading was finished before the prompt went
    // through.
    if (path === '/api/debug/location') await pause(500)
    const answer = await passOn()
    if (path === '/api/debug/location' || path.endsWith(`${sessionID}/prompt`)) calls.push(path)
    return answer
  })
  await server.add('next')
  expect(await server.folders.renew(folder)).toBe(false)
  await finish()
  await eventually(async () => expect(await prompts()).toEqual(['next']))
  expect(calls).toEqual(['/api/debug/location', `/api/session/${sessionID}/prompt`])
})

test('a command runs once, also when its answer or the server gets lost', async () => {
  const sent: string[] = []
  // Both times the command reaches OpenCode. The first answer is lost, and the same server finds
  // the command in the transcript; the second never comes, and the next server has to find it. Two
  // commands thus make two requests in all.
  const lose: Interceptor = async (path, passOn) => {
    if (!path.endsWith(`${sessionID}/command`)) return passOn()
    sent.push(path)
    await passOn()
    if (sent.length === 1) throw new Error('lost')
    // As if the server ended here: nobody notes that OpenCode has it.
    return new Promise(() => {})
  }
  const before = await openServer(lose)
  await before.add('/review the tests')
  await eventually(async () => expect(await before.texts()).toEqual([]))
  await before.add('/review the rest')
  await eventually(async () => expect(sent).toHaveLength(2))
  await before.close()
  const after = await openServer(lose)
  await eventually(async () => expect(await after.texts()).toEqual([]))
  expect(sent).toHaveLength(2)
})

// After a 504 the command has arrived, and one request must do. `ENOTFOUND` means that the host
// was not even found, so nothing can have arrived and a second request is right: hence 1 and 2.
test.each<[string, number, Interceptor]>([
  ['a proxy stops waiting for it', 1, (_path, passOn) => passOn().then(() => new Response(null, { status: 504 }))],
  [
    'OpenCode was out of reach',
    2,
    () => Promise.reject(new OpenCodeDownError('', { cause: Object.assign(new Error('away'), { code: 'ENOTFOUND' }) })),
  ],
])('a command runs once when %s', async (_what, times, fail) => {
  let sent = 0
  const server = await openServer((path, passOn) => {
    return path.endsWith(`${sessionID}/command`) && ++sent === 1 ? fail(path, passOn) : passOn()
  })
  await server.add('/review the tests')
  await eventually(async () => expect(await server.texts()).toEqual([]))
  expect(sent).toBe(times)
  expect((await transcript()).filter(({ type }) => type === 'user')).toHaveLength(1)
})

test('a command that may still come waits for the user, also after a restart, and leaves the queue once it has come', async () => {
  let sent = 0
  const lose: Interceptor = (path, passOn) => {
    if (!path.endsWith(`${sessionID}/command`)) return passOn()
    sent += 1
    // A plain error does not tell whether the command arrived. Sending it again might run it twice
    // and dropping it might lose it, so it stays for the user to decide.
    return Promise.reject(new Error('lost'))
  }
  const before = await openServer(lose)
  await before.add('/review the tests')
  await eventually(async () => expect(before.published.at(-1)!.session).toMatchObject({ sendingId: null, waitsFor: 'unconfirmed' }))
  await before.close()
  const after = await openServer(lose)
  await pause(1_000)
  // What else the user writes says nothing about it.
  await client.session.prompt({ sessionID, text: 'Are you there?' })
  await eventually(async () => expect((await transcript()).at(-1)).toMatchObject({ type: 'idle' }))
  await pause(1_000)
  const [queue] = (await after.snapshot()).sessions
  expect(queue).toMatchObject({ waitsFor: 'unconfirmed', items: [{ text: '/review the tests' }] })
  // Sent through `client`, it bypasses the interceptor and leaves `sent` at 1. It names the
  // waiting command, which the prompt before did not, and so it settles the matter.
  await client.session.command({ sessionID, name: 'review', text: 'the tests' })
  await eventually(async () => expect(await after.texts()).toEqual([]))
  // As when its removal is undone.
  await after.add('/review the tests', { isCommandSent: queue!.items[0]!.isCommandSent })
  await pause(1_000)
  // `lose` serves both servers, so the 1 covers the whole test. The item that was put back is
  // neither sent nor matched with the command that had come before it.
  expect([sent, await after.texts()]).toEqual([1, ['/review the tests']])
})

test('a command that fails by itself runs again only when the user goes on', async () => {
  let sent = 0
  const server = await openServer(async (path, passOn) => {
    // The first command request makes `sent` 1 and gets the forged failure; from the second on, 2
    // > 1 passes it through. Unlike a lost answer, this one says for certain that the command
    // failed.
    if (!path.endsWith(`${sessionID}/command`) || ++sent > 1) return passOn()
    return Response.json({ _tag: 'CommandExecutionError', command: 'review', message: 'No tests' }, { status: 500 })
  })
  await server.add('/review the tests')
  await eventually(async () => expect(server.published.at(-1)!.session).toMatchObject({ sendingId: null, waitsFor: 'command' }))
  // The next try would come after two seconds.
  await pause(2_500)
  expect([sent, await server.texts()]).toEqual([1, ['/review the tests']])
  await client.session.prompt({ sessionID, text: 'go on' })
  await eventually(async () => expect(await server.texts()).toEqual([]))
  expect(sent).toBe(2)
})

test('additions keep their place, count once and push out the oldest of twenty', async () => {
  await keepBusy()
  const server = await openServer()
  await server.add('b', { requestId: 'same' })
  await server.add('b', { requestId: 'same' })
  await server.add('a', {}, 0)
  expect(await server.texts()).toEqual(['a', 'b'])
  // Meanwhile "c" has come, and one of those that were sorted has gone.
  await server.add('c')
  const [a] = await server.items()
  // "same" stands for "b", which was added by that request. "gone" is passed over, and "c", which
  // the order does not name, keeps its place behind the sorted ones.
  await server.call('PUT', '/order', { itemIds: ['gone', 'same', a!.id] })
  expect(await server.texts()).toEqual(['b', 'a', 'c'])
  // Three are waiting, and 19 more make 22. The two at the front, "b" and "a", have to go, which
  // leaves "c" and the 19.
  const more = Array.from({ length: 19 }, (_, index) => String(index))
  for (const text of more) await server.add(text)
  expect(await server.texts()).toEqual(['c', ...more])
})

test('windows learn of messages that wait in isolated spaces, too', async () => {
  const server = await openServer()
  await server.call('PUT', '/hold', { held: true })
  // Goes through `call`, as `add` names the temporary folder. The hold keeps the item in the
  // queue, so that the snapshot can show it.
  await server.call('POST', '/items', { directory: '/spaces/s-1', item: { content: 'later', text: 'later', sendConfig } })
  expect(await server.texts()).toEqual(['later'])
})
