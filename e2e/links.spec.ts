import type { Page } from '@playwright/test'
import { expect, test } from './server'

async function createSession(address: string): Promise<string> {
  const answer = await fetch(`${address}/api/session`, { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{}' })
  return ((await answer.json()) as { data: { id: string } }).data.id
}

async function open(page: Page, address: string): Promise<void> {
  await page.goto(address)
  await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
}

const searchOf = (page: Page) => new URL(page.url()).searchParams

test('the address names the session, and the browser goes back and forward through them', async ({ page, server }) => {
  const [one, other] = await Promise.all([createSession(server.address), createSession(server.address)])
  await open(page, `/?session=${one}&message=msg_1`)
  await expect.poll(() => searchOf(page).get('message')).toBeNull()
  expect(searchOf(page).get('session')).toBe(one)

  await page.evaluate((sessionId) => {
    window.dispatchEvent(new CustomEvent('morvalen:open-session', { detail: { sessionId } }))
  }, other)
  await expect.poll(() => searchOf(page).get('session')).toBe(other)
  await page.goBack()
  await page.goForward()
  await page.goBack()
  // The window follows: it comes back to that session without the address.
  await expect.poll(() => searchOf(page).get('session')).toBe(one)
  await page.waitForTimeout(300)
  await open(page, '/')
  await expect.poll(() => searchOf(page).get('session')).toBe(one)
})

test('a link opens a panel, and never closes one that is open', async ({ page, context }) => {
  await context.addInitScript(() => Reflect.set(window, '__MORVALEN_STAND_INS__', true))
  const notes = page.getByRole('region', { name: 'Right panel' }).getByRole('tab', { name: 'Notes' })
  for (const visit of ['closed before', 'open before']) {
    await test.step(visit, async () => {
      await open(page, '/?views=plain&tab=notes')
      await expect.poll(() => searchOf(page).has('tab')).toBe(false)
      await expect(notes).toBeVisible()
    })
  }
  await open(page, '/?views=plain&tab=everything')
  await expect(notes).toBeVisible()
})
