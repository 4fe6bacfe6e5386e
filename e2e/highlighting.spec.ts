import type { Page } from '@playwright/test'
import { median } from '../bench/figure'
import { needChromium } from './engine'
import { timeFrames } from './frame-times'
import { expect, test } from './gallery'

/** The highlighter and its grammar load with the first code. */
const firstUse = { timeout: 30_000 }

/** Writes down what the page asks its worker. */
async function watchRequests(page: Page): Promise<() => Promise<string[]>> {
  await page.addInitScript(() => {
    const asked: string[] = []
    Object.assign(window, { asked })
    const { postMessage } = Worker.prototype
    Worker.prototype.postMessage = function (this: Worker, message: { type: string }, ...rest: []) {
      asked.push(message.type)
      postMessage.call(this, message, ...rest)
    }
  })
  return () => page.evaluate(() => (window as unknown as { asked: string[] }).asked)
}

test('code takes the colours of another theme without being highlighted again', async ({ page, openGallery }) => {
  needChromium(page, 'elsewhere a test can’t change the colours of the system')
  test.slow()
  const askedSoFar = await watchRequests(page)
  await openGallery({ page: 'code' })
  // With no theme chosen the page follows the system.
  await page.evaluate(() => localStorage.clear())
  await page.goto('http://gallery.localhost/gallery.html?page=code')
  const comment = page.getByText('// Tries again')
  const colorOf = () => comment.evaluate((element) => getComputedStyle(element).color)
  await expect(comment).toHaveAttribute('style', /--md-/, firstUse)
  await expect(page.getByText('✓')).toHaveAttribute('style', /--md-/)

  const [light, element, asked] = [await colorOf(), await comment.elementHandle(), await askedSoFar()]
  await page.emulateMedia({ colorScheme: 'dark' })
  await expect.poll(colorOf).not.toBe(light)
  expect(await comment.evaluate((now, before) => now === before, element)).toBe(true)
  expect(await askedSoFar()).toEqual(asked)
})

test(
  'while 2,000 lines of code are written no frame waits, and coloured lines are never touched again',
  { tag: '@alone' },
  async ({ page, openGallery }) => {
    test.setTimeout(120_000)
    await openGallery({ page: 'markdown' })
    await page.goto('http://gallery.localhost/gallery.html?page=markdown&sample=long-code')
    await expect(page.locator('.line').first()).toHaveText(/value0/, firstUse)

    // The first part quickly, the rest at a hundred lines a second.
    await page.getByLabel('Characters a second').fill('15000')
    const writing = await page.evaluateHandle(controlWriting)
    await writing.evaluate((player) => player.write(1_500))
    await page.getByLabel('Characters a second').fill('7000')
    const frames = await timeFrames(page, () => writing.evaluate((player) => player.write(2_001)))
    expect(await writing.evaluate((player) => player.countTouched())).toBe(0)
    // On a machine that does nothing else, 95 of 100 frames stay below 8 ms; `npm run bench markdown` tells how many do.
    expect(median(frames)).toBeLessThan(8)
  },
)

/** Runs in the page, because a test that looks for a button there takes more time than the writing. */
function controlWriting() {
  const lines = document.getElementsByClassName('line')
  const press = (...names: string[]) =>
    [...document.querySelectorAll('button')].find(({ textContent }) => names.includes(textContent))?.click()
  const until = async (isReached: () => boolean) => {
    while (!isReached()) await new Promise((resolve) => setTimeout(resolve, 20))
  }
  const isColoured = (line: Element | undefined) => line?.querySelector('[style]') !== null
  const settled = new Set<Element>()
  const touched = new Set<Element>()
  new MutationObserver((records) => {
    for (const { target } of records) {
      const line = (target instanceof Element ? target : target.parentElement)?.closest('.line')
      if (line && settled.has(line)) touched.add(line)
    }
  }).observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true })

  return {
    /** Writes until there are so many lines, and waits for colours. From then on every coloured line but the last should stay. */
    async write(count: number) {
      press('Write', 'Go on')
      await until(() => lines.length < 2_001)
      await until(() => lines.length >= count)
      press('Pause')
      await until(() => isColoured(lines[lines.length - 3]))
      for (const line of [...lines].slice(0, -2)) if (isColoured(line)) settled.add(line)
    },
    countTouched: () => [...settled].filter((line) => touched.has(line) || !line.isConnected).length,
  }
}
