import type { Locator, Page } from '@playwright/test'

// Where the parts of the window are, and the usual ways to open them.

export const settingsOf = (page: Page) => page.getByRole('dialog', { name: 'Settings' })
export const panelOf = (page: Page) => page.getByLabel('Right panel', { exact: true })

/** Opens or closes a panel with its button in the rail: "Changes", "Git", "Files". */
export async function togglePanel(page: Page, name: string): Promise<void> {
  await page
    .getByRole('navigation', { name: 'Panels' })
    .getByRole('button', { name: new RegExp(`^${name}`) })
    .click()
}

/** The second half of a double click, once the first has shown what it leads to. */
export async function pressAgain(page: Page): Promise<void> {
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
}

/** Opens the settings at one of their pages. */
export async function openSettings(page: Page, name: string): Promise<Locator> {
  await page.keyboard.press('ControlOrMeta+,')
  const settings = settingsOf(page)
  await settings.getByRole('button', { name, exact: true }).click()
  return settings
}
