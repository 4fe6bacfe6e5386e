import { chatOf } from './composer'
import { callsOf, hostOf, useHost } from './hosts'
import { expect, openWindow, test } from './workspace'

test('a small window shows one session, and hands it back to the main one', async ({ page, context, workspace }) => {
  const { agent } = workspace
  // Nothing but the hand-over takes words from one window to the other then.
  await workspace.saveSettings({ persistDraftMessages: false })
  const [session, other] = [await agent.createSession({ title: 'Shop' }), await agent.createSession({ title: 'Other' })]
  await context.addInitScript(() => void Reflect.set(window, '__MORVALEN_STAND_INS__', true))
  await useHost(page, 'desktop')
  await openWindow(page, session)
  await page.getByRole('button', { name: /^Shop/ }).first().click({ button: 'right' })
  const opened = context.waitForEvent('page')
  await page.getByRole('menuitem', { name: 'Open in a small window' }).click()
  const small = await opened
  await small.setViewportSize({ width: 420, height: 640 })
  await expect(small.getByRole('button', { name: 'Recent sessions' })).toContainText('Shop')

  // The main window looks at something else, and the small one is read: so there is nothing new in that session.
  await page
    .getByRole('button', { name: /^Other/ })
    .first()
    .click()
  const chat = chatOf(small)
  await chat.ready()
  await chat.send(`hello from here ${workspace.address}/apple-touch-icon-152x152.png`)
  await expect(small.getByText('You wrote:')).toBeVisible({ timeout: 60_000 })

  // What the main window shows beside the chat opens outside of this one, and its settings above.
  const outside = context.waitForEvent('page')
  await small
    .getByRole('link', { name: /apple-touch-icon/ })
    .first()
    .click()
  await (await outside).close()
  await chat.card.getByRole('button', { name: 'Model: Instant' }).click()
  await small.getByText('Add a provider').click()
  const settings = small.getByRole('dialog', { name: 'Settings' })
  await settings.getByRole('button', { name: /^Close settings/ }).click()
  await expect(settings).toBeHidden()

  // The next start of the main window begins with what it showed itself.
  expect(await page.evaluate(() => localStorage.getItem('mv.sessions.last'))).toContain(other)
  // Whoever only wants to think about it finds the same agent there.
  await chat.field.press('Tab')
  await chat.field.fill('And buy some eggs')
  const closed = small.waitForEvent('close')
  // In Firefox a click that closes its window is never confirmed.
  await Promise.all([
    closed,
    small
      .getByRole('button', { name: 'Open in the main window' })
      .click()
      .catch(() => {}),
  ])
  await expect(chatOf(page).prompts).toHaveText([/hello from here/])
  await expect(chatOf(page).field).toHaveText('And buy some eggs')
  await expect(chatOf(page).card.getByRole('button', { name: 'Agent: Plan' })).toBeVisible()
  expect(await callsOf(page, 'desktop_open_session_mini_chat_window')).toMatchObject([{ sessionId: session }])

  // What is written for a new session goes along.
  const begun = context.waitForEvent('page')
  await page.evaluate(() => void window.dispatchEvent(new CustomEvent('morvalen:open-mini-chat')))
  const draft = await begun
  await chatOf(draft).ready()
  await chatOf(draft).field.press('Tab')
  await chatOf(draft).field.fill('Paint the fence')
  await chatOf(draft).paste({ images: ['fence.png'] })
  await expect(chatOf(draft).attachments).toHaveCount(1)
  const handedOver = draft.waitForEvent('close')
  await Promise.all([
    handedOver,
    draft
      .getByRole('button', { name: 'Open in the main window' })
      .click()
      .catch(() => {}),
  ])
  await expect(chatOf(page).field).toHaveText('Paint the fence fence.png ')
  await expect(chatOf(page).attachments).toHaveCount(1)
  await expect(chatOf(page).card.getByRole('button', { name: 'Agent: Plan' })).toBeVisible()
})

test('the words of a small window are not lost when the main one has yet to open, or stays where it is', async ({
  page,
  context,
  workspace,
}) => {
  await workspace.saveSettings({ persistDraftMessages: false })
  const session = await workspace.agent.createSession({ title: 'Shop' })
  await context.addInitScript(() => void Reflect.set(window, '__MORVALEN_STAND_INS__', true))
  await useHost(page, 'desktop')
  await openWindow(page, session)
  const openShop = async () => {
    await page.getByRole('button', { name: /^Shop/ }).first().click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Open in a small window' }).click()
  }
  const openDraft = () => page.evaluate(() => void window.dispatchEvent(new CustomEvent('morvalen:open-mini-chat')))
  /** The shell says that it shows the main window, which has heard nothing yet. */
  const writeInSmallWindow = async (text: string, open = openShop) => {
    const opened = context.waitForEvent('page')
    await open()
    const small = await opened
    await chatOf(small).ready()
    await chatOf(small).field.fill(text)
    await (await hostOf(small)).evaluate((host) => host.answer('desktop_focus_main_window', { focused: true }))
    const leave = small.getByRole('button', { name: 'Open in the main window' })
    await Promise.all([small.waitForEvent('close'), leave.click().catch(() => {})])
  }

  await writeInSmallWindow('And buy some eggs')
  await openWindow(page, session)
  await expect(chatOf(page).field).toHaveText('And buy some eggs')

  // Another window has that server, but would never hear of the words.
  await writeInSmallWindow('Paint the fence')
  await (await hostOf(page)).evaluate((host) => host.answer('desktop_open_session_in_runtime', { opened: true }))
  const detail = { sessionId: session, runtimeKey: 'host:elsewhere' }
  await page.evaluate((asked) => void window.dispatchEvent(new CustomEvent('morvalen:open-session', { detail: asked })), detail)
  await expect(page.getByText('What you wrote in the small window waits here')).toBeVisible()
  await page.getByRole('button', { name: 'New session' }).first().click()
  await expect(chatOf(page).field).toHaveText('Paint the fence')

  // The shell names only sessions to a window that it opens.
  await writeInSmallWindow('Water the plants', openDraft)
  await openWindow(page, session)
  await expect(chatOf(page).field).toHaveText('Water the plants')
})
