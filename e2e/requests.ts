import type { Page } from '@playwright/test'

// For tests of what the agent asks and of what else stands above the composer.

export const composerOf = (page: Page) => page.getByRole('textbox', { name: 'Message', exact: true })

/** Notes every answer that leaves the page, as "request:reply". */
export function recordReplies(page: Page): string[] {
  const replies: string[] = []
  page.on('request', (request) => {
    const id = /\/permission\/([^/]+)\/reply/.exec(request.url())?.[1]
    if (id) replies.push(`${id}:${request.postDataJSON().reply}`)
  })
  return replies
}

export async function switchTo(page: Page, sessionTitle: string): Promise<void> {
  await page.locator('[data-session-row-main]', { hasText: sessionTitle }).first().click()
}
