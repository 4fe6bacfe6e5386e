/*
 * Checks how rendered markdown tables are laid out, scrolled, faded, wrapped, copied and saved,
 * and that they stay still while many of them are being written. Most tests type a text with
 * `showText` and then measure elements in the page, polling where the layout settles later.
 * `fadingSides` judges by the pixels of a screenshot. `writeTables` runs wholly within the page
 * while frames are timed, and reports through a set that the test reads afterwards.
 */
import type { Locator, Page } from '@playwright/test'
import { readFile } from 'node:fs/promises'
import { median } from '../bench/figure'
import { allowClipboard, needChromium, skipFirefox } from './engine'
import { timeFrames } from './frame-times'
import { expect, test } from './gallery'

async function showText(page: Page, text: string): Promise<void> {
  await page.getByLabel('Markdown', { exact: true }).fill(text)
}

const frame = '[data-markdown="table-scroll"]'

test('tables keep to their place: a wide one scrolls, also with the keyboard, and others follow the window', async ({
  page,
  openGallery,
}) => {
  await openGallery({ page: 'markdown-text' })
  const cells = (text: string) => Array.from({ length: 9 }, (_, index) => `${text} ${index}`).join(' | ')
  // The first table has nine columns and needs more room than a narrow window has. The second has
  // two, one with sixty words that can wrap.
  await showText(
    page,
    `| ${cells('Head')} |\n|${' - |'.repeat(9)}\n| ${cells('Value')} |\n\n| One | Two |\n| - | - |\n| a | ${'word '.repeat(60)} |`,
  )
  const [wide, wrapped] = [page.locator(frame).first(), page.locator(frame).last()]
  const widthOf = async (name: string) => (await page.getByRole('columnheader', { name }).boundingBox())?.width ?? 0

  for (const width of [1200, 390]) {
    await page.setViewportSize({ width, height: 700 })
    await expect.poll(() => wrapped.evaluate((element) => element.scrollWidth - element.clientWidth)).toBe(0)
    // Nine columns of at least 120 px make 1080 px, which the table keeps in the narrow window too
    // by scrolling in its frame.
    expect(await wide.evaluate((element) => element.scrollWidth)).toBeGreaterThanOrEqual(9 * 120)
    // The text around the tables must not scroll sideways itself.
    expect(await page.getByRole('group', { name: 'Rendered' }).evaluate((text) => text.scrollWidth - text.clientWidth)).toBe(0)
    // The precision of 0 allows less than half a pixel of difference. The short column stays at
    // 120 px while the long one takes more than half of the window, 600 or 195 px.
    expect(await widthOf('One')).toBeCloseTo(120, 0)
    expect(await widthOf('Two')).toBeGreaterThan(width / 2)
  }
  // The window is 390 px wide since the loop. A frame whose table fits is no stop for the Tab key,
  // while the wide one takes the focus and scrolls with the arrows.
  await expect(wrapped).not.toHaveAttribute('tabindex')
  await wide.focus()
  await page.keyboard.press('ArrowRight')
  await expect.poll(() => wide.evaluate((element) => element.scrollLeft)).toBeGreaterThan(0)
})

/** Where the frame's lower line grows pale. */
async function fadingSides(table: Locator): Promise<string[]> {
  const picture = await table.screenshot()
  // The bytes go into the page as plain numbers, because arguments are serialized on their way,
  // and are decoded there, where a canvas can read pixels.
  return table.evaluate(async (_element, bytes) => {
    const image = await createImageBitmap(new Blob([Uint8Array.from(bytes)]))
    const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!
    context.drawImage(image, 0, 0)
    // A strip one pixel wide and three high at the lower edge. A side counts as fading when its
    // strip, 12 pixels from the edge, differs at all from the one in the middle.
    const lineAt = (x: number) => context.getImageData(x, image.height - 3, 1, 3).data.join()
    const middle = lineAt(Math.round(image.width / 2))
    return Object.entries({ left: 12, right: image.width - 12 }).flatMap(([side, x]) => (lineAt(x) === middle ? [] : [side]))
  }, Array.from(picture))
}

test('a table fades on the side where columns are out of sight', async ({ page, openGallery }) => {
  needChromium(page, 'others may show their bar instead')
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await openGallery({ page: 'markdown-text' })
  const write = (cell: string, columns: number) =>
    `| ${`${cell} | `.repeat(columns)}\n|${' - |'.repeat(columns)}\n| ${'1 | '.repeat(columns)}`
  await showText(page, [write('Rye', 12), write('خبز', 12), write('Rye', 2)].join('\n\n'))
  await expect(page.locator('[data-md-table-layout="fixed"]')).toHaveCount(3)
  // The cast tells the compiler that there are three, as `map` gives an array of unknown length.
  const [wide, fromRight, narrow] = [0, 1, 2].map((index) => page.locator(frame).nth(index)) as [Locator, Locator, Locator]
  // Each row holds a table, how far it is scrolled as a share of its range, and the sides that
  // should fade. In a table written from right to left `scrollLeft` starts at 0 on the right and
  // goes below zero, so -1 is its far left end.
  for (const [table, part, sides] of [
    [wide, 0, ['right']],
    [wide, 0.5, ['left', 'right']],
    [wide, 1, ['left']],
    [fromRight, 0, ['left']],
    [fromRight, -1, ['right']],
    [narrow, 0, []],
  ] as const) {
    await table.evaluate((element, share) => (element.scrollLeft = share * (element.scrollWidth - element.clientWidth)), part)
    await expect.poll(() => fadingSides(table), `${part}`).toEqual(sides)
  }
})

test('a heading is never cut within a word while there is room', async ({ page, openGallery }) => {
  await openGallery({ page: 'markdown-text' })
  await showText(page, '| `AUTHENTICATION_TOKEN_NAME` | Verantwortlichkeitsbereiche |\n| - | - |\n| a | b |')
  // A heading is at fault when its content is wider than the cell or when it is over 40 px high.
  // Its text is returned, so that a failure names it.
  const faults = await page
    .getByRole('columnheader')
    .evaluateAll((cells) =>
      cells
        .filter((cell) => cell.scrollWidth > cell.clientWidth || cell.getBoundingClientRect().height > 40)
        .map((cell) => cell.textContent),
    )
  expect(faults).toEqual([])
})

test('columns follow the letters: a font that loads late, and a larger size', async ({ page, openGallery }) => {
  await openGallery({ page: 'markdown-text' })
  await showText(page, `| A | B |\n| - | - |\n| a | ${'ill '.repeat(12)} |`)
  const cell = page.getByRole('cell', { name: 'ill' })
  const rowsOf = () =>
    cell.evaluate((element) => {
      // A range gives a box for each line of text, so the number of different upper edges is the
      // number of rows.
      const text = document.createRange()
      text.selectNodeContents(element)
      return new Set(Array.from(text.getClientRects(), ({ top }) => top)).size
    })
  const widthOf = async () => (await cell.boundingBox())?.width ?? 0
  // The first width is measured only once the table has its column widths, otherwise there would
  // be nothing firm to compare with.
  await expect(page.locator('[data-md-table-layout="fixed"]')).toBeVisible()
  const before = await widthOf()
  const wide = await readFile(new URL('../node_modules/katex/dist/fonts/KaTeX_Typewriter-Regular.woff2', import.meta.url), 'base64')
  await cell.evaluate(async (element, font) => {
    // The font is added under the name of the first family the cell uses, so the cell takes it up
    // without a change of style. In a typewriter font the narrow letters of "ill" need as much
    // room as others, so the column has to grow.
    const [family = ''] = getComputedStyle(element).fontFamily.split(',')
    const face = new FontFace(family.replaceAll('"', ''), `url(data:font/woff2;base64,${font})`)
    document.fonts.add(face)
    await face.load()
  }, wide)
  await expect.poll(widthOf).toBeGreaterThan(before * 1.2)
  expect(await rowsOf()).toBe(1)

  // The width with the new font is the measure for the second step. From there only the font size
  // of the root changes.
  const late = await widthOf()
  await page.evaluate(() => document.documentElement.style.setProperty('font-size', '24px', 'important'))
  await expect.poll(widthOf).toBeGreaterThan(late * 1.2)
  expect(await rowsOf()).toBe(1)
})

test('cells wrap or not, as the person likes, in every table', async ({ page, openGallery }) => {
  await openGallery({ page: 'markdown-text' })
  const table = `| One | Two |\n| - | - |\n| a | ${'word '.repeat(60)} |`
  await showText(page, `${table}\n\nText\n\n${table}`)
  // The heights of the long cells in both tables. The button of the last table is pressed, and the
  // poll ends only when neither height is what it was.
  const heights = () =>
    page.getByRole('cell', { name: 'word' }).evaluateAll((cells) => cells.map((cell) => Math.round(cell.getBoundingClientRect().height)))
  const toggle = page.getByRole('button', { name: 'wrap cells' }).last()
  await expect(toggle).toHaveAttribute('aria-pressed', 'true')
  const before = await heights()
  await toggle.click()
  await expect(toggle).toHaveAttribute('aria-pressed', 'false')
  // The button keeps the focus, so a second press of a key can undo the first.
  await expect(toggle).toBeFocused()
  await expect.poll(async () => (await heights()).every((height, index) => height !== before[index])).toBe(true)
})

test('a table can be copied and saved for other programs', async ({ page, openGallery }) => {
  await allowClipboard(page.context())
  await openGallery({ page: 'markdown-text' })
  await showText(page, '| Name | Where |\n| - | - |\n| a "b", c | [x \\| y](https://example.com/a_(b)) |\n| d \\\\ `e` | $\\frac{1}{2}$ |')
  await expect(page.locator('.katex')).toBeVisible()
  // The button changes its name to "Copied" for a while, and the next call has to find it under
  // either name.
  const menu = page.getByRole('button', { name: /Copy table|Copied/ })
  const copyAs = async (format: string) => {
    await menu.click()
    await page.getByRole('button', { name: format, exact: true }).click()
    // The clipboard is read only after the menu has closed.
    await expect(page.getByRole('button', { name: format, exact: true })).toBeHidden()
    return page.evaluate(() => navigator.clipboard.readText())
  }
  // CSV puts a cell with quotes or a comma in quotes and doubles those inside, while TSV leaves
  // them as they are. In both a link becomes its address and a formula its source.
  expect(await copyAs('CSV')).toBe('Name,Where\n"a ""b"", c",https://example.com/a_(b)\nd \\ e,\\frac{1}{2}')
  expect(await copyAs('TSV')).toBe('Name\tWhere\na "b", c\thttps://example.com/a_(b)\nd \\ e\t\\frac{1}{2}')
  // The address has parentheses, so it is put in angle brackets. The code loses its backticks.
  expect(await copyAs('Markdown')).toBe(
    '| Name | Where |\n| --- | --- |\n| a "b", c | [x \\| y](<https://example.com/a_(b)>) |\n| d \\\\ e | $\\frac{1}{2}$ |',
  )

  // Escape closes the menu and gives the focus back to its button; a click elsewhere closes it
  // too.
  await menu.press('Enter')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Escape')
  await expect(menu).toBeFocused()
  await expect(menu).toHaveAttribute('aria-expanded', 'false')
  await menu.click()
  await page.getByRole('textbox', { name: 'Markdown' }).click()
  await expect(page.getByRole('button', { name: 'CSV', exact: true })).toBeHidden()

  await showText(page, '| Only | headings |\n| - | - |')
  await expect(page.getByRole('columnheader', { name: 'Only' })).toBeVisible()
  expect(await copyAs('CSV')).toBe('Only,headings')
  // A table without rows still has its line of dashes, and here the text ends with a line break.
  expect(await copyAs('Markdown')).toBe('| Only | headings |\n| --- | --- |\n')

  skipFirefox(page, 'it tells tests of no download')
  await page.getByRole('button', { name: 'Download table' }).click()
  // Waiting begins together with the click, because a download that starts before anybody listens
  // would be missed.
  const [download] = await Promise.all([page.waitForEvent('download'), page.getByRole('button', { name: 'Markdown', exact: true }).click()])
  expect(download.suggestedFilename()).toBe('table.md')
  expect(await readFile(await download.path(), 'utf8')).toContain('| Only | headings |')
})

test(
  'while 50 tables are written no frame waits, and a finished one stays as it is',
  { tag: '@alone' },
  async ({ page, openGallery, complaints }) => {
    test.setTimeout(120_000)
    await openGallery({ page: 'markdown' })
    await page.goto('http://gallery.localhost/gallery.html?page=markdown&sample=fifty-tables')
    await expect(page.getByRole('table')).toHaveCount(50)
    await page.getByLabel('Characters a second').fill('7000')
    // The set lives in the page, since elements can't be passed out of it. Only its size is read
    // here.
    const touched = await page.evaluateHandle(() => new Set<Element>())
    const frames = await timeFrames(page, () => page.evaluate(writeTables, touched))
    expect(await touched.evaluate(({ size }) => size)).toBe(0)
    await expect(page.locator('[data-md-table-layout="fixed"]')).toHaveCount(50)
    expect(complaints).toEqual([])
    // On a machine that does nothing else, 95 of 100 frames stay below 8 ms.
    expect(median(frames)).toBeLessThan(8)
  },
)

/** Runs in the page, because a test that looks for something there takes more time than the writing. */
async function writeTables(touched: Set<Element>): Promise<void> {
  // This collection is live, so its length follows the document without another search.
  const tables = document.getElementsByTagName('table')
  const until = async (isReached: () => boolean) => {
    while (!isReached()) await new Promise((resolve) => setTimeout(resolve, 50))
  }
  ;[...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Write')?.click()
  // The sample starts with its 50 tables in place. Without waiting for them to go, the wait for 50
  // below would end at once.
  await until(() => tables.length < 50)
  const finished = new Set<Element>()
  const observer = new MutationObserver((records) => {
    // At the end all columns get their widths.
    if (tables.length === 50) return
    for (const { target } of records) {
      // A changed text node has no `closest`, so the search starts from its parent.
      const table = (target instanceof Element ? target : target.parentElement)?.closest('table')
      if (table && finished.has(table)) touched.add(table)
    }
    // Marked after the records are looked through, so a change made while a table was still the
    // last is not held against it. The last table is left out, because it may still grow.
    for (const table of [...tables].slice(0, -1)) finished.add(table)
  })
  observer.observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true })
  await until(() => tables.length === 50)
  observer.disconnect()
}
