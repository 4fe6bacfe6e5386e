/*
 * Checks the two tools for finding faults: a report that can be downloaded, and a panel that shows
 * the window's memory and activity. The first test produces a failed turn, then opens the report
 * once without a network and once with it, comparing what each can tell. The second opens the
 * panel before the agent works, so that the activity shown is produced while it watches. Both wait
 * for `__opencodeDebug` on `window` before they go on.
 */
import { expectNoBarriers } from './barriers'
import { needChromium } from './engine'
import { expect, openWindow, test } from './workspace'

test('a report tells what failed, also when the server is away and nobody has opened it before', async ({
  page,
  context,
  workspace: { agent },
  expectedErrors,
}) => {
  // Matches every message that isn't empty, since the failed turn and the lost network both cause
  // errors of varying wording.
  expectedErrors.push(/./)
  const session = await agent.createSession({ title: 'Broken' })
  await openWindow(page, session)
  // The tools for the console come with what the report needs.
  await page.waitForFunction(() => '__opencodeDebug' in window)
  // The failure has to be over before the report is opened, because the report is later searched
  // for this turn.
  await agent.show(session, 'error')
  await agent.idle(session)

  const report = page.getByRole('dialog', { name: 'Report for finding faults' })
  const open = async () => {
    await page.keyboard.press('Control+p')
    await page.getByRole('dialog').getByRole('combobox').fill('opencode status')
    await page.keyboard.press('Enter')
  }
  // As the menu of a desktop window asks for it: the palette may not be there any more.
  const choose = (action: string) =>
    page.evaluate((detail) => window.dispatchEvent(new CustomEvent('morvalen:menu-action', { detail })), action)
  const about = page.getByRole('dialog', { name: 'Morvalen' })
  await choose('about')
  await expect(about).toContainText(/Version \d/)
  await page.keyboard.press('Escape')
  await expect(about).toBeHidden()
  // Cut off only after the tools have loaded and the menu has worked once. The report itself has
  // not been opened yet, so it must manage without fetching anything.
  await context.setOffline(true)
  await choose('download-logs')
  await expect(report).toContainText('Morvalen version: (the server does not answer)')
  // "Complete" appears although the server's version is missing: an absent answer is written into
  // the report and does not keep it unfinished.
  await expect(report.getByRole('status')).toHaveText('Complete')
  await page.keyboard.press('Escape')
  await expect(report).toBeHidden()

  await context.setOffline(false)
  needChromium(page, 'Firefox loads the page anew before it asks again for a file that did not come')
  await open()
  await expect(report).toContainText(/Morvalen version: \d/)
  // Session and directory appear as numbered placeholders such as `session-1`, not under their
  // real names.
  await expect(report).toContainText(/turn failed session=session-\d directory=directory-\d/)
  await expect(report).toContainText(/\[server\] process snapshot node=v/)
  await expectNoBarriers(report)
  // The download can begin during the click, so the wait for it is set up beforehand.
  const download = page.waitForEvent('download')
  await report.getByRole('button', { name: 'Download' }).click()
  expect((await download).suggestedFilename()).toMatch(/^morvalen-diagnostics-[\dTZ-]+\.log$/)
})

test('what the window holds and does can be watched beside the work', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ title: 'Watched' })
  await openWindow(page, session)
  await page.waitForFunction(() => '__opencodeDebug' in window)
  await page.keyboard.press('Control+p')
  await page.getByRole('dialog').getByRole('combobox').fill('window holds')
  await page.keyboard.press('Enter')
  const panel = page.getByRole('region', { name: 'Memory and activity of this window' })
  await expect(panel).toBeVisible()
  await agent.show(session, 'commit-message')
  // The pattern asks for a number that starts with 1 to 9, so "0 of the agent" would not pass:
  // messages must have been counted.
  await expect(panel.getByRole('listitem').filter({ hasText: 'Watched' })).toContainText(/[1-9]\d* of the agent/)
  await panel.getByRole('button', { name: 'Streaming' }).click()
  await expect(panel).toContainText('ui.chat_message.render')
  await panel.getByRole('button', { name: 'Requests' }).click()
  await expect(panel.getByRole('img', { name: 'Open requests' })).toBeVisible()
  await expectNoBarriers(panel)
  await panel.getByRole('button', { name: 'Close' }).click()
  await expect(panel).toBeHidden()
})
