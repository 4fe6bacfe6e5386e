/*
 * Checks what the terminal of the gallery page hands to a program, without any shell: the texts
 * that went out stand as JSON in a status element, and expectSent compares the new ones.
 * openProgram clicks the canvas and waits for focus before a test presses keys, or they would go
 * elsewhere. Clicks on words aim at pixel positions in the first row, which holds a known
 * sentence. The scrolling test takes another terminal of the page and reads its place from the
 * scrollbar's ARIA values.
 */
import type { Page } from '@playwright/test'
import { allowClipboard } from './engine'
import { expect, test } from './gallery'
import { compose } from './input-method'

const program = (page: Page) => page.getByRole('region', { name: 'What goes to the program' })

async function openProgram(page: Page) {
  const region = program(page)
  const canvas = region.locator('canvas')
  const input = region.getByRole('textbox', { name: 'Terminal input' })
  /** What went out since the last call. */
  let known = 0
  // Compares just the entries after the known ones. After the first four keys known is 4 and the
  // next call starts at the fifth entry, so a text sent twice shows up as one too many there.
  const expectSent = async (...texts: string[]) => {
    await expect(async () => {
      const sent = JSON.parse(await region.getByRole('status').innerText()) as string[]
      expect(sent.slice(known).join('|')).toBe(texts.join('|'))
    }).toPass({ timeout: 5000 })
    known += texts.length
  }
  await canvas.click({ position: { x: 300, y: 80 } })
  await expect(input).toBeFocused()
  return { canvas, input, expectSent }
}

test('keys, input methods and pastes reach the program once', async ({ page, context, openGallery, complaints }) => {
  await allowClipboard(context)
  await openGallery({ page: 'terminal' })
  const { input, expectSent } = await openProgram(page)
  await page.keyboard.press('a')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Control+c')
  await page.keyboard.press('Enter')
  await expectSent('a', '\x1b[A', '\x03', '\r')

  // Only the final word may go out. The letters composed on the way appear in no expectation.
  await compose(page, 'にほ')
  await page.keyboard.insertText('日本')
  await expectSent('日本')

  // Some browsers name the bare letter behind the key for an accent, and write the right one.
  await input.evaluate((field) => {
    const press = (key: string) => field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    // dispatchEvent returns false when a handler has prevented the key. Then a browser would not
    // write the letter either, so the insertion depends on both keys.
    if (press('Dead') && press('e')) document.execCommand('insertText', false, 'é')
  })
  await expectSent('é')

  // The text contains the mark that ends a bracketed paste. It must lose its escape character, or
  // the program would take the rest for typed keys. Line breaks become carriage returns.
  await page.evaluate(() => navigator.clipboard.writeText('one\ntwo\x1b[201~\n'))
  await page.keyboard.press('Control+Shift+V')
  await expectSent('\x1b[200~one\rtwo[201~\r\x1b[201~')
  // On a busy machine the browser's own paste comes when the clipboard is being read already, or was.
  for (const comesFirst of [true, false]) {
    await input.evaluate(async (field, comesFirst) => {
      const paste = () => {
        const clipboardData = new DataTransfer()
        clipboardData.setData('text/plain', 'make')
        field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
      }
      const read = new Promise<void>((resolve) => {
        navigator.clipboard.readText = async () => {
          if (comesFirst) paste()
          // The timer resolves after the handler that awaits the text has had its turn, so the
          // paste in the second round comes after the reading.
          setTimeout(resolve)
          return 'make'
        }
      })
      field.dispatchEvent(new KeyboardEvent('keydown', { key: 'V', ctrlKey: true, shiftKey: true, bubbles: true, cancelable: true }))
      await read
      if (!comesFirst) paste()
    }, comesFirst)
    await expectSent('\x1b[200~make\x1b[201~')
  }
  // A paste that came twice with delay would stand before this b and fail the comparison.
  await page.keyboard.press('b')
  await expectSent('b')
  expect(complaints).toEqual([])
})

test('finding goes to older output and gives the keys back', async ({ page, context, openGallery }) => {
  await allowClipboard(context)
  await openGallery({ page: 'terminal' })
  const { canvas, expectSent } = await openProgram(page)
  await page.keyboard.press('Control+Shift+F')
  await page.keyboard.type('MANUAL')
  const found = program(page).getByRole('search').getByRole('status')
  await expect(found).toHaveText('1/1')
  await page.keyboard.press('Escape')
  // What was found is not in the way of the key that stops the program.
  await page.keyboard.press('Control+c')
  // With a selection left over from the search, Ctrl+C would copy and send nothing.
  await expectSent('\x03')

  // What somebody has selected meanwhile stays, even if it is the same word.
  await page.keyboard.press('Control+Shift+F')
  await page.keyboard.type('See')
  await expect(found).toHaveText('1/1')
  // The double click selects by hand the same word that the search has marked.
  await canvas.dblclick({ position: { x: 15, y: 15 } })
  await program(page).getByRole('search').getByRole('textbox').press('Escape')
  await page.keyboard.press('Control+c')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('See')
  await page.keyboard.press('x')
  // No interrupt stands before the x, so Ctrl+C has copied this time.
  await expectSent('x')
})

test('Ctrl+C copies what is selected, also held or pressed twice, and interrupts later', async ({ page, context, openGallery }) => {
  await allowClipboard(context)
  await openGallery({ page: 'terminal' })
  const { canvas, expectSent } = await openProgram(page)
  const { keyboard } = page
  await canvas.dblclick({ position: { x: 15, y: 15 } })
  await keyboard.press('Control+c')
  await keyboard.down('Control')
  for (let count = 0; count < 3; count++) await keyboard.down('c')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('See')
  // The key repeats for as long as it is held, also when Ctrl is let go first.
  await page.waitForTimeout(600)
  // The c was never released, so this is still a repeat of the copying press, and the one after
  // Ctrl is up must not type a bare c.
  await keyboard.down('c')
  await keyboard.up('Control')
  await keyboard.down('c')
  await keyboard.up('c')

  await keyboard.down('Control')
  for (let count = 0; count < 2; count++) await keyboard.down('c')
  await keyboard.up('c')
  await keyboard.up('Control')
  // Both come from the last press, its first stroke and one repeat. The earlier presses have sent
  // nothing.
  await expectSent('\x03', '\x03')

  await canvas.click({ position: { x: 15, y: 15 }, clickCount: 3 })
  await canvas.click({ position: { x: 15, y: 15 }, button: 'right' })
  await page.getByRole('menuitem', { name: 'Copy' }).click()
  const line = 'See https://example.com/a_(b), or the manual.'
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(line)
  await page.keyboard.press('x')
  await expectSent('x')
})

test('links open with Ctrl held, and only then', async ({ page, openGallery }) => {
  await openGallery({ page: 'terminal' })
  const { canvas } = await openProgram(page)
  await page.evaluate(() => {
    // Returns null and opens nothing. The title collects the addresses instead.
    window.open = (address) => {
      document.title += ` ${address}`
      return null
    }
  })
  // Seven pixels and a bit are one character.
  const address = { position: { x: 8 + 10 * 7.8, y: 15 } }
  // Counted from 0, column 10 lies in the address and column 41 in the word manual.
  const manual = { position: { x: 8 + 41 * 7.8, y: 15 } }
  await canvas.click(address)
  await canvas.click({ ...address, modifiers: ['Control'] })
  await canvas.click({ ...manual, modifiers: ['Control'] })
  // The link keeps its closing bracket but not the comma after it.
  await expect(page).toHaveTitle(/ https:\/\/example\.com\/a_\(b\) https:\/\/example\.com\/manual$/)
})

test('older output is reached by wheel, keys and scrollbar, and typing comes back from it', async ({ page, openGallery }) => {
  await openGallery({ page: 'terminal' })
  const region = page.getByRole('region', { name: 'git, with scrollback' })
  const canvas = region.locator('canvas')
  const scrollbar = region.getByRole('scrollbar', { name: 'Scroll the terminal' })
  const offset = async () => Number(await scrollbar.getAttribute('aria-valuenow'))
  await canvas.click({ position: { x: 300, y: 80 } })
  const bottom = Number(await scrollbar.getAttribute('aria-valuemax'))
  await expect.poll(offset).toBe(bottom)

  await page.mouse.wheel(0, -180)
  // 180 pixels make ten rows here, and a page makes 24: 10 + 24 = 34 below.
  await expect.poll(offset).toBe(bottom - 10)
  await page.keyboard.press('Shift+PageUp')
  await expect.poll(offset).toBe(bottom - 34)
  await page.keyboard.press('Shift+Home')
  await expect.poll(offset).toBe(0)
  const { x, y, width, height } = (await scrollbar.boundingBox())!
  // At offset 0 the thumb is at the top, so five pixels down takes hold of it.
  await page.mouse.move(x + width / 2, y + 5)
  await page.mouse.down()
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 4 })
  await page.mouse.up()
  await expect.poll(offset).toBeGreaterThan(bottom / 4)
  await page.keyboard.press('a')
  await expect.poll(offset).toBe(bottom)
})
