/*
 * Walks through the tabs of sessions in the header the way a person would: by pointer, by keys,
 * through menus, and with the Back of the browser. The tests set up sessions through the agent of
 * the workspace, open the window on one of them, and then compare the whole row of tabs, in order,
 * after what they do. Several also follow text that was typed but not sent as it moves between
 * sessions, projects and windows. The steps of a test build on each other, since each starts from
 * the row that the one before has left.
 */
import type { Page } from '@playwright/test'
import { openChat } from './composer'
import { useHost } from './hosts'
import { panelOf, togglePanel } from './panels-and-settings'
import { addOtherWork, expect, openWindow, test } from './workspace'

/**
 * The header is named because other rows of tabs can be on the page, such as those of files or
 * terminals. As a locator it is looked up anew at each use, so it also holds after a reload.
 */
const tabs = (page: Page) => page.getByRole('banner').getByRole('tab')
/**
 * The title may be any part of the text: in a row with "Left" and "Leftmost", asking for "Left"
 * would find both.
 */
const tab = (page: Page, title: string) => tabs(page).filter({ hasText: title })
const activeTab = (page: Page) => tabs(page).and(page.getByRole('tab', { selected: true }))

/**
 * Goes through the menu instead of the row, so it also reaches a session that has no tab yet. It
 * ends only when the menu is gone, as the keys that a test presses next might otherwise land in
 * it.
 */
async function switchTo(page: Page, title: string): Promise<void> {
  await page.getByRole('button', { name: 'Recent sessions' }).click()
  await page.getByRole('menuitem', { name: title }).click()
  await expect(activeTab(page)).toContainText(title)
  await expect(page.getByRole('menu')).toBeHidden()
}

test('tabs are previewed, kept, sorted, renamed and closed, show a state, and survive a reload', async ({ context, page, workspace }) => {
  const { agent } = workspace
  const alpha = await agent.createSession({ title: 'Alpha' })
  for (const title of ['Beta', 'Gamma']) await agent.createSession({ title })
  await openWindow(page, alpha)
  const { keyboard } = page
  // The double click keeps Alpha. Beta and Gamma are only looked at, so Gamma takes the place of
  // Beta and two tabs are left, not three.
  await tab(page, 'Alpha').dblclick()
  await switchTo(page, 'Beta')
  await switchTo(page, 'Gamma')
  await expect(tabs(page)).toHaveText([/Alpha/, /Gamma/])

  // Two strokes, one after the other. They rename the session that is shown, here Gamma.
  await keyboard.press('ControlOrMeta+k')
  await keyboard.press('r')
  const name = page.getByRole('textbox', { name: 'Rename' })
  await expect(name).toBeFocused()
  // All of it is selected, and a part can be marked at once.
  const { x, y, height } = (await name.boundingBox())!
  // Drags from 20 pixels inside the field back to its left edge, so that only the first letters
  // are marked.
  await page.mouse.move(x + 20, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + 1, y + height / 2, { steps: 4 })
  await page.mouse.up()
  // How many letters fit into 20 pixels depends on the font, so G, Ga and Gam all pass. An empty
  // selection fails, and so does one that still holds the whole name.
  expect(await name.evaluate((field: HTMLInputElement) => field.value.slice(field.selectionStart!, field.selectionEnd!))).toMatch(/^Ga?m?$/)
  // Only a part is marked after the drag, and typing would leave the rest of the old name behind.
  await keyboard.press('ControlOrMeta+a')
  await keyboard.type('Omega')
  await keyboard.press('Enter')
  // Leads back to Beta, which gets a third tab instead of the place of Omega: the new name has
  // made that tab one that stays.
  await keyboard.press('ControlOrMeta+[')
  await expect(tabs(page)).toHaveText([/Alpha/, /Omega/, /Beta/])

  // Beta is in front at this point, so the sign has to appear on a tab in the background.
  await agent.show(alpha, 'permission')
  await expect(tab(page, 'Alpha').getByRole('img', { name: 'Waits for you' })).toBeVisible()

  // Dropped on the last tab, Alpha comes to stand behind it: Alpha, Omega, Beta turns into Omega,
  // Beta, Alpha.
  await tab(page, 'Alpha').dragTo(tab(page, 'Beta'))
  await expect(tabs(page)).toHaveText([/Omega/, /Beta/, /Alpha/])
  await tab(page, 'Omega').press('Alt+Shift+End')
  await expect(tabs(page)).toHaveText([/Beta/, /Alpha/, /Omega/])
  // The number counts places from the left, starting at one, in the order after the move.
  await keyboard.press('ControlOrMeta+3')
  await expect(activeTab(page)).toContainText('Omega')
  // Another window begins with the same ones, and has its own from then on.
  const other = await context.newPage()
  await openWindow(other, alpha)
  // Closes Beta in the second window only. The first one is reloaded below and must come back with
  // its own three, not with these two.
  await tab(other, 'Beta').click({ button: 'middle' })
  await expect(tabs(other)).toHaveText([/Alpha/, /Omega/])
  await other.close()
  await page.reload()
  await expect(tabs(page)).toHaveText([/Beta/, /Alpha/, /Omega/])

  await tab(page, 'Alpha').click({ button: 'middle' })
  // Closing Alpha in the background has left Omega in front, so this closes Omega, and Beta
  // remains.
  await keyboard.press('Alt+w')
  await expect(tabs(page)).toHaveText([/Beta/])
  await tab(page, 'Beta').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Archive' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Archive' }).click()
  await expect(tab(page, 'Beta')).toBeHidden()
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(activeTab(page)).toContainText('Beta')

  // A preview in which somebody has begun to write stays.
  await switchTo(page, 'Omega')
  // Beta, which Undo brought back, was not kept by a double click, so Omega replaces it.
  await expect(tabs(page)).toHaveText([/Omega/])
  // Nothing is clicked first: after a switch the message field has to have the focus already.
  await keyboard.type('Half a')
  await switchTo(page, 'Alpha')
  await expect(tabs(page)).toHaveText([/Omega/, /Alpha/])
})

test('a session keeps the name that is typed, also when keys lead away from it, unless Escape does', async ({
  page,
  workspace: { agent },
}) => {
  await agent.createSession({ title: 'Alpha' })
  await openWindow(page, await agent.createSession({ title: 'Beta' }))
  // Fixes the order for the number keys below: Beta is kept as the first tab, and Alpha opens as
  // the second.
  await tab(page, 'Beta').dblclick()
  await switchTo(page, 'Alpha')
  const { keyboard } = page
  const name = page.getByRole('textbox', { name: 'Rename' })
  // Leaves the field open with the new name in it, so that each caller can try another way out.
  // The typed title replaces the old one because all of it is selected.
  const rename = async (title: string) => {
    await keyboard.press('ControlOrMeta+k')
    await keyboard.press('r')
    await expect(name).toBeFocused()
    await keyboard.type(title)
  }
  await rename('Gam')
  // The tab that is shown already.
  await keyboard.press('ControlOrMeta+2')
  await expect(name).not.toBeFocused()
  await rename('Gamma')
  // This key does lead elsewhere, to Beta. The second tab must still have become Gamma.
  await keyboard.press('ControlOrMeta+1')
  await expect(tabs(page)).toHaveText([/Beta/, /Gamma/])
  // Beta is in front now, so it is Beta that would be called Omega if Escape saved the name.
  await rename('Omega')
  await keyboard.press('Escape')
  await expect(name).toBeHidden()
  await expect(tabs(page)).toHaveText([/Beta/, /Gamma/])
})

test('a new session that was left half written stays in reach from another project', async ({ context, page, workspace }) => {
  await addOtherWork(workspace)
  // Its header has no room for all tabs.
  await page.setViewportSize({ width: 1000, height: 720 })
  const chat = await openChat(page)
  const lamp = page.locator('[data-left-sidebar]').getByRole('button', { name: 'Lamp' })
  // For a session not yet begun the heading names its project, which tells the drafts apart:
  // harbor for the first, lighthouse for the one started from Lamp.
  const heading = page.getByRole('heading', { level: 1 })
  await page.keyboard.type('Count the boats')
  await lamp.click()
  await expect(activeTab(page)).toContainText('Lamp')
  await page.getByRole('button', { name: 'New session', exact: true }).click()
  await expect(heading).toContainText('lighthouse')
  // The text begun in the first project must not turn up in this one.
  await chat.expectEmpty()
  await page.keyboard.type('Paint the door')
  await page.locator('[data-left-sidebar]').getByText('Chats').hover()
  await page.getByRole('button', { name: 'New chat' }).click()
  await expect(heading).not.toContainText('lighthouse')
  // The whole tab has to be in sight, not just an edge of it, though the row is wider than its
  // room.
  await expect(activeTab(page)).toBeInViewport({ ratio: 1 })
  await page.keyboard.type('Sing')
  await lamp.click()
  // What was left unsent stands in the header as a button, not as a tab, and is called by its own
  // text.
  await page.getByRole('banner').getByRole('button', { name: 'Sing' }).click()
  await expect(chat.field).toHaveText('Sing')
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.press('Backspace')

  await page.getByRole('banner').getByRole('button', { name: 'Count the boats' }).click()
  await expect(heading).toContainText('harbor')
  await expect(chat.field).toHaveText('Count the boats')
  await page.keyboard.type(' and the buoys')
  await lamp.click()
  // A list of expected texts also checks their number and order, so a draft that was lost or
  // doubled fails here.
  await expect(page.getByRole('banner').getByRole('button', { name: /^(Count|Paint) the/ })).toHaveText([/and the buoys/, /Paint the door/])
  await page.goBack()
  await expect(chat.field).toHaveText('Count the boats and the buoys')
  await page.keyboard.press('Enter')
  await expect(activeTab(page)).toContainText('Count')
  // Once sent, the first draft is a session with a tab, so its button is gone. A single expected
  // text demands that exactly one button is left.
  const left = page.getByRole('banner').getByRole('button', { name: /^(Count|Paint) the/ })
  await expect(left).toHaveText(/Paint the door/)

  const other = await context.newPage()
  const { field } = await openChat(other)
  await other.getByRole('banner').getByRole('button', { name: 'Paint the door' }).click()
  await expect(field).toHaveText('Paint the door')
  await other.keyboard.press('Enter')
  // The draft was sent in the other window, and this one has to drop its button without a reload.
  await expect(left).toBeHidden()

  // So does one that has only a file, also after a reload, until another window has sent it.
  await page.getByRole('button', { name: 'New session', exact: true }).click()
  await chat.expectEmpty()
  await page
    .locator('input[type="file"]')
    .first()
    .setInputFiles({ name: 'tides.csv', mimeType: 'text/csv', buffer: Buffer.from('high,low') })
  await expect(chat.attachments).toHaveCount(1)
  await lamp.click()
  await page.reload()
  // A draft without words goes by the general name. Looking in the header only keeps it apart from
  // the button that starts a session.
  const wordless = page.getByRole('banner').getByRole('button', { name: 'New session', exact: true })
  await wordless.click()
  await expect(chat.attachments).toHaveCount(1)
  await lamp.click()
  await expect(wordless).toBeVisible()
  await other.reload()
  await other.getByRole('banner').getByRole('button', { name: 'New session', exact: true }).click()
  await other.getByRole('region', { name: 'Composer' }).getByRole('button', { name: 'Send' }).click()
  await expect(wordless).toBeHidden()
})

test('from right to left, too, the keys for the next tab go where their arrow points', async ({ page, workspace }) => {
  const { agent } = workspace
  const ids = [await agent.createSession({ title: 'Right' }), await agent.createSession({ title: 'Left' })]
  // Runs before the scripts of the page on each load, so it has to be registered before the first
  // window opens. Hebrew turns the layout around.
  await page.addInitScript(() => localStorage.setItem('morvalen.i18n.v1', '{"locale":"he"}'))
  for (const id of [...ids, await agent.createSession({ title: 'Leftmost' })]) {
    await openWindow(page, id)
    // Without this each session would take the place of the one before, and the row would never
    // hold three.
    await activeTab(page).dblclick()
  }
  // In the order of the document the first tab is the rightmost on screen. From Leftmost, the
  // arrow to the right therefore leads to Left and then to Right, back through this list.
  await expect(tabs(page)).toHaveText([/Right/, /Left/, /Leftmost/])
  await page.keyboard.press('ControlOrMeta+Alt+ArrowRight')
  // The end of the pattern matters, as Leftmost contains Left too.
  await expect(activeTab(page)).toHaveText(/Left$/)
  await page.keyboard.press('ControlOrMeta+Alt+ArrowRight')
  await expect(activeTab(page)).toHaveText(/Right/)
  await page.keyboard.press('ControlOrMeta+Alt+ArrowLeft')
  await expect(activeTab(page)).toHaveText(/Left$/)

  await page.keyboard.press('ControlOrMeta+j')
  const terminals = page.getByRole('tablist').last().getByRole('tab')
  // One terminal is there from the start. Waiting for each count keeps the second press from
  // coming before the first has worked.
  for (const count of [2, 3]) {
    await page.keyboard.press('Alt+Shift+T')
    await expect(terminals).toHaveCount(count)
  }
  // From the third terminal, the leftmost, the arrow to the right leads to the second, which has
  // index 1.
  await page.keyboard.press('Alt+Shift+ArrowRight')
  await expect(terminals.nth(1)).toHaveAttribute('aria-selected', 'true')
})

test('in a narrow desktop window without tabs the title leads to the other sessions', async ({ page, workspace }) => {
  await workspace.saveSettings({ sessionTabsEnabled: false })
  await workspace.agent.createSession({ title: 'Alpha' })
  const long = await workspace.agent.createSession({ title: 'A title that is much too long for a window as narrow as this one is' })
  await page.setViewportSize({ width: 700, height: 600 })
  await useHost(page, 'desktop')
  await page.goto(`/?session=${long}`)
  const header = page.getByRole('banner')
  // The long title has to give way, and not push this button out of the window.
  await expect(header.getByRole('button', { name: 'Session menu' })).toBeInViewport({ ratio: 1 })
  await header.getByRole('button', { name: 'A title that' }).press('Enter')
  // The list opens on the current session, so one step down reaches Alpha.
  await expect(page.getByRole('menuitem', { name: 'A title that' })).toBeFocused()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect(header.getByRole('button', { name: 'Alpha' })).toBeVisible()

  // A new session that was left half written is among them.
  const goTo = async (from: string, to: string) => {
    await header.getByRole('button', { name: from }).press('Enter')
    // The list may still be about to focus the session that is open, so a key could choose that one.
    await page.getByRole('menuitem', { name: to }).click()
    await expect(page.getByRole('menu')).toBeHidden()
  }
  await goTo('Alpha', 'New session')
  await page.keyboard.type('Half a thought')
  // The header still says "New session" while the draft is open. In the list it goes by its text,
  // which the next call relies on.
  await goTo('New session', 'Alpha')
  await goTo('Alpha', 'Half a thought')
  await expect(page.getByRole('textbox', { name: 'Message', exact: true })).toHaveText('Half a thought')
})

test('Back gives a covered chat back, and then shows the session before, whatever lies over this one', async ({
  page,
  workspace: { agent },
}) => {
  const [before, session] = [await agent.createSession({ title: 'Before' }), await agent.createSession({ title: 'Now' })]
  await openWindow(page, before)
  const row = page.locator('[data-left-sidebar]').getByText('Now', { exact: true })
  await row.click()
  const field = page.getByRole('textbox', { name: 'Message', exact: true })
  await field.fill('Half a thought')
  await togglePanel(page, 'Files')
  const enlarge = page.getByRole('button', { name: 'Expand panel' })
  await enlarge.click()
  await expect(enlarge).toBeHidden()
  // A file beside their list is no step of its own.
  await page.getByRole('treeitem', { name: /README/ }).dblclick()
  await expect(page.getByRole('tab', { name: 'README.md' })).toBeVisible()
  // Back is only pressed once the enlarged panel counts as one layer in the history. Too early, it
  // could leave the session instead.
  await page.waitForFunction(() => history.state?.layers === 1)
  await page.goBack()
  await expect(enlarge).toBeVisible()
  await expect(page).toHaveURL(`/?session=${session}`)
  await expect(field).toHaveText('Half a thought')
  await row.hover()
  await page.getByRole('button', { name: 'Archive', exact: true }).first().click()
  const question = page.getByRole('dialog', { name: 'Archive this session?' })
  // Unlike the enlarged panel, a question adds no step: the next Back closes it and goes to the
  // session before at once.
  await expect(question).toBeVisible()
  await expect(page).toHaveURL(`/?session=${session}`)
  await page.goBack()
  await expect(question).toBeHidden()
  await expect(page).toHaveURL(`/?session=${before}`)
  await expect(field).toBeInViewport()
})

test('a panel that made way for a message in a narrow window is back in a wide one, also after a look at another project', async ({
  page,
  workspace,
}) => {
  const { agent } = workspace
  await addOtherWork(workspace)
  await openWindow(page, await agent.createSession({ title: 'Boats' }))
  await togglePanel(page, 'Notes')
  await expect(panelOf(page)).toBeVisible()
  // The focus is put in the message before the window shrinks, and the panel is then what gives
  // way.
  await page.getByRole('textbox', { name: 'Message', exact: true }).click()
  await page.setViewportSize({ width: 700, height: 800 })
  await expect(panelOf(page)).toBeHidden()

  const row = (title: string) => page.locator('[data-left-sidebar]').getByRole('button', { name: title })
  await row('Lamp').click()
  await expect(activeTab(page)).toContainText('Lamp')
  // The window grows while another project is shown, so Boats has to get its panel back without
  // having been in view at that moment.
  await page.setViewportSize({ width: 1440, height: 800 })
  await row('Boats').click()
  await expect(panelOf(page)).toBeVisible()
})
