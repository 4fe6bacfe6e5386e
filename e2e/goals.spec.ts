import { findBarriers } from './barriers'
import { openChat } from './composer'
import { expect, test } from './workspace'

test('a message becomes a goal, which is pursued, paused, changed and reached', async ({ page, workspace: { agent } }) => {
  const id = await agent.createSession({ title: 'Bread' })
  const chat = await openChat(page, id)
  const button = chat.card.getByRole('button', { name: 'Work on until it is done' })
  await button.click()
  await expect(chat.card.getByRole('button', { name: 'Your next message becomes a goal' })).toHaveAttribute('aria-pressed', 'true')
  await page.reload()
  await chat.send('Bake until it is brown [stuck]')
  const strip = page.getByRole('group', { name: 'Goal', exact: true })
  await expect(strip).toContainText('Bake until it is brown')
  await expect(strip).toContainText('Stuck', { timeout: 45_000 })
  await expect(page.locator('[data-session-row]').getByRole('img', { name: 'Goal: Stuck' })).toBeVisible()
  expect(await findBarriers(page)).toEqual([])
  await strip.getByRole('button', { name: /Bake until/ }).click()
  const dialog = page.getByRole('dialog', { name: 'Goal of this session' })
  await dialog.getByRole('textbox', { name: 'What is to be reached' }).fill('Bake until it is brown')
  expect(await findBarriers(page)).toEqual([])
  await dialog.getByRole('button', { name: 'Save and go on' }).click()
  await expect(strip).toContainText('Reached', { timeout: 45_000 })
  await strip.getByRole('button', { name: 'Remove goal' }).click()
  await expect(strip).toBeHidden()
})

test('a goal goes with its message into the queue and comes back with it', async ({ page, workspace: { agent } }) => {
  const id = await agent.createSession({ title: 'Bread', model: 'steady' })
  await agent.show(id, 'stream seconds=120 rate=2')
  const chat = await openChat(page, id)
  await chat.card.getByRole('button', { name: 'Work on until it is done' }).click()
  await chat.send('Then bake')
  await expect(chat.queue).toBeVisible()
  await expect(chat.card.getByRole('button', { name: 'Work on until it is done' })).toBeVisible()
  await chat.queue.getByRole('button', { name: 'Edit' }).click()
  await expect(chat.field).toHaveText('Then bake')
  await expect(chat.card.getByRole('button', { name: 'Your next message becomes a goal' })).toBeVisible()
})
