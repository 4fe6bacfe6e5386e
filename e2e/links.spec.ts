/*
 * Checks how the address and the window keep in step: which session is open, where back and
 * forward lead, and what a link to a panel does. Sessions are made by direct calls to the shared
 * server, and open waits until the window counts as ready. Since the window rewrites its address
 * after reading it, most checks poll the parameters instead of reading them once.
 */
import type { Page } from '@playwright/test'
import { expect, test } from './shared-server'

async function createSession(address: string): Promise<string> {
  // The session is made without the window, so no visit to it enters the browser's history before
  // the test opens it.
  const answer = await fetch(`${address}/api/session`, { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{}' })
  return ((await answer.json()) as { data: { id: string } }).data.id
}

async function open(page: Page, address: string): Promise<void> {
  await page.goto(address)
  // A loaded page is not enough: events sent to the window before the program listens would be
  // lost. The flag is read within the page.
  await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
}

/**
 * The address is parsed at each call, so polling sees every change.
 */
const searchOf = (page: Page) => new URL(page.url()).searchParams

test('the address names the session, and the browser goes back and forward through them', async ({ page, server }) => {
  const [one, other] = await Promise.all([createSession(server.address), createSession(server.address)])
  await open(page, `/?session=${one}&message=msg_1`)
  // The message is used once and then leaves the address, while the session stays in it.
  await expect.poll(() => searchOf(page).get('message')).toBeNull()
  expect(searchOf(page).get('session')).toBe(one)

  await page.evaluate((sessionId) => {
    window.dispatchEvent(new CustomEvent('morvalen:open-session', { detail: { sessionId } }))
  }, other)
  await expect.poll(() => searchOf(page).get('session')).toBe(other)
  // Starting at other, the three steps lead to one, to other and to one again, without waiting in
  // between. The window has to end where the last step points.
  await page.goBack()
  await page.goForward()
  await page.goBack()
  // The window follows: it comes back to that session without the address.
  await expect.poll(() => searchOf(page).get('session')).toBe(one)
  await expect(page.locator('[data-chat-column]')).toHaveAttribute('data-chat-session-id', one)
  // An address without a session brings back the one that was open last, which shows that the
  // window itself had followed the history.
  await open(page, '/')
  await expect.poll(() => searchOf(page).get('session')).toBe(one)

  // The notice goes by itself, on a busy machine before the window counts as ready.
  await Promise.all([open(page, '/?session=ses_deleted'), expect(page.getByText('That session no longer exists')).toBeVisible()])
  await expect(page.getByRole('heading', { name: /What shall we work on/ })).toBeVisible()
  // The dead link is no entry of the history any more.
  await page.goBack()
  // Going back lands on the session from before the dead link. Were ses_deleted still an entry,
  // the address would name it.
  await expect.poll(() => searchOf(page).get('session')).toBe(one)
})

test('a session that is asked for comes in front of a page, and going back leads to the draft', async ({ page, server }) => {
  const sessionId = await createSession(server.address)
  const archive = page.getByRole('heading', { name: 'Archive', exact: true })
  await open(page, '/')
  await page.getByRole('button', { name: /^Archive/ }).click()
  await expect(archive).toBeVisible()
  // The details are passed as an argument because the function runs in the browser, where the
  // test's variables do not exist.
  await page.evaluate((detail) => window.dispatchEvent(new CustomEvent('morvalen:open-session', { detail })), { sessionId })
  await expect(archive).toBeHidden()
  await expect(page).toHaveURL(new RegExp(sessionId))
  // Opening the archive made no entry to return to: the step back shows the draft, and the step
  // forward shows the session again.
  await page.goBack()
  await expect(page.getByRole('heading', { name: /What shall we work on/ })).toBeVisible()
  await page.goForward()
  await expect(page.locator('[data-chat-column]')).toHaveAttribute('data-chat-session-id', sessionId)
})

test('a link opens a panel, and never closes one that is open', async ({ page, context }) => {
  // The script runs before the page's own at every navigation, so the flag is there for all three
  // visits.
  await context.addInitScript(() => Reflect.set(window, '__MORVALEN_STAND_INS__', true))
  const notes = page.getByRole('region', { name: 'Right panel' }).getByRole('tab', { name: 'Notes' })
  // The same link is opened twice. On the second visit the notes are open already, and a link that
  // toggled the panel would close them.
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
