/*
 * Walks one user through a whole journey, from an empty start over a first project, an edit,
 * permission questions, a reload and a search to an archived session. The same steps run once for
 * each way of working, which sets the input device, window width, colours and language. The steps
 * build on each other within one page: the message queued in one is delivered two steps later, and
 * the session asked for early on is the one found, renamed and archived at the end.
 */
import type { Locator } from '@playwright/test'
import { chatOf, shownSession } from './composer'
import { reachAndPress, stepsOf } from './journey'
import { expect, openWindow, test } from './workspace'

// The first half hour of somebody who has just started Morvalen.

const ways = [
  { name: 'by mouse', hand: 'mouse', width: 1440, colorScheme: 'light', locale: 'en' },
  { name: 'by keyboard alone', hand: 'keyboard', width: 1024, colorScheme: 'dark', locale: 'en' },
  { name: 'from right to left', hand: 'mouse', width: 800, colorScheme: 'light', locale: 'ar' },
] as const

// Tests are registered while the file loads, so each entry becomes a describe block with its own
// name and its own browser settings.
for (const { name, hand, width, colorScheme, locale } of ways) {
  test.describe(name, () => {
    test.use({ viewport: { width, height: 900 }, colorScheme })

    test('from the first project to an archived session', async ({ page, workspace }, { outputDir }) => {
      test.slow()
      const { keyboard } = page
      const chat = chatOf(page)
      // With a mouse the key is ignored. With the keyboard it is the key that walks the focus
      // towards the control, so callers pass "Tab" for something further on and keep "Shift+Tab"
      // for something before the focus.
      const use = (control: Locator, key = 'Shift+Tab') => (hand === 'mouse' ? control.click() : reachAndPress(page, control, key))
      const row = (title: string) => page.locator('[data-session-row-main]').filter({ hasText: title })
      const step = stepsOf(page, outputDir)
      await workspace.saveSettings({ projects: [], defaultModel: 'demonstration/instant' })
      // An init script runs again on every load, so the language also survives the reload in step
      // 5. It has to be added before the first window opens.
      await page.addInitScript((chosen) => localStorage.setItem('morvalen.i18n.v1', JSON.stringify({ locale: chosen })), locale)
      // The direction is what counts here: its texts stay away, and the English ones, by which everything is found, show in their place.
      const withoutTexts = { contentType: 'text/javascript', body: 'export const dict = {}' }
      await page.route(/\/assets\/ar\.[\w-]+\.js$/, (route) => route.fulfill(withoutTexts))

      await step('1 start', async () => {
        await openWindow(page)
        await chat.ready()
      })

      await step('2 add a project', async () => {
        await use(page.getByRole('main').getByRole('button', { name: 'Add a project' }), 'Tab')
        await expect(page.getByRole('row', { name: 'harbor' })).toBeVisible()
        await keyboard.type('harbor')
        await keyboard.press('Enter')
        await expect(page.getByRole('heading', { name: /harbor/ })).toBeVisible()
        await expect(chat.field).toBeFocused()
      })

      await step('3 ask for a change', async () => {
        await chat.ready()
        await keyboard.type('/show edit ')
        await keyboard.press('Enter')
        // The edit is looked for only after the agent has finished, because the rows under
        // "Activity" may still change while it works.
        await workspace.agent.idle(await shownSession(page))
        await use(page.getByRole('button', { name: /Activity/ }))
        await use(page.getByRole('button', { name: /Edit.*scale\.mjs/ }).first(), 'Tab')
        await expect(page.getByRole('insertion').first()).toContainText('round(amount * factor)')
      })

      await step('4 be asked', async () => {
        // Step 3 left the focus on the row of the edit. The shortcut brings it back to the field,
        // where the next words are typed without a click.
        await keyboard.press('ControlOrMeta+i')
        await keyboard.type('/show permission ')
        await keyboard.press('Enter')
        await expect(page.getByRole('dialog')).toContainText('node --version')
      })

      await step('5 follow up meanwhile, and come back after a reload', async () => {
        await keyboard.type('And the lighthouse?')
        await keyboard.press('Enter')
        // The reload waits until the queued message can be edited. Both the queue and the open
        // question must then come back by themselves.
        await expect(chat.queue.getByRole('button', { name: 'Edit' })).toBeEnabled()
        await page.reload()
        await expect(chat.queue).toContainText('And the lighthouse?')
        await expect(page.getByRole('dialog')).toContainText('node --version')
      })

      await step('6 answer', async () => {
        // The questions come one after the other: "node --version" is allowed once, then "git
        // status" for good. Each row carries the button for the mouse and the shortcut for the
        // keyboard.
        for (const [asked, answer, key] of [
          ['node --version', /Allow once/, 'Alt+Enter'],
          ['git status', /Always/, 'Alt+Shift+Enter'],
        ] as const) {
          const button = page.getByRole('dialog').filter({ hasText: asked }).getByRole('button', { name: answer })
          // A shortcut goes to whatever question is open, unlike a click on a found button.
          // Waiting for the button of this very question keeps the key from answering the one
          // before.
          await expect(button).toBeEnabled()
          await (hand === 'mouse' ? button.click() : keyboard.press(key))
        }
        await expect(page.getByRole('dialog')).not.toContainText('git status')
        // A third question follows, and it is denied in all ways by shortcut. The words "refused"
        // that step 7 searches for come from this answer. The queued message goes out after it.
        await expect(page.getByRole('button', { name: /Deny/ })).toBeEnabled()
        await keyboard.press('Alt+Backspace')
        await expect(chat.prompts.last()).toContainText('And the lighthouse?')
      })

      await step('7 find it again, rename it, search in it', async () => {
        await keyboard.press('ControlOrMeta+n')
        // The empty new session has to be in sight first. Otherwise the later check for the
        // lighthouse message could pass on the old view, without the search having opened
        // anything.
        await expect(chat.prompts).toHaveCount(0)
        await keyboard.press('ControlOrMeta+p')
        await page.getByRole('dialog').getByRole('combobox').fill('show edit')
        await expect(page.getByRole('option', { selected: true })).toContainText(/show edit/i)
        await keyboard.press('Enter')
        await expect(chat.prompts.last()).toContainText('And the lighthouse?')
        await expect(page.getByRole('dialog')).toBeHidden()
        await expect(chat.field).toBeFocused()
        await keyboard.press('ControlOrMeta+k')
        await keyboard.press('r')
        await expect(page.locator('input:focus')).toHaveValue(/show edit/i)
        await keyboard.type('First steps')
        await keyboard.press('Enter')
        await expect(row('First steps')).toBeVisible()
        await keyboard.press('ControlOrMeta+f')
        await page.getByRole('textbox', { name: 'Search this session' }).fill('folder above')
        await expect(page.getByRole('search').getByRole('status')).toHaveText('1/1')
        await expect(page.getByText('The folder above this one: refused')).toBeInViewport()
      })

      await step('8 archive it', async () => {
        await keyboard.press('Escape')
        await keyboard.press('ControlOrMeta+k')
        await keyboard.press('Backspace')
        // The button is accepted under its English or its Arabic name, as this label may show in
        // either language in the run from right to left.
        await use(page.getByRole('dialog').getByRole('button', { name: /^(Archive|أرشفة)$/ }), 'Tab')
        await expect(row('First steps')).toBeHidden()
        await expect(page.getByRole('heading', { name: /What shall we work on/ })).toBeVisible()
      })
    })
  })
}
