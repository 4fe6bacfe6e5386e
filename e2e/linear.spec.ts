/*
 * Drives the connection to Linear in a real browser, against the server that startLinear starts
 * beside every test. The linear fixture hands its address to the workspace fixture, so the program
 * under test asks there for its issues. Each test adds issues under a token, connects that token
 * through the settings or by a direct call, and then works with the board or the attach dialog.
 * Results are read from the page, from the messages the agent stored, and from the issue objects
 * that linear.add returns.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { startLinear } from '../server/linear/test-linear'
import { projectIdForPath } from '../src/contract/projects'
import { findBarriers } from './barriers'
import { chatOf, openChat } from './composer'
import { panelOf } from './panels-and-settings'
import { expect, startWorkspace, test as base } from './workspace'

/**
 * The code before provide sets a fixture up, and the code after it tears it down once the test is
 * over. The type names linear alone, since workspace already belongs to the base test and is only
 * replaced here.
 */
const test = base.extend<{ linear: Awaited<ReturnType<typeof startLinear>> }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
  linear: async ({}, provide) => {
    const linear = await startLinear()
    await provide(linear)
    await linear.close()
  },
  // Asking for linear puts the two in order: Linear is listening before the workspace starts with
  // its address, and closes only after the workspace has stopped. The other way round, the
  // workspace could still call a server that is gone.
  workspace: async ({ linear }, provide) => {
    const workspace = await startWorkspace({ MORVALEN_HOST_SERVICE: linear.address })
    await provide(workspace)
    await workspace.stop()
  },
})

test('a workspace of Linear is connected, and an agent gets its issues', async ({ page, workspace, linear, expectedErrors }) => {
  // The wrong key typed below makes a call to this path fail. The errors of such calls are
  // announced beforehand.
  expectedErrors.push(/auth\/token/)
  const { agent, project, home } = workspace
  const lighthouse = join(home, 'lighthouse')
  await mkdir(lighthouse)
  // Two projects are saved so that the menus for the usual project and for the team's project both
  // have something to choose between. Each id is derived from the path by the same function that
  // the sources share.
  await workspace.saveSettings({ projects: [project, lighthouse].map((path) => ({ id: projectIdForPath(path), path })) })
  linear.add('token-north', {
    title: 'The lamp is dark',
    comments: ['Since Monday.<!-- Unseen -->\n\n![Bulb](https://uploads.linear.app/north/bulb)'],
  })
  // The order of adding gives the numbers: the lamp becomes ENG-1, this one ENG-2 and its child
  // ENG-3. The returned object is kept because its state and comments are read later, to see what
  // reached Linear.
  const second = linear.add('token-north', { title: 'The crane squeaks', priority: 1 })
  // The parent is given by number, so 2 is the crane. That is why the board can lead from ENG-2 to
  // ENG-3 and back.
  linear.add('token-north', { title: 'Oil it', parent: 2 })
  const session = await agent.createSession({ title: 'Noise' })
  await page.goto('/?settings=integrations')
  const settings = page.getByRole('dialog', { name: 'Settings' })
  const card = settings.locator('[data-settings-item="integrations.linear"]')
  await card.getByRole('button', { name: 'Add workspace' }).click()
  await expect(card.getByRole('textbox', { name: 'API key' })).toBeFocused()
  // Typing goes to whatever has the focus, so the check before it is also a precondition: the key
  // field must have been focused by itself.
  await page.keyboard.type('wrong')
  await page.keyboard.press('Enter')
  await expect(card.getByRole('alert')).toContainText('is not accepted')
  expect(await findBarriers(page)).toEqual([])
  // Filling replaces the rejected key that is in the field, where typing would have added to it.
  await card.getByRole('textbox', { name: 'API key' }).fill('token-north')
  await page.keyboard.press('Enter')
  await expect(card.getByText('Northwind')).toBeVisible()
  await card.getByRole('switch', { name: 'Comment on issues that sessions work on' }).click()
  await expect(card.getByRole('switch')).toBeChecked()
  await card.getByRole('combobox', { name: 'Usual project' }).click()
  await page.getByRole('option', { name: 'harbor' }).click()
  await expect(card.getByRole('combobox', { name: 'Usual project' })).toHaveText('harbor')

  const chat = await openChat(page, session)
  await page.getByRole('button', { name: 'Issues and pull requests' }).click()
  const board = page.getByRole('region', { name: 'Issues and pull requests' })
  await board.getByRole('button', { name: 'Linear' }).click()
  // The child issue counts too: lamp, crane and oil make three.
  await expect(board.getByRole('option')).toHaveCount(3)
  await board.getByRole('option', { name: 'The lamp is dark' }).click()
  await expect(board.getByRole('img', { name: 'bulb' })).toBeVisible()
  // The lamp was open until here. Once the search leaves one result, the crane's heading has to
  // appear without a click.
  await board.getByRole('searchbox').fill('crane')
  await expect(board.getByRole('option')).toHaveCount(1)
  await expect(board.getByRole('heading', { name: 'The crane squeaks' })).toBeVisible()
  expect(await findBarriers(page)).toEqual([])
  await board.getByRole('button', { name: 'ENG-3 Oil it' }).click()
  await expect(board.getByRole('heading', { name: 'Oil it' })).toBeVisible()
  await board.getByRole('button', { name: 'ENG-2 The crane squeaks' }).click()
  await expect(board.getByRole('heading', { name: 'The crane squeaks' })).toBeVisible()
  await board.getByRole('button', { name: 'State: Todo' }).click()
  await page.getByRole('menuitemradio', { name: 'In Progress' }).click()
  await expect(board.getByRole('button', { name: 'State: In Progress' })).toBeVisible()
  // The board is waited for first, then the object on Linear's side is read once. It shows that
  // the change was stored there and not merely drawn.
  expect(second.state).toBe('started')
  // A team's issues belong to one of the projects.
  const teamProject = board.getByRole('combobox', { name: 'Project of the team Engineering' })
  await teamProject.click()
  await page.getByRole('option', { name: 'lighthouse' }).click()
  await expect(teamProject).toHaveText('lighthouse')
  await board.getByRole('button', { name: 'Work on it' }).click()
  await page.getByRole('menuitem', { name: 'In the current session' }).click()
  await expect(chat.card.getByRole('button', { name: /ENG-2 The crane squeaks/ })).toBeVisible()

  await chat.card.getByRole('button', { name: 'Attach', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Attach an issue of Linear' }).click()
  const picker = page.getByRole('dialog', { name: 'Attach issues of Linear' })
  // The search word is typed without a click into the field. Waiting for the three options makes
  // sure that the dialog is there and filled before the keys arrive.
  await expect(picker.getByRole('option')).toHaveCount(3)
  await page.keyboard.type('lamp')
  await page.keyboard.press('Enter')
  await expect(picker).toBeHidden()
  await expect(chat.card.getByRole('button', { name: /ENG-1 The lamp is dark/ })).toBeVisible()
  await chatOf(page).send('Mend both')
  await expect(chat.prompts).toHaveCount(1)
  // Gathers what the agent was told beyond the user's own words. A synthetic message yields its
  // text, any other yields an empty list, which flatMap drops, and the rest is joined by line
  // breaks.
  const readWords = async () => {
    const { data } = await agent.client.message.list({ sessionID: session, order: 'asc' })
    return data.flatMap((message) => (message.type === 'synthetic' ? message.text : [])).join('\n')
  }
  // The comment from Linear arrives as a quotation. This check is repeated until it holds, so the
  // single reads after it find the messages in place.
  await expect.poll(readWords).toContain('> Since Monday.')
  expect(await readWords()).toContain('Attached Linear issue ENG-2: "The crane squeaks"')
  // The HTML comment within the issue's comment must not reach the agent, as a reader of the issue
  // would not see it either.
  expect(await readWords()).not.toContain('Unseen')
  // Both hear of the session, which shows them beside the chat.
  await expect.poll(() => second.comments).toEqual([expect.stringContaining(`?session=${session}`)])
  await page.getByRole('button', { name: 'Open ENG-2 The crane squeaks' }).click()
  await expect(panelOf(page).getByRole('button', { name: 'State: In Progress' })).toBeVisible()
})

// Two workspaces whose issues share the number ENG-1 show that an attached issue is held by its
// workspace too. The lamp is ticked in one, the sail only looked at in the other.
test('an issue that was ticked stays that of its workspace, and one that was only read stays out', async ({ page, workspace, linear }) => {
  const { address, agent } = workspace
  for (const token of ['token-sun', 'token-north']) {
    // The tokens are stored by direct calls, since the settings dialog is covered by the test
    // above. Each must be answered with 200 before the picker is used.
    const request = { method: 'POST', headers: { 'content-type': 'application/json', origin: address }, body: JSON.stringify({ token }) }
    expect((await fetch(`${address}/api/linear/auth/token`, request)).status).toBe(200)
  }
  // Both call it ENG-1.
  linear.add('token-north', { title: 'The lamp is dark' })
  linear.add('token-sun', { title: 'The sail is torn' })
  const chat = await openChat(page, await agent.createSession({ title: 'Noise' }))
  await chat.card.getByRole('button', { name: 'Attach', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Attach an issue of Linear' }).click()
  const picker = page.getByRole('dialog', { name: 'Attach issues of Linear' })
  // The button's name is matched by its beginning only, because what follows the colon changes
  // with the team that is chosen.
  const choose = async (name: string) => {
    await picker.getByRole('button', { name: /^Team:/ }).click()
    await page.getByRole('menuitemradio', { name }).click()
  }
  await choose('Northwind')
  // Also before the list has come.
  await picker.getByRole('searchbox').fill('lamp')
  // Shift+Enter ticks the issue and leaves the dialog open, whereas plain Enter in the test above
  // attached it and closed the dialog.
  await page.keyboard.press('Shift+Enter')
  await expect(picker.getByText('1 selected')).toBeVisible()
  // With "lamp" still in the search field, the sail of the other workspace would not be among the
  // options.
  await picker.getByRole('searchbox').fill('')
  await choose('Sundial')
  // A click opens the issue for reading and does not tick it, so the selection is still the lamp
  // alone.
  await picker.getByRole('option', { name: /The sail is torn/ }).click()
  await picker.getByRole('button', { name: 'Attach', exact: true }).click()
  await expect(chat.card.getByRole('button', { name: /ENG-1 The lamp is dark/ })).toBeVisible()
  // A hidden check also passes while nothing is drawn yet. It comes after the lamp is visible,
  // when the selection has already reached the composer.
  await expect(chat.card.getByRole('button', { name: /The sail is torn/ })).toBeHidden()
  await chat.send('Mend it')
  await expect(chat.prompts).toHaveCount(1)
  await expect(page.getByRole('button', { name: 'Open ENG-1 The lamp is dark' })).toBeVisible()
})

test('Enter sends after a file was attached, also where something else could have been', async ({ page, workspace }) => {
  const { address, agent } = workspace
  const body = JSON.stringify({ token: 'token-north' })
  const headers = { 'content-type': 'application/json', origin: address }
  expect((await fetch(`${address}/api/linear/auth/token`, { method: 'POST', headers, body })).status).toBe(200)
  const chat = await openChat(page, await agent.createSession({ title: 'Noise' }))
  await chat.field.fill('Read this')
  await chat.card.getByRole('button', { name: 'Attach', exact: true }).click()
  // The wait begins before the click and is awaited after it. Begun later, it could miss the file
  // chooser.
  const choosing = page.waitForEvent('filechooser')
  await page.getByRole('menuitem', { name: 'Attach files' }).click()
  await (await choosing).setFiles({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('High at six') })
  await expect(chat.attachments).toHaveCount(1)
  // The key is pressed without focusing the field first, so the test fails if the focus stays on
  // the menu or its button after attaching.
  await page.keyboard.press('Enter')
  await expect(chat.prompts).toContainText('Read this')
})
