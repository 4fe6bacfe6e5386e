/*
 * Changes MCP servers and model routing through the settings in a browser, then looks behind the
 * window at what was kept: the text of the config file, the answers of the routing API, the model
 * and agent of a session. Config files are written before `openWindow`, while changes from
 * elsewhere are made with the window open. Saving takes its time, so a result is read only after a
 * sign on the page, or by polling the server.
 */
import { once } from 'node:events'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import type { RoutingAnswer } from '../src/contract/routing'
import { chatOf, pressOnMessage } from './composer'
import { allowClipboard } from './engine'
import { openSettings } from './panels-and-settings'
import { expect, openWindow, test } from './workspace'

test('a server from some documentation is added, and the file reads as if written by hand', async ({ page, context, workspace }) => {
  await allowClipboard(context)
  const folder = join(workspace.home, '.config/opencode')
  // The comments, the extra key `later` and the trailing comma are there to be kept: a save that
  // parsed this and printed it anew would lose them.
  const written = `{
  "mcp": {
    "servers": {
      // at work
      "orders": { "type": "local", "command": ["orders", "--token", "hidden"], "later": 1 }, // read only
    }
  }
}
`
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'opencode.jsonc'), written)
  await openWindow(page)
  const settings = await openSettings(page, 'MCP servers')
  const servers = settings.getByRole('navigation', { name: 'MCP servers' })
  await expect(servers.getByText('orders --token ••••')).toBeVisible()

  await settings.getByRole('button', { name: 'New server' }).first().click()
  const documentation = settings.getByRole('textbox', { name: 'From JSON' })
  await documentation.fill('{\n  "mcpServers": {\n    "tide": { "command": "npx" "args": ["-y", "tide"] }\n  }\n}')
  // Columns count from 1: four blanks, `"tide": { ` up to 14, `"command": ` up to 25, `"npx"` up
  // to 30 and a blank at 31. So 32 is the quote that opens `"args"`, where the comma was due.
  await expect(settings.getByText('Line 3, column 32: a comma is missing.')).toBeVisible()
  await documentation.fill('{ "mcpServers": { "tide": { "command": "npx", "args": ["-y", "tide"], "env": { "TIDE_KEY": "salt" } } } }')
  await expect(settings.getByRole('textbox', { name: 'Name', exact: true }).first()).toHaveValue('tide')
  // Copied with the end of its line, and Enter out of habit.
  const key = settings.getByRole('textbox', { name: 'Value of TIDE_KEY' })
  await page.evaluate(() => navigator.clipboard.writeText('pepper\n'))
  // The old `salt` has to go first, or the paste would be joined to it. Neither the copied line
  // break nor Enter may reach the value, which the file must hold as plain `pepper`.
  await key.fill('')
  await key.press('ControlOrMeta+v')
  await key.press('Enter')

  // A look at another one loses nothing, and nothing runs before it is asked for.
  await servers.getByRole('button', { name: /^orders/ }).click()
  const command = settings.getByRole('textbox', { name: 'Command' })
  // Quotes hold a path with a blank together as one argument. Once they are dropped, leaving the
  // field again must not split the bare text at the blank, hence the second focus and blur.
  await command.fill('"/opt/Order Desk"')
  await command.blur()
  await command.focus()
  await command.blur()
  await expect(command).toHaveValue('/opt/Order Desk')
  await command.fill('orders\n--quiet')
  await servers.getByRole('button', { name: /^tide Not created/ }).click()
  // Two drafts are open now, the new `tide` and the changed `orders`, and neither may have touched
  // the file.
  expect(await readFile(join(folder, 'opencode.jsonc'), 'utf8')).toBe(written)
  await settings.getByRole('button', { name: 'Create', exact: true }).click()
  await expect(settings.getByRole('heading', { name: 'tide' })).toBeVisible()
  await servers.getByRole('button', { name: /^orders/ }).click()
  await settings.getByRole('button', { name: 'Save changes' }).click()
  // The file is read just once below, without retries, so the button has to be gone first.
  await expect(settings.getByRole('button', { name: 'Save changes' })).toBeHidden()

  const added = `,
      "tide": {
        "type": "local",
        "command": ["npx", "-y", "tide"],
        "environment": {
          "TIDE_KEY": "pepper"
        }
      },
`
  // Built from the original text, so that a change anywhere else fails. `slice(1)` drops the
  // leading comma of `added`, because the `orders` entry already has one before its comment.
  const expected = written.replace('"--token", "hidden"', '"--quiet"').replace(', // read only\n', `, // read only${added.slice(1)}`)
  expect(await readFile(join(folder, 'opencode.jsonc'), 'utf8')).toBe(expected)
})

test('messages go to the models that were chosen for them, all from the settings', async ({ page, workspace }) => {
  // Sorts by the last message alone: `When is high tide?` contains `tide` and goes to `tides`,
  // `Thank you` goes to `quick`.
  const classifier = createServer(async (request, response) => {
    // Windows of other tests look which pages are served on this machine.
    if (request.method !== 'POST') return void response.end()
    const { messages } = (await json(request)) as { messages: { content: string }[] }
    const category = messages.at(-1)!.content.includes('tide') ? 'tides' : 'quick'
    // JSON within JSON: the category is encoded as the text of a message, and the answer around it
    // once more.
    response.end(JSON.stringify({ choices: [{ message: { content: JSON.stringify({ category }) } }] }))
  }).listen(0)
  // Port 0 lets the system pick a free one, which `address()` can tell only once the server
  // listens.
  await once(classifier, 'listening')
  const call = async (method: string, path = '', body?: object) => {
    // `JSON.stringify(undefined)` is `undefined`, so a GET goes out without a body, as `fetch`
    // demands.
    const answer = await fetch(`${workspace.address}/api/morvalen/routing${path}`, { method, body: JSON.stringify(body) })
    return (await answer.json()) as RoutingAnswer
  }

  await openWindow(page)
  const settings = await openSettings(page, 'Model routing')
  await settings.getByRole('button', { name: 'Set up' }).click()
  await settings.getByRole('textbox', { name: 'Address' }).fill(`http://localhost:${(classifier.address() as AddressInfo).port}/v1`)
  await settings.getByRole('textbox', { name: 'Model', exact: true }).fill('sorter')
  await settings.getByRole('button', { name: 'Test' }).click()
  await expect(settings.getByText(/^sorter answered after/)).toBeVisible()
  await settings.getByRole('button', { name: 'Save and use' }).click()

  // The `^` and the colon tell the fields apart: `Model` must not match `Fallback model: `.
  const pick = async (field: string, model: string) => {
    await settings.getByRole('button', { name: new RegExp(`^${field}: `) }).click()
    await page.getByRole('listbox', { name: 'Models' }).getByRole('option', { name: model }).first().click()
  }
  await settings.getByRole('switch', { name: 'Offer “Auto” among the models' }).click()
  await pick('Fallback model', 'Swift')
  // The PUT below sends back a whole config. Read before the fallback has arrived, it would write
  // the old value over it.
  await expect.poll(async () => JSON.stringify((await call('GET')).config)).toContain('swift')
  // Another window changes the list, of which this one knows nothing yet.
  const { config } = await call('GET')
  await call('PUT', '/config', { ...config, categories: config.categories.filter(({ id }) => id !== 'writing') })
  await settings.getByRole('textbox', { name: 'New category' }).fill('Tides')
  await settings.getByRole('textbox', { name: 'New category' }).press('Enter')
  await pick('Model', 'Thorough')
  await expect(settings.getByText('Choose “Auto” as the model of a session to use it.')).toBeVisible()
  // Arrays match only at equal length, so this also shows that adding `Tides` from a stale window
  // has not brought `writing` back.
  await expect
    .poll(async () => (await call('GET')).config.categories)
    .toMatchObject([{ id: 'quick' }, { id: 'coding' }, { id: 'hard' }, { id: 'tides', model: { modelID: 'thorough' } }])
  await page.keyboard.press('Escape')
  await expect(settings).toBeHidden()

  await page.keyboard.press('ControlOrMeta+Shift+m')
  await page.getByRole('option', { name: /^Auto/ }).click()
  const { config: saved } = await call('GET')
  await call('PUT', '/config', {
    ...saved,
    categories: saved.categories.map((one) => (one.id === 'tides' ? { ...one, agent: 'plan' } : one)),
  })
  const chat = chatOf(page)
  const readSession = async () => (await workspace.agent.client.session.list()).data[0]
  await chat.send('When is high tide?')
  await expect.poll(readSession).toMatchObject({ model: { id: 'thorough' }, agent: 'plan' })
  await workspace.agent.idle((await readSession())!.id)
  await chat.send('Thank you')
  // `quick` was given no model in this test, so the fallback `swift` is used, and the agent is
  // `build` again although the prompt before ran with `plan`.
  await expect.poll(readSession).toMatchObject({ model: { id: 'swift' }, agent: 'build' })
  // That agent was only lent to the first prompt.
  await pressOnMessage(chat.prompts.first(), 'Revert to this message')
  await expect(chat.field).toHaveText('When is high tide?')
  await expect(chat.card.getByRole('button', { name: 'Agent: Build' })).toBeVisible()
  classifier.close()
})

test('a list that could not be loaded is there as soon as the server is back', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/ERR_|WebSocket|status of 50|Failed to|transport failure|OpenCode is not running/)
  const folder = join(workspace.home, '.config/opencode')
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'opencode.json'), JSON.stringify({ mcp: { servers: { tides: { type: 'local', command: ['true'] } } } }))
  await openWindow(page)
  // Set before the settings are opened, so that their first request for the list already fails.
  await page.route('**/api/config/mcp**', (route) => route.fulfill({ status: 503, json: {} }))
  const settings = await openSettings(page, 'MCP servers')
  const failure = settings.getByText('The list could not be loaded')
  await expect(failure).toBeVisible()
  // The route goes first, or loading after the restart would still meet the 503. Nothing is
  // clicked from here on: the return of the server has to be enough.
  await page.unroute('**/api/config/mcp**')
  await workspace.restart()
  await expect(failure).toBeHidden()
  await expect(settings.getByText('tides')).toBeVisible()
})
