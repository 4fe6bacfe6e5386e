/*
 * Measures how long a key takes from press to echo in a terminal, and what ten printing terminals
 * cost while another tab covers them. One built server and one browser serve the whole run, and
 * the measurements follow one another, so that none adds load to another. The unseen terminals
 * come last, because they are started there and go on printing. Each cost is read twice with the
 * same page, at rest and busy, so that the difference is that of the terminals.
 */
import { type Browser, chromium, type Page } from '@playwright/test'
import { connectAgent } from '../e2e/prompt'
import { openWindow } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { projectIdForPath } from '../src/contract/projects'
import { openProject } from './application'
import { timePlainKeys } from './composer'
import { type Figure, median } from './figure'
import { benchProject, startBuiltServer, type Started, usageOf } from './processes'
import { measureOutput, openTerminal } from './terminal-output'

const presses = 60
/**
 * The title of the figures spells this number out as "Ten", and the ids made from it stay distinct
 * only with one digit.
 */
const busyTerminals = 10
const seconds = 8

/** Like a watcher of tests or a server with much to tell: a hundred lines a second. */
const busyCommand = String.raw`node -e 'setInterval(() => { for (let i = 0; i < 5; i++) console.log("\x1b[32mline\x1b[0m with some words") }, 50)'`

/** A key in a shell, to its echo on the screen, and what terminals cost that nobody looks at. */
export async function figures(): Promise<Figure[]> {
  const server = await startBuiltServer()
  await fetch(`${server.address}/api/opencode/health?wait=30000`)
  await openProject(server.address)
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    // The baseline is taken in the same browser, so both medians share its speed and that of the
    // machine.
    const plain = await timePlainKeys(browser)
    const page = await browser.newPage({ baseURL: server.address, viewport: { width: 1440, height: 900 } })
    await openWindow(page)
    const echo = await timeEcho(page)
    await page.close()

    const output = await measureOutput(browser, server.address)
    const unseen = await measureUnseen(browser, server)
    return [
      {
        name: 'Terminal, key to echo painted',
        value: median(echo),
        baseline: median(plain),
        unit: 'ms',
        against: 'plain text field',
        aim: 'a frame more',
      },
      ...output,
      ...unseen,
    ]
  } finally {
    await browser.close()
    await server.stop()
  }
}

async function timeEcho(page: Page): Promise<number[]> {
  await openTerminal(page)
  // With cat in the foreground no shell prompt or completion reacts to the keys. Without a line
  // break cat has nothing to print either, so what appears is the echo alone.
  await page.keyboard.type('cat\n')
  await page.waitForTimeout(2000)
  // The handle keeps the array in the page. It is still empty when this returns, and the keys
  // pressed afterwards fill it.
  const times = await page.evaluateHandle(() => {
    const measured: number[] = []
    let pressedAt: number | null = null
    let longest = 0
    // In the capture phase it runs before handlers further down could stop the event. The time
    // stamp has the same origin as performance.now().
    addEventListener('keydown', ({ timeStamp }) => (pressedAt = timeStamp), { capture: true })
    const { prototype } = CanvasRenderingContext2D
    const { fillText } = prototype
    prototype.fillText = function (text, ...place) {
      // The line grows by a letter with each key.
      const line = text.trimEnd()
      // A line counts once: after the third key "xxx" is measured as 3 > 2, and when it is drawn
      // again 3 > 3 fails. Text that doesn't end in "x" is passed over.
      if (pressedAt !== null && line.endsWith('x') && line.length > longest) {
        const start = pressedAt
        pressedAt = null
        longest = line.length
        // The timer fires after the current task, so what else is drawn in it counts, too.
        setTimeout(() => measured.push(performance.now() - start))
      }
      fillText.call(this, text, ...place)
    }
    return measured
  })
  // 97 ms is no multiple of a frame at 60 Hz, so the presses fall on different points within a
  // frame.
  await page.keyboard.type('x'.repeat(presses), { delay: 97 })
  // The next page shows the same shell.
  await page.keyboard.press('Control+c')
  return times.jsonValue()
}

/** Tabs of a project's actions that print all the time, behind a shell that does nothing. */
async function measureUnseen(browser: Browser, server: Started): Promise<Figure[]> {
  const actions = Array.from({ length: busyTerminals }, (_, index) => ({
    id: `busy-${index}`,
    name: `Busy ${index}`,
    command: busyCommand,
  }))
  const headers = { 'content-type': 'application/json' }
  const body = JSON.stringify({ projectPath: benchProject, projectActions: actions })
  const saved = await fetch(`${server.address}/api/projects/${projectIdForPath(benchProject)}/config`, { method: 'PUT', headers, body })
  if (!saved.ok) throw new Error(`The actions could not be saved: ${await saved.text()}`)

  const page = await browser.newPage({ baseURL: server.address, viewport: { width: 1440, height: 900 } })
  await openWindow(page, await connectAgent(server.address, benchProject).createSession())
  await openTerminal(page)
  const atRest = await measureShares(page, server.pid)
  await Promise.all(actions.map((action) => startBusy(server.address, action)))
  for (const { name } of actions) {
    // A name is matched as a part: with an eleventh terminal "Busy 1" would find "Busy 10" as
    // well, and the click would fail.
    await page.getByRole('tab', { name }).click()
    await page.waitForTimeout(300)
  }
  await page.getByRole('tab', { name: 'Terminal', exact: true }).last().click()
  const busy = await measureShares(page, server.pid)
  await page.close()
  const figure = (place: 'page' | 'server'): Figure => ({
    name: `Ten busy terminals that nobody sees: ${place}`,
    value: busy[place],
    baseline: atRest[place],
    unit: '% core',
    against: 'at rest',
    aim: 'under 5',
  })
  return [figure('page'), figure('server')]
}

async function startBusy(address: string, action: { id: string; name: string; command: string }): Promise<void> {
  // "busy-1" becomes "busy_10000000000", 16 characters long. "busy-10" would become the same.
  const body = JSON.stringify({ id: action.id.padEnd(16, '0').replace('-', '_'), cwd: benchProject, cols: 80, rows: 24, action })
  const answer = await fetch(`${address}/api/terminal`, { method: 'POST', headers: { 'content-type': 'application/json' }, body })
  if (!answer.ok) throw new Error(`The terminal could not be started: ${await answer.text()}`)
}

/** Of one core, in percent. */
async function measureShares(page: Page, server: number): Promise<{ page: number; server: number }> {
  // What has just been started still settles.
  await page.waitForTimeout(3000)
  const devtools = await page.context().newCDPSession(page)
  // Thread ticks count the processor time of the thread and leave out the time it waits.
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const readPage = async () =>
    (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')?.value ?? NaN
  const before = { page: await readPage(), server: (await usageOf(server)).processor }
  await page.waitForTimeout(seconds * 1000)
  const after = { page: await readPage(), server: (await usageOf(server)).processor }
  await devtools.detach()
  // TaskDuration is in seconds: 0.4 s within 8 s are 5 %. The server's value is in milliseconds:
  // 400 / 80 are 5 %, too.
  return { page: ((after.page - before.page) * 100) / seconds, server: (after.server - before.server) / (seconds * 10) }
}
