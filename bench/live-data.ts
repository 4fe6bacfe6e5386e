/*
 * Measures a page with the live copy against an empty page that only fetches and parses, both in
 * one browser and fed by one played server. `figures` first times the opening of a folder and a
 * long session, then the work and memory under streaming. The pages are driven through
 * `window.bench`, which both offer, and through their global `longestTask`; processor time and
 * memory come from the browser's own metrics. The measurements run one after another, so that they
 * don't disturb each other.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type Browser, type CDPSession, chromium, type Page } from '@playwright/test'
import { build } from 'vite'
import { findChromium } from '../scripts/chromium.mjs'
import { iconMarkup } from '../scripts/vite/icon-markup.mjs'
import type { Figure } from './figure'
import { directory, longSessionId, type PlayedServer, startPlayedServer, streamingSessions } from './live-data-server'

/**
 * For each session, one word to a delta: twenty sessions together make 4,000 deltas a second.
 */
const wordsPerSecond = 200
const measuredSeconds = 5

/**
 * Put at the head of both pages, so it observes before their own scripts run. The browser reports
 * only tasks longer than 50 ms here, so 0 means that none was.
 */
const noteTasks = `<!doctype html><script>
  window.longestTask = 0
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) window.longestTask = Math.max(window.longestTask, duration)
  }).observe({ type: 'longtask' })
</script>`

/** Receives the same frames and answers, and parses them. */
const emptyPage = `${noteTasks}<script>
  const headers = { 'x-morvalen-window': '1' }
  fetch('/auth/url-token', { method: 'POST', headers }).then((answer) => answer.json()).then(({ token }) => {
    const socket = new WebSocket(location.origin.replace('http', 'ws') + '/api/morvalen/message-stream/ws?mv_url_token=' + token)
    socket.onmessage = ({ data }) => JSON.parse(data)
  })
  window.bench = {
    openDirectory: () => 0,
    storeUpdates: () => 0,
    async read(path) {
      const started = performance.now()
      for (let cursor = ''; cursor !== undefined; ) {
        const page = await (await fetch(path + cursor, { headers })).json()
        cursor = page.cursor.next && '&cursor=' + page.cursor.next
      }
      return performance.now() - started
    },
  }
</script>`

const livePage = `${noteTasks}<script type="module" src="/page.js"></script>`

/** What the live copy of a window costs the page while twenty sessions answer, and how long it takes to fill it. */
export async function figures(): Promise<Figure[]> {
  // The two pages are spread in after the built scripts. The live one asks for `/page.js`, the
  // name that the build gives its entry.
  const server = await startPlayedServer({ ...(await buildPage()), '/': livePage, '/empty': emptyPage })
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined })
  try {
    return [...(await measureOpening(browser, server)), ...(await measureStreaming(browser, server))]
  } finally {
    await browser.close()
    server.close()
  }
}

/** The scripts of a page that holds the live copy by itself, without any view. */
async function buildPage(): Promise<Record<string, string>> {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-bench-'))
  await build({
    configFile: false,
    logLevel: 'error',
    plugins: [iconMarkup()],
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      outDir: folder,
      target: 'es2023',
      lib: { entry: fileURLToPath(new URL('live-data-page.ts', import.meta.url)), formats: ['es'], fileName: 'page' },
    },
  })
  // Read recursively, since the build may put further chunks in folders, and each is served under
  // its path there. With everything in memory, the temporary folder can go.
  const names = (await readdir(folder, { recursive: true })).filter((name) => name.endsWith('.js'))
  const files = await Promise.all(names.map(async (name) => [`/${name}`, await readFile(join(folder, name), 'utf8')] as const))
  await rm(folder, { recursive: true })
  return Object.fromEntries(files)
}

type OpenPage = { page: Page; devtools: CDPSession }

async function open(browser: Browser, address: string): Promise<OpenPage> {
  const page = await browser.newPage()
  await page.goto(address)
  await page.waitForFunction('window.bench')
  // Loading the scripts is not what is measured here.
  await page.evaluate('window.longestTask = 0')
  // The metrics are read over this session, and they are gathered only once `Performance` is
  // enabled.
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable')
  return { page, devtools }
}

/** Runs an expression in the page that answers a number. */
const ask = ({ page }: OpenPage, expression: string) => page.evaluate(expression) as Promise<number>

/** What the baselines do: receive the same frames and answers, and parse them. */
const against = 'parsing alone'
const aim = 'under twice that'

async function measureOpening(browser: Browser, server: PlayedServer): Promise<Figure[]> {
  const empty = await open(browser, `${server.address}/empty`)
  const live = await open(browser, server.address)
  const session = `'${directory}', '${longSessionId}'`
  const history = `/api/session/${longSessionId}/message?limit=100`
  // The order matters: the folder's step connects the live page, and the session steps need that.
  // Each `read` already has a query, because the empty page appends `&cursor=` to it. The folder
  // takes four requests of 500. Starting at cursor 1900 leaves one page of 100 messages, so the
  // second step makes a single request, while the third goes through all twenty pages.
  const steps = [
    { name: 'Folder with 2,000 sessions, opening', run: `openDirectory('${directory}')`, read: '/api/session?limit=500' },
    { name: 'Session with 2,000 messages, opening', run: `openSession(${session})`, read: `${history}&cursor=1900` },
    { name: 'Session with 2,000 messages, loading all', run: `loadWholeSession(${session})`, read: history },
  ]
  const figures: Figure[] = []
  for (const { name, run, read } of steps) {
    const baseline = await ask(empty, `bench.read('${read}')`)
    figures.push({ name, value: await ask(live, `bench.${run}`), baseline, unit: 'ms', against, aim })
  }
  // Taken over all three steps together, as nothing resets it between them.
  const [value, baseline] = [await ask(live, 'longestTask'), await ask(empty, 'longestTask')]
  await Promise.all([empty.page.close(), live.page.close()])
  return [...figures, { name: 'Longest task meanwhile', value, baseline, unit: 'ms', against, aim: 'under 50' }]
}

async function measureStreaming(browser: Browser, server: PlayedServer): Promise<Figure[]> {
  // `streamTo` closes its page before the next one opens. The server sends to every connected
  // socket, so two open pages would both be working during each measurement.
  const empty = await streamTo(await open(browser, `${server.address}/empty`), server)
  const live = await streamTo(await open(browser, server.address), server)
  const title = `${streamingSessions} sessions at ${wordsPerSecond} deltas/s`
  // The empty page has no store and would count 0 updates, so that figure is set against one
  // delivery every 16 ms, which is 62.5 a second.
  return [
    { name: `${title}, main thread a second`, value: live.busy, baseline: empty.busy, unit: 'ms', against, aim },
    { name: `${title}, longest task`, value: live.longestTask, baseline: empty.longestTask, unit: 'ms', against, aim: 'under 50' },
    { name: `${title}, store updates a second`, value: live.updates, baseline: 1000 / 16, unit: '', against: 'deliveries', aim: 'no more' },
    { name: `${title}, memory after 10 minutes`, value: live.memory, baseline: empty.memory, unit: 'MB', against: 'an empty page' },
  ]
}

async function streamTo(opened: OpenPage, server: PlayedServer) {
  await ask(opened, `bench.openDirectory('${directory}')`)
  const stop = server.stream(wordsPerSecond)
  // Lets the stream get going, so that opening the folder and the first frames count neither as
  // busy time nor as longest task.
  await pause(2)
  await ask(opened, 'longestTask = 0')
  const [busyBefore, updatesBefore] = [await busyTime(opened), await ask(opened, 'bench.storeUpdates()')]
  await pause(measuredSeconds)
  // The counters only grow, so the difference is what counts: 600 ms more after 5 seconds is 120
  // ms a second.
  const busy = ((await busyTime(opened)) - busyBefore) / measuredSeconds
  const updates = ((await ask(opened, 'bench.storeUpdates()')) - updatesBefore) / measuredSeconds
  const longestTask = await ask(opened, 'longestTask')
  stop()
  // Ten minutes' worth without waiting ten minutes: 120,000 words for each session, or 80 steps of
  // 1,500. It comes after the other figures are read, because at this speed it would spoil them.
  await server.flood(10 * 60 * wordsPerSecond)
  await comeToRest(opened)
  const memory = await usedMemory(opened)
  await opened.page.close()
  return { busy, updates, longestTask, memory }
}

async function metric({ devtools }: OpenPage, name: string): Promise<number> {
  const { metrics } = await devtools.send('Performance.getMetrics')
  // A metric that the browser doesn't report counts as 0.
  return metrics.find((one) => one.name === name)?.value ?? 0
}

/**
 * The browser gives the sum of all tasks so far in seconds; this makes it milliseconds.
 */
const busyTime = async (opened: OpenPage) => (await metric(opened, 'TaskDuration')) * 1000

/** What the network still holds reaches the page after everything was sent. */
async function comeToRest(opened: OpenPage): Promise<void> {
  // Goes on until a second of waiting adds no more than 50 ms of work. Readings of 3,000, 3,900
  // and 3,930 end it at the third. Starting from `-Infinity` makes sure that it waits at least
  // once.
  for (let before = -Infinity, now = 0; now - before > 50;) {
    before = now
    await pause(1)
    now = await busyTime(opened)
  }
}

async function usedMemory(opened: OpenPage): Promise<number> {
  // Without this, objects that are no longer used but not yet collected would count as memory
  // held.
  await opened.devtools.send('HeapProfiler.collectGarbage')
  return (await metric(opened, 'JSHeapUsedSize')) / 1e6
}

/**
 * Takes seconds, so `pause(2)` waits 2,000 ms.
 */
const pause = (seconds: number) => new Promise((resolve) => setTimeout(resolve, seconds * 1000))
