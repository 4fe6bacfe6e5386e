/*
 * Tries out the page of scheduled tasks, from the editor to the run in a chat. Some tasks are
 * written in the editor, others by a direct request to the server, which stands for another window
 * or makes a state the editor would not offer, such as a day long past. Where a task runs, the
 * chat or the agent's messages show what came of it. The last two tests deal with prompts that a
 * repository brings and with a page that runs from right to left.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { findBarriers } from './barriers'
import { openChat } from './composer'
import { expect, openWindow, test } from './workspace'

test('a task is written, also by two at once, run, paused and deleted', async ({
  page,
  workspace: { address, project },
  expectedErrors,
}) => {
  await openChat(page)
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()
  await page.getByRole('button', { name: 'New task' }).click()
  const editor = page.getByRole('dialog', { name: 'New task' })
  await editor.getByRole('textbox', { name: 'Name' }).fill('Night watch')
  const prompt = editor.getByRole('textbox', { name: 'Prompt' })
  // A slash opens the list of commands. Escape must close that list and leave the editor open, as
  // the next lines go on writing in it.
  await prompt.fill('/revi')
  await expect(editor.getByRole('option', { name: /review/ })).toBeVisible()
  await prompt.press('Escape')
  await prompt.fill('Look after the boats')
  await editor.getByRole('button', { name: 'Weekly' }).click()
  // Monday is already chosen when Weekly is clicked, so this adds a second day: the card later
  // says Mon, Wed.
  await editor.getByRole('button', { name: 'Wed' }).click()
  await editor.getByRole('group', { name: 'Time' }).getByLabel('Hour').click()
  // One run of keys fills three fields: 11 for the hour, 30 for the minute, PM for the half of the
  // day. The focus has to move on by itself between them.
  await page.keyboard.type('1130PM')
  await expect(editor.getByText(/^Next: /)).toContainText('11:30 PM')
  // None of the keys meant for the time may end up in the prompt.
  await expect(prompt).toHaveText('Look after the boats')
  expect(await findBarriers(page)).toEqual([])
  // The promise runs its function at once, so answer is the real resolver before the route can use
  // it. Until it is called, the page's request is held back, which keeps the save in progress for
  // as long as the test needs.
  let answer = () => {}
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/scheduled-tasks', (route) => isAnswered.then(() => route.continue()))
  await editor.getByRole('button', { name: 'Save' }).click()
  // Escape during the save still asks about the changes, as they are not yet stored. Once the
  // answer is there, the question has to go away by itself.
  await page.keyboard.press('Escape')
  const question = page.getByRole('dialog', { name: 'Discard your changes?' })
  await expect(question).toBeVisible()
  answer()
  await expect(question).toBeHidden()
  const card = page.getByRole('listitem').filter({ hasText: 'Night watch' })
  await expect(card).toContainText('Mon, Wed at 11:30 PM')
  await card.getByRole('button', { name: 'Edit' }).click()
  const changed = page.getByRole('dialog', { name: 'Edit task' })
  await changed.getByRole('textbox', { name: 'Name' }).fill('Night watch, early')
  const base = `${address}/api/projects/${encodeURIComponent(projectIdForPath(project))}/scheduled-tasks`
  // The version travels beside the task and not in it, and the state is left out, so what remains
  // is the part that is written back.
  const {
    tasks: [{ version, state: _state, ...task }],
  } = await (await fetch(base)).json()
  // This changes the prompt while the open dialog changes the name, so the two edits do not touch
  // the same field.
  const other = { ...task, execution: { ...task.execution, prompt: 'Look after the boats and nets' } }
  // The request comes from the test and not from a page, so the origin is set by hand. It carries
  // the current version and goes through, which leaves the dialog with an outdated one.
  await fetch(base, {
    method: 'PUT',
    headers: { 'content-type': 'application/json', origin: address },
    body: JSON.stringify({ task: other, version }),
  })
  // The save from the dialog is first refused as a conflict. The card must then show both edits,
  // the prompt from here and the name from the dialog.
  expectedErrors.push(/409/)
  await changed.getByRole('button', { name: 'Save' }).click()
  await expect(card).toContainText('boats and nets')
  await expect(card).toContainText('Night watch, early')
  const toggle = card.getByRole('switch', { name: 'Run “Night watch, early” on schedule' })
  await toggle.click()
  // A paused task has no next time to show.
  await expect(card).not.toContainText('Next:')
  expect(await findBarriers(page)).toEqual([])
  await card.getByRole('button', { name: 'Run now' }).click()
  // Running the task leads to its chat, so the page of tasks has to be opened again afterwards to
  // see the result.
  await expect(page.getByRole('article', { name: 'You', exact: true })).toContainText('Look after the boats')
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()
  await expect(card).toContainText('Done', { timeout: 30_000 })
  await card.getByRole('button', { name: 'Delete “Night watch, early”' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  const emptyPage = page.getByText('No tasks yet')
  await expect(emptyPage).toBeVisible()
  // What had the focus is gone with the last task.
  await expect(page.locator('[role=dialog]')).toHaveCount(0)
  // The dialog must be gone before this, otherwise Escape could close the dialog in place of the
  // page.
  await page.keyboard.press('Escape')
  await expect(emptyPage).toBeHidden()
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()

  // One that another window makes shows at once.
  const made = { ...task, id: undefined, name: 'From the phone', enabled: false }
  // JSON leaves out an id that is undefined, and no version is sent, so the server takes this for
  // a new task. The page must show it without a reload.
  await fetch(base, {
    method: 'PUT',
    headers: { 'content-type': 'application/json', origin: address },
    body: JSON.stringify({ task: made }),
  })
  await expect(page.getByRole('listitem').filter({ hasText: 'From the phone' })).toBeVisible()
})

test('a task whose only day is over runs again with a new one, and a half written time does no harm', async ({
  page,
  workspace: { address, project },
}) => {
  // A day so long ago is over whenever the test runs.
  const schedule = { kind: 'once', timezone: 'UTC', date: '2020-01-01', time: '09:00' }
  const task = {
    name: 'Set sail',
    enabled: false,
    schedule,
    execution: { prompt: 'Set sail', providerID: '', modelID: '', useDefaults: true },
  }
  await fetch(`${address}/api/projects/${encodeURIComponent(projectIdForPath(project))}/scheduled-tasks`, {
    method: 'PUT',
    headers: { 'content-type': 'application/json', origin: address },
    body: JSON.stringify({ task }),
  })
  await openChat(page)
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()
  const card = page.getByRole('listitem').filter({ hasText: 'Set sail' })
  await card.getByRole('button', { name: 'Edit' }).click()
  const editor = page.getByRole('dialog', { name: 'Edit task' })
  await expect(editor.getByText('This time is over')).toBeVisible()
  const hour = editor.getByLabel('Hour')
  await hour.click()
  // Leaving the field without typing must keep the hour that was there.
  await page.keyboard.press('Tab')
  await expect(hour).toHaveValue('09')
  await hour.click()
  // A single digit followed by Tab is a complete hour. The 30 typed after it is then replaced by
  // 15 in the minutes, so the card ends up with 8:15 AM.
  await page.keyboard.type('8')
  await page.keyboard.press('Tab')
  await page.keyboard.type('30')
  await editor.getByLabel('Minute').click()
  await page.keyboard.type('15')
  // Counted from the current year, so the new day lies ahead in whatever year the test runs.
  await editor.getByLabel('Date').fill(`${new Date().getFullYear() + 1}-12-24`)
  await editor.getByRole('button', { name: 'Save' }).click()
  // The task was stored as not enabled, so saving it with a new day has also switched it on.
  await expect(card.getByRole('switch')).toBeChecked()
  await expect(card).toContainText('at 8:15 AM')
})

test('a task whose session was deleted says so, and its page is left by Escape though the agent asks in the chat below', async ({
  page,
  workspace: { address, agent, project },
  expectedErrors,
}) => {
  expectedErrors.push(/404/)
  const { client } = agent
  // One session is the target that gets deleted, the other is the chat that stays open below the
  // page.
  const [target, sessionID] = [await agent.createSession({ title: 'Harbour' }), await agent.createSession({ title: 'Quay' })]
  const task = {
    name: 'Set sail',
    enabled: true,
    schedule: { kind: 'daily', timezone: 'UTC', times: ['09:00'] },
    targetSessionId: target,
    execution: { prompt: 'Set sail', providerID: '', modelID: '', useDefaults: true },
  }
  const answer = await fetch(`${address}/api/projects/${encodeURIComponent(projectIdForPath(project))}/scheduled-tasks`, {
    method: 'PUT',
    headers: { 'content-type': 'application/json', origin: address },
    body: JSON.stringify({ task }),
  })
  // Without a stored task the later steps would fail for a reason that is hard to read, so the
  // write is checked here.
  expect(answer.status).toBe(200)
  // Deleted only after the task was stored, so the task is left pointing to a session that is
  // gone.
  await client.session.remove({ sessionID: target })
  await client.permission.create({ sessionID, action: 'shell', resources: ['sail'], save: ['sail'] })
  await openWindow(page, sessionID)
  // The request must be showing before the page of tasks opens over it, as the test is about
  // Escape while both are there.
  await expect(page.getByRole('dialog', { name: 'Permission needed' })).toBeVisible()
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()
  await expect(page.getByRole('listitem').filter({ hasText: 'Set sail' })).toContainText('That session no longer exists')
  // What had the focus is gone with the last task.
  await page.getByRole('button', { name: 'Delete “Set sail”' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  const emptyPage = page.getByText('No tasks yet')
  await expect(emptyPage).toBeVisible()
  // The request for permission has the role of a dialog too, so the dialog that asks about
  // deleting is looked for by its slot and not by its role.
  await expect(page.locator('[data-slot="dialog-content"]')).toHaveCount(0)
  await page.keyboard.press('Escape')
  await expect(emptyPage).toBeHidden()
})

test('a task that writes to a session leaves it its model, and says so', async ({ page, workspace: { agent, saveSettings } }) => {
  // The default differs from the model of the session, so the answer shows which of the two the
  // task used.
  await saveSettings({ defaultModel: 'demonstration/instant' })
  const sessionID = await agent.createSession({ title: 'Harbour', model: 'steady' })
  await openWindow(page)
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()
  await page.getByRole('button', { name: 'New task' }).click()
  const editor = page.getByRole('dialog', { name: 'New task' })
  await editor.getByRole('textbox', { name: 'Name' }).fill('Night watch')
  await editor.getByRole('textbox', { name: 'Prompt' }).fill('list files')
  await expect(editor.getByRole('switch', { name: 'Model and agent as for new sessions' })).toBeChecked()
  await editor.getByRole('combobox', { name: 'Session' }).click()
  await page.getByRole('option', { name: 'Harbour' }).click()
  // Choosing a session changes what the switch offers: it stays on, but now stands for the
  // session's model and no longer for that of new sessions.
  await expect(editor.getByRole('switch', { name: 'Model and agent as in this session' })).toBeChecked()
  await editor.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Run now' }).click()
  // Gives the model of each answer in order. Only messages of the assistant are looked at, the
  // others add nothing to the list.
  const readModels = async () => {
    const { data } = await agent.client.message.list({ sessionID, order: 'asc' })
    return data.flatMap((message) => (message.type === 'assistant' ? message.model.id : []))
  }
  await expect.poll(readModels).toContain('steady')
})

test('a prompt that comes with the repository is allowed only behind its last line', async ({ page, workspace: { project } }) => {
  await mkdir(join(project, '.agents/loops'), { recursive: true })
  // Eighty lines make the prompt taller than the view, so its last line, which says something
  // else, and the button below it are out of sight at first.
  const prompt = 'Tidy up the nets.\n'.repeat(80)
  // The lines between the dashes give the name and a cron schedule, three o'clock each day. The
  // prompt is what follows them.
  await writeFile(join(project, '.agents/loops/tidy.md'), `---\nname: Tidy up\nschedule: 0 3 * * *\n---\n${prompt}Sink the boats.\n`)
  await openChat(page)
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()
  const toggle = page.getByRole('switch', { name: 'Run “Tidy up” on schedule' })
  // The switch does not turn on at once: it opens the question, and is on only after Allow.
  await toggle.click()
  const question = page.getByRole('dialog', { name: 'Let “Tidy up” run by itself?' })
  const allow = question.getByRole('button', { name: 'Allow' })
  await expect(question.getByText('The repository brings this prompt.')).toBeInViewport()
  await expect(allow).not.toBeInViewport()
  // Pressing a key on the dialog focuses it first, so End scrolls its content down to the button.
  await question.press('End')
  await expect(allow).toBeInViewport()
  await allow.click()
  await expect(toggle).toBeChecked()
})

test('hours stand before minutes and the fields of a schedule in order, also where words run from right to left', async ({ page }) => {
  // Stored before any script of the page runs, so the first thing drawn is already in Arabic. The
  // names looked for below are therefore Arabic too.
  await page.addInitScript(() => localStorage.setItem('morvalen.i18n.v1', '{"locale":"ar"}'))
  await openWindow(page)
  await page.getByRole('button', { name: 'المهام المجدولة' }).click()
  await page.getByRole('button', { name: 'مهمة جديدة' }).click()
  const editor = page.getByRole('dialog', { name: 'مهمة جديدة' })
  const [hour, minute] = await Promise.all(['الساعة', 'الدقيقة'].map((name) => editor.getByLabel(name, { exact: true }).boundingBox()))
  // A smaller x is further left: the hour stays left of the minute even though the page around it
  // runs the other way.
  expect(hour!.x).toBeLessThan(minute!.x)
  await editor.getByRole('button', { name: 'Cron' }).click()
  // The order of the five fields carries their meaning, so the text must not be turned round with
  // the page.
  await expect(editor.getByPlaceholder('0 9 * * 1')).toHaveCSS('direction', 'ltr')
})
