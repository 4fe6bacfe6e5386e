import { type Browser, expect, type Page } from '@playwright/test'
import { startServer, type RunningServer } from './server'
import { test as base } from './worker'

/** Blanks belong to it. */
export const password = 'a  password with blanks '

/** Playwright's own `test` with a server for this test alone that asks for a password, and that the network can reach. */
export const test = base.extend<{ variables: Record<string, string>; home: RunningServer }>({
  baseURL: ({ home }, provide) => provide(home.address),
  variables: [{}, { option: true }],
  home: async ({ serverHost, variables }, provide) => {
    const home = await startServer({ MORVALEN_UI_PASSWORD: password, HOST: '0.0.0.0', ...variables }, serverHost)
    await provide(home)
    await home.stop()
  },
})

export const passwordField = (page: Page) => page.getByRole('textbox', { name: 'Password' })

export async function signIn(page: Page): Promise<void> {
  await passwordField(page).fill(password)
  await passwordField(page).press('Enter')
  await expect(passwordField(page)).toHaveCount(0)
}

export async function openSettings(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('button', { name, exact: true }).click()
}

/** Confirms a question of the window. */
export async function answer(page: Page, question: string, action: string): Promise<void> {
  await page.getByRole('dialog', { name: question }).getByRole('button', { name: action }).click()
}

/** Another browser, such as that of a phone. */
export async function openElsewhere(browser: Browser, address: string): Promise<Page> {
  return (await browser.newContext({ baseURL: new URL(address).origin })).newPage()
}
