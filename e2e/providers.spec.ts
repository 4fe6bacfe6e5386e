/*
 * Drives the page in a browser from an OpenCode without models to a first answer, by API key, by a
 * code entered on another device, and by the address of a server that lists its own models. Those
 * three tests begin with openWithoutModels, which leaves an unsent message in the chat field. The
 * two that use Lantern end in expectAnswer, which sends that message with Enter. The last test
 * starts with a working model instead and disconnects the chosen provider before sending. Patterns
 * pushed to expectedErrors come first, ahead of the steps that provoke those errors.
 */
import type { Page } from '@playwright/test'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { projectIdForPath } from '../src/contract/projects'
import { expectNoBarriers } from './barriers'
import { chatOf, readPromptTexts } from './composer'
import { openSettings, pressAgain } from './panels-and-settings'
import { expect, openWindow, removeModels, test, type Workspace } from './workspace'

// From an OpenCode without any model to a first answer, on each of the ways there are.

async function openWithoutModels(page: Page, workspace: Workspace) {
  // The models have to be gone before the window opens, so that the page finds none from its first
  // load on.
  await removeModels(workspace)
  await openWindow(page)
  const chat = chatOf(page)
  // A message without a model isn't lost, and leads to the same place as the button.
  await chat.send('What is a lighthouse for?')
  // Searching inside a list item keeps this button apart from others of the same name. Playwright
  // refuses to click when a locator matches two elements.
  const notice = page.getByRole('listitem').getByRole('button', { name: 'Connect a provider' })
  await notice.click()
  // As long as it fades out, closed settings would lead back to it.
  await expect(notice).toBeHidden()
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await expect(settings.getByRole('heading', { name: 'Connect a provider' })).toBeVisible()
  return { chat, settings }
}

/**
 * Counts on the message that openWithoutModels typed. It must still stand in the field, and Enter
 * sends it without any retyping. nth counts from zero, so the last check needs two articles that
 * mention the lighthouse, and the sent message alone would be just one.
 */
async function expectAnswer(page: Page, chat: ReturnType<typeof chatOf>, model: string): Promise<void> {
  await expect(chat.card.getByRole('button', { name: new RegExp(model) })).toBeVisible()
  await expect(chat.field).toHaveText('What is a lighthouse for?')
  await chat.field.press('Enter')
  await expect(
    page
      .getByRole('article')
      .filter({ hasText: /lighthouse/ })
      .nth(1),
  ).toBeVisible()
}

test('by key: a wrong one is told at once, in the words of the provider', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/status of (400|502)/)
  const { chat, settings } = await openWithoutModels(page, workspace)
  await settings.getByRole('button', { name: /Lantern/ }).click()
  const key = settings.getByLabel('API key', { exact: true })
  const connect = settings.getByRole('button', { name: 'Connect', exact: true })
  // "as const" makes each pair a tuple of the typed key and the words expected for it. In the
  // second round the alert of the first may still be there, but its words differ, so the check
  // waits for the new answer.
  for (const [typed, words] of [
    ['a-wrong-key', 'Incorrect API key provided: ….'],
    ['an-expired-key', 'this API key has expired'],
  ] as const) {
    await key.fill(typed)
    await connect.click()
    await expect(settings.getByRole('alert')).toContainText(words)
    // A refused key stays in the field, where it can be corrected.
    await expect(key).toHaveValue(typed)
  }
  await expectNoBarriers(settings)
  await key.fill('a-good-key')
  await connect.click()
  await expect(settings.getByText('Lantern 2')).toBeVisible()
  await settings.getByRole('button', { name: 'Add', exact: true }).click()
  await expect(key).toHaveValue('')
  // Typed without naming a field, so the letters go to whatever has the focus. The value below
  // therefore also shows that "Add" emptied the field and put the cursor into it.
  await page.keyboard.type('another-key')
  await expect(key).toHaveValue('another-key')
  // Emptied again, so that the settings are left without a half-entered key.
  await key.fill('')
  await expectNoBarriers(settings)
  await page.keyboard.press('Escape')
  await expectAnswer(page, chat, 'Lantern 2')
})

test('by a code on another device, while the settings are closed', async ({ page, context, workspace, expectedErrors }) => {
  expectedErrors.push(/status of 503/)
  // The sign-in page opens in a page of its own, which a route on "page" wouldn't cover. The route
  // on the context does, and it answers without the network.
  await context.route('https://example.com/**', (route) => route.fulfill({ body: 'Sign in' }))
  const { chat, settings } = await openWithoutModels(page, workspace)
  await settings.getByRole('button', { name: /Lantern/ }).click()
  // Listens before the click, or the new page could open unnoticed.
  const opened = context.waitForEvent('page')
  await settings.getByRole('button', { name: 'Sign in: Sign in on another device' }).click()
  await (await opened).close()
  await expect(settings.getByLabel('Code to enter there')).toHaveValue('LNTN-4821')
  await expectNoBarriers(settings)
  // The sign-in is still under way here. Its success is then looked for on the page, as the
  // settings are closed by that time.
  await settings.getByRole('button', { name: 'Close settings' }).click()
  await expect(page.getByText('Signed in to Lantern')).toBeVisible()
  await expectAnswer(page, chat, 'Lantern 2')
})

test('by an address, whose service names its models', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/status of 502/)
  const service = createServer((request, response) => {
    // The key "left" gets status 401 with "Ask at the desk.", the key "right" gets 200 with the
    // models granite and marble.
    const isWelcome = request.headers.authorization === 'Bearer right'
    const answer = isWelcome ? { data: [{ id: 'granite' }, { id: 'marble' }] } : { error: { message: 'Ask at the desk.' } }
    response.writeHead(isWelcome ? 200 : 401, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
  })
  // Port 0 lets the system pick a free one. It is read back from address() for the form, which
  // works once the server is listening.
  service.listen(0, '127.0.0.1')
  await once(service, 'listening')
  try {
    const { chat, settings } = await openWithoutModels(page, workspace)
    // The message still waits after it was addressed to another project.
    await page.keyboard.press('Escape')
    await expect(chat.field).toBeFocused()
    for (const key of ['Control+k', 'p']) await page.keyboard.press(key)
    await page.getByRole('dialog', { name: 'Project' }).getByRole('option', { name: 'Chat' }).click()
    // Sending again without a model leads to the settings once more. The locator "settings" is
    // evaluated anew at each use, so it finds the reopened dialog.
    await chat.field.press('Enter')
    await settings.getByRole('button', { name: /Your own provider/ }).click()
    await expect(settings.getByRole('textbox', { name: 'Name', exact: true })).toBeFocused()
    await page.keyboard.type('The quarry')
    await settings.getByRole('textbox', { name: 'Address' }).fill(`http://127.0.0.1:${(service.address() as AddressInfo).port}/v1`)
    const key = settings.getByLabel('API key', { exact: true })
    await key.fill('left')
    await settings.getByRole('button', { name: 'Find models' }).click()
    await expect(settings.getByRole('alert')).toContainText('Ask at the desk.')

    // A look at something else costs nothing of it, be it another page or all providers.
    for (const name of ['Appearance', 'Providers']) {
      await settings.getByRole('button', { name, exact: true }).click()
      await settings.getByRole('button', { name: 'Providers', exact: true }).click()
      await settings.getByRole('button', { name: /The quarry/ }).click()
    }
    await key.fill('right')
    await settings.getByRole('button', { name: 'Find models' }).click()
    await settings.getByRole('checkbox', { name: 'marble' }).click()
    await expectNoBarriers(settings)
    await settings.getByRole('button', { name: 'Add 1' }).click()
    // What is ticked belongs to the provider, also without a press on “Add”.
    await settings.getByRole('button', { name: 'Find models' }).click()
    // This second "Add 1" is left unpressed, and yet both granite and marble are expected after
    // "Create".
    await expect(settings.getByRole('button', { name: 'Add 1' })).toBeVisible()
    // What is missing in a folded row opens it, and it stays open while that is typed.
    await settings.getByRole('button', { name: 'Add by hand' }).click()
    await page.keyboard.type('basalt')
    const row = settings.getByRole('button', { name: 'basalt', exact: true })
    await row.click()
    await expect(row).toHaveAttribute('aria-expanded', 'false')
    await settings.getByRole('button', { name: 'Create' }).click()
    // The provider has a field "Name" of its own further up, so the one in the opened row is the
    // last.
    const modelName = settings.getByRole('textbox', { name: 'Name', exact: true }).last()
    await modelName.click()
    await page.keyboard.type('Basalt')
    await expect(modelName).toHaveValue('Basalt')
    await settings.getByRole('button', { name: 'Create' }).click()
    await expect(settings.getByRole('heading', { name: 'The quarry' })).toBeVisible()
    for (const model of ['granite', 'marble']) await expect(settings.getByText(model, { exact: true })).toBeVisible()
    // The focus is on a button within the settings, so that Enter alone sends the waiting message.
    await expect(settings.getByRole('button', { name: 'Send message' })).toBeFocused()
    await page.keyboard.press('Enter')
    await expect(
      page
        .getByRole('article')
        .filter({ hasText: /lighthouse/ })
        .nth(1),
    ).toBeVisible()
  } finally {
    service.close()
  }
})

test('a message for a provider that was disconnected meanwhile comes back, and goes to no other', async ({
  page,
  workspace: { agent, project, saveSettings },
  expectedErrors,
}) => {
  expectedErrors.push(/no longer connected/)
  const session = await agent.createSession({ title: 'Harbor lights' })
  await openWindow(page, session)
  const chat = chatOf(page)
  await chat.ready()
  const settings = await openSettings(page, 'Providers')
  // Under its lower edge the next page has a provider, which a double click doesn't choose.
  await settings.getByRole('button', { name: 'Connect a provider' }).click({ position: { x: 60, y: 72 } })
  await expect(settings.getByLabel('Search providers')).toBeFocused()
  await expect(settings.getByRole('button', { name: /Harbour/ })).toBeVisible()
  await pressAgain(page)
  await settings.getByRole('button', { name: /Lantern/ }).click()
  await settings.getByLabel('API key', { exact: true }).fill('a-good-key')
  // Whoever leaves while the key is being tried is asked, and no longer than that takes.
  let endTrial = () => {}
  // A promise runs its function at once, so endTrial is the real resolver before the route below
  // can need it. Until it is called, the request that tries the key hangs.
  const trial = new Promise<void>((resolve) => (endTrial = resolve))
  await page.route(/small-model\/generate/, (route) => trial.then(() => route.continue()))
  await settings.getByRole('button', { name: 'Connect', exact: true }).click()
  await page.keyboard.press('Escape')
  const question = page.getByRole('dialog', { name: 'Leave without saving?' })
  await expect(question).toBeVisible()
  endTrial()
  // Nobody answers the question. It goes by itself when the trial ends, and the settings close
  // with it.
  await expect(question).toBeHidden()
  await expect(settings).toBeHidden()
  await chat.card.getByRole('button', { name: /Instant/ }).click()
  await page.getByRole('option', { name: /Lantern 2/ }).click()
  await chat.field.fill('Light the lantern')

  await openSettings(page, 'Providers')
  await settings.getByRole('button', { name: /Lantern/ }).click()
  await settings.getByRole('button', { name: 'Disconnect' }).click()
  await page
    .getByRole('dialog', { name: /^Disconnect/ })
    .getByRole('button', { name: 'Disconnect' })
    .click()
  await expect(page.getByText(/is disconnected/)).toBeVisible()
  await page.keyboard.press('Escape')
  await chat.field.press('Enter')
  await expect(page.getByText(/The provider of this model is no longer connected/).first()).toBeVisible()
  await expect(chat.field).toHaveText('Light the lantern')
  // The text is back in the field and the session has no prompt, so the message didn't go to some
  // other model.
  expect(await readPromptTexts(agent, session)).toEqual([])

  // One that was to begin a session leaves none behind.
  await saveSettings({ projects: [{ id: projectIdForPath(project), path: project, defaultModel: 'lantern/lantern-2' }] })
  await page.reload()
  await page.getByRole('button', { name: 'New session', exact: true }).first().click()
  // The default model is shown although its provider is gone. Waiting for it makes sure that the
  // message is addressed to it.
  await chat.card.getByRole('button', { name: /lantern/i }).waitFor()
  await chat.send('What is a lighthouse for?')
  await expect(page.getByText(/The provider of this model is no longer connected/).first()).toBeVisible()
  await expect(chat.field).toHaveText('What is a lighthouse for?')
  // The session from the beginning is still the sole one, so the refused message created none.
  expect((await agent.client.session.list({ limit: 10 })).data.map(({ id }) => id)).toEqual([session])
})
