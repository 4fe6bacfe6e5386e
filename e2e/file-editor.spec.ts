/*
 * Runs the code editor, the note editor and the picture preview in pages of a gallery, with real
 * keys, clicks and wheel turns. Each test opens its gallery page first and then acts on lines or
 * fields that it finds by their text or role. The results are read from what is on screen: the
 * text of a line, a count of matches, or the place of an element.
 */
import type { Page } from '@playwright/test'
import { expect, test } from './gallery'

/**
 * The text may stand anywhere in the line. Clicking or measuring needs a text that fits a single
 * line, because Playwright refuses to act when several elements match.
 */
const lineWith = (page: Page, text: string) => page.locator('.mv-code-editor .cm-line', { hasText: text })

test('a change on the disk leaves the cursor, the place in sight and the undo history alone', async ({ page, openGallery }) => {
  await openGallery({ page: 'file-editor' })
  const line = lineWith(page, 'limit20 ')
  await line.scrollIntoViewIfNeeded()
  await line.click()
  await page.keyboard.press('End')
  await page.keyboard.type(' + 1')
  const place = await line.boundingBox()
  await page.getByRole('button', { name: 'Change the file on the disk' }).click()
  // Focus is given without a click, since a click would set the cursor anew. The "2" makes "+ 12"
  // only if the cursor is still behind the "1" typed before.
  await page.getByRole('textbox', { name: 'retry.ts' }).focus()
  await page.keyboard.type('2')
  await expect(line).toHaveText('export const limit20 = 190 + 12')
  expect((await line.boundingBox())?.y).toBeCloseTo(place!.y, 0)

  // Undo has to take back what was typed and nothing else: "190 + 12" becomes "190", while the
  // text at the top still has "times = 5".
  await page.keyboard.press('Control+z')
  await page.keyboard.press('Control+z')
  await expect(line).toHaveText('export const limit20 = 190')
  await page.keyboard.press('Control+Home')
  await expect(lineWith(page, 'async function')).toContainText('times = 5')
})

test('what is typed after the key for finding goes into the field, and replaces only what it should', async ({ page, openGallery }) => {
  await openGallery({ page: 'file-editor' })
  await lineWith(page, 'async function').click()
  // The key for replacing: there is nothing yet that could be replaced.
  await page.keyboard.press('Control+h')
  await page.keyboard.type('attempt ')
  const search = page.getByRole('search')
  await expect(search).toContainText('1/3')
  // Going back from the first match leads round to the last, from 1/3 to 3/3.
  await search.getByRole('button', { name: 'Previous match' }).click()
  await expect(search).toContainText('3/3')
  // Tab leads from the field for finding to the one for the replacement. Both texts end in a
  // space, so "attempt = 0" becomes "round = 0" with its gap intact.
  await search.getByRole('textbox', { name: 'Find' }).press('Tab')
  await page.keyboard.type('round ')
  await search.getByRole('button', { name: 'Replace all' }).click()
  await expect(lineWith(page, 'let round = 0; ; round += 1')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(search).toBeHidden()
  await expect(page.getByRole('button', { name: 'Find', exact: true })).toHaveAttribute('aria-pressed', 'false')

  // What was found before is not what is to be replaced now.
  await lineWith(page, 'async function').click()
  await page.keyboard.press('Control+h')
  await page.keyboard.type('times')
  await expect(search.getByRole('textbox', { name: 'Find' })).toHaveValue('times')
})

test('vim keys edit and save, and Escape stays in the editor', async ({ page, openGallery }) => {
  await openGallery({ page: 'file-editor' })
  await page.getByRole('button', { name: 'Vim keys' }).click()
  await page.getByText('--NORMAL--').waitFor()
  // The listener sits on the window and notes an Escape that gets out of the editor. The handle
  // keeps hold of the array itself, so reading it at the end gives what was gathered meanwhile.
  const left = await page.evaluateHandle(() => {
    const keys: string[] = []
    addEventListener('keydown', ({ key }) => key === 'Escape' && keys.push(key))
    return keys
  })
  await lineWith(page, 'async function').click()
  // In normal mode "dd" deletes the clicked line and "O" opens one above the cursor; the rest is
  // typed as text. The first Escape leaves insert mode, and the second comes when there is no mode
  // left to leave.
  await page.keyboard.type('ddOconst a = 1')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.keyboard.type(':w')
  await page.keyboard.press('Enter')
  await expect(page.getByText('Saved 1 times')).toBeVisible()
  await expect(lineWith(page, 'async function')).toHaveCount(0)
  await expect(lineWith(page, 'const a = 1')).toHaveCount(1)
  expect(await left.jsonValue()).toEqual([])
})

test('two clicks at a word of a note select it before the signs of its line come up', async ({ page, openGallery }) => {
  await openGallery({ page: 'file-editor' })
  const note = page.getByRole('textbox', { name: 'Note' })
  const link = note.getByText('the plan', { exact: true })
  const { width, height } = (await link.boundingBox())!
  // Eight pixels before the end of the link lies "plan". If the bracket came up between the two
  // clicks, the words would move along and the second click could meet another place.
  await link.dblclick({ position: { x: width - 8, y: height / 2 } })
  await expect(note).toContainText('[the plan](https://example.org/plan)')
  await page.keyboard.type('list')
  await expect(note).toContainText('[the list](https://example.org/plan)')

  // A key right after a click goes by the signs already.
  await note.getByText('Never on a Friday.').click()
  await page.keyboard.press('Home')
  // The quote sign of this line must be on screen by now, so that Home goes in front of it and the
  // key makes two of them.
  await page.keyboard.type('>')
  await expect(note).toContainText('>> Never on a Friday.')
})

test('what is typed at the end of a line with a comment below stays in that line', async ({ page, openGallery }) => {
  await openGallery({ page: 'file-editor' })
  const line = lineWith(page, 'let attempt = 0')
  await line.click()
  await page.keyboard.press('End')
  await page.keyboard.type(' // again')
  await expect(line).toHaveText('  for (let attempt = 0; ; attempt += 1) { // again')
})

test('the wheel enlarges a picture around the pointer', async ({ page, openGallery }) => {
  await openGallery({ page: 'file-previews' })
  const picture = page.getByRole('img', { name: 'mountains.svg' })
  await expect(page.getByRole('button', { name: 'Zoom in' })).toBeEnabled()
  // Follows a point a quarter of the way into the picture from its left and top. Enlarging around
  // the pointer should leave this point where it is while the box around it grows.
  const placeOfSun = async () => {
    const { x, y, width, height } = (await picture.boundingBox())!
    return { x: Math.round(x + width / 4), y: Math.round(y + height / 4) }
  }
  const before = await placeOfSun()
  await page.mouse.move(before.x, before.y)
  await page.keyboard.down('Control')
  for (let turn = 0; turn < 6; turn++) await page.mouse.wheel(0, -40)
  await page.keyboard.up('Control')
  await expect(page.getByTitle('Show at actual size')).toHaveText(/^2\d\d%$/)
  const after = await placeOfSun()
  // A pixel of the small picture is ten of the large one.
  expect(Math.hypot(after.x - before.x, after.y - before.y)).toBeLessThan(15)
})
