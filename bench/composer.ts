import { type Browser, chromium, type Page } from '@playwright/test'
import { connectAgent } from '../e2e/prompt'
import { findChromium } from '../scripts/chromium.mjs'
import { type Figure, median, percentile } from './figure'
import { benchProject, startBuiltServer } from './processes'

const presses = 300
/** A fast typist; no multiple of a frame, so that the keys fall on every moment of one. */
const pause = 47
const frame = 1000 / 60
const plainField = 'text area on an idle page'

const words = 'and then look at the logs '
const paragraph =
  'The nightly job in @jobs/nightly.ts takes **an hour** since Tuesday. Look at `retry()` first:\n- what changed\n- what it waits for\n\n'
export const composerText = paragraph.repeat(Math.ceil(20_000 / paragraph.length))

/** Key press to paint with 20 KB of text in the composer, while an answer streams at 200 deltas a second. */
export async function figures(): Promise<Figure[]> {
  const server = await startBuiltServer()
  await fetch(`${server.address}/api/opencode/health?wait=30000`)
  const agent = connectAgent(server.address, benchProject)
  // The usual model of tests makes no pauses, and would have written its whole answer before the first key.
  const session = await agent.createSession({ title: 'Typing', model: 'steady' })
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined })
  try {
    const baseline = await timePlainKeys(browser)
    const page = await browser.newPage()
    await page.goto(`${server.address}/?session=${session}`)
    await page.getByRole('textbox', { name: 'Message' }).fill(composerText)
    await agent.show(session, 'stream seconds=120 rate=200')
    await page.getByText('The bread of the day').first().waitFor()
    return describeKeys('Composer, key to paint while streaming', await timeKeys(page), baseline)
  } finally {
    await browser.close()
    await server.stop()
  }
}

export function describeKeys(title: string, times: number[], baseline: number[], against = plainField): Figure[] {
  const figure = (name: string, unit: string, of: (values: number[]) => number): Figure => {
    return { name: `${title}: ${name}`, unit, value: of(times), baseline: of(baseline), against }
  }
  const shareAbove = (limit: number) => (values: number[]) => (100 * values.filter((time) => time > limit).length) / values.length
  return [
    figure('median', 'ms', median),
    figure('95 of 100', 'ms', (values) => percentile(values, 95)),
    { ...figure('over a frame', '%', shareAbove(frame)), aim: 'at most 5 %' },
    // A page that draws all the time makes a key wait for its next frame, up to a whole one. These keys have missed that.
    figure('over two frames', '%', shareAbove(2 * frame)),
  ]
}

export async function timePlainKeys(browser: Browser): Promise<number[]> {
  const page = await browser.newPage()
  await page.setContent('<textarea style="width: 736px; height: 288px; font: 15px/24px sans-serif"></textarea>')
  await page.getByRole('textbox').fill(composerText)
  const times = await timeKeys(page)
  await page.close()
  return times
}

/** Somebody types for as long as it runs. */
export async function whileTyping<Result>(page: Page, run: () => Promise<Result>): Promise<Result> {
  let isOver = false
  const typing = (async () => {
    for (let index = 0; !isOver; index++) await page.keyboard.type(words[index % words.length]!, { delay: pause })
  })()
  try {
    return await run()
  } finally {
    isOver = true
    await typing
  }
}

type Pressed = { pressedAt?: number }

/** Runs in the page. Only what listens before the application hears of all keys. */
export function notePresses(): void {
  addEventListener('keydown', ({ timeStamp }) => void ((window as Pressed).pressedAt = timeStamp), { capture: true })
}

/** From the moment the browser got each key until the frame that shows it has been drawn, in ms. */
export async function timeKeys(
  page: Page,
  count = presses,
  write: (text: string) => Promise<void> = (text) => page.keyboard.type(text, { delay: pause }),
): Promise<number[]> {
  await page.evaluate(notePresses)
  const times = await page.evaluateHandle(() => {
    const measured: number[] = []
    addEventListener(
      'input',
      () => {
        const from = (window as Pressed).pressedAt ?? NaN
        // A task that is posted from within a frame runs right after that frame's layout and paint.
        requestAnimationFrame(() => {
          void scheduler.postTask(() => measured.push(performance.now() - from), { priority: 'user-blocking' })
        })
      },
      { capture: true },
    )
    return measured
  })
  await write(words.repeat(count).slice(0, count))
  return times.jsonValue()
}

declare const scheduler: { postTask(task: () => unknown, options: { priority: string }): Promise<unknown> }
