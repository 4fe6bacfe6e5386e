/*
 * Measures how much script the settings need until they are drawn, for the first page and then for
 * each other page in the navigation. Every visit is a new window in one browser context: files
 * come from the shared cache, but their code runs anew. Right after a page is drawn, its elements
 * are cloned and timed in the same way, which gives the baseline. The visits collect their times
 * in one map, from which the medians are taken at the end.
 */
import { type BrowserContext, type CDPSession, chromium, type Page } from '@playwright/test'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { openProject } from './application'
import { type Figure, median } from './figure'
import { startBuiltServer } from './processes'
import { allowNamedFunctions } from './transcript'

/**
 * The loop runs from 0 to 5, so there are six visits, of which five count. The first writes into a
 * map that is thrown away.
 */
const visits = 5
const against = 'copy of its elements'

/**
 * By the name of the settings page, in ms, with one number for each counted visit in both lists.
 */
type Times = Map<string, { ours: number[]; copy: number[] }>

/** Opening the settings and each of their pages for the first time in a window: script until it is drawn. */
export async function figures(): Promise<Figure[]> {
  const server = await startBuiltServer()
  // The answer isn't read. It only has to have come before the project is opened.
  await fetch(`${server.address}/api/opencode/health?wait=30000`)
  await openProject(server.address)
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    const context = await browser.newContext({ viewport: { width: 1440, height: 900 } })
    const times: Times = new Map()
    let early = 0
    // The first visit fills the cache.
    for (let visit = 0; visit <= visits; visit += 1) early = await visitPages(context, server.address, visit > 0 ? times : new Map())
    // A map keeps the order of insertion, so the figures come in the order in which the pages were
    // visited.
    const drawn = [...times].map(([name, { ours, copy }]): Figure => {
      return {
        name: `Settings, ${name}: script until drawn`,
        value: median(ours),
        baseline: median(copy),
        unit: 'ms',
        against,
        aim: 'at most 50 ms',
      }
    })
    const loaded = {
      name: 'Settings: files loaded before the window is ready',
      value: early,
      baseline: 0,
      unit: 'files',
      against: 'none',
      aim: 'none',
    }
    return [loaded, ...drawn]
  } finally {
    await browser.close()
    await server.stop()
  }
}

/** Answers how many of their files the window's start has waited for. */
async function visitPages(context: BrowserContext, address: string, times: Times): Promise<number> {
  const page = await context.newPage()
  await allowNamedFunctions(page)
  const devtools = await context.newCDPSession(page)
  // Thread ticks count processor time, so that waiting doesn't pass for script.
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  await page.goto(address)
  await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
  const early = await page.evaluate(() => {
    // Cuts each address down to its file name: /assets/page-items.js becomes page-items.js, which
    // the pattern below counts.
    const files = performance.getEntriesByType('resource').map(({ name }) => name.replace(/^.*\//, ''))
    return files.filter((name) => /^(settings-window|page-frame|page-items|preference-section)\./.test(name)).length
  })
  // Afterwards their frame is fetched ahead, and a page when it is opened.
  await page.waitForLoadState('networkidle')

  // The order matters: the copy is cloned from what the first call has just drawn.
  const time = async (name: string, open: () => Promise<void>) => {
    const ours = await timeScript(page, devtools, open)
    const copy = await timeScript(page, devtools, () => page.evaluate(copySettings))
    const known = times.get(name) ?? { ours: [], copy: [] }
    times.set(name, { ours: [...known.ours, ours], copy: [...known.copy, copy] })
  }
  await time('General', () => page.keyboard.press('ControlOrMeta+,'))
  const pages = page.getByRole('navigation', { name: 'Pages' }).getByRole('button')
  for (const [place, name] of (await pages.allInnerTexts()).entries()) {
    // The first page is the one that the shortcut opened, and it was timed above.
    if (place === 0) continue
    // Looked up before the clock starts, so that finding the button isn't counted as script of the
    // click.
    const entry = await pages.nth(place).elementHandle()
    await time(name, () => entry!.evaluate((button) => (button as HTMLElement).click()))
  }
  await page.close()
  return early
}

/** The same elements again, for as long as it takes to draw them. */
function copySettings(): void {
  const dialog = document.querySelector('[data-settings-view]')!.parentElement!
  const copy = dialog.cloneNode(true) as HTMLElement
  // The heading was marked as seen before the cloning, and the clone takes the mark along. Without
  // it, timeScript recognises the clone as newly drawn.
  copy.querySelector('[data-seen]')?.removeAttribute('data-seen')
  dialog.parentElement!.append(copy)
  // Must be less than the 600 ms that timeScript waits at its end, or the next page would be timed
  // with two dialogs in the document.
  setTimeout(() => copy.remove(), 500)
}

/** Until another page has been drawn. */
async function timeScript(page: Page, devtools: CDPSession, run: () => Promise<void>): Promise<number> {
  const read = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics')
    // The browser answers in seconds. A missing metric becomes NaN and not a flattering zero.
    return (metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? NaN) * 1000
  }
  // Marks the heading of the page that is about to be replaced, so that the wait below can tell
  // the new one. When the settings first open, there is none.
  await page.evaluate(() => document.querySelector('[data-settings-page-heading]')?.setAttribute('data-seen', ''))
  const before = await read()
  await run()
  await page.evaluate(async () => {
    // Gives up after 60 frames, about a second on a 60 Hz screen, and then measures what has run
    // until then.
    const drawFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
    // A page that has nothing to show yet has no heading.
    for (let frame = 0; frame < 60 && !document.querySelector('[data-settings-page-heading]:not([data-seen])'); frame++) await drawFrame()
    // Two frames more, so that script which follows the first drawing is counted too.
    await drawFrame()
    await drawFrame()
  })
  const time = (await read()) - before
  await page.waitForTimeout(600)
  return time
}
