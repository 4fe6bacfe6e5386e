/*
 * Drives the chat page in a browser through the life of a goal. In each test a session is created
 * through the agent, its chat is opened, and a toggle on the card turns the next message into a
 * goal. The goal travels in a metadata request, which the first two tests intercept to withhold
 * its answer from the page. The last test keeps the session busy, so that message and goal have to
 * wait in the queue together.
 */
import type { Route } from '@playwright/test'
import { findBarriers } from './barriers'
import { openChat } from './composer'
import { expect, test } from './workspace'

test('a message becomes a goal, which is pursued, paused, changed and reached', async ({ page, workspace: { agent }, expectedErrors }) => {
  expectedErrors.push(/ERR_FAILED/, /ERR_INTERNET_DISCONNECTED/, /WebSocket/)
  const id = await agent.createSession({ title: 'Bread' })
  const chat = await openChat(page, id)
  const button = chat.card.getByRole('button', { name: 'Work on until it is done' })
  await button.click()
  await expect(chat.card.getByRole('button', { name: 'Your next message becomes a goal' })).toHaveAttribute('aria-pressed', 'true')
  await expect(chat.card).toContainText('Say what is to be reached')
  // Nothing presses the toggle again before the message is sent, so its state has to survive this
  // reload.
  await page.reload()
  // A phone that falls asleep has no network yet when it wakes.
  const loseAnswer = async (route: Route) => {
    // The server handles the request here, and only the answer is withheld. Going offline comes
    // before the abort, so that a retry made at once finds no network either.
    await route.fetch()
    await page.context().setOffline(true)
    await route.abort()
  }
  await page.route('**/sessions/*/metadata?*', loseAnswer, { times: 1 })
  // Listening starts before the message is sent, since a failure that came earlier would be
  // missed.
  const isAnswerLost = page.waitForEvent('requestfailed', (request) => request.url().includes('/metadata'))
  await chat.send('Bake until it is brown')
  // That only its answer was lost is no failure.
  await isAnswerLost
  const failure = page.getByText('The message was sent, but without its goal')
  // A check for absence would pass at once, so this gives the text two seconds to appear. Only a
  // timeout yields 'none'; if the text shows up, `waitFor` resolves to undefined and the
  // comparison fails.
  expect(await failure.waitFor({ timeout: 2_000 }).catch(() => 'none')).toBe('none')
  await page.context().setOffline(false)
  const strip = page.getByRole('group', { name: 'Goal', exact: true })
  await expect(strip).toContainText('Bake until it is brown')
  await expect(strip).toContainText('Stuck', { timeout: 45_000 })
  await expect(page.locator('[data-session-row]').getByRole('img', { name: 'Goal: Stuck' })).toBeVisible()
  expect(await findBarriers(page)).toEqual([])
  await strip.getByRole('button', { name: /Bake until/ }).click()
  const dialog = page.getByRole('dialog', { name: 'Goal of this session' })
  await dialog.getByRole('textbox', { name: 'What is to be reached' }).fill('List files')
  await page.keyboard.press('Escape')
  // Cancel keeps the edit, so 'List files' is still in the field when it is saved below.
  await page.getByRole('dialog', { name: 'Discard your changes?' }).getByRole('button', { name: 'Cancel' }).click()
  expect(await findBarriers(page)).toEqual([])
  await dialog.getByRole('button', { name: 'Save and go on' }).click()
  await expect(strip).toContainText('Reached', { timeout: 45_000 })
  await strip.getByRole('button', { name: 'Remove goal' }).click()
  await expect(strip).toBeHidden()
})

test('a goal that has ended begins no second time after a page that never heard of its beginning', async ({
  page,
  workspace: { agent },
}) => {
  const sessionID = await agent.createSession({ title: 'Bread' })
  const chat = await openChat(page, sessionID)
  await chat.card.getByRole('button', { name: 'Work on until it is done' }).click()
  // The request reaches the server, but the route is neither fulfilled nor aborted, so the page
  // gets no answer and no error.
  await page.route('**/sessions/*/metadata?*', async (route) => void (await route.fetch()), { times: 1 })
  await chat.send('Bake until it is brown')
  await expect(page.getByRole('group', { name: 'Goal', exact: true })).toContainText('Stuck', { timeout: 45_000 })
  // Taken once the goal is stuck; a second beginning after the reload would show as a difference
  // from this.
  const { metadata } = await agent.client.session.get({ sessionID })
  await page.reload()
  // The page is done with the message.
  await page.waitForFunction(() => !Object.keys(localStorage).some((key) => key.startsWith('morvalen.unsent.')))
  expect((await agent.client.session.get({ sessionID })).metadata).toEqual(metadata)
})

test('a goal goes with its message into the queue and comes back with it', async ({ page, workspace: { agent } }) => {
  const id = await agent.createSession({ title: 'Bread', model: 'steady' })
  // The long stream keeps the session occupied, so the next message is queued.
  await agent.show(id, 'stream seconds=120 rate=2')
  const chat = await openChat(page, id)
  await chat.card.getByRole('button', { name: 'Work on until it is done' }).click()
  await chat.send('Then bake')
  await expect(chat.queue).toBeVisible()
  // The toggle is off again because the goal left with the message; Edit brings both back.
  await expect(chat.card.getByRole('button', { name: 'Work on until it is done' })).toBeVisible()
  await chat.queue.getByRole('button', { name: 'Edit' }).click()
  await expect(chat.field).toHaveText('Then bake')
  await expect(chat.card.getByRole('button', { name: 'Your next message becomes a goal' })).toBeVisible()
})
