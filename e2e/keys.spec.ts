import type { Page } from '@playwright/test'
import { expect, test as gallery } from './gallery'
import { test as program } from './server'

// ---- the window, with plain views in its places (src/entries/hosts/plain-views.tsx)

const test = program.extend({
  page: async ({ page, context }, provide) => {
    await context.addInitScript(() => Reflect.set(window, '__MORVALEN_STAND_INS__', true))
    await page.goto('/?views=plain')
    await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
    await provide(page)
  },
})

const dialog = (page: Page, name: string) => page.getByRole('dialog', { name })
const sidebar = (page: Page) => page.getByText('Document the storage layer')
const panel = (page: Page) => page.getByRole('region', { name: 'Right panel' })
const colorScheme = (page: Page) => page.evaluate(() => document.documentElement.style.colorScheme)

async function press(page: Page, keys: string): Promise<void> {
  for (const chord of keys.split(' ')) await page.keyboard.press(chord)
}

/** By what the help calls a shortcut. Each is pressed twice. */
const shortcuts: Record<string, { keys: string; shown: string; check: (page: Page, isSecond: boolean) => Promise<void> }> = {
  'Open command palette': {
    keys: 'Control+p',
    shown: 'Ctrl+P',
    async check(page) {
      await expect(dialog(page, 'Command palette')).toBeVisible()
      await page.keyboard.press('Escape')
      await expect(dialog(page, 'Command palette')).toBeHidden()
    },
  },
  'Show keyboard shortcuts': {
    keys: 'Control+k h',
    shown: 'Ctrl+K H',
    check: (page, isSecond) => expect(dialog(page, 'Keyboard shortcuts')).toBeVisible({ visible: !isSecond }),
  },
  'Show or hide sidebar': {
    keys: 'Control+b',
    shown: 'Ctrl+B',
    check: (page, isSecond) => (isSecond ? expect(sidebar(page)).toBeInViewport() : expect(sidebar(page)).not.toBeInViewport()),
  },
  'Change between light and dark': {
    keys: 'Control+k c',
    shown: 'Ctrl+K C',
    // From the system's choice to light, then to dark.
    check: (page, isSecond) => expect.poll(() => colorScheme(page)).toBe(isSecond ? 'dark' : 'light'),
  },
  'Show or hide source board': {
    keys: 'Control+k b',
    shown: 'Ctrl+K B',
    check: (page, isSecond) => expect(page.getByRole('heading', { name: 'The board' })).toBeVisible({ visible: !isSecond }),
  },
  'Show or hide terminal': {
    keys: 'Control+j',
    shown: 'Ctrl+J',
    check: (page, isSecond) => expect(panel(page).getByRole('tab', { name: 'Terminal' })).toBeVisible({ visible: !isSecond }),
  },
  'Enlarge terminal': {
    keys: 'Control+Shift+j',
    shown: 'Ctrl+Shift+J',
    async check(page, isSecond) {
      await expect(panel(page).getByRole('tab', { name: 'Terminal' })).toBeVisible()
      await expect(panel(page).getByRole('button', { name: isSecond ? 'Expand panel' : 'Restore panel' })).toBeVisible()
      if (isSecond) await page.keyboard.press('Control+j')
    },
  },
  'Open a panel': {
    keys: 'Control+Alt+3',
    shown: 'Ctrl+Alt + 1...0',
    check: (page, isSecond) => expect(panel(page).getByRole('tab', { name: 'Notes' })).toBeVisible({ visible: !isSecond }),
  },
}

test('every shortcut that the help lists does something, and the help lists no other', async ({ page }) => {
  await press(page, 'Control+k h')
  const rows = dialog(page, 'Keyboard shortcuts').getByRole('listitem').filter({ has: page.locator('kbd') })
  const listed = (await rows.allInnerTexts()).map((text) => text.trim().split('\n'))
  expect(Object.fromEntries(listed)).toEqual(Object.fromEntries(Object.entries(shortcuts).map(([name, { shown }]) => [name, shown])))
  await page.keyboard.press('Escape')
  await expect(dialog(page, 'Keyboard shortcuts')).toBeHidden()

  for (const [name, { keys, check }] of Object.entries(shortcuts)) {
    await test.step(name, async () => {
      for (const isSecond of [false, true]) {
        await press(page, keys)
        await check(page, isSecond)
      }
    })
  }
})

test('while an input method composes, no shortcut runs', async ({ page }) => {
  const devtools = await page.context().newCDPSession(page)
  const keys = [
    { key: 'b', code: 'KeyB', modifiers: 2 },
    { key: 'j', code: 'KeyJ', modifiers: 2 },
    { key: '3', code: 'Digit3', modifiers: 3 },
  ]
  for (const key of keys) {
    await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, windowsVirtualKeyCode: 229 })
    await devtools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
  }
  await press(page, 'Control+p')
  await expect(dialog(page, 'Command palette')).toBeVisible()
  await expect(sidebar(page)).toBeInViewport()
  await expect(panel(page)).toBeHidden()
})

test('menus of a host do by name what the window does by keys', async ({ page, context }) => {
  const perform = (name: string) =>
    page.evaluate((detail) => window.dispatchEvent(new CustomEvent('morvalen:menu-action', { detail })), name)
  await perform('toString')
  await perform('theme-dark')
  await expect.poll(() => colorScheme(page)).toBe('dark')
  await perform('command-palette')
  await expect(dialog(page, 'Command palette')).toBeVisible()
  await page.keyboard.press('Escape')

  // The panel that was there last comes back.
  await page.keyboard.press('Control+Alt+3')
  for (const visible of [false, true]) {
    await perform('toggle-right-sidebar')
    await expect(panel(page).getByRole('tab', { name: 'Notes' })).toBeVisible({ visible })
  }
  await context.grantPermissions(['clipboard-read', 'clipboard-write'])
  await panel(page).getByLabel('Text').fill('half a thought')
  await panel(page).getByLabel('Text').selectText()
  await perform('copy')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('half a thought')
})

// ---- around a chat: as long as there is none, on a page of the gallery

const message = (page: Page) => page.getByRole('textbox', { name: 'Message', exact: true })
const pinned = (page: Page) => page.getByRole('textbox', { name: 'Pinned message' })

gallery.describe('around a chat', () => {
  gallery.beforeEach(({ openGallery }) => openGallery({ page: 'keys' }))

  gallery('whoever starts to type or paste writes to the chat touched last', async ({ page, context }) => {
    await page.keyboard.type('Hello there')
    await expect(message(page)).toHaveText('Hello there')

    await page.getByText('A chat beside it').click()
    await page.keyboard.type('you')
    await expect(pinned(page)).toHaveText('you')

    await context.grantPermissions(['clipboard-read', 'clipboard-write'])
    await page.evaluate(() => navigator.clipboard.writeText(' two'))
    await page.getByRole('heading', { level: 1 }).click()
    await page.keyboard.press('Control+v')
    await expect(pinned(page)).toHaveText('you two')

    // Keys with a meaning of their own keep it.
    await page.getByRole('button', { name: 'Select' }).focus()
    await page.keyboard.press('Space')
    await expect(page.getByText('Selected')).toBeVisible()
    await expect(pinned(page)).toHaveText('you two')
  })

  gallery('Escape stops a run only when it is pressed twice, soon and in that chat', async ({ page }) => {
    const stopped: string[] = []
    await page.route('**/interrupt', (route) => {
      stopped.push(/session\/(\w+)/.exec(route.request().url())?.[1] ?? '')
      return route.fulfill({ status: 204 })
    })
    await page.clock.install()
    const state = page.getByRole('status', { name: 'Stop' })

    await message(page).press('Escape')
    await expect(state).toHaveText('ses_main')
    await page.clock.runFor(3_100)
    await expect(state).toHaveText('not asked')
    await message(page).press('Escape')
    await pinned(page).press('Escape')
    await expect(state).toHaveText('ses_pinned')
    expect(stopped).toEqual([])

    await pinned(page).press('Escape')
    await expect(state).toHaveText('not asked')
    await message(page).press('Escape')
    await message(page).press('Escape')
    await expect.poll(() => stopped).toEqual(['ses_pinned', 'ses_main'])
  })

  gallery('agents, models and ways of thinking are chosen where the message is written', async ({ page }) => {
    const chosen = page.getByRole('status', { name: 'Chosen' })
    await message(page).focus()
    for (const [keys, choice] of [
      ['Tab', 'plan, large'],
      ['Shift+Tab', 'build, large'],
      ['Shift+Tab', 'review, large'],
      ['Control+Shift+t', 'review, large, low'],
      ['Control+Alt+]', 'review, small'],
      ['Control+Alt+[', 'review, large'],
    ]) {
      await page.keyboard.press(keys!)
      await expect(chosen, keys).toHaveText(choice!)
    }
    await page.getByRole('textbox', { name: 'Terminal' }).focus()
    await page.keyboard.press('Tab')
    await expect(page.getByRole('button', { name: 'Select' })).toBeFocused()
    await expect(chosen).toHaveText('review, large')
  })

  gallery('in a terminal all keys are its own', async ({ page }) => {
    const terminal = page.getByRole('textbox', { name: 'Terminal' })
    await terminal.press('Control+i')
    await terminal.press('Control+k')
    await terminal.press('h')
    await expect(terminal).toBeFocused()
    await expect(terminal).toHaveValue('h')
    await expect(page.getByRole('dialog')).toBeHidden()
  })

  gallery('selected text is taken with its keys or let go, and other shortcuts go on', async ({ page }) => {
    const select = page.getByRole('button', { name: 'Select' })
    for (const keys of ['Control+l', 'Escape']) {
      await select.click()
      await expect(page.getByText('Selected')).toBeVisible()
      await page.keyboard.press(keys)
      await expect(page.getByText('Nothing selected')).toBeVisible()
    }
    await select.click()
    await page.keyboard.type('x')
    await expect(message(page)).toHaveText('')
    await page.keyboard.press('Control+Shift+e')
    await expect(page.getByRole('status', { name: 'Field' })).toHaveText('large')
  })
})
