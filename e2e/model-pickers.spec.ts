/*
 * Drives the choice of model, thinking mode and agent through a real window, and compares what the
 * controls show with what the agent's client reports for the session. Choices are made by
 * keyboard, in the side panel and through the sheets of a small touch screen, while the client
 * also switches sessions from outside as another device would. The order of steps matters: routes
 * are set before the window opens, and a switch from outside comes before or after a local choice
 * depending on which of the two has to win.
 */
import type { Page } from '@playwright/test'
import { chatOf, openChat } from './composer'
import { drag, skipFirefox } from './engine'
import { expect, openWindow, test } from './workspace'

/** Lets the agent list this many more models. */
async function addModels(page: Page, count: number): Promise<void> {
  // The real answer is fetched and then extended, so the agent's own models stay in the list and
  // can still be picked. The route has to be set before the window opens, or the first list would
  // be read without the additions.
  await page.route(/\/api\/model(\?|$)/, async (route) => {
    const answer = await (await route.fetch()).json()
    // Copies of the first model differ from it in id and name alone, so they count as complete
    // models. A count of 600 gives "Bulk 0" to "Bulk 599", which is why 599 is the highest that
    // the test can search for.
    const more = Array.from({ length: count }, (_, index) => ({
      ...answer.data[0],
      id: `bulk-${index}`,
      modelID: `bulk-${index}`,
      name: `Bulk ${index}`,
    }))
    await route.fulfill({ json: { ...answer, data: [...answer.data, ...more] } })
  })
}

test('model, thinking and agent are chosen by keyboard among hundreds, and stay with their session', async ({ page, workspace }) => {
  const { agent } = workspace
  const [first, second] = [await agent.createSession({ title: 'First' }), await agent.createSession({ title: 'Second', model: 'swift' })]
  await addModels(page, 600)
  await openWindow(page, first)
  const prompt = page.locator('[data-chat-input="true"]').getByRole('textbox')
  const control = (name: string) => page.getByRole('button', { name, exact: true })
  const options = page.getByRole('listbox', { name: 'Models' }).getByRole('option')

  await control('Model: Instant').press('Enter')
  await expect(page.getByRole('combobox', { name: 'Search models' })).toBeFocused()
  await expect(options.filter({ hasText: 'Instant' })).toHaveAttribute('aria-selected', 'true')
  // More than 600 models match at this point, so fewer than 40 options in the page means that the
  // list renders a part of its rows.
  expect(await options.count()).toBeLessThan(40)
  await page.keyboard.type('bulk 599')
  await page.keyboard.press('Shift+Enter')
  await expect(options.first()).toContainText('Favorites')
  // Selecting everything first makes the next words replace the search instead of extending it.
  // Without it the field would read "bulk 599bulk 598".
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('bulk 598')
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.press('Backspace')
  // Not awaited here: the listener has to be in place before the drag starts, and the promise is
  // read after it. It resolves to the number of data kinds in the drag, taken inside the event.
  const dragged = page.evaluate(
    () => new Promise((tell) => addEventListener('dragstart', ({ dataTransfer }) => tell(dataTransfer!.types.length), { once: true })),
  )
  // The row at index 3 is dropped on the one at index 2. "Bulk 598" was marked after "Bulk 599",
  // and has to stand at index 2 once the favorites are reordered.
  await drag(options.nth(3), options.nth(2))
  await expect(options.nth(2)).toContainText('Bulk 598')
  // Safari on tablets drags nothing else.
  expect(await dragged, 'kinds of data that the row brings').toBeGreaterThan(0)
  // Nothing is clicked before this, so the words arrive only if the search field still has the
  // focus after the drag. Tab then switches the agent and the arrows step through the thinking
  // modes, without leaving the list.
  await page.keyboard.type('thor')
  await page.keyboard.press('Tab')
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('ArrowRight')
  await expect(options.last()).toContainText('Thinking: Medium')
  await page.keyboard.press('Enter')
  await expect(prompt).toBeFocused()
  // Used right after the choice and again after a visit to the other session, so that the second
  // call shows the choice belongs to the session and not to the window.
  const expectPicked = async () => {
    for (const name of ['Agent: Plan', 'Model: Thorough', 'Thinking: medium']) await expect(control(name)).toBeVisible()
  }
  await expectPicked()

  await openWindow(page, second)
  await expect(control('Model: Swift')).toBeVisible()
  await openWindow(page, first)
  await expectPicked()

  await control('Agent: Plan').press('Enter')
  await page.getByRole('menuitemradio', { name: /^Build/ }).press('Enter')
  await expect(prompt).toBeFocused()
  await expect(control('Agent: Build')).toBeVisible()

  // Another device switches the session's model.
  await agent.client.session.switchModel({ sessionID: first, model: { providerID: 'demonstration', id: 'steady', variant: 'high' } })
  // The control has to follow a switch that this window did not make. The next step then returns
  // the thinking mode from "high" to the default, starting from what the other device chose.
  await expect(control('Model: Steady')).toBeVisible()
  await control('Thinking: high').press('Enter')
  await page.getByRole('menuitemradio', { name: 'Default' }).press('Enter')
  await expect(control('Thinking: Default')).toBeVisible()
})

test('the facts of a model show beside the list, and never over the next models', async ({ page, workspace: { agent } }) => {
  await page.setViewportSize({ width: 720, height: 450 })
  await openChat(page, await agent.createSession())
  await page.getByRole('button', { name: 'Model: Instant' }).press('Enter')
  await page.keyboard.press('ArrowDown')
  const facts = page.locator('[data-slot="row-tooltip"]')
  // A hidden check also passes for an element that does not exist. Asking for its presence first
  // proves that the facts are there at 720 pixels and merely not shown; at 1200 they appear
  // without another key press.
  await expect(facts).toBeAttached()
  await expect(facts).toBeHidden()
  await page.setViewportSize({ width: 1200, height: 450 })
  await expect(facts).toBeVisible()
})

test('what is chosen for the next message stays when the session reports an earlier one, and goes along into a copy', async ({
  page,
  workspace,
}) => {
  const { agent } = workspace
  const session = await agent.createSession({ title: 'Careful' })
  const chat = await openChat(page, session)
  const agentOf = async (sessionID: string) => (await agent.client.session.get({ sessionID })).agent
  await expect(page.getByRole('button', { name: 'Agent: Build' })).toBeVisible()
  await chat.field.press('Tab')
  await chat.send('Look around')
  // The poll waits until the first choice has reached the session. Otherwise the second Tab could
  // be pressed before "plan" was ever reported.
  await expect.poll(() => agentOf(session)).toBe('plan')
  await chat.field.press('Tab')
  await chat.send('Do it')
  // The third Tab sets the next message to Plan while the session is still to report "build" for
  // "Do it". The button must stay on Plan although the report arrives later.
  await chat.field.press('Tab')
  await expect.poll(() => agentOf(session)).toBe('build')
  await expect(chat.prompts).toHaveCount(2)
  await expect(page.getByRole('button', { name: 'Copy answer' }).last()).toBeAttached()
  await expect(page.getByRole('button', { name: 'Agent: Plan' })).toBeVisible()

  await chat.send('/fork Try it another way')
  // The copy brings the two earlier prompts along, and the new one makes three.
  await expect(chat.prompts).toHaveCount(3)
  await expect(page.getByRole('button', { name: 'Agent: Plan' })).toBeVisible()
  const { data } = await agent.client.session.list({ order: 'desc' })
  // The copy is recognised by the session it was forked from, since its own id is not known to the
  // test. It must run with "plan" while the source keeps "build".
  const copy = data.find(({ fork }) => fork?.sessionID === session)
  await expect.poll(() => agentOf(copy!.id)).toBe('plan')
  expect(await agentOf(session)).toBe('build')
})

test('what is picked in the side panel stays when its session comes to the front', async ({ page, workspace: { agent } }) => {
  const [first, second] = [await agent.createSession({ title: 'In front' }), await agent.createSession({ title: 'Beside' })]
  await openWindow(page, first)
  const agentIn = (column: string, name: string) =>
    page.locator(`[data-chat-column="${column}"]`).getByRole('button', { name: `Agent: ${name}` })
  await page.getByText('Beside', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  // Switching through the client gives the panel a known start, so the Tab that follows turns Plan
  // into Build and the result is a local choice.
  await agent.client.session.switchAgent({ sessionID: second, agent: 'plan' })
  await expect(agentIn('pinned', 'Plan')).toBeVisible()
  await chatOf(page.locator('[data-chat-column="pinned"]')).field.press('Tab')
  await expect(agentIn('pinned', 'Build')).toBeVisible()
  // With the front session on Plan, "Build" in the main column can afterwards come only from the
  // session that moved there.
  await agent.client.session.switchAgent({ sessionID: first, agent: 'plan' })
  await expect(agentIn('main', 'Plan')).toBeVisible()
  await page.getByText('Beside', { exact: true }).first().click()
  await expect(agentIn('main', 'Build')).toBeVisible()
})

test.describe('on a phone', () => {
  test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })
  test.beforeEach(({ page }) => skipFirefox(page, 'it takes no taps from tests'))

  test('sheets take the place of the menus', async ({ page, workspace }) => {
    await openWindow(page, await workspace.agent.createSession())
    // The keyboard would cover the chat that was just opened.
    const field = page.getByRole('region', { name: 'Composer' }).getByRole('textbox')
    await expect(field).not.toBeFocused()
    await field.tap()
    await page.getByRole('button', { name: 'Model: Instant' }).tap()
    const sheet = page.getByRole('dialog', { name: 'Choose a model' })
    await sheet.getByRole('textbox').fill('steady')
    await sheet.getByRole('button', { name: 'Show thinking modes' }).tap()
    await sheet.getByRole('button', { name: 'High' }).tap()
    await expect(sheet).toBeHidden()
    await page.getByRole('button', { name: 'Agent: Build' }).tap()
    for (const name of ['Agent: Plan', 'Model: Steady', 'Thinking: high']) await expect(page.getByRole('button', { name })).toBeVisible()
  })

  test('one button has the files and what the agent may do unasked', async ({ page, workspace }) => {
    await openWindow(page, await workspace.agent.createSession())
    const options = page.getByRole('button', { name: 'Files and options' })
    const sheet = page.getByRole('dialog', { name: 'Files and options' })
    await options.tap()
    // The wait for the file chooser starts together with the tap. Awaiting the tap first could
    // miss the event.
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), sheet.getByRole('button', { name: 'Attach files' }).tap()])
    await chooser.setFiles({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('Rye') })
    await expect(sheet).toBeHidden()
    await expect(page.getByRole('list', { name: 'Attachments' })).toContainText('notes.txt')
    await options.tap()
    await sheet.getByRole('button', { name: 'Allow all' }).tap()
    await sheet.getByRole('button', { name: 'Close' }).tap()
    await expect(page.getByRole('button', { name: 'Permissions: allow everything' })).toBeVisible()
  })
})
