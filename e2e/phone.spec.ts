/*
 * Drives the application in a phone-sized touch window, and in a few tests in a tablet's or a
 * laptop's, and checks what Back, swipes, notices and the keyboard of the screen do there. Tests
 * prepare sessions through the agent and files in the project, open a window and then act by
 * finger. Where entries for Back matter they read `history.state.layers`, the page's own count of
 * open things, and wait for it before going back, because entries come a moment after what they
 * stand for. The keyboard is played by `showKeyboard` or by a lower window. Much of the rest is
 * geometry, read inside the page and compared before and after.
 */
import type { Locator, Page } from '@playwright/test'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { expectNoBarriers } from './barriers'
import { chatOf, openBusyChat, openChat, readPromptTexts, shownSession } from './composer'
import { needChromium } from './engine'
import { openSettings, settingsOf, togglePanel } from './panels-and-settings'
import { swipe } from './swipe'
import { expectRoomForFingers } from './touch-targets'
import { createRepository, expect, git, openWindow, test } from './workspace'

// Holds for every test below that sets no other size. `isMobile` and `hasTouch` apply to the whole
// browser context, so a test that calls `setViewportSize` for a tablet or for a phone held
// sideways keeps both and changes the measures only.
test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })

/**
 * Plays a keyboard that lies over the page without making its layout lower: `innerHeight` stays,
 * and only the visual viewport reports less. In a window 800 high, 300 covered leaves a height of
 * 500, and 0 puts the full 800 back. The value is worked out once, at the call, so it doesn't
 * follow a window that changes its size afterwards.
 */
function showKeyboard(page: Page, covered: number): Promise<void> {
  return page.evaluate((height) => {
    // An own property on the object hides the browser's getter, which has no setter to write to.
    // Without `configurable` the second call in a test would throw, since a fixed property can't
    // be defined again.
    Object.defineProperty(visualViewport, 'height', { configurable: true, value: innerHeight - height })
    // Nothing has really been resized, so the browser sends no event of its own. Listeners learn
    // of the new height by this one only.
    visualViewport!.dispatchEvent(new Event('resize'))
  }, covered)
}

test('Back closes what lies open, the topmost first, and then leads to the session before', async ({
  page,
  workspace: { project, agent },
}) => {
  // A new file in the index gives the repository something to commit, which the part with the
  // Changes panel further down relies on.
  await writeFile(join(project, 'note.txt'), 'A ship\n')
  await git(project, 'add', '.')
  // The window opens on the first and gets to the second by a tap, so the browser's history holds
  // them in this order. The very last Back between sessions depends on that.
  const [first, second] = [await agent.createSession({ title: 'First' }), await agent.createSession({ title: 'Second' })]
  await openWindow(page, first)
  await chatOf(page).ready()
  // The call returns before the browser has gone back, as `history.back()` works asynchronously.
  // That is why an expectation that waits follows each use, and none reads the page just once
  // right after it.
  const back = () => page.evaluate(() => history.back())
  const panels = page.getByRole('navigation', { name: 'Panels' })
  const panel = page.getByLabel('Right panel', { exact: true })
  const file = panel.getByRole('heading', { name: 'Harbor' })
  const menu = page.getByRole('menu')

  await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
  const sessions = page.getByRole('dialog', { name: 'Sessions' })
  await sessions.getByRole('button', { name: 'Search' }).tap()
  // The sheet is one layer and the search in it the second. A Back before the second entry exists
  // would take the sheet's instead and close both. With the count at 2, it takes the search alone,
  // and the sheet is still there for the tap on the other session.
  await page.waitForFunction(() => history.state?.layers === 2)
  await back()
  await expect(sessions.getByPlaceholder('Search sessions')).toBeHidden()
  await sessions.getByText('Second').tap()
  await expect.poll(() => shownSession(page)).toBe(second)

  await panels.getByRole('button', { name: 'Notes' }).tap()
  const note = panel.getByRole('button', { name: 'Paint her', exact: true })
  await panel.getByRole('textbox', { name: 'Write a note' }).fill('Paint her')
  await panel.getByRole('button', { name: 'Add the note' }).tap()
  await note.tap()
  await expect(note).toBeHidden()
  // The panel counts as one and what the tap on the note has opened as the second, so two Backs
  // are needed: the first shows the list with the note again, the second hides the panel.
  await page.waitForFunction(() => history.state?.layers === 2)
  await back()
  await expect(note).toBeVisible()
  await back()
  await expect(panel).toBeHidden()

  // What another panel has opened leads back to that one, unlike what its own button has.
  await panels.getByRole('button', { name: 'Changes', exact: true }).tap()
  const commit = panel.getByRole('button', { name: 'Commit…' })
  await commit.tap()
  await expect(commit).toBeHidden()
  // Here the step to the commit was made from within the panel, so it lies on top of the Changes
  // as a second layer, and Back returns to the button that led there.
  await page.waitForFunction(() => history.state?.layers === 2)
  await back()
  await expect(commit).toBeVisible()
  // The same kind of change by a button of the bar adds no layer. One Back is then enough to hide
  // the panel altogether, where a stacked one would have shown the changes first.
  await panels.getByRole('button', { name: /^Git/ }).tap()
  await expect(commit).toBeHidden()
  await back()
  await expect(panel).toBeHidden()

  await panels.getByRole('button', { name: 'Files' }).tap()
  await panel.getByRole('treeitem', { name: 'README.md' }).tap()
  await expect(file).toBeVisible()
  // A look at it sideways, beside the chat, changes nothing of the way back.
  await page.waitForFunction(() => history.state?.layers === 2)
  await page.setViewportSize({ width: 844, height: 390 })
  await expect(chatOf(page).field).toBeInViewport()
  await page.setViewportSize({ width: 390, height: 800 })
  // The button for the chat belongs to the narrow layout, so waiting for it makes sure that the
  // page has turned back before Back is pressed. Two Backs must still be left: file, then panel.
  await expect(panels.getByRole('button', { name: 'Chat', exact: true })).toBeVisible()
  await back()
  await expect(file).toBeHidden()
  await expect(panel).toBeVisible()
  await back()
  await expect(panel).toBeHidden()

  await page.getByRole('button', { name: 'Session menu' }).tap()
  await expect(menu).toBeVisible()
  await page.waitForFunction(() => history.state?.layers === 1)
  await back()
  await expect(menu).toBeHidden()

  const title = page.getByRole('textbox', { name: 'Rename' })
  await page.getByRole('button', { name: 'Session menu' }).tap()
  await menu.getByRole('menuitem', { name: 'Rename' }).tap()
  await title.fill('Third')
  // Back gives up the name that was being typed: the field goes, the header still says "Second"
  // and not "Third", and the session stays, so the press was used up by the field.
  await back()
  await expect(title).toBeHidden()
  await expect(page.getByRole('banner').getByText('Second')).toBeVisible()
  expect(await shownSession(page)).toBe(second)

  const { field } = chatOf(page)
  const commands = page.getByRole('listbox', { name: 'Commands' })
  // A slash alone is enough to open the list of commands, which counts as a layer though the focus
  // stays in the message field. Back closes the list and leaves the slash, so the field is emptied
  // by hand afterwards.
  await field.fill('/')
  await expect(commands).toBeVisible()
  await page.waitForFunction(() => history.state?.layers === 1)
  await back()
  await expect(commands).toBeHidden()
  expect(await shownSession(page)).toBe(second)
  await field.fill('')

  const search = page.getByRole('textbox', { name: 'Search this session' })
  await page.keyboard.press('ControlOrMeta+f')
  await expect(search).toBeFocused()
  await page.waitForFunction(() => history.state?.layers === 1)
  await back()
  await expect(search).toBeHidden()
  expect(await shownSession(page)).toBe(second)

  // Held sideways the panel lies beside the chat.
  await page.setViewportSize({ width: 844, height: 390 })
  await page.getByRole('button', { name: 'Files', exact: true }).tap()
  await expect(panel).toBeVisible()
  await expect(chatOf(page).field).toBeVisible()
  await page.waitForFunction(() => history.state?.layers === 1)
  await back()
  await expect(panel).toBeHidden()
  expect(await shownSession(page)).toBe(second)
  // Nothing is open any more, so this press is the first that moves between sessions. It gets to
  // the first one in a single step, which it couldn't if anything opened above had left an entry
  // of its own behind.
  await back()
  await expect.poll(() => shownSession(page)).toBe(first)

  await page.setViewportSize({ width: 390, height: 800 })
  const settings = await openSettings(page, 'Providers')
  await settings.getByRole('button', { name: /^Connect a provider/ }).tap()
  await expect(settings.getByRole('heading', { name: 'Connect a provider' })).toBeVisible()
  // The count is 1 with the settings and this page in them both on the screen. Back therefore
  // leads from connecting a provider to the list of providers, and the settings stay open.
  await page.waitForFunction(() => history.state?.layers === 1)
  await back()
  await expect(settings.getByRole('heading', { name: 'Providers' })).toBeVisible()
})

test('Back pressed again and again closes one thing after the other, and does not leave the application', async ({
  page,
  workspace: { agent },
}) => {
  // Browsers step over all that a page has added since the last Back without a press in it, and over what came before that.
  await page.addInitScript(() => {
    // Taken before the replacement below, which calls it, and bound because `pushState` throws
    // when it is called without its `history`.
    const push = history.pushState.bind(history)
    // Begins as pressed, so entries that the page adds while it loads raise no alarm. Going back
    // clears it and the next touch sets it again.
    let isPressed = true
    // An init script runs before the page's own, and capturing puts this ahead of the page's
    // listeners on the same event. An entry that the page adds in answer to Back is therefore
    // already judged with the flag cleared.
    window.addEventListener('popstate', () => (isPressed = false), { capture: true })
    window.addEventListener('pointerdown', () => (isPressed = true), { capture: true })
    history.pushState = (...entry) => {
      // The entry is added all the same, so the page behaves as it would without this watch, and
      // the message in the console is the only sign of it.
      if (!isPressed) console.error('The next Back would leave the application')
      push(...entry)
    }
  })
  await openWindow(page, await agent.createSession())
  /** What is still open then has its entry. */
  const backTo = async (layers: number) => {
    await page.goBack()
    // A page without any state counts as 0, since the first entry of a window may carry none. The
    // exact comparison also catches a Back that closed two things at once: from 2 to 0 would never
    // satisfy a wait for 1.
    await page.waitForFunction((count) => (history.state?.layers ?? 0) === count, layers)
  }
  await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
  await page.getByRole('button', { name: 'Usage', exact: true }).tap()
  await page.getByRole('button', { name: 'Provider limits' }).tap()
  await expect(settingsOf(page)).toBeVisible()
  // The settings lie on Usage here, and the sheet that led to Usage no longer counts: with Usage
  // alone the number is 1, and one more Back brings it to 0.
  await backTo(1)
  await expect(page.getByRole('heading', { name: 'Usage' })).toBeVisible()
  await backTo(0)
  await expect(page.getByRole('heading', { name: 'Usage' })).toBeHidden()

  await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
  await page.getByRole('button', { name: 'Scheduled tasks' }).tap()
  await page.getByRole('button', { name: 'New task' }).tap()
  const name = page.getByRole('dialog', { name: 'New task' }).getByRole('textbox', { name: 'Name' })
  await name.fill('Night watch')
  // The list of tasks is one layer and the form the second. The name typed into it makes it worth
  // asking before it goes, so the next Back doesn't close the form.
  await page.waitForFunction(() => history.state?.layers === 2)
  const question = page.getByRole('dialog', { name: 'Discard your changes?' })
  // The count is 2 before and after, because the entry that Back takes is replaced while the
  // question stands. The number alone can't tell the two states apart, so what is visible is
  // checked after each press: first the question over the form, then the form without it and with
  // its text kept.
  await backTo(2)
  await expect(question).toBeVisible()
  await backTo(2)
  await expect(question).toBeHidden()
  await expect(name).toHaveValue('Night watch')
})

test('Back from a session that has just begun leads to the one before, and not to an empty new one', async ({
  page,
  workspace: { agent },
}) => {
  const before = await agent.createSession()
  const { card, field } = await openChat(page, before)
  await page.getByRole('button', { name: 'New session', exact: true }).tap()
  await expect(page).toHaveURL('/')
  // What lay open there has an entry still.
  await field.fill('/')
  // The slash opens the list of commands and gives it an entry on the page of the new session.
  // Writing "Hello" over it closes the list without Back, so that entry is still in the history
  // when the message is sent.
  await page.waitForFunction(() => history.state?.layers === 1)
  await field.fill('Hello')
  await card.getByRole('button', { name: 'Send', exact: true }).tap()
  const begun = await shownSession(page, before)
  await expect(page.getByRole('article', { name: 'You' })).toContainText('Hello')
  // One step has to pass both the empty new session and the entry left by the list. Forward from
  // there must lead straight to the session that has begun, which shows that its address took the
  // place of theirs.
  await page.goBack()
  await expect(page).toHaveURL(`/?session=${before}`)
  await page.goForward()
  await expect(page).toHaveURL(`/?session=${begun}`)
})

test('a panel over the chat does not hide that the agent asks there', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ title: 'Asks' })
  await openWindow(page, session)
  await chatOf(page).ready()
  const panels = page.getByRole('navigation', { name: 'Panels' })
  await panels.getByRole('button', { name: 'Files' }).tap()
  // One that made the chat narrow on its way would have all of its text set anew, again and again.
  const widths = await page.locator('[data-chat-area]').evaluateHandle((chat) => {
    // Lives in the page and is held here by a handle, so it goes on collecting through all that
    // follows and is read at the end of this part. A set keeps each width once, however many times
    // the observer reports it.
    const seen = new Set<number>()
    // The observer reports once when it starts and again after each change of size. A lower window
    // changes the height only and adds no new number.
    new ResizeObserver(() => seen.add(chat.clientWidth)).observe(chat)
    return seen
  })
  await agent.show(session, 'permission')
  await expect(panels.getByRole('button', { name: 'Chat. The agent waits for you.' })).toBeVisible()
  const request = page.getByRole('button', { name: 'Open session' })
  // Whoever writes in the first lines there, as in a terminal, still sees them, also where the keyboard makes the page itself lower.
  await expect(request).toBeVisible()
  // Two ways in which a keyboard takes room are tried one after the other. Here the page keeps its
  // height of 800 and only 500 of it is in sight; further down the window itself becomes 500 high.
  // The notice has to give way in both and return after both.
  await showKeyboard(page, 300)
  await expect(request).toBeHidden()
  await showKeyboard(page, 0)
  await expect(request).toBeVisible()
  await page.setViewportSize({ width: 390, height: 500 })
  await expect(request).toBeHidden()
  await page.setViewportSize({ width: 390, height: 800 })
  await request.tap()
  await expect(page.getByLabel('Right panel', { exact: true })).toBeHidden()
  await expect(panels.getByRole('button', { name: 'Chat', exact: true })).toBeVisible()
  await expect(request).toBeHidden()
  // A set doesn't come out of the page as such, so it is spread into a list first. A single 390
  // means that the chat had the full width of the window all along, behind the panel as well as
  // after it closed.
  expect(await widths.evaluate((seen) => [...seen])).toEqual([390])

  // A finger pushes a notice away that it doesn't want now.
  await agent.show(await agent.createSession({ title: 'Asks elsewhere' }), 'question')
  const notice = page.getByText('Agent has a question for you')
  // A trial tap waits until the notice has stopped moving and could be hit, but presses nothing.
  // The box measured next is therefore where the notice rests, and the finger starts on it and not
  // where it was on its way in.
  await notice.tap({ trial: true })
  const { x, y } = (await notice.boundingBox())!
  await swipe(page, { x: x + 20, y: y + 5 }, { y: -60 })
  await expect(notice).toBeHidden()

  // A tablet held upright has no room for the sessions, the chat and a panel.
  const other = await agent.createSession({ title: 'Asks on a tablet' })
  // An open page would load itself anew for the other size, perhaps just now.
  await page.goto('about:blank')
  await page.setViewportSize({ width: 820, height: 1180 })
  await openWindow(page, other)
  await panels.getByRole('button', { name: 'Files' }).tap()
  await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
  // The sheet with the sessions makes the chat behind it inert, so nothing there can be pressed.
  // The notice has to undo that: after its tap, Deny in the chat must be within reach.
  await expect(page.locator('[data-chat-area]')).toHaveAttribute('inert')
  await agent.show(other, 'permission')
  await page.getByRole('button', { name: 'Open session' }).tap()
  await page.getByRole('button', { name: 'Deny' }).tap({ trial: true })
})

test('the names below the buttons of the panels are whole, also where they are long', async ({ page }) => {
  const names = page.locator('.mv-rail-name')
  for (const [locale, longest] of Object.entries({ en: 'Changes', es: 'Contexto', uk: 'Контекст' })) {
    // Stored before the page's scripts run, so the application starts in that language and needs
    // no change while it is open.
    await page.addInitScript((locale) => localStorage.setItem('morvalen.i18n.v1', JSON.stringify({ locale })), locale)
    await openWindow(page)
    // Waiting for a word that exists in that language only makes sure the names are the translated
    // ones before they are measured.
    await expect(names.filter({ hasText: longest })).toBeVisible()
    // Text wider than its box has a `scrollWidth` above its `clientWidth`. The names themselves
    // are returned instead of a number, so a failure says which of them are cut.
    const cut = await names.evaluateAll((all) => all.filter((name) => name.scrollWidth > name.clientWidth).map((name) => name.textContent))
    expect(cut).toEqual([])
  }
})

test('a notice that has only just come gets no tap that was meant for what it covers', async ({ page, workspace: { agent } }) => {
  await openWindow(page, await agent.createSession({ title: 'Reads' }))
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Files' }).tap()
  // Left without `await` on purpose: the promise settles only once a notice has come, and the
  // agent is made to ask further down. Waiting here would never end.
  const pressed = page.evaluate(
    () =>
      new Promise<boolean>((resolve) => {
        // The first change that brings a button into a notice ends the watch, so a later change
        // can't start a second measurement.
        const observer = new MutationObserver(() => {
          const button = document.querySelector('[data-sonner-toast] button')
          if (!button) return
          observer.disconnect()
          // It is in its place, or nearly.
          setTimeout(() => {
            // The middle of the button is looked up as a finger would hit it: with x at 300 and a
            // width of 60, that is at 330. If the topmost element there doesn't belong to the
            // notice, `closest` gives null and the answer is false, which means that a tap goes to
            // what lies below.
            const { x, y, width, height } = button.getBoundingClientRect()
            resolve(document.elementFromPoint(x + width / 2, y + height / 2)!.closest('[data-sonner-toast]') !== null)
          }, 300)
        })
        observer.observe(document.body, { childList: true, subtree: true })
      }),
  )
  await agent.show(await agent.createSession({ title: 'Asks elsewhere' }), 'permission')
  expect(await pressed).toBe(false)
  // The same button has to take taps after that first moment. `tap` tries until it would really be
  // hit, so no pause is needed here.
  await page.getByRole('button', { name: 'Open session' }).tap()
  await expect(page.getByRole('button', { name: 'Deny' })).toBeVisible()
})

test('a notice leaves a sheet its close button and what is searched there', async ({ page, workspace: { agent } }) => {
  await page.setViewportSize({ width: 390, height: 667 })
  await openWindow(page, await agent.createSession({ title: 'Reads' }))
  const sessions = page.getByRole('dialog', { name: 'Sessions' })
  const notice = page.getByRole('button', { name: 'Open session' })
  await agent.show(await agent.createSession({ title: 'Asks elsewhere' }), 'permission')
  await expect(notice).toBeVisible()
  await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
  // Trying both without pressing shows that the sheet's button and the notice lie apart: if one
  // covered the other, one of the two trials would run out of time.
  await sessions.getByRole('button', { name: 'Close' }).tap({ trial: true })
  await notice.tap({ trial: true })
  await sessions.getByRole('button', { name: 'Search' }).tap()
  // Of the 667 there are 367 left, too little for both. The field that is typed into wins, and the
  // notice goes.
  await showKeyboard(page, 300)
  await sessions.getByPlaceholder('Search sessions').tap({ trial: true })
  await expect(notice).toBeHidden()
})

test('changes are read on where they were left for a look at something else, and Back closes the list of comments on them', async ({
  page,
  workspace: { project },
}) => {
  // Sixty lines, each of which wraps on a phone, make the change far taller than the window. Only
  // then is there a place in it that can be lost.
  await writeFile(join(project, 'README.md'), 'A ship with a name that takes more than one line of a phone\n'.repeat(60))
  await openWindow(page)
  const panels = page.getByRole('navigation', { name: 'Panels' })
  const panel = page.getByLabel('Right panel', { exact: true })
  const line = panel.locator('[data-column-number="40"]').last()
  // Rounded, since the same place can come out a fraction of a pixel different after a new layout,
  // and `toBe` compares exactly.
  const topOf = () => line.evaluate((number) => Math.round(number.getBoundingClientRect().top))
  await panels.getByRole('button', { name: 'Changes', exact: true }).tap()
  await panel.locator('[data-column-number="8"]').last().waitFor()
  await swipe(page, { x: 200, y: 700 }, { y: -500 })
  await swipe(page, { x: 200, y: 700 }, { y: -500 })
  await expect(line).toBeInViewport()
  const place = await topOf()
  await panels.getByRole('button', { name: 'Chat', exact: true }).tap()
  await expect(panel).toBeHidden()
  // Whatever measures the list meanwhile has it laid out.
  await page.waitForFunction(() => document.querySelector('[data-context-zone="right"]')!.clientWidth === 0)
  // Read for its effect alone: asking for a height makes the browser lay out the closed panel, now
  // without any width. A place kept only as a scroll position could get lost by that.
  await page.locator('[data-review-file]').evaluate((file) => file.clientHeight)
  await panels.getByRole('button', { name: 'Changes', exact: true }).tap()
  await expect(panel).toBeVisible()
  await expect.poll(topOf).toBe(place)

  // So they are after a look at the whole file, from where Back leads to them.
  // A tap that has to wait scrolls the list first.
  await panel.getByRole('button', { name: 'Open the file at its first change' }).dispatchEvent('click')
  await expect(line).toBeHidden()
  await page.waitForFunction(() => history.state?.layers === 2)
  await page.evaluate(() => history.back())
  await expect.poll(topOf).toBe(place)

  await line.tap()
  await panel.getByRole('textbox', { name: /^Comment on/ }).fill('Which ship?')
  await panel.getByRole('button', { name: 'Comment', exact: true }).tap()
  await panel.getByRole('button', { name: 'Write it' }).tap()
  const { card, field } = chatOf(page)
  await card.getByRole('button', { name: /^Review comments/ }).tap()
  await expect(card.getByText('Which ship?')).toBeVisible()
  // "Write it" has led to the chat and the panel no longer counts, so the one layer is the list of
  // comments in the composer. Back closes it and the message field stays.
  await page.waitForFunction(() => history.state?.layers === 1)
  await page.evaluate(() => history.back())
  await expect(card.getByText('Which ship?')).toBeHidden()
  await expect(field).toBeVisible()

  // What was left half-written is seen before it goes out, also where the message was there first.
  await field.fill('See to this')
  await panels.getByRole('button', { name: 'Changes', exact: true }).tap()
  await panel.locator('[data-column-number="41"]').last().tap()
  await panel.getByRole('textbox', { name: /^Comment on/ }).fill('Perhaps')
  await panels.getByRole('button', { name: 'Chat', exact: true }).tap()
  // The unfinished comment was left by going to the chat, after the message had been written. The
  // press on Send must not carry it along unseen: afterwards the composer still offers its
  // comments, with "Perhaps" among them.
  await card.getByRole('button', { name: 'Send', exact: true }).tap()
  await shownSession(page)
  await card.getByRole('button', { name: /^Review comments/ }).tap()
  await expect(card.getByText('Perhaps')).toBeVisible()
})

test('a tap on a queued message is for that one, also when a half-written comment comes into the composer with it', async ({
  page,
  workspace: { project, agent },
}) => {
  await writeFile(join(project, 'README.md'), 'A ship with a name\n'.repeat(20))
  // An agent that is at work can't take a message at once, so both of them wait in the queue,
  // which this test needs.
  const { chat } = await openBusyChat(page, agent)
  const queued = chat.queue.getByRole('listitem')
  await chat.send('First')
  // The second is sent only after the first is seen waiting. Sent together they might queue in
  // either order, and the test removes by place.
  await expect(chat.queue.getByText('First')).toBeVisible()
  await chat.send('Second')
  await expect(queued).toHaveText([/First/, /Second/])
  const panels = page.getByRole('navigation', { name: 'Panels' })
  const panel = page.getByLabel('Right panel', { exact: true })
  await panels.getByRole('button', { name: 'Changes', exact: true }).tap()
  await panel.locator('[data-column-number="4"]').last().tap()
  await panel.getByRole('textbox', { name: /^Comment on/ }).fill('Perhaps')
  await panels.getByRole('button', { name: 'Chat', exact: true }).tap()
  // Coming back to the chat brings the half-written comment into the composer, which can move the
  // queue above it just as the finger comes down. The tap has to remove the first message and
  // leave the second.
  await queued.first().getByRole('button', { name: 'Remove from the queue' }).tap()
  await expect(chat.card.getByRole('button', { name: 'Review comments 1' })).toBeVisible()
  await expect(chat.queue.getByText('First')).toBeHidden()
  await expect(chat.queue.getByText('Second')).toBeVisible()
})

test('a notice in the settings covers nothing that is needed there, and comes back when trying again was in vain', async ({
  page,
  context,
  workspace,
  expectedErrors,
}) => {
  // Being offline makes the browser itself report failed connections. These patterns name the
  // errors that this test causes on purpose.
  expectedErrors.push(/WebSocket|ERR_|transport failure/)
  await openWindow(page, await workspace.agent.createSession())
  // Over a panel, notices lie lower.
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Git' }).tap()
  const settings = await openSettings(page, 'General')
  const heading = settings.getByRole('heading', { name: 'General' })
  await expect(heading).toBeVisible()
  await context.setOffline(true)
  const notice = page.getByRole('listitem').filter({ hasText: 'The server does not answer' })
  await notice.getByRole('button', { name: 'Try again' }).tap({ trial: true })
  const [{ y: top }, { y, height }] = [(await heading.boundingBox())!, (await notice.boundingBox())!]
  // The lower edge of the notice may reach less than 8 pixels into the heading: with the heading
  // at 120, it has to end above 128. The trials after this check the same for the two buttons
  // beside it.
  expect(y + height).toBeLessThan(top + 8)
  for (const name of ['Back to all settings', 'Close settings']) await settings.getByRole('button', { name }).tap({ trial: true })
  await notice.getByRole('button', { name: 'Try again' }).tap()
  // Both lines wait, and their order is the test: the notice first goes because of the tap, then
  // returns because the attempt failed, with the connection still off.
  await expect(notice).toBeHidden()
  await expect(notice).toBeVisible()
  await context.setOffline(false)
  await expect(notice).toBeHidden()
})

test('a finger that scrolls the settings changes no number on its way', async ({ page }) => {
  needChromium(page, 'no other browser lets a test swipe')
  await openWindow(page)
  const settings = await openSettings(page, 'General')
  const heading = settings.getByRole('heading', { name: 'General' })
  const more = settings.getByRole('button', { name: 'Increase' }).first()
  // The number stands next to the button, in the element around both, so its text is read from the
  // parent.
  const size = more.locator('..')
  await more.tap()
  await expect(size).toHaveText('14')
  const { x, y } = (await more.boundingBox())!
  // The finger starts on the button itself, 20 pixels in from its corner, and moves up by 250. The
  // heading out of sight proves that this scrolled, and the number still at 14 that it wasn't
  // taken for a press as well.
  await swipe(page, { x: x + 20, y: y + 20 }, { y: -250 })
  await expect(heading).not.toBeInViewport()
  await expect(size).toHaveText('14')
})

test('a panel made large on a wide screen gives the chat back on a narrow one', async ({ page, workspace: { agent } }) => {
  await page.setViewportSize({ width: 1000, height: 800 })
  const session = await agent.createSession({ title: 'Asks' })
  await openWindow(page, session)
  const panels = page.getByRole('navigation', { name: 'Panels' })
  // The terminal goes to the bottom and is then expanded, which covers the chat on the wide
  // screen. That state is carried into the narrow window, where the chat must still come to the
  // front at a tap.
  await panels.getByRole('button', { name: 'Terminal' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to the bottom panel' }).click()
  await panels.getByRole('button', { name: 'Terminal' }).tap()
  await page.getByRole('button', { name: 'Expand panel' }).tap()
  await page.setViewportSize({ width: 390, height: 800 })
  await agent.show(session, 'permission')
  await panels.getByRole('button', { name: 'Chat. The agent waits for you.' }).tap()
  await page.getByRole('button', { name: 'Deny' }).tap({ trial: true })

  await panels.getByRole('button', { name: 'Files', exact: true }).tap()
  await expect(page.getByLabel('Right panel', { exact: true })).toBeVisible()
  await panels.getByRole('button', { name: 'Terminal' }).tap()
  await expect(page.getByLabel('Right panel', { exact: true })).toBeHidden()
  // An expectation on text accepts a single element only, so this also fails if the button for the
  // files is still pressed. On the narrow screen one thing at a time is shown: right panel, bottom
  // panel or chat.
  await expect(panels.getByRole('button', { pressed: true })).toHaveText('Terminal')
  await panels.getByRole('button', { name: 'Chat', exact: true }).tap()
  await expect(panels.getByRole('button', { pressed: true })).toHaveText('Chat')
  await expect(page.getByLabel('Bottom panel', { exact: true })).toBeHidden()
})

test('keys lead out of the list of sessions', async ({ page, workspace: { agent } }) => {
  await openWindow(page, await agent.createSession({ title: 'Ships' }))
  const sessions = page.getByRole('dialog', { name: 'Sessions' })
  for (const key of ['Control+p', 'Control+n']) {
    await page.keyboard.press('Control+b')
    await expect(sessions).toBeVisible()
    await page.keyboard.press(key)
    await expect(sessions).toBeHidden()
    // What the first key opens would lie over the page in the second round, when the list is to be
    // opened again, so Escape takes it away.
    if (key === 'Control+p') await page.keyboard.press('Escape')
  }
  await expect(page).not.toHaveURL(/session=/)
})

test('held sideways, a request of the agent leaves the button that stops it, and makes room for what is typed', async ({
  page,
  workspace: { agent },
}) => {
  await page.setViewportSize({ width: 844, height: 390 })
  const session = await agent.createSession({ title: 'Asks' })
  await openWindow(page, session)
  await agent.show(session, 'permission')
  // The request and the button that stops the agent must both be within reach in a window only 390
  // high. Trials leave the request unanswered, which the rest of the test needs.
  for (const name of ['Allow once', 'Stop']) await page.getByRole('button', { name, exact: true }).tap({ trial: true })

  const allow = page.getByRole('button', { name: 'Allow once', exact: true })
  await page.getByRole('textbox', { name: 'Message', exact: true }).focus()
  // Two rounds, since a request that was called back by its button has to give way again when
  // typing goes on, and not stay because it was asked for once.
  for (const words of ['Not', ' yet']) {
    await page.keyboard.type(words)
    await expect(allow).toBeHidden()
    await page.getByRole('button', { name: 'Show the permission request' }).tap()
    await expect(allow).toBeVisible()
    await page.getByRole('textbox', { name: 'Message', exact: true }).focus()
  }

  const notice = page.getByRole('button', { name: 'Open session' })
  await agent.show(await agent.createSession({ title: 'Asks, too' }), 'permission')
  await expect(notice).toBeVisible()
  await showKeyboard(page, 200)
  await expect(notice).toBeHidden()
  await showKeyboard(page, 0)
  await expect(notice).toBeVisible()
})

test('held sideways, the git panel shows what was changed below its headings', async ({ page, workspace: { project } }) => {
  for (const name of ['README.md', 'pier.txt']) await writeFile(join(project, name), 'A ship\n')
  await page.setViewportSize({ width: 800, height: 360 })
  await openWindow(page)
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: /^Git/ }).tap()
  const changes = page.getByRole('list', { name: 'Changed files' }).getByRole('listitem')
  // The headings are items of the same list. Names of files have a dot in them, so the filter
  // passes over items without one and takes the first file. Nine tenths of it must be in sight
  // without scrolling.
  await expect(changes.filter({ hasText: '.' }).first()).toBeInViewport({ ratio: 0.9 })
})

test('a request that moves up or down below a finger never brings it the opposite answer', async ({ page, workspace: { agent } }) => {
  const ask = (sessionID: string) =>
    agent.client.permission.create({ sessionID, action: 'shell', resources: ['git push'], save: ['git push --force-with-lease'] })
  // One shape for three kinds of request: how the agent is made to ask, which buttons refuse and
  // which do something else. A button that is added to one of them has to be put on its side here,
  // or it goes unmeasured.
  const requests = [
    { ask, refusals: ['Deny'], others: ['Allow once', 'Always allow git push --force-with-lease'] },
    {
      ask: (session: string) => agent.show(session, 'websearch'),
      refusals: ['Not now', 'Turn off'],
      others: ['Allow', 'Choose a provider'],
    },
    { ask: (session: string) => agent.show(session, 'question'), refusals: ['Dismiss'], others: ['Next'] },
  ]
  for (const request of requests) {
    // A session of its own for each, and asked before the window opens, so one request at a time
    // is on the screen.
    const session = await agent.createSession()
    await request.ask(session)
    await openWindow(page, session)
    // Gives the left and right edge of each named button. Heights are left out, because the
    // request may move up and down and only the columns have to stay apart.
    const measure = (names: string[]) =>
      Promise.all(
        names.map(async (name) => {
          const button = page.getByRole('button', { name, exact: true })
          await expect(button).toBeInViewport({ ratio: 1 })
          // It still grows while it appears.
          await expect.poll(async () => (await button.boundingBox())!.height).toBeGreaterThanOrEqual(44)
          const { x, width } = (await button.boundingBox())!
          return { start: x, end: x + width }
        }),
      )
    // Text of twice the size leaves as little room as half the width.
    for (const width of [360, 200]) {
      await page.setViewportSize({ width, height: 740 })
      const [refusals, others] = [await measure(request.refusals), await measure(request.others)]
      // The refusal that reaches furthest right must end before the leftmost of the others begins:
      // with refusals ending at 120 and 150 and others starting at 170, it holds. No column then
      // belongs to both sides, so a move up or down can't put one in place of the other.
      expect(Math.max(...refusals.map(({ end }) => end))).toBeLessThan(Math.min(...others.map(({ start }) => start)))
    }
  }
})

test('a request is read from its beginning above a keyboard and a long message, and names all that it would allow for good', async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession()
  // A single resource with fourteen lines in it, not fourteen resources. It makes the request
  // taller than the room above the keyboard, so that its beginning could be pushed out of sight.
  const resources = [Array.from({ length: 14 }, (_, index) => `rm -rf folder-${index}`).join('\n')]
  await agent.client.permission.create({ sessionID: session, action: 'shell', resources, save: ['git push --force origin *'] })
  await openWindow(page, session)
  const header = page.getByRole('button', { name: 'Collapse the permission request' })
  await chatOf(page).field.tap()
  // Leaves 470 of the 800. The header is tried here with an empty message and again after one of
  // 156 characters, which makes the composer taller and the room for the request smaller still.
  await showKeyboard(page, 330)
  await header.tap({ trial: true })
  await page.keyboard.type('Look at the harbor first. '.repeat(6))
  await header.tap({ trial: true })

  // As with text of twice the size.
  await page.setViewportSize({ width: 200, height: 740 })
  const words = page.getByRole('button', { name: 'Always allow git push --force origin *' }).getByText('Always allow')
  // Text that needs more height than its box has a difference above 0. In the narrow window the
  // label may wrap, but no line of it may be cut off.
  await expect.poll(() => words.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)).toBe(0)
})

test('a keyboard hides neither the line that is written nor the buttons of a comment', async ({ page, workspace: { project } }) => {
  await writeFile(join(project, 'README.md'), 'A ship with a name that takes more than one line of a phone\n'.repeat(30))
  // Set before the application starts, so it takes itself for one on that platform from its first
  // line on.
  await page.addInitScript(() => Reflect.set(window, '__MORVALEN_PLATFORM__', 'ios'))
  await openWindow(page)
  const panels = page.getByRole('navigation', { name: 'Panels' })
  const panel = page.getByLabel('Right panel', { exact: true })
  // The window is 800 high and the keyboard in this test covers 350, so 450 is the last line in
  // sight. It polls because scrolling up to there takes a moment. A different height for the
  // keyboard needs a different number here.
  const expectAboveKeyboard = (what: Locator) =>
    expect.poll(() => what.evaluate((element) => element.getBoundingClientRect().bottom)).toBeLessThanOrEqual(450)

  await panels.getByRole('button', { name: 'Changes', exact: true }).tap()
  await panel.locator('[data-column-number="8"]').last().tap()
  const comment = panel.getByRole('textbox', { name: /^Comment on/ })
  await expect(comment).toBeFocused()
  await showKeyboard(page, 350)
  await comment.fill('Why so many? '.repeat(12))
  await expectAboveKeyboard(panel.getByRole('button', { name: 'Comment', exact: true }))
  // As the key does that puts an iPhone's keyboard away.
  await comment.blur()
  // Gives the page two frames in which it could take the focus back. Checked at once, the next
  // line would pass before any such attempt was made.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  await expect(comment).not.toBeFocused()
  await showKeyboard(page, 0)

  await panels.getByRole('button', { name: 'Files', exact: true }).tap()
  await panel.getByRole('treeitem', { name: 'README.md' }).tap()
  await panel.getByRole('button', { name: 'Edit' }).tap()
  const lineNumber = panel.locator('.cm-lineNumbers .cm-activeLineGutter')
  await expect(lineNumber).toHaveText('1')
  // A touch at a point, and not on an element, sets the caret to a line low in the window. At 700
  // it lies below the 450 that the keyboard leaves, so the editor has to scroll for the last check
  // to hold.
  await page.touchscreen.tap(200, 700)
  await expect(lineNumber).not.toHaveText('1')
  await showKeyboard(page, 350)
  await expectAboveKeyboard(lineNumber)
})

test('Enter begins a line on the keyboard of the screen, and sends on one beside the phone', async ({ page, workspace: { agent } }) => {
  await openWindow(page, await agent.createSession())
  const { field, prompts } = chatOf(page)
  await field.tap()
  await showKeyboard(page, 350)
  // The line break is typed as a press of Enter. While the keyboard covers part of the page it has
  // to stay in the message; the same key sends once nothing is covered, as for whoever types on a
  // real one.
  await field.pressSequentially('One\nTwo')
  await showKeyboard(page, 0)
  await field.press('Enter')
  await expect(prompts).toContainText(/One\s+Two/)
})

test('the message field has room for each line while it is typed, up to six', async ({ page, workspace: { agent } }) => {
  await openWindow(page, await agent.createSession())
  const { card, field } = chatOf(page)
  await field.tap()
  // The composer grows a moment after the tap, and a test can have typed two lines by then.
  await expect(card.getByRole('button', { name: /^Model:/ })).toBeVisible()
  const measure = () =>
    field.evaluate((text) => {
      const { scrollTop, scrollHeight, clientHeight } = text
      // The computed line height comes as text such as "24px", from which `parseFloat` takes the
      // number. A height of 48 then makes two lines, and rounding takes care of fractions.
      const lines = Math.round(clientHeight / parseFloat(getComputedStyle(text).lineHeight))
      // The browser scrolls to the caret, which is a little lower than its line.
      return { lines, above: scrollTop > 0, below: scrollHeight - scrollTop - clientHeight > 5 }
    })
  const words = 'Look at the harbor first. '
  await page.keyboard.type(words)
  // Read once without waiting: the field has to fit as soon as the words are in it, and a size
  // that caught up later would fail.
  expect(await measure()).toEqual({ lines: 1, above: false, below: false })
  await page.keyboard.type(words)
  expect(await measure()).toEqual({ lines: 2, above: false, below: false })
  // With the two before, these make fourteen times the sentence, far more than six lines. The
  // field stops growing there and scrolls: text is hidden above, and the end with the caret is in
  // view.
  await page.keyboard.type(words.repeat(12))
  expect(await measure()).toEqual({ lines: 6, above: true, below: false })
  // Typing over the selection leaves one short word, so the field has to shrink again and not only
  // grow.
  await field.selectText()
  await page.keyboard.type('No')
  expect(await measure()).toEqual({ lines: 1, above: false, below: false })
})

test('the first message of a session can be sent above a keyboard that makes the window lower, however long it gets', async ({ page }) => {
  await openWindow(page)
  const { field, card } = chatOf(page)
  await field.tap()
  await page.setViewportSize({ width: 390, height: 370 })
  for (const words of ['Look at the harbor', ' and at every ship that lies in it'.repeat(5)]) {
    await page.keyboard.type(words)
    await expect(card.getByRole('button', { name: 'Send', exact: true })).toBeInViewport({ ratio: 1 })
  }
})

test("an answer of one's own shows above the keyboard while it is written, and until it is gone", async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession({ title: 'Asks' })
  await openWindow(page, session)
  await agent.show(session, 'question')
  await page.getByText('Metric').tap()
  await page.getByRole('button', { name: 'Next' }).tap()
  await page.getByText('Something else', { exact: true }).tap()
  const answer = page.getByPlaceholder('Your answer')
  await expect(answer).toBeFocused()
  await showKeyboard(page, 350)
  await expect(answer).toBeInViewport({ ratio: 0.9 })

  // On its way out an answered form doesn't go back to its first step.
  await answer.fill('The cost')
  const dock = page.getByRole('dialog', { name: 'Questions' })
  // Notes every state of the form in which it shows its first step again, even if only for a
  // moment that no expectation from outside would meet. The list stays in the page and fills while
  // the form is on its way out.
  const firstSteps = await dock.evaluateHandle((form) => {
    const seen: string[] = []
    const note = () => form.textContent?.includes('1 of 2') && seen.push(form.textContent)
    new MutationObserver(note).observe(form, { subtree: true, childList: true, characterData: true })
    return seen
  })
  await page.getByRole('button', { name: 'Submit' }).tap()
  // The form has to be gone before the list is read, or a first step shown at the very end would
  // be missed.
  await expect(dock).toHaveCount(0)
  expect(await firstSteps.jsonValue()).toEqual([])

  // The line that is written in a long message stays in sight when the next question takes some of its room.
  await agent.idle(session)
  const { field } = chatOf(page)
  await field.tap()
  // Put in at once and without single key presses, since only the length matters here.
  await page.keyboard.insertText('Weigh all of it first. '.repeat(20))
  const measure = () =>
    field.evaluate((text) => {
      // The field may be a plain one that scrolls itself, or part of an editor whose scrolling is
      // done by an element around it. Whichever scrolls is measured.
      const { scrollTop, scrollHeight, clientHeight } = text.closest('.cm-scroller') ?? text
      return { height: clientHeight, isAtEnd: scrollHeight - scrollTop - clientHeight <= 1 }
    })
  const heightOfSixLines = 140
  // The same limit is used from both sides: the message must first be taller than this and then
  // lower, so the question is proved to have taken room. Only then does it mean anything that the
  // end is still in sight, to within a pixel.
  await expect.poll(async () => (await measure()).height).toBeGreaterThan(heightOfSixLines)
  await agent.show(session, 'question')
  await expect.poll(async () => (await measure()).height).toBeLessThan(heightOfSixLines)
  await expect.poll(async () => (await measure()).isAtEnd).toBe(true)
})

test('the composer is one row for who reads, and grows for who writes, without moving what they read or press', async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession({ title: 'Reads' })
  // Several turns give the conversation enough length to be scrolled. Each waits for the agent to
  // finish before the next begins.
  for (let turn = 0; turn < 4; turn += 1) {
    await agent.prompt(session, 'read README.md')
    await agent.idle(session)
  }
  await openWindow(page, session)
  const { card, field } = chatOf(page)
  const suggestion = page.getByRole('button', { name: 'Dismiss the suggestion' })
  await suggestion.tap()
  await expect(suggestion).toBeHidden()
  const model = card.getByRole('button', { name: 'Model: Instant' })
  const topOf = (what: Locator) => what.evaluate((element) => Math.round(element.getBoundingClientRect().top))
  const answer = page.getByRole('article').last()
  // The gap between the last answer and the composer. If the composer grows by 50 and the chat is
  // scrolled along by as much, the gap stays the same, which is how the test tells that the
  // reader's end of the text moved with it.
  const room = async () => (await topOf(card)) - (await answer.evaluate((element) => Math.round(element.getBoundingClientRect().bottom)))
  const send = card.getByRole('button', { name: 'Send' })
  await expect(model).toBeHidden()
  // Taken while the composer rests. Growing and coming back to rest are both compared with these
  // numbers.
  const [atRest, sendAtRest, roomAtRest] = [await topOf(card), await topOf(send), await room()]

  // Who reads at the end stays there. A second quick tap on the text changes no agent, which has come in its place.
  const pressedNext = await card.evaluateHandle((element) => {
    // The point is fixed now, in the middle of the text's height while the composer is one row.
    // After the switch it is asked what lies there: a button's text, or "none" when a second tap
    // would hit no button.
    const { left, top, height } = element.querySelector('[data-text]')!.getBoundingClientRect()
    const buttons: string[] = []
    const note = () => buttons.push(document.elementFromPoint(left + 30, top + height / 2)?.closest('button')?.textContent ?? 'none')
    new MutationObserver(note).observe(element, { attributeFilter: ['data-at-rest'] })
    return buttons
  })
  await field.tap()
  await expect(model).toBeVisible()
  expect(await pressedNext.jsonValue()).toEqual(['none'])
  await expect.poll(() => topOf(card)).toBeLessThan(atRest - 30)
  await expect.poll(room).toBe(roomAtRest)
  // The card's top moves up by more than 30 while the button for sending may shift by 3 at most,
  // so the composer grows upwards and a finger still finds Send where it was.
  expect(Math.abs((await topOf(send)) - sendAtRest)).toBeLessThanOrEqual(3)

  // Whoever has chosen something goes on choosing.
  await field.fill('First line\nSecond line')
  await model.tap()
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).tap()
  await expect(page.getByRole('dialog')).toHaveCount(0)
  // Closing the dialog must not put the composer to rest, as this button would then be gone. The
  // tap is the check.
  await card.getByRole('button', { name: 'Agent: Build' }).tap()

  await answer.tap()
  await expect(model).toBeHidden()
  // The draft has two lines by now, and yet the composer rests at the height it had when it was
  // empty.
  await expect.poll(() => topOf(card)).toBe(atRest)
  await expect.poll(room).toBe(roomAtRest)
  await send.tap({ trial: true })

  // Who reads further up keeps that in sight, and a draft goes on where it ended.
  const first = page.getByRole('article').nth(1)
  await first.scrollIntoViewIfNeeded()
  const place = await topOf(first)
  await field.tap()
  await expect(model).toBeVisible()
  // One character shows where the caret is: it has to land behind the draft's last word, though
  // the field was tapped at some other point.
  await page.keyboard.type('!')
  await expect(field).toHaveValue('First line\nSecond line!')
  expect(await topOf(first)).toBe(place)

  // Android's Back puts the keyboard away, and leaves the focus in the text. Who scrolls after that reads.
  for (const height of [450, 800]) {
    // Lower and then full again is what a keyboard that comes and goes looks like here. Each step
    // waits until the page itself has the new height, or the two might melt into one and nothing
    // would seem to have happened.
    await page.setViewportSize({ width: 390, height })
    await page.waitForFunction((expected) => innerHeight === expected, height)
  }
  await expect(model).toBeVisible()
  await swipe(page, { x: 200, y: 300 }, { y: 100 })
  await expect(model).toBeHidden()
})

/** The chat listens for the keys a moment after it shows. */
async function searchChat(page: Page): Promise<void> {
  // The whole pair is repeated until it succeeds: a key pressed before anyone listens is lost, so
  // waiting longer after a single press wouldn't help. The short limit on the focus keeps each
  // failed try brief.
  await expect(async () => {
    await page.keyboard.press('ControlOrMeta+f')
    await expect(page.getByRole('textbox', { name: 'Search this session' })).toBeFocused({ timeout: 1_000 })
  }).toPass()
}

test('a tap brings no keyboard over what it leads to', async ({ page, workspace: { agent } }) => {
  const { field } = await openChat(page, await agent.createSession())
  await searchChat(page)
  await page.getByRole('button', { name: 'Close the search' }).tap()
  await expect(field).not.toBeFocused()

  const panels = page.getByRole('navigation', { name: 'Panels' })
  const panel = page.getByLabel('Right panel', { exact: true })
  await panels.getByRole('button', { name: /^Git/ }).tap()
  await panel.getByRole('button', { name: /^Branch/ }).tap()
  const search = page.getByPlaceholder('Search, or name a new branch')
  await expect(search).toBeVisible()
  // Being visible is waited for first. The field of a list that hasn't opened has no focus either,
  // and this check would then say nothing.
  await expect(search).not.toBeFocused()
  await page.keyboard.press('Escape')

  // There, too, a name that was given by itself is typed over.
  const settings = await openSettings(page, 'Snippets')
  await settings.getByRole('button', { name: 'New snippet' }).first().tap()
  const name = settings.getByLabel('Name', { exact: true })
  await expect(name).toHaveValue('new-snippet')
  await expect(name).not.toBeFocused()
  // The tap has to select the whole name that was filled in. If it only set the caret, the letters
  // would go into "new-snippet" and the field wouldn't hold "greet" alone.
  await name.tap()
  await page.keyboard.type('greet')
  await expect(name).toHaveValue('greet')

  // Nor does an answer on a tablet, or a task that is chosen there.
  await page.goto('about:blank')
  await page.setViewportSize({ width: 820, height: 1180 })
  const session = await agent.createSession()
  // Asked before the chat opens, so the request is there when the page shows and Deny can be
  // tapped at once.
  await agent.client.permission.create({ sessionID: session, action: 'shell', resources: ['npm test'] })
  const tablet = await openChat(page, session)
  await page.getByRole('button', { name: 'Deny' }).tap()
  await expect(page.getByRole('dialog', { name: 'Permission needed' })).toHaveCount(0)
  await expect(tablet.field).not.toBeFocused()
  await page.getByRole('button', { name: 'New session' }).first().tap()
  await page.getByRole('button', { name: 'Explain this project' }).tap()
  await expect(tablet.prompts).toHaveText(/Show me around/)
  await expect(tablet.field).not.toBeFocused()
})

test('whoever chooses a model in the middle of their first sentence writes on', async ({ page, workspace: { agent } }) => {
  // The executor of a promise runs at once, so this holds the real release by the time the route
  // is set up. Until it is called, every request that matches the pattern waits.
  let arrive = () => {}
  const arrival = new Promise<void>((resolve) => (arrive = resolve))
  await page.route('**/assets/late.*.js', (route) => arrival.then(() => route.continue()))
  await openWindow(page)
  const { card, field, ready } = chatOf(page)
  await ready()
  await field.tap()
  await page.keyboard.type('Paint the')
  // On a slow line the list comes later than the tap, and with it what brings the keyboard back.
  await card.getByRole('button', { name: /^Model:/ }).tap()
  // The order matters: the tap on the model comes first and the script it needs is let through
  // afterwards. The other way round, the list might be ready before the tap, and the slow line
  // would go untested.
  arrive()
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).tap()
  await expect(field).toBeFocused()
  await page.keyboard.type(' fence')
  await expect(field).toHaveValue('Paint the fence')

  // Also beside the search of a chat, where the composer rests again for who reads.
  await openChat(page, await agent.createSession())
  await searchChat(page)
  await field.tap()
  await card.getByRole('button', { name: /^Model:/ }).tap()
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).tap()
  await expect(field).toBeFocused()
  // A touch on the conversation, outside the composer. The button for the model disappears as the
  // composer goes back to one row, though the search is open beside it.
  await page.touchscreen.tap(200, 300)
  await expect(card.getByRole('button', { name: /^Model:/ })).toBeHidden()

  // On a tablet, too, but nobody else gets a keyboard.
  await page.goto('about:blank')
  await page.setViewportSize({ width: 820, height: 1180 })
  await openChat(page, await agent.createSession())
  for (const [model, isWriting] of [
    ['Steady', false],
    ['Thorough', true],
  ] as const) {
    // The two rounds differ only in whether the message field was being written in before the
    // model was chosen. Focus has to return to whoever had it, and to nobody else.
    if (isWriting) await field.tap()
    await card.getByRole('button', { name: /^Model:/ }).tap()
    await page.getByRole('option', { name: model }).tap()
    await expect(card.getByRole('button', { name: `Model: ${model}` })).toBeVisible()
    // The focus moves when the list closes. Looked at earlier, the case that expects none would
    // pass too soon.
    await expect(page.getByRole('option')).toHaveCount(0)
    if (isWriting) await expect(field).toBeFocused()
    else await expect(field).not.toBeFocused()
  }
})

test('what is found in a file shows below the field that it is sought with', async ({ page, workspace: { project } }) => {
  const lines = Array.from({ length: 60 }, (_, line) => (line % 20 === 10 ? `Lantern ${line}` : `Line ${line} of the list`))
  await writeFile(join(project, 'README.md'), lines.join('\n\n'))
  await openWindow(page)
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Files' }).tap()
  const panel = page.getByLabel('Right panel', { exact: true })
  await panel.getByRole('treeitem', { name: 'README.md' }).tap()
  await panel.getByRole('button', { name: 'Find', exact: true }).tap()
  const bar = panel.getByRole('search')
  await bar.getByRole('textbox').fill('lantern')
  await expect(bar).toContainText('1/3')
  await expect(bar).toBeInViewport({ ratio: 1 })
  const back = bar.getByRole('button', { name: 'Previous match' })
  await back.tap()
  await expect(panel.getByText('Lantern 50')).toBeInViewport()
  await back.tap()
  const found = panel.getByText('Lantern 30')
  await expect(found).toBeInViewport()
  // Being in the viewport isn't enough, as the bar could lie over the match. It has to begin more
  // than 40 pixels below the top of the bar.
  expect((await found.boundingBox())!.y).toBeGreaterThan((await bar.boundingBox())!.y + 40)
  // Panel, file and search make three. Back takes the search only, and the match that was found
  // remains in view.
  await page.waitForFunction(() => history.state?.layers === 3)
  await page.evaluate(() => history.back())
  await expect(bar).toBeHidden()
  await expect(found).toBeVisible()

  // A look at the files leaves the text where it is read.
  const place = await found.boundingBox()
  await panel.getByRole('button', { name: 'Show the file tree' }).tap()
  await panel.getByRole('treeitem', { name: 'README.md' }).tap()
  // The trial waits until the tree has gone from over the text and the text is still, so the box
  // compared next is a settled one.
  await found.tap({ trial: true })
  expect(await found.boundingBox()).toEqual(place)

  await panel.getByRole('button', { name: 'Switch to edit mode' }).tap()
  for (const name of ['Find', 'Go to line']) {
    const opener = panel.getByRole('button', { name, exact: true })
    await opener.tap()
    // Switching to edit mode adds no layer: each of the two bars makes the count 3, and Back
    // returns it to 2 with the file still being edited.
    await page.waitForFunction(() => history.state?.layers === 3)
    await page.evaluate(() => history.back())
    await page.waitForFunction(() => history.state?.layers === 2)
    await expect(opener).toBeVisible()
  }

  // Behind the settings it is none of theirs.
  await panel.getByRole('button', { name: 'Find', exact: true }).tap()
  // The search stays open behind the settings and has an entry from earlier. Back must go from
  // Appearance to the list of settings, and not be spent on the bar that nobody can see.
  await expect(bar).toBeVisible()
  const settings = await openSettings(page, 'Appearance')
  await expect(settings.getByRole('heading', { name: 'Appearance' })).toBeVisible()
  // Entries for Back are added a moment after what opens.
  await page.waitForTimeout(200)
  await page.evaluate(() => history.back())
  await expect(settings.getByRole('heading', { name: 'Appearance' })).toBeHidden()
  await expect(settings.getByPlaceholder('Search settings')).toBeVisible()
})

test('phones open the palette by a button', async ({ page }) => {
  await openWindow(page)
  // Counts the sheet also while it is hidden, so the 0 below means that it has left the page and
  // not merely that it is out of sight.
  const sessions = page.getByRole('dialog', { name: 'Sessions', includeHidden: true })
  await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
  await sessions.getByRole('button', { name: 'Command palette' }).tap()
  await expect(sessions).toHaveCount(0)
  await expect(page.getByRole('combobox', { name: 'Command palette' })).toBeFocused()
  await page.keyboard.type('readme')
  await page.getByRole('option', { name: /README\.md/ }).tap()
  await expect(page.getByLabel('Right panel', { exact: true }).getByRole('heading', { name: 'Harbor' })).toBeVisible()
})

test('swipes lead to the sessions, to what is done with one of them, to the last panel and back', async ({
  page,
  workspace: { agent },
}) => {
  needChromium(page, 'no other browser lets a test swipe')
  await agent.createSession({ title: 'Old' })
  await openWindow(page, await agent.createSession({ title: 'New' }))
  const sessions = page.getByRole('dialog', { name: 'Sessions' })
  const panel = page.getByLabel('Right panel', { exact: true })
  // What listens to the finger comes after the first picture.
  await expect(async () => {
    // So far that browsers would leave the page.
    await swipe(page, { x: 10, y: 300 }, { x: 300, y: 20 })
    await expect(sessions).toBeVisible({ timeout: 1000 })
  }).toPass()

  const old = sessions.locator('[data-session-row]', { hasText: 'Old' })
  const archive = sessions.getByRole('button', { name: 'Archive: Old', exact: true }).first()
  // Pushes the row to the right until the button for archiving shows. It is used twice: once to
  // see that a tap on the row only puts it back, and once to really archive.
  const pushAside = async () => {
    // Once the sheet rests.
    await old.tap({ trial: true })
    const { x, y } = (await old.boundingBox())!
    await swipe(page, { x: x + 40, y: y + 20 }, { x: 280 })
    await expect(archive).toBeInViewport()
  }
  await pushAside()
  // This tap closes the row and nothing more. The sheet would be gone if it had opened the
  // session.
  await old.getByText('Old').tap()
  await expect(archive).toBeHidden()
  await expect(sessions).toBeVisible()
  await pushAside()
  await archive.tap()
  await page.getByRole('dialog', { name: 'Archive this session?' }).getByRole('button', { name: 'Archive' }).tap()
  await expect(sessions).toBeVisible()
  await expect(old).toBeHidden()

  const project = sessions.getByRole('button', { name: 'harbor', exact: true })
  const editing = sessions.getByRole('button', { name: 'Edit project…' })
  const { x, y } = (await project.boundingBox())!
  await swipe(page, { x: x + 40, y: y + 20 }, { x: 150 })
  await expect(editing).toBeInViewport()
  // As with a session's row, the first tap only puts the project back in place. It still counts as
  // expanded, so the tap wasn't also taken for folding it up.
  await project.tap()
  await expect(editing).toBeHidden()
  await expect(project).toHaveAttribute('aria-expanded', 'true')

  await page.goBack()
  await expect(sessions).toBeHidden()

  // Back after typing: the button that had opened the sheet has the focus, and no ring around it.
  const opener = page.getByRole('button', { name: 'Sessions sidebar' })
  await opener.tap()
  await sessions.getByRole('button', { name: 'Search' }).tap()
  await page.keyboard.type('New')
  await expect(sessions.getByText('1 match')).toBeVisible()
  await page.waitForFunction(() => history.state?.layers === 2)
  await page.goBack()
  await expect(sessions.getByText('1 match')).toBeHidden()
  await page.goBack()
  await expect(sessions).toBeHidden()
  // Two steps back, search and then sheet, return the focus to where it came from. A ring is what
  // browsers tend to draw after keys were used, as they were for the search, so its absence is
  // checked as well.
  await expect(opener).toBeFocused()
  await expect(opener).toHaveCSS('outline-style', 'none')

  // From the right edge to the left brings the last panel, and from the left edge to the right
  // takes it away. With nothing left to close, the same movement opens the sessions further down.
  await swipe(page, { x: 385, y: 300 }, { x: -150 })
  await expect(panel).toBeVisible()
  await swipe(page, { x: 10, y: 600 }, { x: 150 })
  await expect(panel).toBeHidden()

  // What a button has closed leaves its entry in the browser's history.
  const panels = page.getByRole('navigation', { name: 'Panels' })
  await panels.getByRole('button', { name: 'Files' }).tap()
  // The entry has to exist before the chat's button closes the panel, or there would be none left
  // over for the swipe to run into.
  await page.waitForFunction(() => history.state?.layers === 1)
  await panels.getByRole('button', { name: 'Chat', exact: true }).tap()
  await expect(panel).toBeHidden()
  await swipe(page, { x: 10, y: 600 }, { x: 150 })
  await expect(sessions).toBeVisible()

  const searchOfSettings = page.getByPlaceholder('Search settings')
  await sessions.getByRole('button', { name: 'Settings' }).tap()
  await page.getByRole('button', { name: 'Appearance' }).tap()
  await expect(searchOfSettings).toBeHidden()
  await swipe(page, { x: 10, y: 600 }, { x: 150 })
  await expect(searchOfSettings).toBeVisible()
})

test('fingers find everything large enough, and eyes the names of panels and branches', async ({
  page,
  context,
  workspace: { agent, project },
}) => {
  // Makes the file differ from what is committed, so that the panels for git and for changes have
  // something to show and to be measured.
  await writeFile(join(project, 'README.md'), '# Port\n')
  await git(project, 'branch', 'renovate/every-package-of-the-harbor-office-and-its-boats-7.0.1')
  const session = await agent.createSession({ title: 'Tidy up' })
  await agent.prompt(session, 'read README.md')
  await agent.idle(session)
  await openWindow(page, session)
  await chatOf(page).ready()
  // It takes the room between the answer and the composer.
  await page.getByRole('button', { name: /^Use the suggestion/ }).waitFor()
  // Unfolded first, since buttons inside a closed part aren't on the screen and would escape the
  // measuring.
  await page.getByRole('button', { name: /^Activity/ }).tap()
  await page.getByRole('button', { name: /^Show output of/ }).waitFor()
  await expectRoomForFingers(page, 'chat')
  const { card, drop } = chatOf(page)
  await drop(['harbor.png'])
  await card.getByRole('img', { name: 'harbor.png' }).tap({ trial: true })
  await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
  await page.getByRole('dialog', { name: 'Sessions' }).getByText('Tidy up').waitFor()
  await expectRoomForFingers(page, 'sessions')
  await page.keyboard.press('Escape')
  const panels = page.getByRole('navigation', { name: 'Panels' })
  const panel = page.getByLabel('Right panel', { exact: true })
  // The keys are the names of the buttons in the bar, and each value is something that shows only
  // once that panel has its content. Measured earlier, a panel that is still loading would pass
  // with hardly a button in it.
  const contents = {
    Git: panel.getByText('README.md'),
    Changes: panel.getByText('Port'),
    Files: panel.getByRole('treeitem').first(),
    Notes: panel.getByRole('textbox').first(),
  }
  for (const [name, content] of Object.entries(contents)) {
    await panels.getByRole('button', { name }).tap()
    await content.waitFor()
    await expectRoomForFingers(page, name)
  }
  await expectNoBarriers(panels)

  // Those of branches often differ at their ends only.
  await panels.getByRole('button', { name: /^Git/ }).tap()
  await panel.getByRole('button', { name: /^Branch/ }).tap()
  // The pattern ends at the version, so it picks the piece of the option that holds the end of the
  // name. Nothing of that piece may be cut off, however the long part before it is shortened.
  const branch = page.getByRole('option', { name: /^renovate/ }).getByText(/7.0.1$/)
  await expect.poll(() => branch.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)
  await page.keyboard.press('Escape')

  // A second page in the same context, so it shares storage and touch with the first but has a
  // size of its own.
  const tablet = await context.newPage()
  await tablet.setViewportSize({ width: 820, height: 1180 })
  await openWindow(tablet, session)
  await chatOf(tablet).ready()
  await tablet.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Files', exact: true }).tap()
  await tablet.getByLabel('Right panel', { exact: true }).getByRole('treeitem').first().waitFor()
  await expectRoomForFingers(tablet, 'chat beside a panel on a tablet')

  // The name of a session that has subagents opens it, down to its edge.
  const pier = await agent.createSession({ title: 'Pier' })
  await agent.show(pier, 'subagents')
  await agent.idle(pier)
  await openWindow(page, session)
  // Both names are accepted because the same locator is used before and after the change of
  // session.
  const title = page.getByRole('banner').getByRole('button', { name: /^(Tidy up|Pier)$/ })
  await title.tap()
  await page.getByRole('button', { name: 'Show subagent sessions' }).tap()
  await page.getByRole('menuitem', { name: 'Find the tests' }).waitFor()
  const name = page.getByRole('menuitem', { name: 'Pier' }).getByText('Pier')
  // Two pixels above the lower edge and four from the left, where a target that covers the letters
  // only would be missed.
  await name.tap({ position: { x: 4, y: (await name.boundingBox())!.height - 2 } })
  await expect(title).toHaveText('Pier')
})

test('on a tablet a tap on the project whose providers are shown does not close the settings', async ({
  page,
  workspace: { home, project, saveSettings },
}) => {
  // The ids come from the same function that the application's code offers for paths, and not from
  // the test. Settings are saved before the window opens, so the page starts with both projects
  // and the first of them active.
  const projects = [project, await createRepository(join(home, 'dock'))].map((path) => ({ id: projectIdForPath(path), path }))
  await saveSettings({ projects, activeProjectId: projects[0]!.id })
  await page.setViewportSize({ width: 820, height: 1180 })
  await openWindow(page)
  const choice = (await openSettings(page, 'Providers')).getByRole('combobox', { name: 'Project' })
  const { width } = (await choice.boundingBox())!
  // In the corner that lies next to the button for that.
  await choice.tap({ position: { x: width - 8, y: 8 } })
  await expect(page.getByRole('option', { name: 'dock' })).toBeVisible()
})

test('on a tablet the model and, beside a panel, a tab tell their names, and a finger finds the marks of prompts from beside them', async ({
  page,
  workspace: { agent },
}) => {
  await page.setViewportSize({ width: 820, height: 1180 })
  const session = await agent.createSession({ title: 'Paint the ships' })
  for (const prompt of ['Which colour?', 'And the masts?']) {
    await agent.prompt(session, prompt)
    await agent.idle(session)
  }
  await openWindow(page, session)
  // The number of pixels of the text that don't fit. 0 means that the whole name can be read.
  const cutOff = (text: Locator) => text.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)
  // Beside the sessions there is no room for every word below the message.
  const model = chatOf(page)
    .card.getByRole('button', { name: /^Model:/ })
    .getByText('Instant')
    .locator('..')
  // The button for thinking takes room in the same composer. Measured before it has come, the
  // model's name might still fit by chance.
  await chatOf(page)
    .card.getByRole('button', { name: /^Thinking:/ })
    .waitFor()
  await expect.poll(() => cutOff(model)).toBe(0)
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Files', exact: true }).tap()
  const title = page.getByRole('tab', { name: 'Paint the ships' }).getByText('Paint the ships')
  await expect.poll(() => cutOff(title)).toBe(0)
  // Large text leaves no room for both the branch and the buttons beside it.
  await page.evaluate(() => (document.documentElement.style.fontSize = '125%'))
  // At this size of text the row with the branch is at its tightest. The size is reset afterwards,
  // so the places of the marks below are taken at the usual one.
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: /^Git/ }).tap()
  const branch = page.getByRole('button', { name: /^Branch/ }).getByText('main')
  await expect.poll(() => cutOff(branch)).toBe(0)
  await page.evaluate(() => (document.documentElement.style.fontSize = ''))

  const marks = page.getByRole('listbox', { name: 'Prompts of this conversation' })
  const chosen = marks.getByRole('option', { selected: true })
  const { x, y } = (await marks.boundingBox())!
  // Ten pixels to the left of the marks still has to choose one of them, as they are narrow for a
  // finger. The second touch, 200 to the left and 100 above, is far enough away to be none of
  // theirs and gives the choice up.
  await page.touchscreen.tap(x - 10, y + 5)
  await expect(chosen).toHaveCount(1)
  await page.touchscreen.tap(x - 200, y - 100)
  await expect(chosen).toHaveCount(0)
})

test('a long text goes where it was pasted, also when the message has grown before the answer', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ model: 'instant' })
  const chat = await openChat(page, session)
  const log = Array.from({ length: 60 }, (_, line) => `line ${line} of a log`).join('\n')
  await chat.field.tap()
  await page.keyboard.type('Look at this: ')
  await chat.paste({ text: log })
  // The offer to attach the text shows that it was taken for a long one. It isn't pressed, so the
  // log stays in the message, and typing goes on right behind it.
  await expect(page.getByRole('button', { name: 'Attach as file' })).toBeVisible()
  await page.keyboard.type(' What is it?')
  await chat.card.getByRole('button', { name: 'Send', exact: true }).tap()
  // A single prompt with the words before, the log and the words after in this order. A log that
  // arrived late would stand behind the question or be missing.
  await expect.poll(() => readPromptTexts(agent, session)).toEqual([`Look at this: ${log} What is it?`])
})

test.describe('on a laptop with a touch screen', () => {
  // Overrides two of the three values from the top; `hasTouch` still holds, so the screen can be
  // swiped though the page isn't laid out as for a phone.
  test.use({ viewport: { width: 1200, height: 800 }, isMobile: false })

  test('a swipe closes the panel, and does not leave the session, also after a page that had an entry for Back', async ({
    page,
    workspace: { agent },
  }) => {
    needChromium(page, 'no other browser lets a test swipe')
    await page.addInitScript(() => {
      // Kept and bound before it is replaced, as `matchMedia` needs its window. Only the question
      // for a coarse pointer gets another answer: "not all" matches nothing, so the main pointer
      // counts as a mouse. Other queries pass unchanged.
      const ask = matchMedia.bind(window)
      window.matchMedia = (query) => ask(query === '(pointer: coarse)' ? 'not all' : query)
    })
    // Puts another session into the history before the one that is tested. A swipe that the
    // browser took for its own Back would have somewhere to go, and the address at the end would
    // show it.
    await openWindow(page, await agent.createSession({ title: 'Before' }))
    const session = await agent.createSession({ title: 'Now' })
    await openWindow(page, session)
    await page.getByRole('button', { name: 'Usage', exact: true }).click()
    await page.waitForFunction(() => history.state?.layers === 1)
    // Escape closes Usage without going back, so its entry may still be there when the panel
    // opens. The wait before it makes sure that the entry was added at all.
    await page.keyboard.press('Escape')
    await togglePanel(page, 'Files')
    const panel = page.getByLabel('Right panel', { exact: true })
    await expect(panel).toBeVisible()
    // Repeated because the page may not listen for the finger yet at the first try. A swipe that
    // closes the panel ends the loop, and the address after it must still be that of the second
    // session.
    await expect(async () => {
      await swipe(page, { x: 10, y: 600 }, { x: 250 })
      await expect(panel).toBeHidden({ timeout: 1000 })
    }).toPass()
    await expect(page).toHaveURL(`/?session=${session}`)
  })
})
