/*
 * Compares our server with a plain one in front of the same agent: how fast it starts, reads a
 * long list, passes on events and delivers the first page. Starts are timed first with servers of
 * their own; one agent and one server of each kind then serve the other measurements, which run
 * one after another so as not to disturb each other. Event delays need no clocks in step, because
 * this process notes each arrival itself and matches the roads by event id.
 */
import { createInterface } from 'node:readline'
import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'
import { setTimeout as wait } from 'node:timers/promises'
import { OpenCode, type OpenCodeClient } from '@opencode/client'
import { chromium } from '@playwright/test'
import WebSocket from 'ws'
import { findChromium } from '../scripts/chromium.mjs'
import type { Figure } from './figure'
import { median, percentile } from './figure'
import { benchProject, type Started, startBuiltAgent, startBuiltServer, startPlainServer, usageOf } from './processes'

const streams = 20
/**
 * For each session, so twenty of them make 4,000 deltas a second in all.
 */
const deltasPerSecond = 200
const streamSeconds = 10

/** The server by itself: its start, a long list, many streams at once, and the first page. */
export async function figures(): Promise<Figure[]> {
  const start = await measureStart()
  const agent = await startBuiltAgent()
  const server = await startBuiltServer({ OPENCODE_URL: agent.address })
  const plain = await startPlainServer(agent.address)
  await fetch(`${server.address}/api/opencode/health?wait=30000`)
  return [
    start,
    await measureList(agent, server, plain),
    ...(await measureStreams(agent, server, plain)),
    ...(await measurePage(server, plain)),
  ]
}

async function measureStart(): Promise<Figure> {
  // The clock stops at the first answer from `/health`. Stopping the server comes after that and
  // is awaited, so it neither counts nor overlaps with the next start.
  const timeOf = async (start: () => Promise<Started>) => {
    const times: number[] = []
    for (let round = 0; round < 5; round++) {
      const began = performance.now()
      const started = await start()
      await fetch(`${started.address}/health`)
      times.push(performance.now() - began)
      await started.stop()
    }
    return median(times)
  }
  const baseline = await timeOf(startPlainServer)
  return {
    name: 'Server start until its first answer',
    value: await timeOf(startBuiltServer),
    baseline,
    unit: 'ms',
    against: 'bare server',
  }
}

async function measureList(agent: Started, server: Started, plain: Started): Promise<Figure> {
  const client = clientOf(agent)
  const session = await client.session.create({ location: { directory: benchProject } })
  // Forty batches of fifty, numbered 0 to 1999. Within a batch the requests run at once, so the
  // messages may be stored in another order than their numbers.
  for (let count = 0; count < 2_000; count += 50) {
    await Promise.all(
      Array.from({ length: 50 }, (_, index) =>
        client.session.synthetic({
          sessionID: session.id,
          text: `Message ${count + index}. ${'A line of text. '.repeat(20)}`,
          resume: false,
        }),
      ),
    )
  }
  // Reads the whole list page by page, as a client would, and takes the median of seven passes.
  // With full pages of 200, the 2,000 messages need ten requests one after another, and parsing
  // the answers counts too.
  const readAll = async (address: string) => {
    const times: number[] = []
    for (let round = 0; round < 7; round++) {
      const began = performance.now()
      let cursor: string | undefined
      do {
        const query = new URLSearchParams(cursor ? { limit: '200', cursor } : { limit: '200' })
        const answer = await fetch(`${address}/api/session/${session.id}/message?${query}`)
        const page = (await answer.json()) as { data: unknown[]; cursor?: { next?: string | null } }
        // An empty page ends the loop even if it carries a cursor; otherwise a server that keeps
        // handing one out would be asked forever.
        cursor = page.data.length > 0 ? (page.cursor?.next ?? undefined) : undefined
      } while (cursor)
      times.push(performance.now() - began)
    }
    return median(times)
  }
  const baseline = await readAll(plain.address)
  return { name: 'List of 2,000 messages', value: await readAll(server.address), baseline, unit: 'ms', against: 'bare relay' }
}

async function measureStreams(agent: Started, server: Started, plain: Started): Promise<Figure[]> {
  const client = clientOf(agent)
  const stopped = new AbortController()
  // Every road notes when an event arrives; the agent's own stream is where they set out.
  const [direct, relayed] = [new Map<string, number>(), new Map<string, number>()]
  // Not awaited, because these two run until the abort below. The socket is awaited, but only
  // until it is ready.
  void followEvents(agent.address, direct, stopped.signal)
  void followEvents(plain.address, relayed, stopped.signal)
  const socketTimes = await followSocket(server)

  const sessions = await Promise.all(
    Array.from({ length: streams }, () => client.session.create({ location: { directory: benchProject } })),
  )
  // The streams last 14 seconds: two to get going, ten that are measured and two to spare, so that
  // none runs dry before the second reading of the processor.
  await Promise.all(
    sessions.map((session) =>
      client.session.command({ sessionID: session.id, name: 'show', text: `stream seconds=${streamSeconds + 4} rate=${deltasPerSecond}` }),
    ),
  )
  await wait(2_000)
  const before = await Promise.all([usageOf(server.pid), usageOf(plain.pid)])
  const began = performance.now()
  await wait(streamSeconds * 1_000)
  const after = await Promise.all([usageOf(server.pid), usageOf(plain.pid)])
  const elapsed = performance.now() - began
  // Index 0 is our server and 1 the plain one, as in the two readings. Processor time is in
  // milliseconds like `elapsed`: 2,500 used in 10,000 gives 25 % of a core.
  const share = (index: 0 | 1) => ((after[index].processor - before[index].processor) / elapsed) * 100
  await Promise.all(sessions.map((session) => client.session.interrupt({ sessionID: session.id })))
  stopped.abort()
  socketTimes.close()

  // Delay of each event against the agent's own stream: noted there at 1,000.0 and here at
  // 1,001.5, it adds 1.5 ms. Events that the direct stream didn't see are left out, as they have
  // nothing to be compared with. The maps hold everything since the connection, not just the ten
  // measured seconds.
  const added = (times: Map<string, number>) =>
    [...times].flatMap(([id, time]) => {
      const set = direct.get(id)
      return set === undefined ? [] : [time - set]
    })
  const ours = added(socketTimes.arrivals)
  const bare = added(relayed)
  const title = `${streams} sessions at ${deltasPerSecond} deltas a second`
  return [
    {
      name: `${title}: added to a delta, median`,
      value: median(ours),
      baseline: median(bare),
      unit: 'ms',
      against: 'bare relay',
      aim: 'under 2 ms',
    },
    {
      name: `${title}: added to a delta, 95 of 100`,
      value: percentile(ours, 95),
      baseline: percentile(bare, 95),
      unit: 'ms',
      against: 'bare relay',
    },
    { name: `${title}: server's processor`, value: share(0), baseline: share(1), unit: '% core', against: 'bare relay', aim: 'under 25 %' },
    { name: `${title}: server's memory`, value: after[0].memory, baseline: after[1].memory, unit: 'MB', against: 'bare relay' },
  ]
}

async function measurePage(server: Started, plain: Started): Promise<Figure[]> {
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined })
  // All six visits share one context and so one cache, while each gets a fresh page. Five of them
  // are timed.
  const open = async (address: string, ready: string) => {
    const context = await browser.newContext()
    const times: number[] = []
    let bytes = 0
    // The first visit fills the cache and counts what comes over the wire, the others are timed.
    for (let visit = 0; visit < 6; visit++) {
      const page = await context.newPage()
      const session = await context.newCDPSession(page)
      await session.send('Network.enable')
      if (visit === 0)
        session.on('Network.loadingFinished', ({ encodedDataLength }) => {
          // Size as transferred, so compressed where the server compresses. What finishes after
          // the page is closed isn't counted.
          bytes += encodedDataLength
        })
      const began = performance.now()
      // Returns as soon as the navigation is committed, so the wait for the selector decides when
      // the clock stops.
      await page.goto(address, { waitUntil: 'commit' })
      await page.locator(ready).first().waitFor({ state: 'attached' })
      if (visit > 0) times.push(performance.now() - began)
      await page.close()
    }
    await context.close()
    return { time: median(times), kilobytes: bytes / 1024 }
  }
  // Ours has to have rendered something inside the root; for the plain page the root element
  // itself is enough.
  const [ours, empty] = [await open(server.address, '#root > *'), await open(plain.address, '#root')]
  await browser.close()
  return [
    { name: 'Page until it shows something, cache warm', value: ours.time, baseline: empty.time, unit: 'ms', against: 'empty page' },
    { name: 'Page: loaded before that, cache empty', value: ours.kilobytes, baseline: empty.kilobytes, unit: 'KB', against: 'empty page' },
  ]
}

function clientOf(agent: Started): OpenCodeClient {
  return OpenCode.make({ baseUrl: agent.address, headers: { 'x-opencode-directory': encodeURIComponent(benchProject) } })
}

/**
 * Reads a stream of server-sent events line by line and expects each `data: ` line to hold a whole
 * JSON object. Other lines, such as the blank ones between events, are skipped.
 */
async function followEvents(address: string, arrivals: Map<string, number>, signal: AbortSignal): Promise<void> {
  try {
    const { body } = await fetch(`${address}/api/event`, { signal })
    for await (const line of createInterface({ input: Readable.fromWeb(body as ReadableStream) })) {
      if (line.startsWith('data: ')) arrivals.set((JSON.parse(line.slice('data: '.length)) as { id: string }).id, performance.now())
    }
  } catch (error) {
    // An abort is the normal end here; any other failure is passed on.
    if (!signal.aborted) throw error
  }
}

async function followSocket(server: Started): Promise<{ arrivals: Map<string, number>; close(): void }> {
  const answer = await fetch(`${server.address}/auth/url-token`, { method: 'POST' })
  const { token } = (await answer.json()) as { token: string }
  // Replaces just the first `http`, so `https` turns into `wss`.
  const address = `${server.address.replace('http', 'ws')}/api/morvalen/message-stream/ws?mv_url_token=${token}`
  const socket = new WebSocket(address, { origin: server.address })
  const arrivals = new Map<string, number>()
  // Settles with the `ready` frame, but the listener stays and goes on filling the map that the
  // caller already holds. An error before that frame rejects; a later one changes nothing, since
  // the promise is settled.
  await new Promise<void>((resolve, reject) => {
    socket.on('error', reject)
    socket.on('message', (data) => {
      const time = performance.now()
      const frame = JSON.parse(String(data)) as { type: string; payload?: { id?: string } }
      if (frame.type === 'ready') resolve()
      // Frames without an event id, such as `ready` itself, have no counterpart on the other
      // roads.
      if (frame.payload?.id) arrivals.set(frame.payload.id, time)
    })
  })
  return { arrivals, close: () => socket.close() }
}
