/*
 * Checks the settings from the outside: how one is found, changed and saved, how it reaches other
 * windows, and how the keyboard, the history of the browser and narrow screens get along with
 * them. Most tests open them with the shortcut or straight from the address, and then work inside
 * the one locator for the settings. Where timing matters, requests are held back, failed or
 * answered by the test, so that a change arrives at a chosen moment. What was saved is proven by a
 * reload, by a second window or by asking the server.
 */
import type AxeBuilder from '@axe-core/playwright'
import type { Page, Route } from '@playwright/test'
import { expectNoBarriers, findBarriersInBothSchemes } from './barriers'
import { needChromium } from './engine'
import { settingsOf } from './panels-and-settings'
import { expect, openWindow, test } from './workspace'

/**
 * Opens them over a window without a chosen session. The result is a locator and not a fixed
 * element, so it can still be used when the settings are drawn anew.
 */
async function openSettings(page: Page) {
  await openWindow(page)
  await page.keyboard.press('ControlOrMeta+,')
  const settings = settingsOf(page)
  await expect(settings).toBeVisible()
  return settings
}

test('a setting is found by the words people use, changed, and the same in the next window', async ({ page, context }) => {
  const settings = await openSettings(page)
  const search = settings.getByRole('combobox', { name: 'Search settings' })
  await expect(search).toBeFocused()

  // The title that is found doesn't contain "word", so the search has to know more than titles.
  await search.fill('word wrap')
  await expect(settings.getByRole('option')).toHaveText(['Wrap long lines of code'])
  await search.press('Enter')
  const wrap = settings.getByRole('switch', { name: 'Wrap long lines of code' })
  await expect(wrap).toBeFocused()
  await expect(wrap).not.toBeChecked()
  // Choosing a result again, even twice in a row, must bring the focus back to the switch. Space
  // then changes it without another click.
  await settings.getByRole('option').dblclick()
  await expect(wrap).toBeFocused()
  await page.keyboard.press('Space')
  await expect(wrap).toBeChecked()

  // What was found stays beside the page until the field is empty.
  await search.fill('')
  await settings.getByRole('button', { name: 'Appearance' }).click()
  await settings.getByRole('button', { name: 'Dark', exact: true }).click()
  // Looks for the class as a word of its own, since the element may carry others beside it.
  await expect(page.locator('html')).toHaveClass(/\bdark\b/)
  await page.keyboard.press('Escape')
  await expect(settings).toBeHidden()

  const other = await context.newPage()
  await other.goto('/?settings=chat')
  // Both the colours and the switch were changed in the first window, and nothing is set again
  // here.
  await expect(other.locator('html')).toHaveClass(/\bdark\b/)
  await expect(other.getByRole('switch', { name: 'Wrap long lines of code' })).toBeChecked()

  // In one of the other tabs of the page.
  await other.keyboard.press('Escape')
  await other.keyboard.press('ControlOrMeta+p')
  await other.keyboard.type('spelling')
  await expect(other.getByRole('option', { name: /Check spelling/ })).toBeVisible()
  await other.keyboard.press('Enter')
  await expect(settingsOf(other).getByRole('switch', { name: 'Check spelling' })).toBeFocused()
})

test('the style of the answers follows other devices, and nothing typed here is saved over theirs', async ({ page, workspace }) => {
  /** Ends once the window has heard of it. */
  const saveElsewhere = async (change: Record<string, unknown>) => {
    // The promise is wrapped in an object because a bare one would be awaited right here, before
    // anything is saved. This way the listener is in place first, then the change is saved, and
    // only then is the event waited for.
    const notice = await page.evaluateHandle(() => ({
      isHeard: new Promise<void>((resolve) => addEventListener('morvalen:settings-synced', () => resolve(), { once: true })),
    }))
    await workspace.saveSettings(change)
    await notice.evaluate(({ isHeard }) => isHeard)
  }
  await workspace.saveSettings({ responseStylePreset: 'custom' })
  const settings = await openSettings(page)
  // Resolves with the request as soon as the page makes it, and leaves it unanswered. Only the
  // first one is held, so later ones go through.
  const slowAnswer = new Promise<Route>((resolve) => void page.route('**/api/behavior/agents-md', resolve, { times: 1 }))
  await settings.getByRole('button', { name: 'Behavior', exact: true }).click()
  await slowAnswer
  const [isStyled, style] = [
    settings.getByRole('switch', { name: 'Ask for a style' }),
    settings.getByRole('textbox', { name: 'What the agent is told' }),
  ]
  // Saved while the page is still loading. When the held answer arrives afterwards, it must not
  // put the older state back.
  await saveElsewhere({ responseStyleEnabled: true })
  await (await slowAnswer).continue()
  await expect(isStyled).toBeChecked()
  await saveElsewhere({ responseStyleCustomInstructions: 'In prose' })
  await expect(style).toHaveValue('In prose')

  // Typed but not yet left, so it is not saved when the version from elsewhere comes in.
  await style.fill('In long prose')
  await saveElsewhere({ responseStyleCustomInstructions: 'In verse' })
  // Leaving the field would normally save it. As the saved text has changed meanwhile, both
  // versions are kept and the choice is offered.
  await isStyled.focus()
  await settings.getByRole('button', { name: 'Take the other version' }).click()
  await expect(style).toHaveValue('In verse')
})

test('each setting that is found is on its page, also while what it is about is off', async ({ page }) => {
  const settings = await openSettings(page)
  const found = settings.getByRole('option')
  for (const name of ['Notifications', 'Isolated spaces']) {
    await settings.getByRole('combobox', { name: 'Search settings' }).fill(name)
    // The call to all() below doesn't wait and would return an empty list if the results weren't
    // there yet. The loop would then pass without checking anything.
    await expect(found.first()).toBeVisible()
    for (const option of await found.all()) {
      // The first line of a result is its title, and whatever follows it would not be found in the
      // row on the page.
      const title = (await option.innerText()).split('\n')[0]!
      await option.click()
      await expect(settings.locator('[data-settings-search-highlight]').filter({ hasText: title })).toBeVisible()
    }
  }
})

test('what is found follows the switch that it depends on', async ({ page }) => {
  const settings = await openSettings(page)
  await settings.getByRole('combobox', { name: 'Search settings' }).fill('Isolated spaces')
  const found = settings.getByRole('option')
  // While the spaces are off only their own switch is found. Turning it on adds the two settings
  // that depend on it, so one becomes three.
  await expect(found).toHaveCount(1)
  await found.click()
  await settings.getByRole('switch', { name: 'Use isolated spaces' }).click()
  await expect(found).toHaveCount(3)
})

test('what is typed for a new snippet, before its page is there, is its name', async ({ page }) => {
  // The body of a promise runs at once, so goOn is the real function by the time it is called. The
  // empty one only satisfies the type.
  let goOn = () => {}
  const arrival = new Promise<void>((resolve) => (goOn = resolve))
  // Holds back the script of the page until goOn is called, which gives the test time to type into
  // settings that are not complete.
  await page.route('**/assets/snippet-page.*.js', (route) => arrival.then(() => route.continue()))
  await openWindow(page)
  await page.getByRole('region', { name: 'Composer' }).getByRole('textbox').pressSequentially('#')
  await page.getByRole('option', { name: 'New snippet' }).click()
  // Typed right after the choice, perhaps before the settings have the focus. Together with the
  // second part it has to arrive whole and in order, as "be brief".
  await page.keyboard.type('be ')
  const settings = settingsOf(page)
  // Something inside the settings must already hold the focus, or the next letters would be lost.
  await expect(settings.locator(':focus')).toHaveCount(1)
  await page.keyboard.type('brief')
  goOn()
  await expect(settings.getByRole('textbox', { name: 'Name', exact: true })).toBeFocused()
  await expect(settings.getByRole('textbox', { name: 'Name', exact: true })).toHaveValue('be brief')
  // None of the letters may have gone to the search field, which has the focus when settings are
  // opened in the usual way.
  await expect(settings.getByRole('combobox', { name: 'Search settings' })).toHaveValue('')
})

// At 1440 pixels the list stands beside the page. At 390 each has the window to itself, which adds
// the ways back to what is tested.
for (const width of [1440, 390]) {
  test(`no page of the settings has a barrier, ${width} pixels wide`, async ({ page }) => {
    needChromium(page, 'barriers are looked for there')
    // Triples the time allowed, as each page is examined in both colour schemes.
    test.slow()
    // So high that nothing has to be scrolled: the contrast of what is out of sight isn't judged.
    await page.setViewportSize({ width, height: 4000 })
    // Colours that are still fading would give a contrast that changes from one run to the next.
    await page.emulateMedia({ reducedMotion: 'reduce' })
    const settings = await openSettings(page)
    // Behind the settings lies the same window all the time: it is examined once.
    const examine = (name: string, behind = ['#root']) =>
      test.step(name, async () => {
        // Adds one exclusion after another to the same builder. With an empty list nothing is left
        // out, so the first call also covers the window behind.
        const choose = (axe: AxeBuilder) => behind.reduce((rest, part) => rest.exclude(part), axe.disableRules('region'))
        // A soft check lets the loop go on, so one run reports the barriers of all pages and not
        // just the first.
        expect.soft(await findBarriersInBothSchemes(page, choose, behind.length > 0), name).toEqual([])
        // Above zero, something sticks out sideways: content 400 pixels wide in a view of 390
        // gives 10.
        const overflow = await settings.locator('[data-settings-view]').evaluate((view) => view.scrollWidth - view.clientWidth)
        expect.soft(overflow, `${name} is too wide`).toBeLessThanOrEqual(0)
      })
    await examine('all pages', [])
    const names = await settings.getByRole('navigation', { name: 'Pages' }).getByRole('button').allInnerTexts()
    // The names come from the page itself. Without this check an empty list would make the loop
    // pass with nothing examined.
    expect(names.length).toBeGreaterThan(5)
    for (const name of names) {
      await settings.getByRole('button', { name, exact: true }).click()
      const heading = settings.locator('[data-settings-page-heading]')
      // A page can begin with a list of entries, which is a navigation as well. The one called
      // "Pages" is ruled out so that it isn't taken for such a list.
      const list = settings.getByRole('navigation').and(settings.locator(':not([aria-label="Pages"])'))
      await expect(heading.or(list).first()).toBeVisible()
      await examine(name)
      // In the wide window the pages stay in reach, so the steps back below are needed only in the
      // narrow one.
      if (width > 600) continue
      const entries = list.getByRole('listitem').getByRole('button')
      if ((await entries.count()) > 0) {
        await entries.first().click()
        await expect(heading).toBeVisible()
        await examine(`${name}, one entry`)
        await settings.getByRole('button', { name: 'Back to the list' }).click()
      }
      await settings.getByRole('button', { name: 'Back to all settings' }).click()
      // Whoever uses the keyboard has to land on the entry they came from, not at the top of the
      // list.
      await expect(settings.getByRole('button', { name, exact: true })).toBeFocused()
    }
  })
}

test('from opening to a changed setting no pointer is needed', async ({ page, workspace }) => {
  const settings = await openSettings(page)
  await expect(settings.getByRole('combobox', { name: 'Search settings' })).toBeFocused()
  // The focus stays on the search until Enter, and three steps down the list lead to Chat.
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await expect(settings.getByRole('heading', { level: 1, name: 'Chat' })).toBeFocused()
  const folding = settings.getByRole('switch', { name: 'Fold finished work into one line' })
  // Presses Tab until the switch is reached, however many controls lie before it. The short limit
  // and the zero interval keep each try from waiting for a focus that won't come by itself.
  await expect(async () => {
    await page.keyboard.press('Tab')
    await expect(folding).toBeFocused({ timeout: 1 })
  }).toPass({ intervals: [0] })
  await page.keyboard.press('Space')
  await expect(folding).not.toBeChecked()
  // Asks the server, since the switch alone would only show what this window believes. It is asked
  // repeatedly because saving takes a moment.
  const read = async () => (await page.request.get(`${workspace.address}/api/config/settings`)).json()
  await expect.poll(read).toMatchObject({ groupTurnActivity: false })
})

test('finished work folds exactly while its switch is on, whatever had kept it open', async ({ page, workspace }) => {
  const { agent, saveSettings } = workspace
  // With this mode saved the switch is off, as is checked further down, so the finished work is
  // shown step by step at first.
  await saveSettings({ activityRenderMode: 'summary' })
  const session = await agent.createSession()
  await agent.show(session, 'search')
  await agent.idle(session)
  await openWindow(page, session)
  const step = page.getByRole('button', { name: /^Write File/ }).first()
  // Matches only the folded line. Once somebody opens it, this locator no longer finds it.
  const activity = page.getByRole('button', { name: /^Activity/, expanded: false })
  await expect(step).toBeVisible()
  await expect(activity).toBeHidden()

  await page.keyboard.press('ControlOrMeta+,')
  await settingsOf(page).getByRole('button', { name: 'Chat', exact: true }).click()
  const folding = settingsOf(page).getByRole('switch', { name: 'Fold finished work into one line' })
  await expect(folding).not.toBeChecked()
  // The session is already on screen with its steps open, and they have to fold without a reload.
  await folding.click()
  await expect(folding).toBeChecked()
  await page.keyboard.press('Escape')
  await expect(activity).toBeVisible()
  await expect(step).toBeHidden()
})

test('readback takes only a model that the server can ask, or none', async ({ page }) => {
  const small = '**/api/small-model*'
  // Answers in place of the server that no model can be asked, so the list has to be empty.
  await page.route(small, (route) => route.fulfill({ json: { available: false, authenticatedProviders: [] } }))
  await page.goto('/?settings=chat')
  const settings = settingsOf(page)
  await settings.getByRole('button', { name: 'Assistance' }).click()
  const model = settings.getByRole('button', { name: /^Model: / })
  const options = page.getByRole('option', { name: /Swift/ })
  await model.click()
  await expect(page.getByText('No models found')).toBeVisible()
  await page.unroute(small)
  // The page has already been given the false answer and has to ask again, this time the real
  // server.
  await page.reload()

  await settings.getByRole('button', { name: 'Assistance' }).click()
  await model.click()
  await options.first().click()
  // The name of the button begins with "Model: " for assistive technology, while its visible text
  // is just the choice.
  await expect(model).toHaveText('Swift')
  await settings.getByRole('button', { name: 'Choose none' }).click()
  await expect(model).toHaveText('Choose a model')

  const ofConversation = settings.getByRole('textbox', { name: 'From the conversation' })
  await expect(ofConversation).toBeEnabled()
  // When only this message is used, nothing is taken from the conversation, so its field has no
  // effect and is switched off.
  await settings.getByRole('button', { name: 'This message' }).click()
  await expect(ofConversation).toBeDisabled()
})

test('a shortcut gets other keys, takes them from another action and gives them back', async ({ page, context }) => {
  // Opened before anything is changed, and not reloaded later, so new keys have to reach a window
  // that is already running.
  const other = await context.newPage()
  await openWindow(other)
  await page.bringToFront()
  await page.goto('/?settings=shortcuts')
  const settings = settingsOf(page)
  const row = (name: string) => settings.locator('[data-settings-item]').filter({ hasText: name })
  const keysOf = (name: string) => row(name).getByRole('button', { name: /Choose other keys/ })
  const recorder = page.getByRole('dialog', { name: /^Keys for/ })

  await settings.getByRole('searchbox', { name: 'Search shortcuts' }).fill('sidebar')
  await keysOf('Show or hide sidebar').press('Enter')
  await expect(recorder.getByRole('application')).toBeFocused()
  // These keys also begin longer shortcuts, such as the one that renames a session with R as its
  // second stroke. A shortcut made of them alone would collide with those.
  await page.keyboard.press('ControlOrMeta+k')
  await expect(recorder.getByRole('status')).toContainText('one of the two would never run')
  await expect(recorder.getByRole('button', { name: 'Use these keys' })).toBeDisabled()
  await expectNoBarriers(recorder)
  // Clears what was recorded instead of being recorded as a key itself, so another try can follow
  // in the same dialog.
  await page.keyboard.press('Backspace')
  await page.keyboard.press('ControlOrMeta+i')
  // In a hurry, before it says whose they are.
  await page.keyboard.press('Enter')
  await expect(recorder.getByRole('status')).toContainText('“Go to message field” has these keys')
  // The first Enter came before the warning and must not have counted as a yes. This one comes
  // after it and does.
  await page.keyboard.press('Enter')
  await expect(recorder).toBeHidden()
  await expect(keysOf('Show or hide sidebar')).toBeFocused()

  const sidebar = other.getByRole('complementary').getByRole('button', { name: 'harbor' })
  await expect(sidebar).toBeVisible()
  // The new keys take a moment to arrive in the other window, so the press is repeated until the
  // sidebar goes.
  await expect(async () => {
    await other.keyboard.press('ControlOrMeta+i')
    await expect(sidebar).toBeHidden({ timeout: 500 })
  }).toPass()

  await settings.getByRole('searchbox', { name: 'Search shortcuts' }).fill('message field')
  // Keys belong to one action at a time, so the one they were taken from is left without.
  await expect(keysOf('Go to message field')).toHaveText('Not set')
  // The old keys of this action belong to another one by now.
  await row('Go to message field')
    .getByRole('button', { name: /^Back to/ })
    .click()
  await recorder.getByRole('button', { name: 'Take them over' }).click()
  // Only the last letter is compared, because the modifier before it is written differently from
  // system to system.
  await expect(keysOf('Go to message field')).toHaveText(/I$/)
  await settings.getByRole('button', { name: 'Reset all' }).click()
  await page.getByRole('dialog', { name: 'Reset all shortcuts?' }).getByRole('button', { name: 'Reset all' }).click()
  // With nothing changed any more there is nothing to reset, and the button goes away.
  await expect(settings.getByRole('button', { name: 'Reset all' })).toBeHidden()
})

test('a setting that could not be saved says so until it is, and half-typed text is not dropped unasked', async ({
  page,
  expectedErrors,
}) => {
  // The failure below is provoked, so errors that name this address are announced beforehand.
  expectedErrors.push(/api\/config\/settings/)
  await page.goto('/?settings=sessions')
  const settings = settingsOf(page)
  const setting = settings.getByRole('switch', { name: 'Chats' })
  // Only saving fails. Reading still reaches the server, so the page itself loads as usual.
  await page.route('**/api/config/settings*', (route) =>
    route.request().method() === 'PUT' ? route.fulfill({ status: 500 }) : route.continue(),
  )
  await setting.click()
  await expect(settings.getByText('Not saved yet.')).toBeVisible()
  await page.unroute('**/api/config/settings*')
  await settings.getByRole('button', { name: 'Try again' }).click()
  await expect(settings.getByText('Not saved yet.')).toBeHidden()

  await settings.getByRole('button', { name: 'General' }).click()
  await settings.getByRole('textbox', { name: 'New variable' }).fill('TOKEN')
  const value = settings.getByRole('textbox', { name: 'Value' })
  await value.fill('half')
  const question = page.getByRole('dialog', { name: 'Leave without saving?' })
  // Each entry is one way out, tried in turn on the same half-typed value. The loop therefore
  // depends on every question being answered with staying.
  const leaveBy = {
    'another page': () => settings.getByRole('button', { name: 'Chat' }).click(),
    'the close button': () => settings.getByRole('button', { name: 'Close settings' }).click(),
    'the shortcut': () => page.keyboard.press('ControlOrMeta+,'),
    'the browser': () => page.goBack(),
    'the menu of a host': () =>
      page.evaluate(() => window.dispatchEvent(new CustomEvent('morvalen:menu-action', { detail: 'new-session' }))),
  }
  for (const [way, leave] of Object.entries(leaveBy)) {
    await test.step(way, async () => {
      await leave()
      await expect(question).toBeVisible()
      // Escape means staying here: it closes the question and not the settings below it.
      await page.keyboard.press('Escape')
      await expect(question).toBeHidden()
      await expect(value).toHaveValue('half')
      // Matters most after Back, which has already changed the address by the time the question
      // appears.
      await expect(page).toHaveURL(/settings=general/)
    })
  }

  await test.step('a reload', async () => {
    // Puts the caret behind "half", so that what is typed later continues the word.
    await value.press('End')
    // The timer lets the evaluation return before the reload begins. Otherwise it would be caught
    // up in the dialog of the browser, which both promises have to outlast.
    const [asked] = await Promise.all([page.waitForEvent('dialog'), page.evaluate(() => setTimeout(() => location.reload()))])
    // Declines to leave, after which the field must still have its focus, its caret and its text.
    await asked.dismiss()
    await page.keyboard.type('-typed')
    await expect(value).toHaveValue('half-typed')
  })
})

test('what is saved when its field is left outlives a reload while somebody is in it', async ({ page }) => {
  await page.goto('/?settings=voice')
  const settings = settingsOf(page)
  await settings.getByText('A service', { exact: true }).click()
  const address = settings.getByRole('textbox', { name: 'Address of the speech service' })
  await address.fill('https://speech.example/v1')
  // The field has not been left, so the value has to be saved on the way out of the page.
  await page.reload()
  await expect(address).toHaveValue('https://speech.example/v1')
})

test('a press back into a number closes a list, and what is typed next stands there', async ({ page }) => {
  await page.goto('/?settings=general')
  const settings = settingsOf(page)
  const size = settings.getByLabel('Text size in terminals', { exact: true })
  await settings.getByRole('combobox', { name: 'Shell' }).click()
  await expect(page.getByRole('listbox')).toBeVisible()
  const { x, y } = (await size.boundingBox())!
  // A plain press at a point, as a click through the locator would first wait until nothing covers
  // the field.
  await page.mouse.click(x + 20, y + 10)
  await expect(page.getByRole('listbox')).toBeHidden()
  // Only 17 may stand there afterwards, so the press has to leave the old number selected and not
  // just put a caret into it.
  await page.keyboard.type('17')
  await expect(size).toHaveValue('17')
})

// Both settings change the size of the page that their own button stands on, so each press could
// move the button away from the pointer.
for (const [label, item] of [
  ['Text size', 'font-size'],
  ['Spacing', 'padding'],
])
  test(`each press on the button of "${label}" counts, which then is where it was, and the last one outlives a reload`, async ({
    page,
  }) => {
    await page.goto('/?settings=appearance')
    const row = settingsOf(page).locator(`[data-settings-item="appearance.${item}"]`)
    const more = row.getByRole('button', { name: 'Increase' })
    await more.scrollIntoViewIfNeeded()
    const { x, y, height } = (await more.boundingBox())!
    // The line height of a heading serves as the measure: it shows that the change was really
    // drawn, not just written into the field.
    const readSize = () => page.evaluate(() => parseFloat(getComputedStyle(document.querySelector('[data-settings-view] h2')!).lineHeight))
    const before = await readSize()
    // All four presses go to the same point without looking for the button again. If it moved away
    // in between, one would miss and the field would stay below 120.
    for (let press = 0; press < 4; press += 1) await page.mouse.click(x + 14, y + 15)
    await expect(row.getByRole('textbox')).toHaveValue('120')
    await expect.poll(readSize).toBeGreaterThan(before)
    // Follows the lower edge of the button, which may be off by less than 3 pixels once the page
    // has settled at its new size.
    const findEnd = () => more.boundingBox().then((box) => box!.y + box!.height)
    await expect.poll(async () => Math.abs((await findEnd()) - y - height)).toBeLessThan(3)
    // One more step of 5 makes 125. The reload follows closely, so this last press must not be
    // lost while it waits to be saved.
    await more.click()
    await expect(row.getByRole('textbox')).toHaveValue('125')
    await page.reload()
    await expect(row.getByRole('textbox')).toHaveValue('125')
  })

test('closed settings leave nothing behind that Back would lead into', async ({ page, workspace }) => {
  const session = await workspace.agent.createSession({ title: 'Before' })
  // Lays down two steps in the history, the plain window and then the session. The end of the test
  // counts on finding just these.
  await openWindow(page)
  await openWindow(page, session)
  await page.keyboard.press('ControlOrMeta+,')
  // Two pages are visited inside the settings, and neither may remain as a step once they are
  // closed.
  for (const name of ['Chat', 'Sessions']) await settingsOf(page).getByRole('button', { name }).click()
  await page.keyboard.press('Escape')
  await expect(page).toHaveURL(`/?session=${session}`)

  // The page that they were opened from is still there.
  await page.getByRole('button', { name: 'Usage', exact: true }).click()
  await page.getByRole('button', { name: 'Provider limits' }).click()
  await expect(settingsOf(page)).toBeVisible()
  await page.goBack()
  await expect(settingsOf(page)).toBeHidden()
  await expect(page.getByRole('heading', { name: 'Usage' })).toBeVisible()
  // Of what lies over it Back closes only that.
  await page.waitForFunction(() => history.state?.layers === 1)
  await page.keyboard.press('ControlOrMeta+p')
  const palette = page.getByRole('dialog', { name: 'Command palette' })
  await expect(palette).toBeVisible()
  await page.goBack()
  await expect(palette).toBeHidden()
  await expect(page.getByRole('heading', { name: 'Usage' })).toBeVisible()
  // It is closed in the same way, and what it lay over is there again.
  await page.waitForFunction(() => history.state?.layers === 1)
  await page.goBack()
  await expect(page.getByRole('heading', { name: 'Usage' })).toBeHidden()
  await expect(page).toHaveURL(`/?session=${session}`)

  // A single Back from the session reaches the plain window, which shows that nothing from the
  // settings, Usage or the palette lies between them.
  await page.goBack()
  await expect(page).toHaveURL('/')
  await page.goto(`/?session=${session}&settings=chat`)
  await expect(settingsOf(page).getByRole('heading', { level: 1, name: 'Chat' })).toBeVisible()
  // The settings cover the window and hide it from the accessibility tree, so hidden tabs are
  // included. The tab only has to exist.
  await expect(page.getByRole('tab', { name: 'Before', includeHidden: true })).toBeAttached()
})

test('settings that open at a page low in their list show it there, below the field that has the focus', async ({ page }) => {
  await page.goto('/?settings=plugins')
  const field = settingsOf(page).getByRole('combobox', { name: 'Search settings' })
  await expect(field).toBeFocused()
  await expect(field).toBeInViewport({ ratio: 1 })
  // The list has to scroll to the entry of the open page by itself, and without carrying the field
  // at its top out of sight.
  await expect(settingsOf(page).getByRole('button', { name: 'Plugins', exact: true })).toBeInViewport({ ratio: 1 })

  // On a phone the list has the window to itself, and goes under the field.
  await page.setViewportSize({ width: 390, height: 600 })
  await page.goto('/?settings=home')
  await settingsOf(page).getByRole('button', { name: 'Skills catalog' }).scrollIntoViewIfNeeded()
  // Probes three points above the field, 2, 6 and 10 pixels up and 20 pixels in from its left
  // edge. If one of them belongs to the list, entries show in the gap over the field.
  const isClear = (input: Element) => {
    const { top, left } = input.getBoundingClientRect()
    return [2, 6, 10].every((above) => !document.elementFromPoint(left + 20, top - above)?.closest('nav'))
  }
  expect(await field.evaluate(isClear)).toBe(true)
})

test('whoever can’t read the language of the window finds another by any of its names', async ({ page }) => {
  await openWindow(page)
  await page.goto('/?settings=appearance')
  const row = page.locator('[data-settings-item="appearance.language"]')
  // The order counts, since each choice changes the language for the next search. "spanisch" is
  // typed while the window is in German, where that is the word for it, and "francais" has to
  // match without its cedilla.
  for (const [typed, language] of [
    ['japanese', 'ja'],
    ['portuguese', 'pt-BR'],
    ['deutsch', 'de'],
    ['spanisch', 'es'],
    ['francais', 'fr'],
  ] as const) {
    await row.getByRole('combobox').click()
    // Typing searches the open list, so the letters have to wait until the focus is in it.
    await expect(page.getByRole('option', { selected: true })).toBeFocused()
    await page.keyboard.type(typed)
    await page.keyboard.press('Enter')
    await expect(page.locator('html')).toHaveAttribute('lang', language)
  }
})
