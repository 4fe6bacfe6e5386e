import { chromium, type Page } from '@playwright/test'
import { connectAgent } from '../e2e/prompt'
import { findChromium } from '../scripts/chromium.mjs'
import { type Figure, median, percentile } from './figure'
import { benchProject, startBuiltServer } from './processes'

const presses = 300
/** A fast typist; no multiple of a frame, so that the keys fall on every moment of one. */
const pause = 47
const frame = 1000 / 60
const against = 'text area on an idle page'

const paragraph =
  'The nightly job in @jobs/nightly.ts takes **an hour** since Tuesday. Look at `retry()` first:\n- what changed\n- what it waits for\n\n'
const text = paragraph.repeat(Math.ceil(20_000 / paragraph.length))

/** Key press to paint with 20 KB of text in the composer, while an answer streams at 200 deltas a second. */
export async function figures(): Promise<Figure[]> {
  const server = await startBuiltServer()
  await fetch(`${server.address}/api/opencode/health?wait=30000`)
  const agent = connectAgent(server.address, benchProject)
  // The usual model of tests makes no pauses, and would have written its whole answer before the first key.
  const session = await agent.createSession({ title: 'Typing', model: 'steady' })
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined })
  try {
    const plain = await browser.newPage()
    await plain.setContent('<textarea style="width: 736px; height: 288px; font: 15px/24px sans-serif"></textarea>')
    await plain.getByRole('textbox').fill(text)
    const baseline = await timeKeys(plain)
    await plain.close()

    const page = await browser.newPage()
    await page.goto(`${server.address}/?session=${session}`)
    await page.getByRole('textbox', { name: 'Message' }).fill(text)
    await agent.show(session, 'stream seconds=120 rate=200')
    await page.getByText('The bread of the day').first().waitFor()
    const times = await timeKeys(page)

    const figure = (name: string, unit: string, of: (values: number[]) => number): Figure => {
      return { name: `Composer, key to paint while streaming: ${name}`, unit, value: of(times), baseline: of(baseline), against }
    }
    const shareAbove = (limit: number) => (values: number[]) => (100 * values.filter((time) => time > limit).length) / values.length
    return [
      figure('median', 'ms', median),
      figure('95 of 100', 'ms', (values) => percentile(values, 95)),
      { ...figure('over a frame', '%', shareAbove(frame)), aim: 'at most 5 %' },
      // A page that draws all the time makes a key wait for its next frame, up to a whole one. These keys have missed that.
      figure('over two frames', '%', shareAbove(2 * frame)),
    ]
  } finally {
    await browser.close()
  }
}

/** From the moment the browser got each key until the frame that shows it has been drawn, in ms. */
async function timeKeys(page: Page): Promise<number[]> {
  const times = await page.evaluateHandle(() => {
    const measured: number[] = []
    addEventListener('keydown', ({ timeStamp }) => {
      // A task that is posted from within a frame runs right after that frame's layout and paint.
      requestAnimationFrame(() => {
        void scheduler.postTask(() => measured.push(performance.now() - timeStamp), { priority: 'user-blocking' })
      })
    }, { capture: true })
    return measured
  })
  await page.keyboard.type('and then look at the logs '.repeat(presses).slice(0, presses), { delay: pause })
  return times.jsonValue()
}

declare const scheduler: { postTask(task: () => unknown, options: { priority: string }): Promise<unknown> }
