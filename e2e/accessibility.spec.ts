/*
 * Drives the real window in a browser and asserts on what a person who depends on the keyboard,
 * large letters or touch would meet. The sessions, permissions and forms it needs are mostly made
 * through the agent of the workspace, after which the page is waited for and then judged. The
 * judging is done by an axe scan in both schemes, by following the focus from key to key, or by
 * measuring boxes and hit points in the page. Within a test the steps share one page, so each
 * relies on the state the one before it left behind.
 */
import type { Locator, Page } from '@playwright/test'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { findBarriersInBothSchemes } from './barriers'
import { chatOf } from './composer'
import { composerOf, recordReplies } from './requests'
import { expect, openWindow, test } from './workspace'

// That the window can be used by everybody: what tools for that find on its screens, and its main journeys without a pointer.

const dialog = (page: Page, name: string) => page.getByRole('dialog', { name })

/**
 * Blanks separate presses that follow one another: 'Control+k h' is Control+k, let go, then h
 * alone. The blank key itself therefore has to be written as Space.
 */
async function press(page: Page, keys: string): Promise<void> {
  for (const chord of keys.split(' ')) await page.keyboard.press(chord)
}

// Walks one page through the screens in turn. Findings are collected softly, so a barrier on one
// screen does not keep the later ones from being scanned, while a screen that fails to open ends
// the test.
test('no screen has a barrier', async ({ page, workspace }) => {
  test.slow()
  const { agent } = workspace
  const session = await agent.createSession({ title: 'Tables and lists' })
  await agent.show(session, 'markdown')
  await agent.idle(session)
  // Gives the archive a session to list, so that it is not scanned empty further down.
  const data = { directory: workspace.project, ids: [await agent.createSession({ title: 'Put away' })], archivedAt: Date.now() }
  await page.request.post('/api/morvalen/sessions/archive', { data })
  await page.emulateMedia({ reducedMotion: 'reduce' })
  const examine = (screen: string) =>
    test.step(screen, async () => {
      // The inner callback runs one frame after the outer one, so what was pending when the step
      // began has been drawn before axe looks at it.
      await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
      // Menus and lists lie above the page's regions.
      expect.soft(await findBarriersInBothSchemes(page, (axe) => axe.disableRules('region')), screen).toEqual([])
    })

  await openWindow(page)
  await chatOf(page).ready()
  await examine('a new session')
  await openWindow(page, session)
  await expect(page.getByRole('article').last()).toBeVisible()
  await examine('a session')

  const row = page.locator('[data-session-row-main]').filter({ hasText: 'Tables and lists' })
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  // Each entry holds a name for the report, a way to open the screen and what proves it open. The
  // openers are functions because they may run only when their turn comes, with the screen before
  // them closed.
  const openings: [string, () => Promise<unknown>, Locator][] = [
    ['the command palette', () => press(page, 'Control+p'), dialog(page, 'Command palette')],
    ['the help', () => press(page, 'Control+k h'), dialog(page, 'Keyboard shortcuts')],
    ['the timeline', () => press(page, 'Control+k t'), dialog(page, 'Timeline')],
    ['the models', () => press(page, 'Control+Shift+m'), page.getByRole('listbox', { name: 'Models' })],
    ['the agents', () => button(/^Agent: /).click(), page.getByRole('menu')],
    ['the menu of a session', () => row.click({ button: 'right' }), page.getByRole('menu')],
  ]
  for (const [name, open, screen] of openings) {
    await open()
    // A locator may match several elements, and a strict visibility check would fail on that,
    // hence the first. The count after Escape takes all of them, so the next opener does not start
    // with an old layer still on the page.
    await expect(screen.first()).toBeVisible()
    await examine(name)
    await page.keyboard.press('Escape')
    await expect(screen).toHaveCount(0)
  }
  await press(page, 'Control+p')
  await page.keyboard.type('Add a project')
  await page.keyboard.press('Enter')
  await expect(dialog(page, 'Add a project').getByRole('row').first()).toBeVisible()
  await examine('adding a project')
  await page.keyboard.press('Escape')
  await button('Archived sessions').click()
  await expect(page.getByRole('region', { name: 'Archive' })).toBeVisible()
  await examine('the archive')

  // The request belongs to a session that is not open, so it shows up as a notice first. Opening
  // that session afterwards shows the same request with its buttons, which gives two screens from
  // one request.
  const asking = await agent.createSession({ title: 'Asking' })
  await agent.client.permission.create({ sessionID: asking, id: 'per_a', action: 'shell', resources: ['npm test'], save: ['npm *'] })
  await expect(page.getByRole('region', { name: /Notices/ }).getByText('Asking')).toBeVisible()
  await examine('a notice')
  await openWindow(page, asking)
  await expect(button('Allow once')).toBeEnabled()
  await examine('a permission')
  await press(page, 'Alt+Enter')
  await agent.show(asking, 'form')
  await expect(dialog(page, 'A form with every kind of field')).toBeVisible()
  await examine('a question')
})

// 320 by 256 is what remains of a window of 1280 by 1024 at 400 percent: 1280 / 4 and 1024 / 4.
// Undefined keeps the viewport of the configuration.
for (const [name, viewport] of [
  ['a wide window', undefined],
  ['a page enlarged four times', { width: 320, height: 256 }],
] as const) {
  test(`the main journeys need no pointer, in ${name}`, async ({ page, workspace }) => {
    test.slow()
    if (viewport) await page.setViewportSize(viewport)
    const { agent } = workspace
    const far = await agent.createSession({ title: 'Retry failed uploads' })
    const replies = recordReplies(page)
    await openWindow(page)
    await chatOf(page).ready()
    /** The focus is in sight, and nothing covers it. */
    const expectFocusInSight = () =>
      expect
        .poll(() =>
          page.evaluate(() => {
            // Takes the middle of the visible part, not of the whole element. In a window 320
            // wide, an element from -40 to 200 is probed at (0 + 200) / 2 = 100. One wholly below
            // a height of 256, from 300 to 340, gives (300 + 256) / 2 = 278, which is outside, so
            // nothing is hit and the check fails.
            const { left, right, top, bottom } = document.activeElement!.getBoundingClientRect()
            const middle = {
              x: (Math.max(left, 0) + Math.min(right, innerWidth)) / 2,
              y: (Math.max(top, 0) + Math.min(bottom, innerHeight)) / 2,
            }
            const shown = document.elementFromPoint(middle.x, middle.y)
            // The hit may be a part of the focused element, such as an icon in a button, or
            // something that surrounds it. Anything else there counts as a cover.
            return shown !== null && (document.activeElement!.contains(shown) || shown.contains(document.activeElement))
          }),
        )
        .toBe(true)

    /** From the message field, by Shift and Tab. Without Escape before them they would change the agent. */
    const goBackInto = async (place: Locator) => {
      await composerOf(page).press('Escape')
      // The number of stops in between is not fixed, so each attempt presses once and looks again,
      // without a pause. An element contains itself, so this works for a single button as well as
      // for a group.
      await expect(async () => {
        await page.keyboard.press('Shift+Tab')
        expect(await place.evaluate((element) => element.contains(document.activeElement))).toBe(true)
      }).toPass({ intervals: [0], timeout: 15_000 })
    }

    await test.step('the first prompt', async () => {
      // Nothing is clicked or focused first: the letters arrive only if the message field has the
      // focus by itself.
      await page.keyboard.type('Read the notes')
      await page.keyboard.press('Enter')
      await expect(page).toHaveURL(/session=/)
    })
    const started = new URL(page.url()).searchParams.get('session')!
    await agent.idle(started)

    await test.step('a permission', async () => {
      await agent.client.permission.create({ sessionID: started, id: 'per_a', action: 'shell', resources: ['npm test'] })
      const allow = page.getByRole('button', { name: 'Allow once' })
      // Being attached is enough here, since being in sight is checked once the focus has got
      // there.
      await expect(allow).toBeAttached()
      await goBackInto(allow)
      await expectFocusInSight()
      // Enter on a button that is still disabled would do nothing, and no reply would ever be
      // counted.
      await expect(allow).toBeEnabled()
      await page.keyboard.press('Enter')
      await expect.poll(() => replies.length).toBe(1)
      await expect(composerOf(page)).toBeFocused()
    })
    await test.step('a question', async () => {
      await agent.client.session.form.create({
        sessionID: started,
        title: 'Which flour?',
        fields: [
          {
            key: 'flour',
            type: 'string',
            required: true,
            options: [
              { value: 'rye', label: 'Rye' },
              { value: 'wheat', label: 'Wheat' },
            ],
          },
        ],
      })
      const dock = dialog(page, 'Which flour?')
      await expect(dock).toBeVisible()
      await goBackInto(dock.getByRole('group', { name: 'flour', exact: true }))
      await expectFocusInSight()
      await page.keyboard.press('Space')
      // A request takes no answer before it could be read.
      await expect(async () => {
        // The inner wait is much shorter than the 15 seconds of the loop, so that an attempt made
        // too early leaves time for others.
        await page.keyboard.press('ControlOrMeta+Enter')
        await expect(dock).toBeHidden({ timeout: 1_000 })
      }).toPass({ timeout: 15_000 })
    })

    await test.step('a menu, its hint and a notice let go of the keys', async () => {
      const choice = page.getByRole('button', { name: /^Agent: / })
      // The pointer serves only to bring up the hint. It stays on the button, so after Escape the
      // hint has to be gone although the pointer still rests there.
      await choice.hover()
      await choice.press('Enter')
      await expect(page.getByRole('menu')).toBeVisible()
      await page.keyboard.press('Escape')
      await expect(page.getByRole('menu')).toBeHidden()
      await expect(page.locator('[data-slot="tooltip-content"]')).toHaveCount(0)

      await agent.client.permission.create({ sessionID: far, id: 'per_far', action: 'shell', resources: ['npm test'] })
      const notices = page.getByRole('region', { name: /Notices/ })
      await expect(notices.getByText('Retry failed uploads')).toBeVisible()
      // Sets the place to which Escape has to return the focus after the notice.
      await composerOf(page).focus()
      await press(page, 'Alt+t Tab')
      await expect(notices.getByRole('button', { name: 'Open session' })).toBeFocused()
      await press(page, 'Tab Escape')
      await expect(composerOf(page)).toBeFocused()
    })

    await test.step('a session is found', async () => {
      await press(page, 'Control+p')
      await expect(page.getByRole('combobox')).toBeFocused()
      await page.keyboard.type('retry')
      const option = page.getByRole('option', { name: /Retry failed uploads/ })
      // The focus stays in the combobox, and the chosen option is known only by the id it points
      // to. Enter before the two agree could open another entry.
      await expect(async () => {
        // Each letter may draw the list anew.
        const id = await option.getAttribute('id', { timeout: 1_000 })
        await expect(page.getByRole('combobox')).toHaveAttribute('aria-activedescendant', id!, { timeout: 1_000 })
      }).toPass()
      await page.keyboard.press('Enter')
      await expect(page).toHaveURL(new RegExp(far))
      // Without a word, Enter leads back to the session that was left.
      await press(page, 'Control+p')
      await expect(page.getByRole('option').first()).toBeVisible()
      await page.keyboard.press('Enter')
      await expect(page).toHaveURL(new RegExp(started))
    })

    await test.step('a long answer is read', async () => {
      await agent.show(started, 'markdown')
      await agent.idle(started)
      const scroller = page.locator('.mv-transcript')
      await expect(scroller).toBeVisible()
      await goBackInto(scroller)
      const readTop = () => scroller.evaluate((element) => element.scrollTop)
      // The position must be above 0 for PageUp to lower it, so the answer has to be longer than
      // the window.
      const before = await readTop()
      await page.keyboard.press('PageUp')
      await expect.poll(readTop).toBeLessThan(before)
    })
  })
}

/** As somebody does who chose larger letters in the browser, and with the long words of German. */
async function openWithLargeLetters(page: Page, session: string): Promise<void> {
  // An init script runs before the page's own scripts, so the language is already stored when they
  // start. The style goes the other way round: it is added to the loaded document and would be
  // lost with a navigation.
  await page.addInitScript(() => localStorage.setItem('morvalen.i18n.v1', '{"locale":"de"}'))
  await openWindow(page, session)
  await page.addStyleTag({ content: 'html { font-size: 22px !important }' })
}

test('with large letters no button of the composer lies on another, beside a panel', async ({ page, workspace: { agent } }) => {
  await page.setViewportSize({ width: 1024, height: 800 })
  await openWithLargeLetters(page, await agent.createSession())
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Dateien' }).click()
  await expect(page.getByRole('treeitem', { name: 'README.md' })).toBeVisible()
  const buttons = page.locator('[data-chat-input-footer] button:enabled')
  await expect(buttons.filter({ hasText: 'Build' })).toBeVisible()
  const findCovered = () =>
    buttons.evaluateAll((all) =>
      all
        .filter((button) => {
          // Probes the centre of each button: left 100 and width 40 give 120. Buttons without
          // width are passed over, while one whose centre lies outside the window hits nothing and
          // is reported too.
          const { left, top, width, height } = button.getBoundingClientRect()
          return width > 0 && !button.contains(document.elementFromPoint(left + width / 2, top + height / 2))
        })
        .map((button) => button.ariaLabel ?? button.textContent),
    )
  await expect.poll(findCovered).toEqual([])
})

test.describe('on a phone', () => {
  test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })

  test('with large letters the answers to a permission can be read', async ({ page, workspace: { agent } }) => {
    const session = await agent.createSession()
    await agent.client.permission.create({ sessionID: session, action: 'shell', resources: ['npm test'], save: ['npm *', 'node *'] })
    await openWithLargeLetters(page, session)
    const always = page.getByRole('button', { name: /immer erlauben/i })
    await expect(always).toBeVisible()
    // Two lines at most.
    await expect.poll(async () => (await always.boundingBox())!.height).toBeLessThan(70)
  })

  test('with large letters there is room for what is searched in a document', async ({ page, workspace: { agent } }) => {
    await openWithLargeLetters(page, await agent.createSession())
    await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Dateien' }).tap()
    await page.getByRole('treeitem', { name: 'README.md' }).tap()
    await page.getByRole('button', { name: 'Suchen' }).tap()
    const field = page.getByRole('search').getByRole('textbox')
    // The ratio of 1 asks for the whole field, not just an edge of it. The width then has to
    // exceed 200 of the 390 pixels.
    await expect(field).toBeInViewport({ ratio: 1 })
    expect((await field.boundingBox())!.width).toBeGreaterThan(200)
  })

  test('fingers hit what can be done with changes', async ({ page, workspace }) => {
    // Changes the file before the window opens, so that the panels have something to list.
    await writeFile(join(workspace.project, 'README.md'), '# Changed\n')
    await openWindow(page, await workspace.agent.createSession())
    const panel = page.getByLabel('Right panel', { exact: true })
    // The second value is a button that appears once the panel has its content; measuring before
    // that could pass on an empty panel.
    for (const [name, shown] of [
      [/^Git/, 'More for README.md'],
      [/^Files/, 'More for README.md'],
      [/^Changes/, 'Single changes of this file'],
    ] as const) {
      await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name }).tap()
      await expect(panel.getByRole('button', { name: shown })).toBeVisible()
      const small = await panel.locator('button, [role="button"]').evaluateAll((buttons) =>
        buttons
          .filter((button) => {
            // The smaller side counts, unless an ::after reaches further. A button of 24 by 24
            // with an ::after 40 high gets 40 and passes; without one, the height is no number,
            // becomes 0, and 24 is reported as below 35.
            const { width, height } = button.getBoundingClientRect()
            // Some may be pressed beside themselves.
            const reach = parseFloat(getComputedStyle(button, '::after').height) || 0
            return width > 0 && Math.max(Math.min(width, height), reach) < 35
          })
          .map((button) => button.ariaLabel ?? button.textContent),
      )
      expect(small).toEqual([])
    }
  })
})
