import { test, type BrowserContext, type CDPSession, type Locator, type Page } from '@playwright/test'

// The tests are made for Chromium, and most of them run in Firefox as well. What only Chromium lets a test do goes through here.

const isEngine = (context: BrowserContext, name: string) => context.browser()?.browserType().name() === name

export const isChromium = (context: BrowserContext): boolean => isEngine(context, 'chromium')

export const isFirefox = (context: BrowserContext): boolean => isEngine(context, 'firefox')

/** In another browser the test ends here as skipped. */
export function needChromium(page: Page, why: string): void {
  test.skip(!isChromium(page.context()), why)
}

/** In Firefox the test ends here as skipped. */
export function skipFirefox(page: Page, why: string): void {
  test.skip(isFirefox(page.context()), why)
}

/** The browser's own tools, for what Playwright can't do. */
export function openDevtools(page: Page): Promise<CDPSession> {
  needChromium(page, 'other browsers don’t lend their tools')
  return page.context().newCDPSession(page)
}

/** Lets pages read what was copied. Firefox has no permission for that, but a setting. */
export async function allowClipboard(context: BrowserContext): Promise<void> {
  if (isChromium(context)) await context.grantPermissions(['clipboard-read', 'clipboard-write'])
}

export async function drag(from: Locator, to: Locator, { steps = 4 } = {}): Promise<void> {
  const page = from.page()
  if (isChromium(page.context())) return from.dragTo(to, { steps })
  // Other browsers carry nothing that a test drags with its mouse.
  const dataTransfer = await page.evaluateHandle(() => new DataTransfer())
  await from.dispatchEvent('dragstart', { dataTransfer })
  await to.dispatchEvent('dragover', { dataTransfer, clientX: 100 })
  await to.dispatchEvent('drop', { dataTransfer })
  await from.dispatchEvent('dragend', { dataTransfer })
}
