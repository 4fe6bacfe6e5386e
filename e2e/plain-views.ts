import { expect, type Page } from '@playwright/test'

/** Opens the window with plain views in its panels and as its source board (src/entries/hosts/plain-views.tsx). */
export async function openPlainWindow(page: Page, sessionId?: string): Promise<void> {
  await page.addInitScript(() => Reflect.set(window, '__MORVALEN_STAND_INS__', true))
  await page.goto(`/?views=plain${sessionId ? `&session=${sessionId}` : ''}`)
  await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
  await expect(page.getByRole('navigation', { name: 'Panels' })).toBeVisible()
}
