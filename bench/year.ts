import { cp, mkdir, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { type Browser, type BrowserContext, chromium, type Page } from '@playwright/test'
import { describeMessage } from '../e2e/long-session'
import { createRepository, startWorkspace, type Workspace } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { EventHub } from '../server/agent/events/event-hub'
import { findProjectRoot } from '../server/agent/projects/project-root'
import { SessionBook } from '../server/agent/sessions/session-book'
import { projectIdForPath } from '../src/contract/projects'
import { type Figure, median } from './figure'
import { allowNamedFunctions } from './transcript'

const rounds = 7
const year = 365 * 24 * 60 * 60_000

type Times = Record<'ready' | 'session' | 'question', number>
type Amounts = { projects: number; sessions: number; tabs: number }

/** How a window starts after a year of work, with many tabs open already, and how it did in the first week. */
export async function figures(): Promise<Figure[]> {
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  const [few, many] = [new Year(browser), new Year(browser)]
  try {
    // One tab stays open here, too: Chromium gives the process of its only tab to the next one, with the program compiled in it.
    await few.begin({ projects: 1, sessions: 10, tabs: 2 })
    await many.begin({ projects: 100, sessions: 10_000, tabs: 8 })
    const times: { few: Times; many: Times }[] = []
    // In turns, so that whatever else the machine does falls on both.
    for (let round = 0; round < rounds; round += 1) times.push({ few: await few.timeStart(), many: await many.timeStart() })
    const against = 'ten sessions, one project, 2 tabs'
    const usage = { baseline: await few.timeUsage(), value: await many.timeUsage(), unit: 'ms', against }
    const figure = (name: string, key: keyof Times): Figure => {
      const [value, baseline] = [median(times.map((time) => time.many[key])), median(times.map((time) => time.few[key]))]
      return {
        name: `10,000 sessions, 100 projects, 8 tabs: ${name}`,
        value,
        baseline,
        unit: 'ms',
        against,
        aim: 'at most 1.5 times as late',
      }
    }
    return [
      figure('ready', 'ready'),
      figure('session shown', 'session'),
      figure('waiting question', 'question'),
      { name: 'The same: first look at Usage', ...usage },
    ]
  } finally {
    await browser.close()
    await Promise.all([few.end(), many.end()])
  }
}

/** A server with its data, and a browser window with tabs at it. */
class Year {
  #workspace: Workspace | undefined
  #context: BrowserContext | undefined
  #opened = ''

  constructor(private readonly browser: Browser) {}

  async begin({ tabs, ...counts }: Amounts): Promise<void> {
    const workspace = (this.#workspace = await startWorkspace())
    const [opened, asking] = await fillYear(workspace, counts)
    this.#opened = opened!
    await workspace.agent.show(asking!, 'question')
    this.#context = await this.browser.newContext({ baseURL: workspace.address, viewport: { width: 1440, height: 900 } })
    for (let tab = 1; tab < tabs; tab += 1) await this.#openTab()
    // The first visit also fills the cache.
    await this.timeStart()
  }

  /** The time from the address to what the user waits for, in one more tab. */
  async timeStart(): Promise<Times> {
    const { page, times } = await this.#openTab()
    await page.close()
    return times
  }

  /** The server has read no messages yet. */
  async timeUsage(): Promise<number> {
    const { page } = await this.#openTab()
    const begin = performance.now()
    await page.getByRole('button', { name: 'Usage', exact: true }).click()
    await page.getByRole('group', { name: 'Day by day' }).waitFor({ timeout: 300_000 })
    const time = performance.now() - begin
    await page.close()
    return time
  }

  async end(): Promise<void> {
    await this.#workspace?.stop()
  }

  async #openTab(): Promise<{ page: Page; times: Times }> {
    const page = await this.#context!.newPage()
    await allowNamedFunctions(page)
    await page.addInitScript(() => {
      const times: Partial<Times> = {}
      const seen = { session: '[data-message-id]', question: '[data-session-activity-indicator="asking"]' }
      addEventListener('morvalen:app-ready', () => (times.ready = performance.now()))
      const look = () => {
        for (const key of ['session', 'question'] as const) if (document.querySelector(seen[key])) times[key] ??= performance.now()
        if (times.ready && times.session && times.question) Object.assign(window, { startTimes: times })
        else requestAnimationFrame(look)
      }
      look()
    })
    await page.goto(`/?session=${this.#opened}`, { waitUntil: 'commit' })
    const times = await page.waitForFunction(() => (window as { startTimes?: Times }).startTimes, undefined, { timeout: 120_000 })
    await untilQuiet(page)
    return { page, times: (await times.jsonValue())! }
  }
}

/** What a tab loads once it has started must not fall on the next one. */
async function untilQuiet(page: Page): Promise<void> {
  const countRequests = () => page.evaluate(() => performance.getEntriesByType('resource').length)
  for (let before = -1, now = await countRequests(); now !== before; now = await countRequests()) {
    before = now
    await page.waitForTimeout(2_000)
  }
}

/**
 * Gives the workspace so many repositories in place of its own, and the agent so many sessions among them, spread over a year.
 * They are written by the agent's own code: as many calls would take longer than all measurements. Answers the newest first.
 */
async function fillYear(workspace: Workspace, counts: { projects: number; sessions: number }): Promise<string[]> {
  const pattern = await createRepository(join(workspace.home, 'pattern'))
  const roots = await Promise.all(
    Array.from({ length: counts.projects }, async (_, index) => {
      const folder = join(workspace.home, `project-${index + 1}`)
      await mkdir(folder)
      await cp(pattern, folder, { recursive: true })
      return findProjectRoot(await realpath(folder))
    }),
  )
  const projects = roots.map(({ directory: path }) => ({ id: projectIdForPath(path), path }))
  await workspace.saveSettings({ projects, activeProjectId: projects[0]!.id })

  const { book } = await SessionBook.open(join(workspace.home, 'data', 'agent', 'sessions'), new EventHub())
  const now = Date.now()
  const ids = Array.from({ length: counts.sessions }, (_, index) => {
    const { id: projectID, directory } = roots[index % roots.length]!
    const created = now - 60_000 - Math.floor((index / counts.sessions) * year)
    const place = { projectID, location: { directory } }
    const sessionID = `ses_${String(index).padStart(12, '0')}${'y'.repeat(14)}`
    const model = { providerID: 'demonstration', id: 'instant' }
    const info = {
      ...place,
      id: sessionID,
      title: `Work of day ${index}`,
      agent: 'build',
      model,
      cost: 0,
      tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
      time: { created, updated: created },
    }
    const messages = Array.from({ length: 4 }, (_message, at) => describeMessage(at, created + at * 1000))
    book.create('session.created', { ...place, sessionID, slug: `day-${index}`, version: '2.0.0' }, { info, messages, entries: {} })
    return sessionID
  })
  await book.close()
  // The agent reads its sessions when it starts.
  await workspace.restart()
  return ids
}
