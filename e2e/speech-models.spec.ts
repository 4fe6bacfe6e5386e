/*
 * Runs dictation and reading aloud in the browser against a model hub that the test process opens
 * itself. The `hub` fixture comes first and passes its address to the workspace through an
 * environment variable, so that the server started there asks it for models. A test then replaces
 * `hub.answer` to hold up, refuse or cut short a download, and checks what the page shows
 * meanwhile.
 */
import { findChromium, findHeadlessShell, withoutOwnPages } from '../scripts/chromium.mjs'
import { openModelHub } from '../server/voice/local/test-model-hub'
import { chatOf, openChat } from './composer'
import { expect, startWorkspace, test as base } from './workspace'

const words = 'Good morning, all tests pass.'

const test = base.extend<{ hub: Awaited<ReturnType<typeof openModelHub>> }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
  hub: async ({}, provide) => {
    const hub = await openModelHub(words)
    await provide(hub)
    hub.close()
  },
  // Depending on `hub` makes Playwright open the hub first and close it last, so the server stops
  // while its address still answers.
  workspace: async ({ hub }, provide) => {
    const workspace = await startWorkspace({ MORVALEN_MODEL_HUB: hub.address })
    await provide(workspace)
    await workspace.stop()
  },
})

test.use({
  launchOptions: {
    executablePath: findHeadlessShell() ?? findChromium() ?? undefined,
    args: [...withoutOwnPages, '--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'],
  },
})
test.skip(({ browserName }) => browserName !== 'chromium', 'only Chromium records and plays on a machine without a sound output')

test('without a key or a service, a model writes down what was said while it was still being downloaded', async ({ page, hub }) => {
  let isRefused = true
  let goOn = () => {}
  const mayGoOn = new Promise<void>((resolve) => (goOn = resolve))
  // Returns true where it has written the response itself, false where it has only waited.
  hub.answer = async (_, response) => {
    if (isRefused) response.writeHead(403).end()
    else await mayGoOn
    return isRefused
  }
  const chat = await openChat(page)
  await chatOf(page).card.getByRole('button', { name: 'Dictate' }).click()
  const panel = page.getByRole('dialog', { name: 'Dictation' })
  await expect(panel).toContainText(
    'The speech model could not be downloaded. Try again later, or choose another one. The recording goes on.',
  )
  // No press is needed after this: the page has to try the download again by itself.
  isRefused = false
  await expect(panel).toContainText('The speech model is being downloaded')
  // Insert is pressed before any model could have heard the recording, so the words can only
  // arrive after `goOn`.
  await panel.getByRole('button', { name: 'Insert', exact: true }).click()
  const strip = page.getByRole('group', { name: 'Dictation' })
  await expect(strip).toContainText('The speech model is being downloaded')
  goOn()
  await expect(strip).toBeHidden()
  await expect(chat.field).toContainText(words)
})

test('a voice is downloaded in two parts, and with that chosen, tried and deleted', async ({ page, hub }) => {
  const { answer } = hub
  hub.answer = (_, response, content) => {
    // Sends the first 100 bytes and never ends the response, so the download stays unfinished
    // until it is stopped.
    response.writeHead(200).write(content.subarray(0, 100))
    return true
  }
  await page.goto('/?settings=voice')
  await page.getByRole('combobox', { name: 'Read with' }).click()
  await page.getByRole('option', { name: 'A speech model' }).click()
  // One look at the server may fail.
  await page.route('**/api/dictation/status', (route) => route.fulfill({ json: {} }), { times: 1 })
  await page.getByRole('button', { name: 'Download Linda' }).click()
  await expect(page.getByRole('radio', { name: 'Linda' })).toBeChecked()
  await expect.poll(() => hub.asked.length).toBe(1)
  await page.getByRole('button', { name: 'Stop the download of Linda' }).click()
  // From here on the hub answers as it did in the beginning, which lets the rest arrive.
  hub.answer = answer
  await page.getByRole('button', { name: 'Continue the download of Linda' }).click()
  await page.getByRole('button', { name: 'Try' }).click()
  await expect(page.getByText('Reading aloud', { exact: true })).toHaveCount(2)
  await page.getByRole('button', { name: 'Delete Linda' }).click()
  await expect(page.getByRole('button', { name: 'Download Linda' })).toBeVisible()
})
