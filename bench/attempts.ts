/*
 * Measures how smoothly the window draws a comparison while all its attempts stream. Each call of
 * `measure` has its own workspace and browser: it creates the sessions of one run, starts their
 * answers, opens the comparison, and times first the main thread and then the frames. `figures`
 * awaits the call with eight before the one with two, so that they do not compete for the machine,
 * and sets their results side by side.
 */
import { chromium } from '@playwright/test'
import { randomUUID } from 'node:crypto'
import { timeFrames } from '../e2e/frame-times'
import { openWindow, startWorkspace, type Workspace } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import type { MultirunMetadata } from '../src/contract/sessions'
import { type Figure, percentile } from './figure'
import { startStreaming, timeMainThread } from './transcript'

const [many, few] = [8, 2]
const seconds = 10

type Times = { usual: number; longest: number; thread: number }

/** The comparison of eight attempts that all write at once, beside the same with two. */
export async function figures(): Promise<Figure[]> {
  const [value, baseline] = [await measure(many), await measure(few)]
  const figure = (name: string, key: keyof Times, aim?: string): Figure => {
    return {
      name: `Comparison of ${many} that write: ${name}`,
      value: value[key],
      baseline: baseline[key],
      unit: 'ms',
      against: `of ${few}`,
      aim,
    }
  }
  return [
    figure('95 % of frames', 'usual', 'under 16 ms'),
    figure('longest frame', 'longest', 'under 16 ms'),
    figure('main thread a second', 'thread'),
  ]
}

async function measure(count: number): Promise<Times> {
  const workspace = await startWorkspace()
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    const sessionIds = await createRun(workspace, count)
    const page = await browser.newPage({ baseURL: workspace.address, viewport: { width: 1440, height: 900 } })
    await openWindow(page)
    for (const sessionId of sessionIds) await startStreaming(workspace.agent, sessionId)
    await page.getByTitle('Compare the attempts').first().click()
    // Timing starts only when the comparison itself counts all of them as working, so none is
    // still about to begin.
    await page.getByText(`${count} at work`).waitFor()
    // What a window loads once it is idle is no part of these figures.
    await page.waitForTimeout(4000)
    // Comes before the moving line is added below, which would cost the main thread time of its
    // own.
    const thread = await timeMainThread(page, seconds)
    // By itself the page changes a few times a second, and all work in between would count as one frame. So something moves in each.
    await page.evaluate(() => {
      const line = document.body.appendChild(document.createElement('div'))
      line.style.cssText = 'position: fixed; top: 0; height: 1px; background: red'
      line.animate({ width: ['0px', '99px'] }, { duration: 1000, iterations: Infinity })
    })
    const frames = await timeFrames(page, () => page.waitForTimeout(seconds * 1000))
    // At 60 frames a second, ten seconds give about 600, of which some 30 may take longer than
    // `usual`. `longest` is the single worst one.
    return { usual: percentile(frames, 95), longest: Math.max(...frames), thread }
  } finally {
    await browser.close()
    await workspace.stop()
  }
}

/** Sessions that say of themselves that they got the same prompt. */
async function createRun({ address, agent }: Workspace, count: number): Promise<string[]> {
  // Made once for all sessions of the run: the shared id is what ties them together, while `index`
  // tells them apart, counted from 1 as in the titles.
  const group = { kind: 'id', id: randomUUID() } as const
  const sessionIds: string[] = []
  for (let index = 1; index <= count; index += 1) {
    const sessionID = await agent.createSession({ title: `Steady #${index} · Bread` })
    const multirun: MultirunMetadata = {
      version: 1,
      sessionID,
      group,
      groupSlug: 'bread',
      title: 'Bread',
      providerID: 'demonstration',
      modelID: 'steady',
      role: 'run',
      index,
    }
    // A request from outside a browser has no `origin` by itself. This one names the server's own
    // address, as a page of the application would.
    const answer = await fetch(`${address}/api/morvalen/sessions/${sessionID}/metadata`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', origin: address },
      body: JSON.stringify({ patch: { morvalen: { multirun } } }),
    })
    if (!answer.ok) throw new Error(await answer.text())
    sessionIds.push(sessionID)
  }
  return sessionIds
}
