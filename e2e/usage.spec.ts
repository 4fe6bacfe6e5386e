/*
 * Checks what the app says about usage: sums over recorded sessions, the make-up of one session's
 * context, and the limits that providers report. The sums rest on sessions imported with known
 * dates, costs and tokens, so the expected figures can be worked out by hand. The limit tests
 * start a local service and a workspace of their own, because the service's address and the keys
 * are handed over when the server starts. Recorded requests prove that sums and limits are not
 * fetched before somebody opens them.
 */
import { startLimitService } from '../server/usage/test-limit-service'
import { importSession } from './long-session'
import { expect, openWindow, startWorkspace, test, type Workspace } from './workspace'

const day = 24 * 60 * 60 * 1000

/** A session with one answer, given so many days ago. */
async function addSession({ agent }: Workspace, daysAgo: number, model: string, cost: number): Promise<void> {
  const created = Date.now() - daysAgo * day
  const id = `msg_${model}${daysAgo}`
  // Together 10,000 tokens: 1000 + 400 + 100 + 8000 + 500. Three sessions make the 30K expected
  // below, and the two of the last 7 days make 20K.
  const tokens = { input: 1000, output: 400, reasoning: 100, cache: { read: 8000, write: 500 } }
  await importSession(agent, `${model} ${daysAgo}`, [
    { id: `${id}a`, type: 'user', time: { created }, text: 'Mend the crane' },
    {
      id: `${id}b`,
      type: 'assistant',
      time: { created, completed: created + 1 },
      agent: 'build',
      model: { providerID: 'demonstration', id: model },
      content: [{ type: 'text', text: 'It turns again.' }],
      finish: 'stop',
      cost,
      tokens,
    },
  ])
}

test('the usage page shows the sums of the sessions, of a chosen period, and what nobody knows', async ({ page, workspace }) => {
  await addSession(workspace, 0, 'steady', 1.25)
  await addSession(workspace, 3, 'thorough', 2.5)
  await addSession(workspace, 20, 'swift', 0)
  const isAsked: string[] = []
  // Listens before the window opens, so a request made during the start would be caught too.
  page.on('request', (request) => request.url().includes('/api/session/stats') && isAsked.push(request.url()))
  await openWindow(page)
  expect(isAsked).toEqual([])

  await page.getByRole('button', { name: 'Usage', exact: true }).click()
  const usage = page.getByRole('region', { name: 'Usage', exact: true })
  // Goes from the label up to its parent element, which holds the value as well.
  const figure = (label: string) => usage.getByRole('term').filter({ hasText: label }).locator('..').first()
  const models = usage.getByRole('region', { name: 'Models' }).getByRole('listitem')
  await expect(figure('Cost')).toContainText('$3.75')
  await expect(figure('Tokens')).toContainText('30K')
  await expect(figure('Sessions')).toContainText('3')
  // The swift session has tokens but a cost of 0, which counts as not known rather than as free.
  // It adds nothing to the total: 1.25 + 2.50 = 3.75.
  await expect(usage).toContainText('OpenCode reports no cost for 1 step')
  await expect(models.filter({ hasText: 'Swift' }).getByRole('img', { name: 'Cost: not known' })).toBeVisible()

  await usage.getByRole('button', { name: 'Cost' }).click()
  // Sorted by cost, 2.50 comes before 1.25, although the steady session is newer.
  await expect(models.first()).toContainText('Thorough')
  const chart = usage.getByRole('group', { name: 'Day by day' })
  await chart.focus()
  // The focus lands on today with its 1.25. One step to the left is yesterday, a day without
  // sessions, which still has its place in the chart.
  await expect(usage.getByRole('status').filter({ hasText: '$1.25' })).toBeVisible()
  await page.keyboard.press('ArrowLeft')
  await expect(usage.getByRole('status').filter({ hasText: '$0.00' })).toBeVisible()

  await usage.getByRole('button', { name: '7 days' }).click()
  // The session of 20 days ago falls out of the period, and with it the one step without a known
  // cost.
  await expect(figure('Tokens')).toContainText('20K')
  await expect(usage).not.toContainText('OpenCode reports no cost')
  await page.keyboard.press('Escape')
  await expect(usage).toBeHidden()
})

test('the context panel tells what fills the context, message by message', async ({ page, workspace }) => {
  const session = await workspace.agent.createSession({ title: 'Harbor' })
  await workspace.agent.show(session, 'read')
  // Waits for the answer to end, so that the newest message is the assistant's.
  await workspace.agent.idle(session)
  await openWindow(page, session)
  await page.getByRole('button', { name: 'Context', exact: true }).click()
  const shares = page.getByRole('region', { name: 'What fills it' })
  await expect(shares).toContainText('Tools')
  const messages = page.getByRole('region', { name: 'Messages', exact: true })
  const newest = messages.getByRole('listitem').first()
  await newest.getByRole('button').click()
  await expect(newest).toContainText('"role":"assistant"')

  await workspace.agent.prompt(session, 'And the second crane?')
  await expect(messages.getByRole('listitem').filter({ hasText: 'And the second crane?' }).first()).toBeVisible()
})

test('limits are asked for only when somebody looks, and each failure says what to do', async ({ page }) => {
  const service = await startLimitService()
  const workspace = await startWorkspace({ MORVALEN_LIMIT_SERVICE: service.address, DEEPSEEK_API_KEY: 'right' })
  try {
    await page.goto(workspace.address)
    await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
    expect(service.seen).toEqual([])
    await page.getByRole('button', { name: 'Usage', exact: true }).click()
    await page.getByRole('button', { name: 'Provider limits' }).click()
    const settings = page.getByRole('dialog', { name: 'Settings' })
    await expect(settings).toContainText('CN¥110.50 left')
    // Exactly one request has gone out, for the provider whose key was given at the start. Its
    // host is the first part of the path that the service sees.
    expect(service.seen.map(({ url }) => url)).toEqual(['/api.deepseek.com/user/balance'])

    // Adding and changing a key go the same way: the last button of that name opens the field, and
    // Enter submits it.
    const enterKey = async (button: string, key: string) => {
      await settings.getByRole('button', { name: button }).last().click()
      await settings.getByRole('textbox', { name: /^Key of/ }).fill(key)
      await page.keyboard.press('Enter')
    }
    await enterKey('Add key', 'wrong')
    await expect(settings.getByRole('alert')).toContainText('refuses this key. Make a new one there')
    await enterKey('Change key', 'right')
    await expect(settings.getByRole('alert')).toBeHidden()

    await settings.getByRole('button', { name: 'Use the sign-in of “claude”' }).click()
    await expect(settings.getByRole('alert')).toContainText('Nobody is signed in. Run “claude”')
  } finally {
    // The page closes before the server it talks to, and the server before the service it asks.
    await page.close()
    await workspace.stop()
    await service.close()
  }
})

test('the work status asks for limits once they are looked at, tells when they renew, and leaves out what the user hides', async ({
  page,
}) => {
  const service = await startLimitService()
  const workspace = await startWorkspace({ MORVALEN_LIMIT_SERVICE: service.address, ZAI_API_KEY: 'right', GITHUB_TOKEN: 'without a plan' })
  try {
    const session = await workspace.agent.createSession({ title: 'Harbor' })
    await page.goto(`${workspace.address}/?session=${session}`)
    const panel = page.getByRole('complementary', { name: 'Work status' })
    await expect(panel.getByRole('button', { name: 'Limits' })).toBeVisible()
    expect(service.seen).toEqual([])
    await panel.getByRole('button', { name: 'Limits' }).click()
    // The text of neighbouring elements is joined without spaces, hence “hours7%” and
    // “usedRenews”.
    await expect(panel.getByRole('group', { name: 'Z.AI Coding Plan' })).toContainText(/Within 5 hours7% usedRenews /)
    await expect(panel.getByRole('group', { name: 'GitHub Copilot' })).toContainText('refuses this key')

    await panel.getByRole('button', { name: 'Set up providers' }).click()
    const settings = page.getByRole('dialog', { name: 'Settings' })
    await settings.getByRole('button', { name: 'Show GitHub Copilot in the work status' }).click()
    await page.keyboard.press('Escape')
    await expect(settings).toBeHidden()
    await expect(panel).not.toContainText('GitHub Copilot')
    await page.reload()
    // This wait has to come first, as a panel that is still empty would pass the next check too.
    // The limits return without a click, so the opened section outlasts the reload just as the
    // hidden provider does.
    await expect(panel).toContainText('7% used')
    await expect(panel).not.toContainText('GitHub Copilot')
  } finally {
    await page.close()
    await workspace.stop()
    await service.close()
  }
})
