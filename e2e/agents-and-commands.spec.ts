/*
 * Checks how agents, commands, skills and snippets are made, changed, renamed and deleted in the
 * settings, and how sessions use them. Most tests work from two sides: they act in the window,
 * then read the files in `.opencode` or ask the agent, or they change a file and look at what the
 * window makes of it. Many deal with bad timing: a file changed by somebody else, a name already
 * taken, a command whose configuration arrives late. `put`, `read` and `fileOf` share the paths
 * below the project of the workspace.
 */
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { chatOf, openChat } from './composer'
import { allowClipboard } from './engine'
import { openSettings } from './panels-and-settings'
import { createRepository, expect, openWindow, test, type Workspace } from './workspace'

const fileOf = ({ project }: Workspace, path: string) => join(project, '.opencode', path)
const read = (workspace: Workspace, path: string) => readFile(fileOf(workspace, path), 'utf8')

async function put(workspace: Workspace, path: string, text: string): Promise<void> {
  // The folder for a kind of item need not exist yet, and writing a file does not create it.
  await mkdir(dirname(fileOf(workspace, path)), { recursive: true })
  await writeFile(fileOf(workspace, path), text)
}

/**
 * Holds what a careless rewrite would lose: a comment, a key of the user's own, and two rules
 * whose order matters. The test below compares the whole file with it, character by character.
 */
const written = `---
# Ask Ada before you change this
description: Reviews changes
own: 1
permissions:
  - { action: "*", resource: /etc/*, effect: deny }
  - { action: shell, resource: git push *, effect: deny }
---

Review.
`

test('an agent is changed beside its author, renamed, and its sessions wait for another one', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/400/, /“critic” is no longer there/)
  await put(workspace, 'agents/critic.md', written)
  const session = await workspace.agent.createSession({ title: 'Harbour lights' })
  // The session has to name the agent before that is renamed, for this is what leaves it without
  // one later.
  await workspace.agent.client.session.switchAgent({ sessionID: session, agent: 'critic' })
  await workspace.agent.prompt(session, 'Hello')
  await workspace.agent.idle(session)
  await openWindow(page)
  await page
    .getByRole('button', { name: /Harbour lights/ })
    .first()
    .click()

  const settings = await openSettings(page, 'Agents')
  await settings.getByRole('button', { name: /^critic/ }).click()
  // The rule for the action `*` appears under “Everything else”, with its resource as the text of
  // the field.
  await expect(settings.getByRole('textbox', { name: 'Everything else: what the rule is for' })).toHaveValue('/etc/*')
  await settings.getByRole('group', { name: 'Run commands', exact: true }).getByRole('button', { name: 'Ask', exact: true }).click()
  const description = settings.getByRole('textbox', { name: 'Description' })
  const instructions = settings.getByRole('textbox', { name: 'Instructions' })
  await instructions.fill('Name the worst fault first.')
  // Somebody writes in the file while the field is still being typed in.
  await expect.poll(() => read(workspace, 'agents/critic.md')).toContain('action: shell, resource: "*"')
  // The file is read again right before it is written, so this change from outside keeps the rule
  // that the window has just saved and touches the description alone.
  await put(workspace, 'agents/critic.md', (await read(workspace, 'agents/critic.md')).replace('Reviews changes', 'Finds faults'))
  await expect(description).toHaveValue('Finds faults')
  await expect(instructions).toHaveValue('Name the worst fault first.')
  await page.keyboard.press('Escape')
  // What the file must be in the end: the original with the foreign description, the new
  // instructions and one more rule. That rule comes first, so both denials still follow it: shell
  // commands are asked about, but `git push *` stays denied. Comment and unknown key are
  // untouched.
  const changed = written
    .replace('Reviews changes', 'Finds faults')
    .replace('Review.', 'Name the worst fault first.')
    // Later it would lift what is forbidden everywhere.
    .replace('  - { action: "*"', '  - { action: shell, resource: "*", effect: ask }\n  - { action: "*"')
  // Escape closed the settings right after the typing, so this also shows that words not yet saved
  // are written when they close.
  await expect.poll(() => read(workspace, 'agents/critic.md')).toBe(changed)

  await openSettings(page, 'Agents')
  await settings.getByRole('button', { name: 'More for critic' }).click()
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  const question = page.getByRole('dialog', { name: 'Rename critic' })
  // This name is refused, and the dialog stays open with the reason, so that another can be tried
  // in the same field.
  await question.getByRole('textbox').fill('plan')
  await question.getByRole('button', { name: 'Rename' }).click()
  await expect(question.getByRole('alert')).toBeVisible()
  // The space becomes a hyphen, so the agent and its file are called `fault-finder`.
  await question.getByRole('textbox').fill('fault finder')
  await page.keyboard.press('Enter')
  await expect(settings.getByRole('heading', { name: 'fault-finder' })).toBeVisible()
  expect(await read(workspace, 'agents/fault-finder.md')).toBe(changed)
  await page.keyboard.press('Escape')

  // The session still names `critic`, which the renaming did not change. The message brings up a
  // notice instead of going to some other agent, and the user chooses the next one.
  const message = page.getByRole('textbox', { name: /message|task/i }).first()
  await message.fill('Go on')
  await message.press('Enter')
  await expect(page.getByText(/“critic” is no longer there/).first()).toBeVisible()
  await page.getByRole('button', { name: /^Agent: / }).click()
  await page.getByRole('menuitemradio', { name: /fault-finder/i }).click()
})

test('a configuration file that OpenCode passes over is named until it is mended', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/409/)
  const path = join(workspace.project, 'opencode.json')
  const rules = '{\n  "permissions": [\n    { "action": "edit", "resource": "*", "effect": "deny" }\n  ],\n  "agents": {}\n}\n'
  await openWindow(page)
  await writeFile(path, rules.replace('],', ''))
  const notice = page.getByRole('alert').filter({ hasText: path })
  await expect(notice).toContainText('line 5')
  const settings = await openSettings(page, 'Agents')
  await settings.getByRole('button', { name: 'Close settings' }).click()
  await expect(settings).toBeHidden()
  await writeFile(path, rules)
  await expect(notice).toBeHidden()
  // Whoever can't mend it need not have it over the chat.
  await writeFile(path, rules.replace('],', ''))
  await notice.hover()
  await page
    .getByRole('region', { name: /Notices/ })
    .getByRole('button', { name: /^Close/ })
    .click()
  await expect(notice).toBeHidden()
})

test('a newcomer makes a command, a skill and a snippet, and OpenCode knows them', async ({ page, workspace, expectedErrors }) => {
  // Its page may read a skill anew in the moment in which that is deleted.
  expectedErrors.push(/404.*\/skills\/release-notes\?/)
  const { agent, project, home } = workspace
  // Two projects are needed to show that an item meant for one of them does not land in the other.
  const projects = [project, await createRepository(join(home, 'lighthouse'))].map((path) => ({ id: projectIdForPath(path), path }))
  await workspace.saveSettings({ projects })
  await openWindow(page)
  const settings = await openSettings(page, 'Commands')
  const name = settings.getByRole('textbox', { name: 'Name', exact: true })
  const create = settings.getByRole('button', { name: 'Create', exact: true })

  await settings.getByRole('button', { name: 'New command' }).first().click()
  // The slash is only the sign of a command and the space can't stay, so `/ship it` is stored as
  // `ship-it`.
  await name.fill('/ship it')
  await settings.getByRole('button', { name: 'Only harbor' }).click()
  await settings.getByRole('textbox', { name: 'Prompt' }).fill('Ship $ARGUMENTS')
  // Looking elsewhere loses nothing, nor does the command go there.
  const shown = settings.getByRole('combobox', { name: 'Project' })
  await shown.click()
  await page.getByRole('option', { name: 'lighthouse' }).click()
  await settings.getByRole('button', { name: /^\/review/ }).click()
  // The draft has a row of its own in the list, which leads back to it after another project and
  // another command were shown.
  await settings.getByRole('button', { name: /Not created/ }).click()
  await create.click()
  await expect(settings.getByRole('heading', { name: '/ship-it' })).toBeVisible()
  // Creating the command brings the view back to the project that the draft was meant for, not the
  // one chosen in between.
  await expect(shown).toContainText('harbor')
  // The agent itself is asked, since a file in the right place does not yet prove that OpenCode
  // has taken it up.
  const commands = await agent.client.command.list({ location: { directory: project } })
  expect(commands.data.map((command) => command.name)).toContain('ship-it')
  expect(await read(workspace, 'commands/ship-it.md')).toContain('Ship $ARGUMENTS')

  await settings.getByRole('button', { name: 'Skills', exact: true }).click()
  await settings.getByRole('button', { name: 'New skill' }).first().click()
  await name.fill('Release Notes')
  await settings.getByRole('button', { name: 'Only harbor' }).click()
  await settings.getByRole('textbox', { name: 'Description' }).fill('How we write them')
  await settings.getByRole('textbox', { name: 'Name of the new file' }).fill('example.md')
  await settings.getByRole('button', { name: 'Add file' }).click()
  // Nothing is clicked first: adding the file has to put the focus into its text, or these keys
  // would miss it.
  await page.keyboard.type('# 1.0')
  await create.click()
  await expect(settings.getByRole('heading', { name: 'release-notes' })).toBeVisible()
  expect(await read(workspace, 'skills/release-notes/example.md')).toBe('# 1.0')
  const skills = await agent.client.skill.list({ location: { directory: project } })
  expect(skills.data.map((skill) => skill.name)).toContain('release-notes')
  // Deleting names what goes.
  await settings.getByRole('button', { name: 'More for release-notes' }).click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  const question = page.getByRole('dialog', { name: 'Delete release-notes?' })
  await expect(question.getByText(fileOf(workspace, 'skills/release-notes'))).toBeVisible()
  await question.getByRole('button', { name: 'Delete' }).click()
  await expect(question).toBeHidden()
  // The whole folder has to be gone, with the file added to the skill, and not just its main file.
  await expect(stat(fileOf(workspace, 'skills/release-notes'))).rejects.toThrow()
  // The row that has asked is gone. What is typed next must not go into what lies behind the settings.
  await expect.poll(() => settings.evaluate((dialog) => dialog.contains(document.activeElement))).toBe(true)

  await settings.getByRole('button', { name: 'Snippets', exact: true }).click()
  await settings.getByRole('button', { name: 'New snippet' }).first().click()
  // Whoever begins one can type at once, and is told what is missing.
  await expect(name).toBeFocused()
  await page.keyboard.type('#plain')
  await create.click()
  await expect(settings.getByText('Write the text of the snippet.')).toBeVisible()
  await settings.getByRole('textbox', { name: 'Text', exact: true }).fill('In plain words.')
  await create.click()
  await expect(settings.getByRole('heading', { name: '#plain' })).toBeVisible()
  await settings.getByRole('textbox', { name: 'Other names' }).fill('#simple, p')
  // The settings close right after the other names were typed, so these must be saved on the way
  // out.
  await page.keyboard.press('Escape')
  await expect(settings).toBeHidden()
  // Saving takes a moment, so the server is asked until it knows the snippet. The text uses
  // `#simple`, one of the other names, which must lead to the same words as `#plain`.
  await expect
    .poll(async () => {
      const headers = { 'content-type': 'application/json' }
      const answer = await fetch(`${workspace.address}/api/config/snippets/expand`, { method: 'POST', headers, body: '{"text":"#simple"}' })
      return answer.json()
    })
    .toEqual({ text: 'In plain words.' })

  // So does who begins the next one from a message, and who asks for one again.
  await chatOf(page).field.pressSequentially('Explain #')
  await page.getByRole('option', { name: 'New snippet' }).click()
  await expect(name).toBeFocused()
  await page.keyboard.type('brief')
  await expect(name).toHaveValue('brief')
  await settings.getByRole('button', { name: 'New snippet' }).click()
  await expect(name).toBeFocused()
})

test('an item whose name a new one was to get can be looked at beside it', async ({ page, workspace }) => {
  // For each kind, `text` names the field that tells the stored item from the draft, and `sign` is
  // what the window puts before the name.
  const kinds = [
    { title: 'Agents', kind: 'agent', file: 'agents/ebb.md', sign: '', text: 'Instructions' },
    { title: 'Commands', kind: 'command', file: 'commands/ebb.md', sign: '/', text: 'Prompt' },
    { title: 'Skills', kind: 'skill', file: 'skills/ebb/SKILL.md', sign: '', text: 'Description' },
  ]
  // Description and body say the same, so one file text serves all kinds: agents and commands show
  // the body in their field, skills the description.
  for (const { file } of kinds) await put(workspace, file, '---\nname: ebb\ndescription: The old one\n---\n\nThe old one\n')
  await openWindow(page)
  const settings = await openSettings(page, 'Agents')
  for (const { title, kind, sign, text } of kinds) {
    await test.step(title, async () => {
      await settings.getByRole('button', { name: title, exact: true }).click()
      const list = settings.getByRole('navigation', { name: title, exact: true })
      const stored = list.getByRole('button', { name: new RegExp(`^${sign}ebb.*The old one`) })
      await expect(stored).toBeVisible()
      await list.getByRole('button', { name: `New ${kind}` }).click()
      await settings.getByRole('textbox', { name: 'Name', exact: true }).fill('ebb')
      const field = settings.getByRole('textbox', { name: text, exact: true })
      await field.fill('The new one')
      await settings.getByRole('button', { name: 'Create', exact: true }).click()
      await expect(settings.getByText(/exists already/)).toBeVisible()

      await stored.click()
      await expect(settings.getByRole('heading', { name: `${sign}ebb`, exact: true })).toBeVisible()
      await expect(field).toHaveValue(/^The old one/)
      // Both entries have the name `ebb`, so a list that marked its current entry by name would
      // mark two.
      await expect(list.locator('[aria-current]')).toHaveCount(1)
      // Looking at the stored item must neither discard the draft nor mix its text into it.
      await list.getByRole('button', { name: /Not created/ }).click()
      await expect(field).toHaveValue('The new one')
    })
  }
})

test('new sessions can go back to the agent that they began with before one was chosen', async ({ page }) => {
  await openWindow(page)
  const settings = await openSettings(page, 'Sessions')
  const choice = settings.getByRole('button', { name: /^Agent: / })
  // The order matters: “None” can only be seen to take a choice back once “Plan” has been chosen.
  for (const [option, outcome] of [
    ['Plan', 'Plan'],
    ['None', 'Build'],
  ] as const) {
    await choice.click()
    await page.getByRole('menuitemradio', { name: option }).click()
    await expect(settings.getByText(new RegExp(`^They begin with .* agent ${outcome}`))).toBeVisible()
  }
})

test.describe('in a low window', () => {
  test.use({ viewport: { width: 1024, height: 576 } })

  test('nothing that Tab leads to in a new agent lies under the bar that creates it', async ({ page }) => {
    await openWindow(page)
    const settings = await openSettings(page, 'Agents')
    await settings.getByRole('button', { name: 'New agent' }).first().click()
    await expect(settings.getByRole('textbox', { name: 'Name', exact: true })).toBeFocused()
    // “Discard” is where the walk with Tab ends. The loop relies on it being reached, since it has
    // no other end.
    const isAtEnd = () => settings.getByRole('button', { name: 'Discard' }).evaluate((button) => button === document.activeElement)
    const covered: string[] = []
    while (!(await isAtEnd())) {
      // Asks what is on top at a point 12 pixels right of and 14 below the upper left corner of
      // the focused element. If that is neither the element nor something inside it, it is
      // covered. A point outside the window yields null and counts as covered, too.
      const name = await page.evaluate(() => {
        const focused = document.activeElement!
        const { left, top } = focused.getBoundingClientRect()
        // Of a text area the first line counts, in which one begins to write.
        const isSeen = focused.contains(document.elementFromPoint(left + 12, top + 14))
        return isSeen ? null : focused.outerHTML
      })
      // Collects the elements instead of stopping at the first, so a failure names all that lie
      // hidden.
      if (name) covered.push(name)
      await page.keyboard.press('Tab')
    }
    expect(covered).toEqual([])
  })
})

test('words typed for a command that somebody else deletes wait until the user has taken them', async ({
  page,
  context,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/status of 40[49]/, /Failed to update command/)
  await allowClipboard(context)
  // The clock is taken over before the window opens, so that the timers of its notices run only as
  // the test lets them.
  await page.clock.install()
  await put(workspace, 'commands/tide.md', 'Look at the tide')
  await openWindow(page)
  const settings = await openSettings(page, 'Commands')
  await settings.getByRole('button', { name: /^\/tide/ }).click()
  const prompt = settings.getByRole('textbox', { name: 'Prompt' })
  await prompt.fill('Look at the tide, and at the wind')
  // The deletion goes straight to the server, past the window, which learns of it only while it
  // still has changed words in its field.
  await page.request.delete(`${workspace.address}/api/config/commands/tide?directory=${encodeURIComponent(workspace.project)}`)
  const copy = page.getByRole('button', { name: 'Copy what you wrote' })
  await expect(copy).toBeVisible()
  await expect(prompt).toBeHidden()
  // The notice has to be there before its time can run out.
  for (const time of [1_000, 60_000]) await page.clock.runFor(time)
  await copy.click()
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('Look at the tide, and at the wind')
})

test('a command that names its own agent and model leaves the next message to those that the user has chosen', async ({
  page,
  workspace,
}) => {
  const { agent } = workspace
  await put(workspace, 'commands/tide.md', '---\nagent: plan\nmodel: demonstration/swift\n---\nLook at the tide')
  const session = await agent.createSession({ model: 'steady' })
  // On a slow line it is sent before the window knows what it names.
  let go = () => {}
  // `go` becomes the resolver of this promise, and the route below holds its answer until it is
  // called. Once resolved it stays so: in the second round the request is delayed by the 500
  // milliseconds alone.
  const isSent = new Promise<void>((resolve) => (go = resolve))
  await page.route('**/api/config/commands/tide/config*', async (route) => {
    await isSent
    await page.waitForTimeout(500)
    await route.fallback()
  })
  const chat = await openChat(page, session)
  const chosen = async () => (await agent.client.session.get({ sessionID: session })).agent
  await chat.send('Look around')
  await agent.idle(session)
  // The label is remembered before the command runs, so that it can be compared after the command
  // has used another model.
  const model = await page.getByRole('button', { name: /^Model: / }).getAttribute('aria-label')
  // At once, and from the queue.
  for (const isWorking of [false, true]) {
    // In the second round the agent is kept busy for some 6 seconds, so that the command has to
    // wait in the queue and is sent from there.
    if (isWorking) {
      await agent.show(session, 'stream seconds=6 rate=25')
      await expect(chat.card.getByRole('button', { name: /^Stop/ })).toBeVisible()
    }
    await chat.send('/tide today')
    go()
    if (isWorking) await expect(chat.queue).toContainText('/tide today')
    // The session changes to the agent of the command, while the window goes on offering Build.
    // Only the next message takes the session back to it, which the second poll waits for.
    await expect.poll(chosen).toBe('plan')
    await agent.idle(session)
    await expect(page.getByRole('button', { name: 'Agent: Build' })).toBeVisible()
    await expect(page.getByRole('button', { name: /^Model: / })).toHaveAttribute('aria-label', model!)
    await chat.send('And now the wind')
    await expect.poll(chosen).toBe('build')
    await agent.idle(session)
  }
})

test('a command that is carried out before the window knows what it names leaves the next message alone, too', async ({
  page,
  workspace,
}) => {
  const { agent } = workspace
  await put(workspace, 'commands/tide.md', '---\nagent: plan\nmodel: demonstration/swift\n---\nLook at the tide')
  const session = await agent.createSession({ model: 'instant' })
  let go = () => {}
  const isDone = new Promise<void>((resolve) => (go = resolve))
  // Unlike in the test before, the configuration is held back until the command has been carried
  // out, so the window sees the session change its agent without knowing why.
  await page.route('**/api/config/commands/tide/config*', (route) => isDone.then(() => route.fallback()))
  const chat = await openChat(page, session)
  await chat.send('Look around')
  await agent.idle(session)
  await chat.send('/tide today')
  await expect.poll(async () => (await agent.client.session.get({ sessionID: session })).agent).toBe('plan')
  await expect(chat.prompts).toHaveCount(2)
  // The wait is set up before `go` lets the answer through, or the answer could be missed. The
  // next message may go only after it, when the window can tell the choice of the command from
  // that of the user.
  const known = page.waitForResponse('**/api/config/commands/tide/config*')
  go()
  await known
  await chat.send('And now the wind')
  await expect(chat.prompts).toHaveCount(3)
  // Both parts are checked, for the command names a model of its own beside the agent, and neither
  // may stay with the session.
  expect(await agent.client.session.get({ sessionID: session })).toMatchObject({ agent: 'build', model: { id: 'instant' } })
})
