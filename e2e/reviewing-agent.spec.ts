/*
 * Starts reviews in real browser windows and then reads, through the agent's client, which prompts
 * each of the two sessions got. Each test makes a session, opens its window and starts the review
 * from the Changes panel. What the page shows tells when a step is over, and the first lines of
 * the user messages tell what was sent and in which order. The tests differ in what comes between:
 * a reload, a goal still at work, a message from another device, or messages that are taken back.
 */
import { openElsewhere } from './access'
import { instructionsPath } from '../server/opencode/experimental-calls'
import { expectNoBarriers } from './barriers'
import { chatOf, openChat, pressOnMessage } from './composer'
import { togglePanel } from './panels-and-settings'
import { expect, openWindow, test, type Workspace } from './workspace'

// A second agent reviews the work of a first one.

async function readPrompts({ agent }: Workspace, sessionID: string): Promise<string[]> {
  // Ascending order lets callers compare the whole exchange as a sequence. Messages that are not
  // the user's become an empty array, which flatMap drops, and a prompt "A\nB" counts as "A", so
  // the long text below a heading need not be known.
  const { data } = await agent.client.message.list({ sessionID, order: 'asc' })
  return data.flatMap((message) => (message.type === 'user' ? message.text.split('\n')[0]! : []))
}

async function findReviewer({ agent, project }: Workspace): Promise<string> {
  // The reviewer is known by its title alone. Call this once the review has started: without such
  // a session, find gives undefined and reading the id throws.
  const { data } = await agent.client.session.list({ directory: project })
  return data.find(({ title }) => title?.startsWith('Review:'))!.id
}

test('two agents pass their answers on, with two windows open and a reload in between, and then by hand', async ({
  page,
  context,
  workspace,
  expectedErrors,
}) => {
  // Whether a message has arrived is asked before it is sent.
  expectedErrors.push(/404 .*\/api\/session\//)
  const { agent } = workspace
  const session = await agent.createSession({ title: 'Recipes', model: 'swift' })
  await agent.show(session, 'edit')
  await agent.idle(session)
  await openWindow(page, session)
  // A page of the same context shares storage and cookies with the first, like a second window of
  // one browser.
  const other = await context.newPage()
  await openWindow(other, session)

  await togglePanel(page, 'Changes')
  await page.getByRole('button', { name: 'Have this work reviewed' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('switch', { name: 'Pass answers on automatically' }).click()
  await expectNoBarriers(dialog)
  await dialog.getByRole('button', { name: 'Start the review' }).click()
  // The other window shows that the review runs beyond the page that asked for it. The reload
  // waits for this, as it could otherwise cut off the start itself.
  await expect(other.getByRole('button', { name: 'Stop the review' })).toBeVisible()
  await page.reload()
  // Several turns of two agents lie before this text, hence the long timeout. The reloaded window
  // and the untouched one must both arrive at it.
  for (const window of [page, other]) await expect(window.getByText('Reviewed: nothing is left to mend')).toBeVisible({ timeout: 60_000 })

  await agent.idle(session)
  const reviewer = await findReviewer(workspace)
  // The first prompt is from before the review and is cut off. Then the handoff goes out, the
  // first review comes back, the answer goes to the reviewer, and the second review comes back:
  // three prompts here, two for the reviewer. A step sent twice, by two windows or after the
  // reload, would make a list longer.
  expect((await readPrompts(workspace, session)).slice(1)).toEqual([
    'Write a handoff for a reviewer.',
    'Another agent has reviewed your work:',
    'Another agent has reviewed your work:',
  ])
  expect(await readPrompts(workspace, reviewer)).toEqual([
    'Review the work that is described here. Another agent did it in this folder.',
    'The implementer has answered your review:',
  ])

  // Saved after the automatic rounds, so that the step by hand has to pick up settings that were
  // not there when the review began.
  await workspace.saveSettings({ responseStyleEnabled: true, responseStylePreset: 'custom', responseStyleCustomInstructions: 'In verse' })
  await page.getByRole('button', { name: 'Pass on to the reviewer' }).last().click()
  await expect(page.getByText('Passed on')).toBeVisible()
  // Two prompts from the automatic rounds and the one just passed on make three. The list is read
  // once, without polling, so the message has to be there by the time the page says so.
  expect(await readPrompts(workspace, reviewer)).toHaveLength(3)
  const told = await page.request.get(instructionsPath(reviewer))
  expect(await told.text(), 'what the reviewer is told beside it').toContain('In verse')
})

test('a review that is asked for while an agent works towards a goal begins once that has ended', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // Whether a message has arrived is asked before it is sent.
  expectedErrors.push(/404 .*\/api\/session\//)
  const { agent } = workspace
  const sessionID = await agent.createSession({ title: 'Bread', model: 'steady' })
  const chat = await openChat(page, sessionID)
  await chat.card.getByRole('button', { name: 'Work on until it is done' }).click()
  await chat.send('Bake until it is brown')
  // The goal has to be under way before the review is asked for, otherwise there would be nothing
  // to wait for.
  await expect(page.getByRole('group', { name: 'Goal', exact: true })).toBeVisible()
  await togglePanel(page, 'Changes')
  await page.getByRole('button', { name: 'Have this work reviewed' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Start the review' }).click()
  // The user may still have a say in the work, also when the window is opened anew.
  await chat.send('Take rye')
  // The message must have reached the session before the reload, so that the list below does not
  // depend on what the closed page still held.
  await expect.poll(() => readPrompts(workspace, sessionID)).toContain('Take rye')
  await page.reload()
  // The whole list is compared, so the handoff must come last and once, although the page that
  // asked for the review was reloaded in between.
  await expect
    .poll(() => readPrompts(workspace, sessionID), { timeout: 45_000 })
    .toEqual(['Bake until it is brown', 'Take rye', 'Write a handoff for a reviewer.'])
  // The goal ended as blocked, so an end without success lets the review begin too. Other metadata
  // is ignored by toMatchObject.
  expect((await agent.client.session.get({ sessionID })).metadata).toMatchObject({ morvalen: { goal: { status: 'blocked' } } })
})

test.describe('while another agent reviews the work of a session', () => {
  // Filled anew by beforeEach, so each test has a session and a review of its own.
  let session: string

  test.beforeEach(async ({ page, workspace: { agent }, expectedErrors }) => {
    // Whether a message has arrived is asked before it is sent.
    expectedErrors.push(/404 .*\/api\/session\//)
    session = await agent.createSession({ title: 'Recipes', model: 'steady' })
    await agent.show(session, 'edit')
    await agent.idle(session)
    await openWindow(page, session)
    await togglePanel(page, 'Changes')
    await page.getByRole('button', { name: 'Have this work reviewed' }).click()
    await page.getByRole('dialog').getByRole('switch', { name: 'Pass answers on automatically' }).click()
    await page.getByRole('dialog').getByRole('button', { name: 'Start the review' }).click()
    // Both tests need a review in progress, so the setup ends only once the page shows the
    // reviewer working.
    await expect(page.getByText('Reviewer at work')).toBeVisible()
  })

  test('a message from another device waits, and says for what', async ({ page, browser, workspace }) => {
    const phone = await openElsewhere(browser, workspace.address)
    const chat = await openChat(phone, session)
    await chat.send('Add a changelog')
    await expect(chat.card).toContainText('Sent once the review is over')
    // The message stays in the queue and cannot be pushed ahead by hand while the review runs.
    await expect(chat.queue.getByRole('button', { name: 'Send now' })).toBeDisabled()
    await expect(page.getByText('Reviewed: nothing is left to mend')).toBeVisible({ timeout: 60_000 })
    await expect.poll(() => readPrompts(workspace, session)).toContain('Add a changelog')
    // The phone has a browser context of its own, which is closed here as a whole and not just its
    // page.
    await phone.context().close()
  })

  test('what is written in place of messages that were taken back goes out at once, and ends the review', async ({ page, workspace }) => {
    const chat = chatOf(page)
    await pressOnMessage(chat.prompts.first(), 'Revert to this message')
    await expect(chat.card).toContainText('Took back')
    await chat.send('Round them up')
    // Reverting to the first prompt takes back everything from there on, so the new text is the
    // only prompt left. Unlike the message from the phone, it does not wait in the queue.
    await expect.poll(() => readPrompts(workspace, session)).toEqual(['Round them up'])
    await expect(page.getByText('The review has ended: one of the two agents got another message')).toBeVisible()
  })
})
