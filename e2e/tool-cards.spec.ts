/*
 * Scripted agent runs and typed commands fill a session with tool calls, and these tests check the
 * cards that show them: diffs, long outputs, work in the background, stopped commands and attached
 * files. A test either lets the agent finish before it opens the window, so that everything is
 * loaded afterwards, or opens the window first and watches the work go on. Cards are found by the
 * name of the button in them, and that name changes with the state of the call.
 */
import type { Page } from '@playwright/test'
import { chatOf } from './composer'
import { expect, openWindow, test } from './workspace'

// The tests press the headers of cards without unfolding a group around them first, which relies
// on this setting.
test.beforeEach(({ workspace }) => workspace.saveSettings({ groupTurnActivity: false }))

/**
 * The card is searched for anew at each use. When the name of its button no longer matches the
 * pattern, the locator finds nothing, even though the card is still there.
 */
const cardOf = (page: Page, name: RegExp) => page.locator('[data-tool-card]').filter({ has: page.getByRole('button', { name }) })
const header = (page: Page, name: RegExp) => page.getByRole('button', { name })

test('a diff opens in place at its final size, and long outputs stay in their box', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  // Each script has to end before the next begins, so the calls stand in the session in this
  // order.
  for (const script of ['search', 'edit', 'large-file', 'output', 'execute']) {
    await agent.show(session, script)
    await agent.idle(session)
  }
  await openWindow(page, session)

  // The output of a finished script is fetched only now.
  await header(page, /^Script glob/).click()
  const script = cardOf(page, /^Script glob/)
  await script.getByRole('group', { name: 'Output' }).hover()
  await script.getByRole('button', { name: 'Show as tree' }).click()
  await script.getByRole('button', { name: 'lines', exact: true }).click()
  await expect(script).toContainText('"morvalen-demo/recipes/scale.mjs":')
  await script.getByRole('button', { name: 'Show as text' }).click()
  await expect(script).toContainText('"files":')

  await header(page, /Shell Command.*lines\.mjs/).click()
  const output = cardOf(page, /Shell Command.*lines\.mjs/).getByRole('group', { name: 'Output' })
  await expect(output).toContainText('10000  checked item')
  // The output has 10,000 lines, so it stays below half the window only if it scrolls within its
  // own box.
  expect((await output.boundingBox())!.height).toBeLessThan(page.viewportSize()!.height / 2)

  await header(page, /weights\.csv/)
    .first()
    .click()
  const written = cardOf(page, /weights\.csv/).getByRole('group', { name: 'Changes' })
  // The file has at least 10,000 rows, yet fewer than 1,000 may be in the document. Rows are thus
  // drawn as they are needed, and the End key must still bring the last one.
  expect(await written.getByRole('insertion').count()).toBeLessThan(1000)
  await written.press('End')
  await expect(written.getByText('10000,81', { exact: true })).toBeVisible()

  const edit = cardOf(page, /Edit File.*scale\.mjs/).first()
  await edit.scrollIntoViewIfNeeded()
  await edit.hover()
  const before = (await edit.boundingBox())!
  // Click and measurement share one call into the page, so the height is that of the very next
  // frame. Measured from the test, it could already include a later change of size.
  const firstHeight = await edit.evaluate(async (card) => {
    card.querySelector('button')!.click()
    await new Promise(requestAnimationFrame)
    return card.getBoundingClientRect().height
  })
  // Spans in the inserted line are waited for before the box is compared. A card that grew while
  // its lines were drawn in more detail would then differ from the first height.
  await expect(edit.getByRole('insertion').locator('span').first()).toBeVisible()
  expect(await edit.boundingBox()).toEqual({ ...before, height: firstHeight })
  await expect(edit.getByRole('group', { name: 'Changes' })).toContainText(/−.*amount \* factor, unit.*\+.*round\(/)
  await edit.getByRole('insertion').hover()
  await edit.getByRole('button', { name: 'Show side by side' }).click()
  // Side by side means that the removed and the added line begin at the same height; one below the
  // other they would differ.
  expect((await edit.getByRole('deletion').boundingBox())!.y).toBe((await edit.getByRole('insertion').boundingBox())!.y)

  await header(page, /Edit File.*settings\.json/)
    .first()
    .click()
  await expect(page.getByText('A comma is missing here')).toBeVisible()

  // What a search found was not loaded with the session either.
  await page.getByText('"scale\\("').click()
  await expect(page.getByRole('dialog')).toContainText(/Found \d+ matches.*scale\.mjs.*Line \d+:/)
})

test('work in the background shows how it goes and can be stopped', async ({ page, workspace: { agent }, expectedErrors }) => {
  // A read of the output may be on its way when the shell goes.
  expectedErrors.push(/404.*\/api\/shell\/.*\/output/)
  const session = await agent.createSession({ model: 'steady' })
  await openWindow(page, session)
  await agent.show(session, 'background')
  await header(page, /countdown\.mjs Background/).click({ timeout: 30_000 })
  const shell = cardOf(page, /Shell Command.*countdown/)
  // The dot matches no line break, so this needs two lines that follow each other: output that
  // goes on, not just a first line.
  await expect(shell.getByRole('group', { name: 'Output' })).toContainText(/to go\n.*to go/)
  await shell.getByRole('button', { name: 'Stop the command' }).click()
  await expect(shell).toContainText('You stopped this.')
  await expect(shell.getByRole('button', { name: 'Stop the command' })).toHaveCount(0)

  await agent.idle(session)
  await agent.show(session, 'background-subagent')
  const subagent = cardOf(page, /Agent Task/).first()
  await expect(subagent).toContainText('Background', { timeout: 30_000 })
  await subagent.getByRole('button', { name: 'Stop the subagent' }).click()
  await expect(subagent).toContainText('Stopped')
  await subagent.getByRole('button', { name: 'Open the Explore session' }).click()
  await expect(page.getByText('Look at every part of the demonstration.')).toBeVisible()
})

test("a command of one's own shows what it writes while it runs, and can be stopped", async ({ page, expectedErrors }) => {
  // A read of the output may be on its way when the shell goes.
  expectedErrors.push(/404.*\/api\/shell\/.*\/output/)
  await openWindow(page)
  const { send, ready } = chatOf(page)
  await ready()
  await send('!echo begun; sleep 60; echo "never said"')
  // Both beginnings are needed, because the name loses its first word when the command is no
  // longer running and the same locator is used before and after the stop.
  const command = cardOf(page, /^Running Shell Command echo begun|^Shell Command echo begun/)
  await command.getByRole('button').first().click()
  // The whole text is compared. The sleep of a minute keeps the command alive for the stop, and
  // the last echo would show up here if it ever ran.
  await expect(command.getByRole('group', { name: 'Output' })).toHaveText('begun')
  await command.getByRole('button', { name: 'Stop the command' }).click()
  await expect(command.getByRole('button', { name: /Stopped/ })).toBeVisible()
  await expect(command.getByRole('group', { name: 'Output' })).toHaveText('begun')
})

test('what ends with the work of the agent was stopped and has not failed, also after a reload', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  await openWindow(page, session)
  await agent.show(session, 'permission')
  // The question for permission shows that the command is still waiting, so the stop hits it
  // before it has run.
  await expect(page.getByRole('button', { name: 'Allow once' })).toBeVisible()
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  await header(page, /^Shell Command node --version Stopped$/).click()
  const command = cardOf(page, /^Shell Command node --version Stopped$/)
  await expect(command).toContainText('Interrupted')
  await expect(command).not.toContainText('Error')
  // Nothing is clicked after the reload: the card has to show the reason again by itself.
  await page.reload()
  await expect(command).toContainText('Interrupted')
  await expect(command).not.toContainText('Error')
})

test('attached pictures, texts and JSON open large', async ({ page, workspace: { agent } }) => {
  const file = (name: string, type: string, content: Buffer | string) => {
    return { name, uri: `data:${type};base64,${Buffer.from(content).toString('base64')}` }
  }
  await page.setContent('<h1>A picture</h1>')
  // The picture is made from a heading drawn in the still empty page. Its second copy gets one
  // more byte at the end, so the two files differ in content though they look the same.
  const picture = await page.locator('h1').screenshot()
  const files = [
    file('one.png', 'image/png', picture),
    file('two.png', 'image/png', Buffer.concat([picture, Buffer.of(0)])),
    file('scale.py', 'text/plain', 'def scale(amount):\n    return amount * 2\n'),
    file('loaves.json', 'text/plain', JSON.stringify({ loaves: Array.from({ length: 500 }, (_, id) => ({ id, flour: { kind: 'rye' } })) })),
  ]
  const sessionID = await agent.createSession()
  await agent.client.session.prompt({ sessionID, text: 'Look at these', files })
  await agent.idle(sessionID)
  await openWindow(page, sessionID)
  const dialog = page.getByRole('dialog')
  const close = async () => {
    await page.keyboard.press('Escape')
    await expect(dialog).toHaveCount(0)
  }

  await page.getByRole('button', { name: 'two.png' }).first().click()
  // The second picture is the last, so the next one is the first again. The arrow key then goes
  // back around the same way.
  await dialog.getByRole('button', { name: 'Next image' }).click()
  await expect(dialog.getByRole('img', { name: 'one.png' })).toBeVisible()
  await page.keyboard.press('ArrowLeft')
  await expect(dialog.getByRole('img', { name: 'two.png' })).toBeVisible()
  await close()

  await page.getByRole('button', { name: 'scale.py' }).first().click()
  await expect(dialog).toContainText('return amount * 2')
  await close()

  await page.getByRole('button', { name: 'loaves.json' }).first().click()
  await dialog.getByRole('button', { name: 'Expand all' }).click()
  await expect(dialog.getByText('"rye"').first()).toBeVisible()
  // There are 500 loaves with this word, and fewer than 100 may be drawn although all are
  // unfolded.
  expect(await dialog.getByText('"rye"').count()).toBeLessThan(100)
  await dialog.getByRole('button', { name: 'Collapse all' }).click()
  // The outermost object has a single key, so once folded it counts one item.
  await expect(dialog).toContainText('{1 item}')
})
