/*
 * Measures how long the built application takes from navigation to ready and how much it loads,
 * beside a bare React page from the same server. `figures` saves a project, adds the bare page to
 * the client folder, and then opens both by turns through `open`, each in a browser profile of its
 * own. The first visit of each gives the sizes, the 15 after it give the medians of time. Profiles
 * and added files are taken away at the end, also when a visit fails.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { brotliCompressSync } from 'node:zlib'
import { type BrowserContext, chromium } from '@playwright/test'
import { build } from 'vite'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { projectIdForPath } from '../src/contract/projects'
import { type Figure, median } from './figure'
import { benchProject, startBuiltServer } from './processes'

const visits = 15
const timeToCompile = 1_500
const pages = fileURLToPath(new URL('../dist/client/', import.meta.url))
const against = 'empty page with React'

/**
 * `readyAt` and `processor` are in milliseconds, the two sizes in units of 1024 bytes. `readyAt`
 * counts from the start of the page's own navigation, not from the call of `open`.
 */
type Start = { readyAt: number; processor: number; scriptKilobytes: number; kilobytes: number }

/** The application from its address to ready, beside a page from the same server that has React and nothing else. */
export async function figures(): Promise<Figure[]> {
  const server = await startBuiltServer()
  await fetch(`${server.address}/api/opencode/health?wait=30000`)
  await openProject(server.address)
  const removeEmptyPage = await addEmptyPage()
  const profiles = await mkdtemp(join(tmpdir(), 'morvalen-bench-'))
  const launch = (name: string) =>
    chromium.launchPersistentContext(join(profiles, name), { executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  // As at a user's: a private window would compile all script at each visit.
  const [ours, empty] = [await launch('ours'), await launch('empty')]
  try {
    const emptyPage = `${server.address}/empty.html`
    // The first visit fills the cache and counts what comes over the wire. The others are timed: in turns, so that whatever
    // else the machine does falls on both.
    const first = { ours: await open(ours, server.address), empty: await open(empty, emptyPage) }
    const warm: { ours: Start[]; empty: Start[] } = { ours: [], empty: [] }
    for (let visit = 0; visit < visits; visit += 1) {
      warm.ours.push(await open(ours, server.address))
      warm.empty.push(await open(empty, emptyPage))
    }
    // Each field gets its own median, so the time and the processor time may come from different
    // visits. One slow visit among the 15 hardly moves either.
    const middle = (starts: Start[], name: keyof Start) => median(starts.map((start) => start[name]))
    const timed = (name: keyof Start) => ({ value: middle(warm.ours, name), baseline: middle(warm.empty, name), unit: 'ms', against })
    // Taken from the first visits alone: a file that comes out of the cache has a `transferSize`
    // of 0.
    const loaded = (name: keyof Start) => ({ value: first.ours[name], baseline: first.empty[name], unit: 'KB', against })
    return [
      { name: 'Application until ready, cache warm', ...timed('readyAt'), aim: 'at most 3 times the page' },
      { name: 'Application until ready: processor time of the page', ...timed('processor') },
      { name: 'Application until ready: script loaded, cache empty', ...loaded('scriptKilobytes'), aim: 'at most 400 KB' },
      { name: 'Application until ready: all loaded, cache empty', ...loaded('kilobytes') },
    ]
  } finally {
    // The browsers write to their profiles until they are closed, so the folders go after that.
    await Promise.all([ours.close(), empty.close()])
    await rm(profiles, { recursive: true, force: true })
    await removeEmptyPage()
  }
}

export async function openProject(address: string): Promise<void> {
  const id = projectIdForPath(benchProject)
  const settings = { projects: [{ id, path: benchProject }], activeProjectId: id }
  const headers = { 'content-type': 'application/json' }
  const answer = await fetch(`${address}/api/config/settings`, { method: 'PUT', headers, body: JSON.stringify(settings) })
  if (!answer.ok) throw new Error(`The settings could not be saved: ${await answer.text()}`)
}

async function open(context: BrowserContext, address: string): Promise<Start> {
  const page = await context.newPage()
  const devtools = await context.newCDPSession(page)
  // Counts the time the thread really ran. By default `TaskDuration` would include the time in
  // which other processes had the processor.
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  // Runs before the page's own scripts, so the event cannot be missed. The page notes the moment
  // itself, which keeps the delay of the polling below out of the figure.
  await page.addInitScript(() => {
    addEventListener('morvalen:app-ready', () => Object.assign(window, { readyAt: performance.now() }))
  })
  await page.goto(address, { waitUntil: 'commit' })
  const ready = await page.waitForFunction(() => (window as { readyAt?: number }).readyAt)
  // Read before anything else is evaluated in the page, since that work would be added to the
  // tasks counted.
  const { metrics } = await devtools.send('Performance.getMetrics')
  const readyAt = (await ready.jsonValue()) ?? NaN
  // What had arrived by then: fetching ahead begins at once, and is not waited for.
  const arrived = await page.evaluate((end) => {
    // The entry of the navigation is a `PerformanceResourceTiming` too, so the document itself is
    // part of `kilobytes`.
    const entries = performance.getEntries().filter((entry) => entry instanceof PerformanceResourceTiming)
    return entries.filter(({ responseEnd }) => responseEnd <= end).map(({ name, transferSize }) => ({ name, transferSize }))
  }, readyAt)
  const kilobytesOf = (files: typeof arrived) => files.reduce((sum, { transferSize }) => sum + transferSize, 0) / 1024
  // The browser gives `TaskDuration` in seconds: 0.25 becomes 250 ms.
  const start = {
    readyAt,
    processor: (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? NaN) * 1000,
    scriptKilobytes: kilobytesOf(arrived.filter(({ name }) => name.endsWith('.js'))),
    kilobytes: kilobytesOf(arrived),
  }
  // A page that is closed at once leaves no compiled script behind for the next visit.
  await page.waitForTimeout(timeToCompile)
  await page.close()
  return start
}

/** Puts the page beside the application's, packed like those. Answers what takes it away again. */
async function addEmptyPage(): Promise<() => Promise<void>> {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-bench-'))
  // Without the configuration file nothing of the application's own build applies. A library build
  // leaves `process.env.NODE_ENV` in the code, and a browser has no `process`, hence the `define`.
  await build({
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      outDir: folder,
      target: 'es2023',
      lib: { entry: fileURLToPath(new URL('empty-page.ts', import.meta.url)), formats: ['es'], fileName: 'empty' },
    },
  })
  const script = await readFile(join(folder, 'empty.js'))
  await rm(folder, { recursive: true })
  const page = '<!doctype html><title>Empty</title><div id="root"></div><script type="module" src="/assets/empty.js"></script>'
  const files = { 'empty.html': page, 'assets/empty.js': script, 'assets/empty.js.br': brotliCompressSync(script) }
  // The `assets` folder has to be there from the build of the application, as `writeFile` makes no
  // folders.
  for (const [name, content] of Object.entries(files)) await writeFile(join(pages, name), content)
  return async () => {
    for (const name of Object.keys(files)) await rm(join(pages, name))
  }
}
