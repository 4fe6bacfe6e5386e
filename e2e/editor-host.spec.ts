/*
 * Plays the editor around the window and follows one session from its first message to the files
 * it changes. useHost sets the editor's folder before the page loads, hostOf sends events into the
 * window, and callsOf reads back what the window has asked of the editor.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chatOf } from './composer'
import { callsOf, hostOf, useHost } from './hosts'
import { expect, test } from './workspace'

test('the window in an editor starts by itself, works in the editor’s folder, and opens files and changes there', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  await writeFile(join(project, 'notes.txt'), 'Flour\n')
  await useHost(page, 'editor', { workspaceFolders: [{ name: 'Bakery', path: project }] })
  await page.goto('/')
  const chat = chatOf(page)
  await chat.ready()
  await expect(page.getByRole('button', { name: 'Bakery' }).first()).toBeVisible()

  const host = await hostOf(page)
  // The size matches the file written above: five letters and a line break make 6 bytes.
  const file = { filePath: join(project, 'notes.txt'), fileName: 'notes.txt', relativePath: 'notes.txt', fileSize: 6 }
  await host.evaluate(({ send }, opened) => send('activeEditor', opened), file)
  await chat.card.getByRole('button', { name: 'Attach notes.txt' }).click()
  await expect(chat.attachments).toContainText(['notes.txt'])
  await chat.send('/show edit')
  // The session appears some time after the message is sent, hence the poll. Exactly one also
  // shows that opening the window has made none of its own.
  await expect.poll(async () => (await agent.client.session.list({ order: 'asc' })).data).toHaveLength(1)
  const [session] = (await agent.client.session.list({ order: 'asc' })).data
  expect(session!.location.directory).toBe(project)

  const path = join(project, 'morvalen-demo/recipes/scale.mjs')
  await page.getByRole('button', { name: /^Activity Changed 2 files/ }).click()
  await page.getByRole('button', { name: /^Write File.*scale/ }).click()
  // Arrays have to agree in length here, so this is one call with the path as its only argument.
  await expect.poll(() => callsOf(page, 'editor.openFile')).toMatchObject([[path]])
  await page
    .getByRole('button', { name: /^Edit File.*scale/ })
    .first()
    .click()
  await expect
    .poll(() => callsOf(page, 'editor.openDiff'))
    .toMatchObject([['', path, 'morvalen-demo/recipes/scale.mjs (changes)', { line: 4 }]])
})
