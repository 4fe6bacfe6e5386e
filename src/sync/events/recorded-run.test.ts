/*
 * Records the events of a real agent, multiplies them into four copies over two projects and plays
 * them back through a fake WebSocket that breaks off, repeats frames and sends them in lumps. The
 * expected stores come from routing the same events one at a time. beforeAll has to fill the run
 * first, and each playback then hands its frames, its random numbers and its done flag to the
 * sockets through static fields of PlayedSocket.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { OpenCode, type V2Event } from '@opencode/client'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { textOfPieces } from '../../../server/agent/scripts/stream'
import { startAgent } from '../../../server/agent/start-agent'
import { pause } from '../../lib/pause'
import { setRuntimeEndpoint } from '../../runtime/endpoint'
import { readEventStream } from '../../runtime/opencode/event-stream'
import { ChildStoreRegistry } from '../directories/child-store-registry'
import { createEventPipeline, type EventPipeline } from './event-pipeline'
import { createTestRouter } from './test-event-router'

// What an agent did in two projects at once, played back through a network that breaks, repeats itself and delivers in
// lumps. Whatever it does, the stores must hold what they hold when every event comes by itself.

type Recorded = { directory: string; event: V2Event }

/**
 * The test looks for the text of 5,000 pieces, which the last script streams in its one second.
 * Change both together.
 */
const scripts = ['read', 'todo', 'retry', 'error', 'compact', 'stream seconds=1 rate=5000']
let root: string
let run: Recorded[]

beforeAll(async () => {
  // rename finds the project's path by its text, so the path must be free of links, such as the
  // temporary folder has on macOS.
  root = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-recorded-')))
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(root, 'config'))
  const recorded = await record(join(root, 'project'))
  // The copies follow one another: 0 and 2 go to the first project, 1 and 3 to the second.
  run = Array.from({ length: 4 }, (_, copy) => recorded.map((one) => rename(one, copy))).flat()
}, 90_000)

afterAll(async () => {
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
  await rm(root, { recursive: true, force: true, maxRetries: 3 })
})

async function record(directory: string): Promise<V2Event[]> {
  await mkdir(directory)
  await writeFile(join(directory, 'README.md'), '# Test\n')
  const agent = await startAgent({ port: 0, dataDirectory: join(root, 'data'), secret: null, workingDirectory: directory })
  const { session } = OpenCode.make({ baseUrl: agent.url })
  setRuntimeEndpoint({ apiBaseUrl: agent.url })
  const recorded: V2Event[] = []
  const listening = new AbortController()
  const reading = (async () => {
    for await (const one of readEventStream(listening.signal)) recorded.push(one as V2Event)
  })().catch(() => {})
  // Sessions start only after the stream has delivered something, else their first events could be
  // missing from the recording.
  await vi.waitUntil(() => recorded.length > 0)

  await Promise.all(
    scripts.map(async (script) => {
      const model = { providerID: 'demonstration', id: script.startsWith('stream') ? 'swift' : 'instant' }
      const { id: sessionID } = await session.create({ location: { directory }, model })
      await session.command({ sessionID, name: 'show', text: script })
      await vi.waitUntil(async () => (await session.get({ sessionID })).time.idle !== undefined, { timeout: 60_000 })
    }),
  )
  listening.abort()
  // The stream is stopped and read to its end before the agent closes, so that nothing is added to
  // the list after it is returned.
  await reading
  await agent.close()
  return recorded
}

/** The same work once more, by other sessions in one of two projects. */
function rename(event: V2Event, copy: number): Recorded {
  const directory = projects[copy % 2]!
  // Gives each copy ids of its own while the prefixes stay intact: in copy 2, ses_abc becomes
  // ses_2abc. Working on the text also reaches ids deep inside the payload.
  const text = JSON.stringify(event)
    .replace(/\b(ses|msg|evt|call)_/g, `$1_${copy}`)
    .replaceAll(join(root, 'project'), directory)
  // An event without a location names no project, so its folder has to be resolved from what the
  // router knows of the session.
  return { directory: event.location ? directory : 'global', event: JSON.parse(text) as V2Event }
}

/**
 * Declared below its use in rename, which works because rename first runs in beforeAll, after the
 * module has been evaluated.
 */
const projects = ['/projects/first', '/projects/second']

// ---- playing it back

/** A server that sends the run. It follows the rules of the real one: ids grow, and a window says where it goes on. */
class PlayedSocket {
  /**
   * Static, because the pipeline makes the sockets itself and the test never holds one.
   */
  static frames: string[] = []
  static random: () => number = () => 0
  static isDone = false
  readonly #listeners = new Map<string, (event: object) => void>()
  #isOpen = true

  constructor(address: string) {
    // The number after the dash is the index of the last frame received. After run1-99 with a
    // random 0.5, it goes on at 99 + 1 - 10 = 90, so frames 90 to 99 come twice. At most 19 are
    // repeated.
    const last = new URL(address).searchParams.get('lastEventId')
    // Some of what the window has already comes once more.
    const next = last ? Math.max(0, Number(last.split('-')[1]) + 1 - Math.floor(PlayedSocket.random() * 20)) : 0
    void this.#play(next)
  }

  addEventListener(type: string, listener: (event: object) => void): void {
    // One listener for each type; a second one would replace the first.
    this.#listeners.set(type, listener)
  }

  close(): void {
    this.#isOpen = false
  }

  async #play(next: number): Promise<void> {
    // Lets the constructor return first, so that listeners can be added before the ready message
    // is sent.
    await Promise.resolve()
    this.#tell('message', { data: JSON.stringify({ type: 'ready' }) })
    const { frames, random } = PlayedSocket
    // About seven connections in ten break off, after fewer than 6,000 frames or even at once. The
    // others are meant to last to the end.
    const end = random() < 0.7 ? next + Math.floor(random() * 6_000) : frames.length
    while (next < Math.min(end, frames.length) && this.#isOpen) {
      // A lump has 1 to 400 frames, delivered without a break in between. It may run past the
      // planned end, which is checked only between lumps. The name hides the imported pause inside
      // this loop alone; the wait below calls the import.
      for (const pause = next + Math.floor(random() * 400); next <= pause && next < frames.length; next++) {
        this.#tell('message', { data: frames[next] })
      }
      await pause(random() * 4)
    }
    // The socket that delivers the last frame stays open, so the pipeline has no reason to connect
    // again. 1006 is the code for a connection lost without a closing handshake.
    if (next >= frames.length) PlayedSocket.isDone = true
    else this.#tell('close', { code: 1006, reason: '' })
  }

  #tell(type: string, event: object): void {
    // Once the pipeline has closed the socket, it hears nothing more from it, not even the close.
    if (this.#isOpen) this.#listeners.get(type)?.(event)
  }
}

function createCopy() {
  const registry = new ChildStoreRegistry({ seedsSessions: () => false })
  // Views compare by identity: what a store has shown once must never change.
  for (const project of projects) registry.ensureChild(project, { bootstrap: false }).subscribe(freezeChanges)
  const router = createTestRouter(registry)
  const read = () =>
    [...registry.children].map(([directory, store]) => {
      // These revisions may differ with the way events are bundled, so they are left out of the
      // comparison.
      const { sessionRevision: _count, sessionEventRevision: _changed, sessionDeletedRevision: _deleted, ...state } = store.getState()
      return [directory, state]
    })
  return { router, read }
}

/**
 * Freezes what is new since the last state, so that a later write to it throws. Branches with the
 * same identity are skipped, and an object that replaced another is searched for its changed
 * parts. Arrays and objects without a predecessor are frozen only on the outside.
 */
function freezeChanges(now: object, before: object): void {
  for (const [key, value] of Object.entries(now)) {
    const held = (before as Record<string, unknown>)[key]
    if (value === held || typeof value !== 'object' || value === null) continue
    if (!Array.isArray(value) && typeof held === 'object' && held !== null) freezeChanges(value as object, held)
    Object.freeze(value)
  }
}

/** Deterministic, so that a failure can be repeated. */
function randomNumbers(seed: number): () => number {
  return () => {
    // The product stays far below 2^53, so it is exact. From a seed such as 1 to 4 the results lie
    // strictly between 0 and 1; a seed of 0 would give nothing but 0.
    seed = (seed * 48_271) % 2_147_483_647
    return seed / 2_147_483_647
  }
}

/** The two projects know nothing of each other: their events may come in any order towards each other. */
function shuffleProjects(events: readonly Recorded[], random: () => number): Recorded[] {
  const places = [...new Set(events.map(({ directory }) => directory))]
  // Reversed so that pop takes the oldest event first, which keeps the order within each folder.
  const queues = places.map((place) => events.filter(({ directory }) => directory === place).reverse())
  const shuffled: Recorded[] = []
  while (queues.some((queue) => queue.length > 0)) {
    const queue = queues[Math.floor(random() * queues.length)]!
    // A count of 2.5 takes three events, at 2.5, 1.5 and 0.5. If the chosen queue is already
    // empty, nothing is taken and the outer loop draws again.
    for (let count = random() * 300; count > 0 && queue.length > 0; count--) shuffled.push(queue.pop()!)
  }
  return shuffled
}

async function playBack(seed: number) {
  const random = randomNumbers(seed)
  // The static fields must be set before the pipeline is created, as its sockets read them.
  PlayedSocket.random = random
  PlayedSocket.isDone = false
  PlayedSocket.frames = shuffleProjects(run, random).map(({ directory, event }, index) => {
    // The index after the dash is what PlayedSocket reads back to find where a new connection goes
    // on.
    return JSON.stringify({ type: 'event', eventId: `run${seed}-${index}`, directory, payload: event })
  })
  const { router, read } = createCopy()
  const pipeline: EventPipeline = createEventPipeline({
    transport: 'ws',
    routeDirectory: (directory, event) => router.sessionDirectories.resolve(directory, event),
    onEvents: (directory, events) => router.route(directory, events),
    // Every break here can be resumed from the last id, so no connection may report a gap.
    onConnect: ({ eventsMissed }) => expect(eventsMissed).toBe(false),
    onDisconnect() {},
    onSpaceEvent() {},
    onNotice() {},
    reconnectDelayMs: 1,
  })
  await expect.poll(() => PlayedSocket.isDone, { timeout: 60_000 }).toBe(true)
  pipeline.cleanup()
  return read()
}

test('a run of 20,000 events gives the same stores however it arrives', async () => {
  // Replaced only now, because the recording in beforeAll needed the real network.
  vi.stubGlobal('WebSocket', PlayedSocket)
  vi.stubGlobal('fetch', async () => Response.json({ token: 'token', expiresAt: Date.now() + 3_600_000 }))
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  setRuntimeEndpoint({ apiBaseUrl: 'https://recorded.test' })
  expect(run.length).toBeGreaterThan(20_000)

  const plain = createCopy()
  const { unwrapOpenCodePayload } = await import('../../runtime/opencode/conversion/event-translation')
  // Each event is routed in a call of its own, without the pipeline, which gives the reference for
  // all playbacks.
  for (const { directory, event } of run) {
    for (const one of unwrapOpenCodePayload(event, directory).events) {
      plain.router.route(plain.router.sessionDirectories.resolve(directory, one), [one])
    }
  }
  const expected = plain.read()
  // Makes sure that the reference holds the streamed text; stores that all stayed empty would be
  // equal, too.
  expect(JSON.stringify(expected)).toContain(JSON.stringify(textOfPieces(5_000)))
  // One seed after the other: playbacks share the static fields of PlayedSocket and would disturb
  // each other if run at once.
  for (const seed of [1, 2, 3, 4]) expect(await playBack(seed)).toStrictEqual(expected)
}, 90_000)
