import AxeBuilder from '@axe-core/playwright'
import type { Locator, Page } from '@playwright/test'
import { expect } from './workspace'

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

export async function expectNoBarriers(part: Locator): Promise<void> {
  await part.evaluate(async (element) => {
    element.setAttribute('data-examined', '')
    const ending = element.getAnimations({ subtree: true }).filter(({ effect }) => effect?.getTiming().iterations !== Infinity)
    await Promise.allSettled(ending.map(({ finished }) => finished))
  })
  const { violations } = await new AxeBuilder({ page: part.page() }).include('[data-examined]').analyze()
  await part.evaluate((element) => element.removeAttribute('data-examined'))
  expect(violations.flatMap(({ id, nodes }) => nodes.map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`))).toEqual([])
}
