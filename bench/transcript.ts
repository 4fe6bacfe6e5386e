/*
 * Measures in a real browser how a long chat session opens, scrolls and takes in a streamed
 * answer, each against a baseline such as the same HTML without the application behind it. Three
 * sessions of different length are imported first, and one page then goes through the stages in a
 * fixed order. Streaming comes last, since it changes the session and keeps the page busy.
 * Functions handed to evaluate run in the page and can't see the variables around them, which is
 * why selectors and counts are passed along.
 */
import { chromium, type Page } from '@playwright/test'
import { importLongSession } from '../e2e/long-session'
import { type Agent, connectAgent } from '../e2e/prompt'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { openProject } from './application'
import { type Figure, median } from './figure'
import { benchProject, startBuiltServer } from './processes'

const rounds = 5
const scroller = '[data-scrollbar="chat"]'
const streamSeconds = 10
const scrolledFrames = 600

/** Opening, scrolling and following a long session in the whole application. */
export async function figures(): Promise<Figure[]> {
  const server = await startBuiltServer()
  await fetch(`${server.address}/api/opencode/health?wait=30000`)
  await openProject(server.address)
  const agent = connectAgent(server.address, benchProject)
  // The titles are what the clicks look for later. "Long" is also the beginning of "Longest", so
  // they have to be matched exactly.
  const long = await importLongSession(agent, 2000, 'Long')
  await importLongSession(agent, 5000, 'Longest')
  await importLongSession(agent, 52, 'Short')

  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    // An init script takes effect from the next navigation on, so this has to come before the
    // first goto.
    await allowNamedFunctions(page)
    const open = async (session: string) => {
      await page.goto(`${server.address}/?session=${session}`)
      await page.locator(`${scroller} [data-turn-id]`).first().waitFor()
      // It opens where it was left.
      await page.locator(scroller).press('End')
      await untilIdle(page)
    }
    const opening = await measureOpening(page, () => startWithoutSession(page, server.address))
    await open(long)
    const scrolling = await measureScrolling(page, 'Scrolling it at 6,000 px/s')
    // Scrolling has left the session far above its end. Opening it again brings the page back to
    // where the answer will appear.
    await open(long)
    // This is the baseline for streaming and has to be read before the answer starts.
    const atRest = await timeMainThread(page, 3)
    await startStreaming(agent, long)
    await page.getByText('Then it cools.').first().waitFor()
    return [...opening, scrolling, ...(await measureStreaming(page, 'Answer at 200 deltas/s', atRest))]
  } finally {
    await browser.close()
    await server.stop()
  }
}

/** The loader of these files wraps named functions, also those that are sent into the page. */
export async function allowNamedFunctions(page: Page): Promise<void> {
  await page.addInitScript('window.__name = (value) => value')
}

function untilIdle(page: Page): Promise<unknown> {
  // The pause comes first because an idle moment may also lie between two pieces of work. Only one
  // that comes after half a second is taken for the end.
  return page.evaluate(() => new Promise((resolve) => setTimeout(() => requestIdleCallback(resolve), 500)))
}

// ---- opening

/** A new window whose sidebar has the session "Longest". It shows none: the neighbours of one that is shown are fetched ahead. */
export async function startWithoutSession(page: Page, address: string): Promise<void> {
  // Storage belongs to the origin, so it can be cleared from this address before the application's
  // own is opened.
  await page.goto(`${address}/health`)
  // A window would come back to the session it showed last.
  await page.evaluate(() => [localStorage, sessionStorage].forEach((storage) => storage.clear()))
  await page.goto(address)
  await page.getByText('Longest', { exact: true }).first().waitFor()
  await page.getByRole('heading', { name: /^What shall we work on/ }).waitFor()
  await untilIdle(page)
}

async function measureOpening(page: Page, start: () => Promise<void>): Promise<Figure[]> {
  const times = { long: [] as number[], again: [] as number[], markup: [] as number[], longest: [] as number[], short: [] as number[] }
  for (let round = 0; round < rounds; round++) {
    await start()
    // A turn has four messages here, so the last answer of 5,000 messages is number 1250, that of
    // 2,000 is 500 and that of 52 is 13.
    times.longest.push(await timeClick(page, 'Longest', 1250))
    await start()
    times.short.push(await timeClick(page, 'Short', 13))
    await start()
    times.long.push(await timeClick(page, 'Long', 500))
    // Needs "Long" on the screen, as it copies the last turn from there.
    times.markup.push(await page.evaluate(timeMarkup, scroller))
    // Leaves "Long" for another session, so that the next click opens it a second time in the same
    // window. A call of start() here would load the page anew and make it a first time again.
    await timeClick(page, 'Short', 13)
    times.again.push(await timeClick(page, 'Long', 500))
  }
  const markup = { baseline: median(times.markup), unit: 'ms', against: 'its finished HTML' }
  return [
    { name: 'Session of 2,000 messages, click to last turn painted', value: median(times.long), ...markup },
    { name: 'The same, opened before', value: median(times.again), ...markup },
    { name: 'The same with 5,000 messages', value: median(times.longest), baseline: median(times.short), unit: 'ms', against: 'with 50' },
  ]
}

/** The click is made in the page, so that no pointer rests on the row and has the session fetched ahead. */
export async function timeClick(page: Page, title: string, lastTurn: number): Promise<number> {
  const time = await page
    .getByText(title, { exact: true })
    .first()
    .evaluate(
      async (row: HTMLElement, [selector, heading]) => {
        const started = performance.now()
        row.click()
        const isShown = () =>
          Array.from(document.querySelectorAll(`${selector} h3`)).some((found) => {
            // The whole text is compared, as "Answer 13" is also contained in "Answer 130". A
            // heading within a pending reveal doesn't count as shown yet.
            return found.textContent === heading && !found.closest('[data-timeline-reveal="pending"]')
          })
        // What is sent in a frame arrives after its paint.
        const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
        // Waits for a paint before the first look, so even a session that is there at once is
        // charged with the frame that shows it. The result is therefore as coarse as a frame,
        // about 17 ms at 60 Hz.
        do await painted()
        while (!isShown())
        return performance.now() - started
      },
      [scroller, `Answer ${lastTurn}`],
    )
  // Outside the measured time: work that is left over would otherwise slow down the next click.
  await untilIdle(page)
  return time
}

/** Runs in the page: puts a copy of the last turn in, with nothing left to work out. */
async function timeMarkup(selector: string): Promise<number> {
  const node = document.querySelector(selector)!
  const html = Array.from(node.querySelectorAll('[data-turn-id]')).at(-1)!.outerHTML
  const copy = Object.assign(document.createElement('div'), { className: 'absolute inset-0 bg-background' })
  const started = performance.now()
  // Parsing, insertion, layout and paint all fall between the two readings of the clock, as they
  // do for a click.
  copy.innerHTML = html
  node.after(copy)
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  const time = performance.now() - started
  copy.remove()
  return time
}

// ---- scrolling

export async function measureScrolling(page: Page, title: string): Promise<Figure> {
  const value = await page.evaluate(countLostFrames, { selector: scroller, frames: scrolledFrames })
  await page.locator(scroller).evaluate((node) => {
    const turns = Array.from(node.querySelectorAll('[data-turn-id]'), (turn) => turn.outerHTML)
    const plain = Object.assign(document.createElement('div'), { id: 'plain', className: 'absolute inset-0 overflow-y-auto bg-background' })
    // Repeats the turns that are in the document until there are at least 200: 12 turns are
    // repeated 17 times and give 204. One turn at least is needed, since repeat() throws for an
    // infinite count.
    plain.innerHTML = turns.join('').repeat(Math.ceil(200 / turns.length))
    node.after(plain)
    // Starts at the bottom, because countLostFrames scrolls upwards.
    plain.scrollTop = plain.scrollHeight
  })
  await untilIdle(page)
  const baseline = await page.evaluate(countLostFrames, { selector: '#plain', frames: scrolledFrames })
  // The copy covers the chat and repeats its turn ids, so it would get in the way of later
  // selectors and measurements.
  await page.locator('#plain').evaluate((plain) => plain.remove())
  return { name: `${title}: frames lost of ${scrolledFrames}`, value, baseline, unit: 'frames', against: 'finished HTML' }
}

/** Runs in the page. */
async function countLostFrames({ selector, frames }: { selector: string; frames: number }): Promise<number> {
  const node = document.querySelector(selector)!
  let last = await new Promise(requestAnimationFrame)
  let lost = 0
  for (let frame = 0; frame < frames; frame++) {
    // 100 px a frame are 6,000 px a second at 60 Hz, and 60,000 px over 600 frames.
    node.scrollTop -= 100
    const now = await new Promise(requestAnimationFrame)
    // A gap of 50 ms is three frames long, so two were lost. On a faster screen a short gap would
    // give -1, which is raised to 0.
    lost += Math.max(0, Math.round((now - last) / (1000 / 60)) - 1)
    last = now
  }
  return lost
}

// ---- streaming

export async function startStreaming(agent: Agent, sessionID: string, seconds = 120): Promise<void> {
  // The model is switched before the prompt, which is then answered by the new one.
  await agent.client.session.switchModel({ sessionID, model: { providerID: 'demonstration', id: 'steady' } })
  await agent.show(sessionID, `stream seconds=${seconds} rate=200`)
}

/** Processor time of the page in each of the next seconds, on average and in ms. */
export async function timeMainThread(page: Page, seconds: number): Promise<number> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const readBusyTime = async () => {
    // The value grows from the moment the metrics are enabled, so only the difference of two
    // readings means something.
    return (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')!.value
  }
  const before = await readBusyTime()
  await page.waitForTimeout(seconds * 1000)
  // 0.75 s of work within 3 s are 250 ms a second.
  const time = (((await readBusyTime()) - before) * 1000) / seconds
  await devtools.detach()
  return time
}

/** The page shows an answer that streams. */
export async function measureStreaming(page: Page, title: string, atRest: number): Promise<Figure[]> {
  // Read before the page's own counters are switched on, so that counting isn't part of the time.
  const value = await timeMainThread(page, streamSeconds)
  await page.evaluate('__morvalenStreamPerformance.setEnabled(true)')
  await page.waitForTimeout(3000)
  const { entries } = await page.evaluate<{ entries: { metric: string; count: number }[] }>('__morvalenStreamPerformance.getSnapshot()')
  const countOf = (name: string) => entries.find(({ metric }) => metric === name)?.count
  await page.evaluate('__morvalenStreamPerformance.setEnabled(false)')

  // No entry for settled rows means that none was rendered again, hence 0. A missing total becomes
  // NaN below, since a streaming row has to render.
  const settled = countOf('ui.message_list_entry.render.settled') ?? 0
  // The total includes the settled rows: of 70 renders with 10 settled ones, 60 belong to the live
  // row.
  const live = (countOf('ui.message_list_entry.render') ?? NaN) - settled
  return [
    { name: `${title}: renders of settled rows`, value: settled, baseline: live, unit: 'times', against: 'the live row', aim: 'none' },
    { name: `${title}: main thread a second`, value, baseline: atRest, unit: 'ms', against: 'at rest', aim: 'under 250 ms' },
  ]
}
