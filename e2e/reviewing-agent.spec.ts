import { instructionsPath } from '../server/opencode/experimental-calls'
import { expectNoBarriers } from './barriers'
import { togglePanel } from './panels-and-settings'
import { expect, openWindow, test, type Workspace } from './workspace'

// A second agent reviews the work of a first one.

async function readPrompts({ agent }: Workspace, sessionID: string): Promise<string[]> {
  const { data } = await agent.client.message.list({ sessionID, order: 'asc' })
  return data.flatMap((message) => (message.type === 'user' ? message.text.split('\n')[0]! : []))
}

async function findReviewer({ agent, project }: Workspace): Promise<string> {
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
  const other = await context.newPage()
  await openWindow(other, session)

  await togglePanel(page, 'Changes')
  await page.getByRole('button', { name: 'Have this work reviewed' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('switch', { name: 'Pass answers on automatically' }).click()
  await expectNoBarriers(dialog)
  await dialog.getByRole('button', { name: 'Start the review' }).click()
  await expect(other.getByRole('button', { name: 'Stop the review' })).toBeVisible()
  await page.reload()
  for (const window of [page, other]) await expect(window.getByText('Reviewed: nothing is left to mend')).toBeVisible({ timeout: 60_000 })

  await agent.idle(session)
  const reviewer = await findReviewer(workspace)
  expect((await readPrompts(workspace, session)).slice(1)).toEqual([
    'Write a handoff for a reviewer.',
    'Another agent has reviewed your work:',
    'Another agent has reviewed your work:',
  ])
  expect(await readPrompts(workspace, reviewer)).toEqual([
    'Review the work that is described here. Another agent did it in this folder.',
    'The implementer has answered your review:',
  ])

  await workspace.saveSettings({ responseStyleEnabled: true, responseStylePreset: 'custom', responseStyleCustomInstructions: 'In verse' })
  await page.getByRole('button', { name: 'Pass on to the reviewer' }).last().click()
  await expect(page.getByText('Passed on')).toBeVisible()
  expect(await readPrompts(workspace, reviewer)).toHaveLength(3)
  const told = await page.request.get(instructionsPath(reviewer))
  expect(await told.text(), 'what the reviewer is told beside it').toContain('In verse')
})
