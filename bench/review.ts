/*
 * Runs a review panel in Chromium against a git project full of changed files, and returns what it
 * cost as figures. The page goes through one long sequence: expand, scroll, scroll a finished copy
 * of a diff, collapse and expand in rounds, then show one long file. Each step leaves the state
 * that the next one starts from, so the order matters. The scrolling baseline comes from the same
 * page with the same gesture, which leaves the panel's own work as the difference.
 */
import { chromium, type CDPSession, type Page } from '@playwright/test'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { git, openWindow, startWorkspace } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import type { Figure } from './figure'
import { scrollArea, type Scrolling } from './shown-frames'

/**
 * The names of the figures spell these numbers out as text, so both have to change together.
 */
const fileCount = 300
const changedLines = 100
const rounds = 10
/** In milliseconds. */
const scrollingTime = 10_000
const longFile = 20_000

/** 300 changed files with 30,000 lines: opened, scrolled, closed again and again. Then one file of 20,000 lines. */
export async function figures(): Promise<Figure[]> {
  const workspace = await startWorkspace()
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    const { project, agent } = workspace
    const names = Array.from({ length: fileCount }, (_, index) => join(project, `file-${index}.ts`))
    // Half the count, because a rewritten line shows twice in a diff: 50 removed and 50 added make
    // 100 for a file, and 300 files make 30,000.
    await Promise.all(names.map((name) => writeFile(name, writeCode(changedLines / 2, 'before'))))
    const long = join(project, 'long.txt')
    // Committed with a single line, so that the long text written later is a change to a known
    // file.
    await writeFile(long, 'one line\n')
    await git(project, 'add', '.')
    await git(project, 'commit', '--quiet', '--message=Files')
    await Promise.all(names.map((name) => writeFile(name, writeCode(changedLines / 2, 'after'))))

    const page = await browser.newPage({ baseURL: workspace.address, viewport: { width: 1440, height: 900 } })
    // What runs this file wraps named functions in a helper of its own, which the page lacks.
    await page.addInitScript('globalThis.__name = (value) => value')
    const devTools = await page.context().newCDPSession(page)
    await openWindow(page, await agent.createSession({ title: 'Many changes' }))
    const toggle = page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Changes' })
    const panel = page.getByRole('region', { name: 'Right panel' })
    await toggle.click()
    // openAll clicks this button without checking that it exists, so it has to be there first.
    await panel.getByRole('button', { name: 'Expand all' }).waitFor()
    await page.waitForTimeout(2_000)
    // Only this first opening becomes a figure. The rounds below call openAll too, but drop its
    // answer.
    const firstPaint = await openAll(page)
    await page.waitForTimeout(3_000)
    const scrolled = await scroll(page, devTools, scrollingTime)
    // From here until the copy is removed, scroll finds the copy and not the list, though it is
    // called in the same way.
    await showFinishedLines(page)
    const finished = await scroll(page, devTools, scrollingTime)
    // Left in place, the copy would cover the list, and the rounds would scroll it instead of the
    // review.
    await page.evaluate(() => document.querySelector('#finished')!.remove())

    // The growth is the last value less the second one. What the first round sets up once and
    // keeps is therefore not counted, and there must be at least two rounds.
    const heaps: number[] = []
    for (let round = 0; round < rounds; round += 1) {
      await scroll(page, devTools, 1_000)
      await panel.getByRole('button', { name: 'Collapse all' }).click()
      // Read while everything is collapsed, so that the values compare what stays behind and not
      // what is on screen.
      heaps.push(await measureHeap(devTools))
      await openAll(page)
    }

    // Puts the 300 files back as they were committed, which leaves the long file as the only
    // change.
    await git(project, 'checkout', '--', '.')
    // The committed line stays at the end, so the diff is 20,000 added lines and none removed.
    await writeFile(long, `${writeCode(longFile, 'new')}one line\n`)
    const show = panel.getByRole('button', { name: 'Show it' })
    await show.waitFor()
    await page.waitForTimeout(1_000)
    // Not awaited here: the page has to be observing before the click below. The answer is
    // collected in the last figure.
    const longest = page.evaluate(
      () =>
        new Promise<number>((resolve) => {
          // The zero is the answer if no long task is reported. Math.max of nothing would be
          // -Infinity. Browsers report tasks as long from 50 ms on, so a shorter block also gives
          // 0.
          const times: number[] = [0]
          new PerformanceObserver((list) => times.push(...list.getEntries().map(({ duration }) => duration))).observe({ type: 'longtask' })
          setTimeout(() => resolve(Math.max(...times)), 4_000)
        }),
    )
    await show.click()
    return [
      { name: 'Review, 300 files: git’s first answer, to paint', value: firstPaint, baseline: 200, unit: 'ms', against: 'at most' },
      {
        name: 'Review, 30,000 lines: frames that stood still in 10 s of scrolling',
        value: scrolled.stood,
        baseline: finished.stood,
        unit: 'frames',
        against: 'finished HTML',
      },
      {
        name: 'The same: frames with white where lines belong',
        value: scrolled.white,
        baseline: finished.white,
        unit: 'frames',
        against: 'finished HTML',
      },
      { name: 'The same: main thread a second', value: scrolled.work, baseline: finished.work, unit: 'ms', against: 'finished HTML' },
      {
        name: 'Review, closed ten times: growth of the heap',
        value: heaps.at(-1)! - heaps[1]!,
        baseline: 1,
        unit: 'MB',
        against: 'at most',
      },
      { name: 'Review, a file of 20,000 lines: longest block', value: await longest, baseline: 200, unit: 'ms', against: 'at most' },
    ]
  } finally {
    await browser.close()
    await workspace.stop()
  }
}

function writeCode(lines: number, word: string): string {
  return Array.from({ length: lines }, (_, index) => `export const value${index} = compute('${word}', ${index})\n`).join('')
}

/** How long the first diff takes from the end of git's answer until its lines are on screen. Asking for roles would take longer. */
function openAll(page: Page): Promise<number> {
  return page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        // Forgets the requests of earlier openings, so that the answer found below belongs to this
        // click.
        performance.clearResourceTimings()
        document.querySelector<HTMLElement>('[aria-label="Expand all"]')!.click()
        const look = () => {
          const answers = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
          const answer = answers.find(({ name }) => name.includes('/api/git/diff?'))
          // The lines are in the shadow root of each container, where a query on the document
          // doesn't reach.
          const isDrawn = [...document.querySelectorAll('diffs-container')].some(({ shadowRoot }) =>
            shadowRoot?.querySelector('[data-line]'),
          )
          // The timeout lets the browser paint the frame before the clock is read. Both times
          // count from the page's start: an answer complete at 1,200 and a reading at 1,350 give
          // 150 ms.
          if (answer && isDrawn) setTimeout(() => resolve(performance.now() - answer.responseEnd))
          else requestAnimationFrame(look)
        }
        look()
      }),
  )
}

/** From the top with the mouse wheel. */
async function scroll(page: Page, devTools: CDPSession, time: number): Promise<Scrolling> {
  // The copy is appended at the end of the list, so the last match is the copy while there is one,
  // and otherwise the list's own scroll area.
  const area = page.locator('#finished, [data-review-list] .overlay-scrollbar-target').last()
  // Both runs have to cover the same distance from the same place, or their counts couldn't be
  // compared.
  await area.evaluate((element) => element.scrollTo(0, 0))
  await page.waitForTimeout(500)
  return scrollArea(page, devTools, area, { time, filled: '[data-content] > *, h2' })
}

/** Lays the lines of a diff over the list, again and again, with nothing left to work out: so much the browser itself takes. */
async function showFinishedLines(page: Page): Promise<void> {
  await page.evaluate((height) => {
    const list = document.querySelector('[data-review-list]')!
    // Not every container has lines at a given moment, so the first that has some is the model.
    const drawn = [...list.querySelectorAll('diffs-container')]
      .map(({ shadowRoot }) => shadowRoot!)
      .find((root) => root.querySelector('[data-line]'))!
    const finished = Object.assign(document.createElement('div'), {
      id: 'finished',
      className: 'mv-diff absolute inset-0 z-50 overflow-y-auto bg-background',
    })
    list.append(finished)
    // Whole copies are added until 40,000 px are reached. Ten seconds at the 3,000 px a second of
    // scrollArea take 30,000 px, so the gesture doesn't hit the end.
    while (finished.scrollHeight < height) {
      const copy = document.createElement('diffs-container')
      // Adopted style sheets are no part of innerHTML and have to be handed over separately.
      copy.shadowRoot!.adoptedStyleSheets = drawn.adoptedStyleSheets
      copy.shadowRoot!.innerHTML = drawn.innerHTML
      // It may stand for lines that weren't drawn.
      for (const empty of copy.shadowRoot!.querySelectorAll('[data-virtualizer-buffer]')) empty.remove()
      finished.append(copy)
    }
  }, 40_000)
  await page.waitForTimeout(1_000)
}

async function measureHeap(devTools: CDPSession): Promise<number> {
  // Without this, garbage that happens to be waiting would count as growth.
  await devTools.send('HeapProfiler.collectGarbage')
  return (await devTools.send('Runtime.getHeapUsage')).usedSize / 1e6
}
