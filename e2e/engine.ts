import { test, type BrowserContext, type CDPSession, type Page } from '@playwright/test'

// The tests are made for Chromium, and most of them run in Firefox as well. What only Chromium lets a test do goes through here.

export const isChromium = (context: BrowserContext): boolean => context.browser()?.browserType().name() === 'chromium'

/** In another browser the test ends here as skipped. */
export function needChromium(page: Page, why: string): void {
  test.skip(!isChromium(page.context()), why)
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
