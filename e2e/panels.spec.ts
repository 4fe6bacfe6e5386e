/*
 * Drives a window filled with plain views and checks how panels, rail, sidebar and chat share its
 * space while panels are opened, resized, docked elsewhere, closed, reloaded and squeezed. The
 * overridden page fixture has opened that window before a test body starts, so the tests begin at
 * once with a click or a measurement. Small locator functions name the parts of the window; sizeOf
 * measures one of them after its movement, and drag builds on sizeOf to pull an edge or a button.
 * What a change must not lose, such as typed text or the focus, is set up first and compared
 * afterwards.
 */
import type { Locator, Page } from '@playwright/test'
import { findBarriers } from './barriers'
import { chatOf } from './composer'
import { needChromium } from './engine'
import { openPlainWindow } from './plain-views'
import { expect, test as base } from './shared-server'

// The frame of the window with plain views in its places (src/entries/hosts/plain-views.tsx).

const test = base.extend({
  // Takes the place of the usual page fixture for all tests here. A second page made with
  // context.newPage() doesn't pass through it and has to call openPlainWindow itself.
  page: async ({ page }, provide) => {
    await openPlainWindow(page)
    await provide(page)
  },
})

/**
 * A string as name matches a part of the button's name, whatever its case, unlike the exact labels
 * of the panels below.
 */
const railButton = (page: Page, name: string) => page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name })
const panel = (page: Page, side: 'Left' | 'Right' | 'Bottom') => page.getByLabel(`${side} panel`, { exact: true })
/**
 * Searches the whole page: with two such views open it stands for two elements, which toHaveCount
 * accepts but an action like fill refuses.
 */
const field = (page: Page) => page.getByLabel('Text', { exact: true })
const sidebar = (page: Page) => page.locator('[data-left-sidebar]')

/**
 * Waits for the animations of the element itself, not those of its children, and then reads its
 * box. An animation that is cancelled rejects its finished promise; the catch turns that into
 * null, so the measurement still goes on.
 */
async function sizeOf(element: Locator) {
  // Sizes count once a movement is over.
  await element.evaluate((node) => Promise.all(node.getAnimations().map(({ finished }) => finished.catch(() => null))))
  const box = await element.boundingBox()
  // boundingBox() gives null for an element that isn't rendered. Throwing here lets callers use
  // the numbers without a check. A sidebar that made way must still have a box, since tests below
  // expect a width of 0 from it.
  if (!box) throw new Error('The element is not on the page.')
  return box
}

/**
 * Presses in the middle of the element and lets go at the target. A coordinate that is left out
 * keeps its starting value, so { x: x - 60 } moves sideways only.
 */
async function drag(page: Page, element: Locator, to: { x?: number; y?: number }): Promise<void> {
  const box = await sizeOf(element)
  const from = { x: box.x + box.width / 2, y: box.y + box.height / 2 }
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  // Eight moves on the way let the page see a pointer travelling with its button held, and not a
  // single jump.
  await page.mouse.move(to.x ?? from.x, to.y ?? from.y, { steps: 8 })
  await page.mouse.up()
}

test('a panel opens, is resized, goes elsewhere and closes with the mouse, and its view stays the same', async ({ page }) => {
  await railButton(page, 'Notes').click()
  const view = panel(page, 'Right').getByTestId('plain-surface')
  // The text of the surface and the half thought typed into it are the two witnesses that this is
  // still the same view after it has moved.
  const born = await view.textContent()
  await field(page).fill('half a thought')

  const { x, width } = await sizeOf(panel(page, 'Right'))
  await drag(page, panel(page, 'Right').getByRole('separator'), { x: x - 60 })
  // A precision of -1 allows a difference of less than 5 pixels. The panel is docked on the right,
  // so pulling its separator 60 to the left makes it 60 wider.
  expect((await sizeOf(panel(page, 'Right'))).width).toBeCloseTo(width + 60, -1)

  // Letting go of the rail button low in the window docks its panel at the bottom.
  await drag(page, railButton(page, 'Notes'), { x: 500, y: 800 })
  await expect(panel(page, 'Right')).toBeHidden()
  await expect(panel(page, 'Bottom').getByTestId('plain-surface')).toHaveText(born ?? '')
  await expect(field(page)).toHaveValue('half a thought')

  // The focus is put into the field first, because the click on the expand button must not take it
  // away from there.
  await field(page).focus()
  await panel(page, 'Bottom').getByRole('button', { name: 'Expand panel' }).click()
  await expect(field(page)).toBeFocused()
  // All of the window below its header.
  await expect.poll(async () => sizeOf(panel(page, 'Bottom'))).toEqual(await sizeOf(page.locator('[data-workspace-chat]')))
  await panel(page, 'Bottom').getByRole('button', { name: 'Close panel' }).click()
  await expect(field(page)).toBeHidden()

  // What can't be seen rests, and goes on where it was.
  const resting = page.getByTestId('plain-surface')
  // The number is read twice, 600 ms apart, with the panel closed. It may only stay equal if the
  // view has stopped counting, and the view must still be in the page for it to be read at all.
  const beats = await resting.getAttribute('data-beats')
  await page.waitForTimeout(600)
  expect(await resting.getAttribute('data-beats')).toBe(beats)
  // A double click has to open the panel and leave it open. If both clicks counted as a toggle,
  // the second would close what the first had opened.
  await railButton(page, 'Notes').dblclick()
  await expect(field(page)).toBeVisible()
  await expect(field(page)).toHaveValue('half a thought')
})

test('where moving a panel restarts the page that runs in it, nobody loses that unasked', async ({ page }) => {
  await railButton(page, 'Notes').click()
  await panel(page, 'Right')
    .locator('[data-surface-body]')
    .first()
    .evaluate((body) => {
      // Without moveBefore an element can only be taken out and put in again, and that reloads an
      // iframe inside it. Deleting the method brings this case about in browsers that do have it.
      Reflect.deleteProperty(Element.prototype, 'moveBefore')
      // The input in the frame gives the user something to lose: its text lives in the framed
      // document and is gone after a reload.
      body.insertAdjacentHTML('beforeend', '<iframe sandbox="allow-scripts" srcdoc="<input>"></iframe>')
    })
  // The answer is given in a dialog, so a move that didn't ask first would fail at the last click.
  const move = async (answer: string) => {
    await railButton(page, 'Notes').click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Move to the left panel' }).click()
    await page.getByRole('dialog').getByRole('button', { name: answer }).click()
  }
  const entered = panel(page, 'Right').locator('iframe').contentFrame().getByRole('textbox')
  await entered.fill('an order')
  await move('Cancel')
  // The locator looks in the right panel, so this shows both that the panel stayed and that its
  // frame was not loaded again.
  await expect(entered).toHaveValue('an order')
  await move('Move and restart')
  await expect(panel(page, 'Left').locator('iframe')).toBeVisible()
})

test('the same with the keyboard alone', async ({ page }) => {
  await railButton(page, 'Notes').press('Enter')
  const { width } = await sizeOf(panel(page, 'Right'))
  // Moving the separator to the left widens a panel on the right. How far one key press goes is
  // left open; it only has to be wider than before.
  await panel(page, 'Right').getByRole('separator').press('ArrowLeft')
  expect((await sizeOf(panel(page, 'Right'))).width).toBeGreaterThan(width)

  // Stands here and not at the top, so that opening and resizing by key are tried before the
  // engine matters.
  needChromium(page, 'elsewhere the keys of a test open no context menu')
  await railButton(page, 'Notes').press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Move to the left panel' }).press('Enter')
  await expect(panel(page, 'Left').getByTestId('plain-surface')).toBeVisible()

  // Escape belongs to whoever types; elsewhere it closes.
  await field(page).press('Escape')
  await expect(field(page)).toBeVisible()
  // The same key, pressed on the tab and not in the field, closes the panel. The focus then has to
  // land on the rail button, or the keyboard user would have lost the place.
  await panel(page, 'Left').getByRole('tab', { name: 'Notes' }).press('Escape')
  await expect(field(page)).toBeHidden()
  await expect(railButton(page, 'Notes')).toBeFocused()
})

test('assistive technology finds its way through the whole window', async ({ page }) => {
  await railButton(page, 'Notes').click()
  await railButton(page, 'Terminal').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to the bottom panel' }).click()
  await railButton(page, 'Terminal').click()
  // Both panels hold a field, so a count of two proves that both are open before barriers are
  // looked for.
  await expect(field(page)).toHaveCount(2)
  expect(await findBarriers(page)).toEqual([])
  for (const side of ['Bottom', 'Right'] as const) {
    await panel(page, side).getByRole('button', { name: 'Expand panel' }).click()
    // An expanded panel becomes the main region under its own name and needs a first-level
    // heading. toBeAttached asks only that the heading exists, not that it can be seen.
    await expect(page.getByRole('main', { name: `${side} panel` }).getByRole('heading', { level: 1 })).toBeAttached()
    expect(await findBarriers(page)).toEqual([])
    // Brings back the layout in which both panels show, from which the next side is expanded.
    await panel(page, side).getByRole('button', { name: 'Restore panel size' }).click()
  }
})

test('a reload shows the layout as it was, and windows follow one another only in where panels are docked', async ({ page, context }) => {
  await railButton(page, 'Notes').click()
  await railButton(page, 'Notes').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to the bottom panel' }).click()
  await drag(page, panel(page, 'Bottom').getByRole('separator'), { y: 500 })
  await drag(page, sidebar(page).getByRole('separator'), { x: 340 })
  // Whole boxes are kept, position as well as size, and compared exactly after the reload.
  const before = [await sizeOf(panel(page, 'Bottom')), await sizeOf(sidebar(page))]
  await page.reload()
  await expect(field(page)).toBeVisible()
  expect([await sizeOf(panel(page, 'Bottom')), await sizeOf(sidebar(page))]).toEqual(before)

  // Pages of one context share their local storage, as two windows of one browser do.
  const second = await context.newPage()
  await openPlainWindow(second)
  await panel(second, 'Bottom').getByRole('button', { name: 'Close panel' }).click()
  await railButton(second, 'Notes').click({ button: 'right' })
  await second.getByRole('menuitem', { name: 'Move to the left panel' }).click()
  // The second window closed its panel and then docked it on the left. The first one follows to
  // the left but keeps its panel open, while moving the closed one doesn't open it in the second.
  await expect(panel(page, 'Left').getByLabel('Text', { exact: true })).toBeVisible()
  await expect(field(second)).toBeHidden()
})

test('in a narrow window the sidebar makes way for a panel and comes back after it', async ({ page }) => {
  await page.setViewportSize({ width: 1024, height: 800 })
  await railButton(page, 'Notes').click()
  // The sidebar gives up its width over some time after the click, hence the poll.
  await expect.poll(async () => (await sizeOf(sidebar(page))).width).toBe(0)
  expect((await sizeOf(page.getByRole('main'))).width).toBeGreaterThanOrEqual(350)
  await page.reload()
  await expect(field(page)).toBeVisible()
  // Read once, without a poll: after a reload the sidebar has to be away as soon as the field
  // shows, and not make way for it afterwards.
  expect((await sizeOf(sidebar(page))).width).toBe(0)
  await panel(page, 'Right').getByRole('button', { name: 'Close panel' }).click()
  await expect.poll(async () => (await sizeOf(sidebar(page))).width).toBe(272)

  // Two panels that don't fit: the newer takes the other's place, and gives it back.
  await page.setViewportSize({ width: 1440, height: 800 })
  await railButton(page, 'Terminal').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to the left panel' }).click()
  // Moving the closed Terminal left it closed, so both panels are opened here by their buttons,
  // Notes first and Terminal as the newer one.
  await railButton(page, 'Notes').click()
  await railButton(page, 'Terminal').click()
  await expect(panel(page, 'Right')).toBeHidden()
  await panel(page, 'Left').getByRole('button', { name: 'Close panel' }).click()
  await expect(panel(page, 'Right').getByRole('tab', { name: 'Notes' })).toBeVisible()
  // Notes had come back, so this click closes it and the next part starts without a panel.
  await railButton(page, 'Notes').click()

  // Where chat and panel don't fit side by side, the panel lies over the chat.
  await page.setViewportSize({ width: 600, height: 800 })
  await railButton(page, 'Notes').click()
  // All but 44 pixels of the window: 556 of 600.
  await expect.poll(async () => (await sizeOf(panel(page, 'Right'))).width).toBe(600 - 44)
  // Whoever goes to a chat sees that, and not the panel that had made way for the one over it.
  await railButton(page, 'Terminal').click()
  await expect(panel(page, 'Right')).toBeHidden()
  await page.getByRole('button', { name: 'New session', exact: true }).first().click()
  for (const side of ['Left', 'Right'] as const) await expect(panel(page, side)).toBeHidden()
  // Nor does one that is docked below the chat open under it, or stay there.
  await railButton(page, 'Terminal').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to the bottom panel' }).click()
  // The button and the shortcut are two ways to open the same panel, and both go through the same
  // checks. In the second round Terminal had been open before Notes covered the chat; the shortcut
  // must bring it back all the same.
  for (const open of [() => railButton(page, 'Terminal').click(), () => page.keyboard.press('ControlOrMeta+j')]) {
    await railButton(page, 'Notes').click()
    await expect(panel(page, 'Right')).toBeVisible()
    await open()
    await expect(panel(page, 'Right')).toBeHidden()
    await expect(panel(page, 'Bottom')).toBeVisible()
  }
  await railButton(page, 'Notes').click()

  // So would the sidebar: it shows when it is asked for, until the chat is touched, and is back in a wider window.
  const toggle = page.locator('[data-sidebar-toggle]')
  await panel(page, 'Right').getByRole('button', { name: 'Close panel' }).click()
  await expect(toggle).toHaveAttribute('aria-pressed', 'false')
  await toggle.click()
  await expect(toggle).toHaveAttribute('aria-pressed', 'true')
  // The point lies to the right of the sidebar's 272 pixels, on the chat.
  await page.mouse.click(450, 200)
  await expect(toggle).toHaveAttribute('aria-pressed', 'false')
  await page.setViewportSize({ width: 1024, height: 800 })
  await expect(toggle).toHaveAttribute('aria-pressed', 'true')
})

for (const isLate of [false, true])
  test(`whoever writes a message writes on while the window becomes narrow${isLate ? ', which Safari tells late' : ''}`, async ({
    page,
  }) => {
    if (isLate) {
      await page.addInitScript(() => {
        // Swallows the browser's own resize event and sends another 50 ms later, so the page hears
        // of its new width only after it has been laid out in it. An event made by a script isn't
        // trusted, which lets the second one pass and keeps this from going round for ever.
        window.addEventListener('resize', (event) => {
          if (!event.isTrusted) return
          event.stopImmediatePropagation()
          setTimeout(() => window.dispatchEvent(new Event('resize')), 50)
        })
      })
      // An init script takes effect with the next navigation, and the fixture has already loaded
      // the page.
      await page.reload()
    }
    const { field: message } = chatOf(page)
    await railButton(page, 'Notes').click()
    await message.click()
    // The sidebar makes way as long as it has to. Where that is too little, the panel does.
    for (const [width, sidebarWidth, isPanelShown] of [
      [960, 0, true],
      [1280, 272, true],
      [700, 272, false],
      [1440, 272, true],
    ] as const) {
      // At 960 the sidebar goes to 0 and the panel stays. At 700 that wouldn't be enough, so the
      // panel goes and the sidebar has its 272 again. At 1280 and 1440 both show.
      await page.setViewportSize({ width, height: 800 })
      await expect.poll(async () => (await sizeOf(sidebar(page))).width).toBe(sidebarWidth)
      await expect(panel(page, 'Right')).toBeVisible({ visible: isPanelShown })
      // Goes to whatever has the focus. The message was clicked only once, before the loop, so a
      // focus lost at one width shows up as a missing number.
      await page.keyboard.type(`${width} `)
      await expect(message).toContainText(String(width))
    }
  })

test('the sidebar that made way for a panel is back in a wide window', async ({ page }) => {
  for (const [width, sidebarWidth] of [
    [960, 0],
    // Here the panel has not yet all of its width.
    [1280, 0],
    [1440, 272],
    [960, 0],
  ] as const) {
    await page.setViewportSize({ width, height: 800 })
    // A click on the button of an open panel would close it, so only a hidden one is clicked.
    if (!(await panel(page, 'Right').isVisible())) await railButton(page, 'Notes').click()
    // Two frames give the page the chance to draw the new width once before the state of the
    // sidebar is read.
    await page.evaluate(() => new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted))))
    // The button and the measured width must tell the same: 0 goes with "false", 272 with "true".
    await expect(page.locator('[data-sidebar-toggle]')).toHaveAttribute('aria-pressed', String(sidebarWidth > 0))
    await expect.poll(async () => (await sizeOf(sidebar(page))).width).toBe(sidebarWidth)
  }
})

test('whoever opens the sidebar while writing a message writes on', async ({ page }) => {
  await page.setViewportSize({ width: 960, height: 800 })
  await railButton(page, 'Notes').click()
  // Playwright counts an element without any area as hidden, so a sidebar of width 0 passes.
  await expect(sidebar(page)).toBeHidden()
  const { field: message } = chatOf(page)
  await message.fill('Half a ')
  await page.locator('[data-sidebar-toggle]').click()
  await expect.poll(async () => (await sizeOf(sidebar(page))).width).toBe(272)
  // Typed without another click into the message. "Half a message" comes out only if the focus is
  // there and the caret still at the end.
  await page.keyboard.type('message')
  await expect(message).toHaveText('Half a message')
})

test('a page takes the place of the chat and of the panel below it; both are as they were after it', async ({ page }) => {
  await railButton(page, 'Notes').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to the bottom panel' }).click()
  await railButton(page, 'Notes').click()
  await field(page).fill('half a thought')
  const chat = page.getByRole('main').getByRole('heading', { name: /What shall we work on/ })
  await expect(chat).toBeVisible()

  await page.getByRole('button', { name: /^Archive/ }).click()
  await expect(page.getByRole('heading', { name: 'Archive', exact: true })).toBeVisible()
  await expect(chat).toBeHidden()
  await expect(field(page)).toBeHidden()
  await page.getByRole('button', { name: 'New session', exact: true }).first().click()
  await expect(chat).toBeVisible()
  // This text was typed and never sent, so finding it shows that the view outlived the page that
  // stood in its place.
  await expect(field(page)).toHaveValue('half a thought')
})

test('sixty open tabs cost no more than the one that is seen', async ({ page }) => {
  await railButton(page, 'Notes').click()
  await expect(field(page)).toBeVisible()
  // The record has to be written before it can be changed; the code below needs the directories
  // that are in it.
  await expect.poll(() => page.evaluate(() => localStorage.getItem('ui-store'))).toContain('"mode":"notes"')
  await page.evaluate(() => {
    const record = JSON.parse(localStorage.getItem('ui-store') ?? '')
    const panels = record.state.contextPanelByDirectory
    const modes = ['notes', 'browser', 'terminal', 'walkthrough', 'pr']
    // Five modes with twelve tabs each make sixty. The id of a tab is its mode, a colon and its
    // dedupeKey, hence "browser:browser 3" for the active one.
    const tabs = modes.flatMap((mode) =>
      Array.from({ length: 12 }, (_, index) => {
        const name = `${mode} ${index}`
        return { mode, targetPath: name, dedupeKey: name }
      }),
    )
    // Every directory gets the same tabs, so the test need not know which of them the window
    // shows.
    for (const key of Object.keys(panels)) panels[key] = { isOpen: true, activeTabId: 'browser:browser 3', tabs }
    localStorage.setItem('ui-store', JSON.stringify(record))
  })
  await page.reload()
  const tabs = panel(page, 'Right').getByRole('tab')
  await expect(tabs).toHaveCount(60)
  await expect(page.getByTestId('plain-surface')).toHaveCount(1)

  const last = tabs.last()
  await last.click()
  // The index starts at 0, so the twelfth tab of the last mode is "pr 11". last() allows for the
  // earlier surface being still there.
  await expect(page.getByTestId('plain-surface').last()).toHaveText(/of pr:pr 11/)
  await last.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Close others' }).click()
  await expect(tabs).toHaveCount(1)
  await expect(page.getByTestId('plain-surface')).toHaveCount(1)
})

test('the rail is sorted by dragging, and its dialog hides and sorts with the keyboard', async ({ page }) => {
  const railButtons = page.getByRole('navigation', { name: 'Panels' }).locator('[data-context-surface]')
  // Reads the buttons that are there at that moment and doesn't wait, so later changes of the
  // order are polled.
  const names = () => railButtons.evaluateAll((buttons) => buttons.map((button) => button.ariaLabel))
  expect(await names()).toEqual(['Walkthrough', 'Terminal', 'Notes', 'Browser'])
  // Held keys show which number opens which panel.
  await page.keyboard.down('Control')
  await page.keyboard.down('Alt')
  // Notes is third in the rail. innerText leaves out text that is not rendered, so a number hidden
  // by style counts as no text.
  await expect(railButton(page, 'Notes')).toHaveText('3', { useInnerText: true })
  await page.keyboard.up('Alt')
  await expect(railButton(page, 'Notes')).toHaveText('', { useInnerText: true })
  await page.keyboard.up('Control')

  // A busy page may miss the end of a press. The pointer then carries nothing along.
  await page.evaluate(() =>
    window.addEventListener('pointerup', (event) => event.stopImmediatePropagation(), { capture: true, once: true }),
  )
  // The listener above stops the pointerup of this click before it gets to the button. If the
  // press still counted, the movement that follows would look like a drag.
  await railButton(page, 'Terminal').click()
  await page.mouse.move(500, 400, { steps: 4 })
  // toBeHidden passes at once when nothing is there yet, so whatever a drag would show is given
  // time to appear.
  await page.waitForTimeout(300)
  await expect(page.getByText('Right panel', { exact: true })).toBeHidden()
  await railButton(page, 'Terminal').click()

  const { y } = await sizeOf(railButton(page, 'Walkthrough'))
  // Ten pixels below the top edge of Walkthrough is near enough to its start for Browser to land
  // in front of it.
  await drag(page, railButton(page, 'Browser'), { y: y + 10 })
  await expect.poll(names).toEqual(['Browser', 'Walkthrough', 'Terminal', 'Notes'])

  await railButton(page, 'Choose panels').click()
  const dialog = page.getByRole('dialog', { name: 'Panels' })
  // Who can't see it is told where it is.
  const moveUp = async () => {
    // Space takes hold of the row and the arrow moves it by one, from 5 to 4. The dialog counts
    // six rows while the rail shows four buttons, so these are not places in the rail.
    await dialog.getByRole('button', { name: 'Move Notes' }).press('Space')
    await expect(page.getByText('Notes: 5 of 6')).toBeAttached()
    // The list listens for the arrows only after what it does at once.
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
    await page.keyboard.press('ArrowUp')
    await expect(page.getByText('Notes: 4 of 6')).toBeAttached()
  }
  // Escape puts it back, and only the next one closes.
  await moveUp()
  await page.keyboard.press('Escape')
  await expect(page.getByText('The order stays as it was.')).toBeAttached()
  await expect(dialog).toBeVisible()
  await moveUp()
  await page.keyboard.press('Space')
  await dialog.getByRole('checkbox', { name: 'Browser' }).click()
  await page.keyboard.press('Escape')
  await expect(dialog).toBeHidden()
  // Browser is unticked and gone. Notes has passed Terminal once only, since Escape took the first
  // move back.
  await expect.poll(names).toEqual(['Walkthrough', 'Notes', 'Terminal'])
})

test('the sidebar stays within its limits, and the closed one shows itself at the edge of the window', async ({ page }) => {
  await drag(page, sidebar(page).getByRole('separator'), { x: 900 })
  // Pulled towards 900, the edge stops at the limit, so the width is compared exactly.
  expect((await sizeOf(sidebar(page))).width).toBe(480)
  await page.getByRole('button', { name: 'Sessions sidebar' }).click()
  const content = sidebar(page).getByText('Search', { exact: true })
  await expect(content).toBeHidden()

  // Two pixels from the edge bring the closed sidebar into view, and leaving it hides it again
  // without a click.
  await page.mouse.move(2, 400)
  await expect(content).toBeVisible()
  await page.mouse.move(800, 400)
  await expect(content).toBeHidden()
})

test('right to left the window is mirrored, and edges follow the pointer all the same', async ({ page }) => {
  // The language is taken from storage when the page loads, hence the reload.
  await page.evaluate(() => localStorage.setItem('morvalen.i18n.v1', '{"locale":"ar"}'))
  await page.reload()
  await expect(page.locator('html')).toHaveAttribute('dir', 'rtl')
  const box = await sizeOf(sidebar(page))
  // 1440 is the width of the window: the sidebar now ends at its right edge.
  expect(box.x + box.width).toBe(1440)
  // Mirrored, the edge that can be pulled is the left one, so 50 pixels to the left make the
  // sidebar 50 wider.
  await drag(page, sidebar(page).getByRole('separator'), { x: box.x - 50 })
  expect((await sizeOf(sidebar(page))).width).toBeCloseTo(box.width + 50, -1)
  // Firefox puts the hint of a field beside it when each text there has a direction of its own.
  await page.keyboard.press('ControlOrMeta+,')
  const hinting = page.getByRole('dialog').locator('input:placeholder-shown').first()
  // Anything above 0 would mean that the field holds more than fits in its width, as when the hint
  // is pushed out beside it.
  expect(await hinting.evaluate((field) => field.scrollWidth - field.clientWidth)).toBe(0)
})
