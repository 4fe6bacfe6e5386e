import type { Locator, Page } from '@playwright/test'
import { isFirefox } from './engine'

// For tests of what the agent asks and of what else stands above the composer.

export const composerOf = (page: Page | Locator) => page.getByRole('textbox', { name: 'Message', exact: true })

/** Notes every answer that leaves the page, as "request:reply". To be called before the page opens. */
export function recordReplies(page: Page): string[] {
  const replies: string[] = []
  if (isFirefox(page.context())) {
    // It tells tests nothing of what is posted, so the page does.
    void page.addInitScript(reportReplies)
    page.on('console', (message) => message.text().startsWith('reply ') && replies.push(message.text().slice('reply '.length)))
    return replies
  }
  page.on('request', (request) => {
    const id = /\/permission\/([^/]+)\/reply/.exec(request.url())?.[1]
    if (id) replies.push(`${id}:${request.postDataJSON().decision}`)
  })
  return replies
}

function reportReplies(): void {
  const send = window.fetch.bind(window)
  window.fetch = (input, init) => {
    const id = /\/permission\/([^/]+)\/reply/.exec(input instanceof Request ? input.url : String(input))?.[1]
    if (!id) return send(input, init)
    const request = new Request(input, init)
    void request
      .clone()
      .json()
      .then(({ decision }) => console.info(`reply ${id}:${decision}`))
    return send(request)
  }
}

export async function switchTo(page: Page, sessionTitle: string): Promise<void> {
  await page.locator('[data-session-row-main]', { hasText: sessionTitle }).first().click()
}
