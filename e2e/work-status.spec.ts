/*
 * Compares the region named "Work status" with what the server's API reports, and checks how it
 * behaves beside the chat. Each test has a server and a project of its own, creates a session
 * through `agent`, opens it in the page, and reaches the panel by `panelOf` and its button by
 * `toggleOf`. Expected figures are added up here from the client's messages and sessions, not
 * copied from the page. Other tests measure the distance between rows, the width of the chat and
 * the time spent in the panel's script.
 */
import type { Locator, Page } from '@playwright/test'
import { projectIdForPath } from '../src/contract/projects'
import { openChat } from './composer'
import { openDevtools } from './engine'
import { expect, openWindow, test } from './workspace'

const panelOf = (page: Page) => page.getByRole('complementary', { name: 'Work status' })
/**
 * `exact` keeps out buttons whose names merely contain these words, for by default a name matches
 * as a part.
 */
const toggleOf = (page: Page) => page.getByRole('button', { name: 'Work status', exact: true })
/** As the panel writes amounts. */
const dollars = (amount: number) => `$${Number(amount.toFixed(4))}`

test('costs, tokens and context are the sums of what OpenCode reports', async ({ page, workspace: { agent } }) => {
  const id = await agent.createSession({ title: 'Bread' })
  await agent.show(id, 'subagents')
  await agent.idle(id)
  const { client } = agent
  // Ascending order matters: `answers.at(-1)` below has to be the latest answer.
  const { data: messages } = await client.message.list({ sessionID: id, order: 'asc' })
  const answers = messages.filter((message) => message.type === 'assistant')
  // An answer without a figure makes the whole total NaN, so a missing report fails the test
  // instead of counting as 0.
  const sum = (read: (answer: (typeof answers)[number]) => number | undefined) =>
    answers.reduce((total, answer) => total + read(answer)!, 0)
  const own = sum(({ cost }) => cost)
  const { data: sessions } = await client.session.list({ limit: 100 })
  const subagents = sessions.filter(({ parentID }) => parentID === id)
  const others = subagents.reduce((total, { cost }) => total + cost, 0)
  // The context is what the last answer reports alone, while the tokens of the turn are added over
  // all answers.
  const { input, output, reasoning, cache } = answers.at(-1)!.tokens!
  expect(subagents).toHaveLength(3)
  // With either part at 0, a panel that forgot it in the total would still pass.
  expect(Math.min(own, others)).toBeGreaterThan(0)

  await openWindow(page, id)
  const panel = panelOf(page)
  const section = (name: string) => panel.getByRole('region', { name, exact: true })
  // Rounded once, after adding: 0.00004 and 0.00004 make $0.0001, though each alone is written as
  // $0.
  await expect(section('Session')).toContainText(`Cost${dollars(own + others)}`)
  await expect(section('Session')).toContainText(`${dollars(own)} here, ${dollars(others)} by subagents`)
  // Dividing by 2000 gives the percentage of 200,000 directly: 3,000 tokens are 1.5%.
  await expect(section('Session')).toContainText(`Context${((input + output + reasoning + cache.read + cache.write) / 2000).toFixed(1)}%`)
  await expect(section('Last turn')).toContainText(`Cost${dollars(own)}`)
  await expect(section('Last turn')).toContainText(`Steps${answers.length}`)
  const [read, written] = [sum(({ tokens }) => tokens?.input), sum(({ tokens }) => tokens && tokens.output + tokens.reasoning)]
  await expect(section('Last turn')).toContainText(`Tokens${read} in, ${written} out`)
  for (const { title, cost } of subagents) {
    // The step up to the parent ties each cost to the row with that title, so that swapped amounts
    // are noticed.
    await expect(section('Subagents').getByText(title!).locator('..')).toContainText(dollars(cost))
  }
})

test('what nobody has reported yet is unknown, and then follows the work', async ({ page, workspace: { agent } }) => {
  const id = await agent.createSession({ title: 'Bread', model: 'steady' })
  const chat = await openChat(page, id)
  const session = panelOf(page).getByRole('region', { name: 'Session' })
  // The dash tells "not known" from a real 0.
  await expect(session).toContainText('Context—')
  await expect(session).toContainText('Cost—')
  await chat.send('/show todo')
  // The item and its count stand in neighbouring elements, so their texts join without a space.
  // This state passes, and has to be seen before "3 of 3".
  await expect(session).toContainText('Correct the amount of salt1 of 3')
  await expect(session).toContainText(/Context\d/)
  await expect(session).toContainText('3 of 3')
  await expect(session).toContainText('Done')
})

test('figures that become known move no row below them', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page, await agent.createSession({ title: 'Bread', model: 'steady' }))
  const section = (name: string) => panelOf(page).getByRole('region', { name, exact: true })
  // Only the distance between the two tops counts, so a shift of the whole panel changes nothing.
  const readDistance = async (one: Locator, other: Locator) => (await other.boundingBox())!.y - (await one.boundingBox())!.y
  const [context, cost] = ['Context', 'Cost'].map((label) => section('Session').getByText(label, { exact: true })) as [Locator, Locator]
  await expect(section('Session')).toContainText('Context—')
  const first = await readDistance(context, cost)
  await chat.send('/show subagents')
  await expect(section('Subagents')).toBeVisible()
  // Taken as soon as the section appears, before the wait for "Done" and for the cost of the turn.
  // Measured after those, it would be compared with itself.
  const second = await readDistance(cost, section('Subagents'))
  await expect(section('Session')).toContainText('Done')
  await expect(section('Last turn')).toContainText(/Cost\$/)
  expect(await readDistance(context, cost)).toBe(first)
  expect(await readDistance(cost, section('Subagents'))).toBe(second)
})

test('in a narrow window the panel floats, closed at first, and Escape only hides it', async ({ page, workspace: { agent } }) => {
  const id = await agent.createSession({ title: 'Bread', model: 'steady' })
  // A slow answer of a minute keeps the session at work, so that Escape in the chat would have
  // something to stop.
  await agent.show(id, 'stream seconds=60 rate=5')
  const chat = await openChat(page, id)
  await expect(panelOf(page)).toBeVisible()
  await page.setViewportSize({ width: 1024, height: 800 })
  await expect(panelOf(page)).toBeHidden()

  await toggleOf(page).click()
  await expect(panelOf(page)).toContainText('Context')
  await chat.field.focus()
  await page.keyboard.press('Escape')
  await expect(panelOf(page)).toBeHidden()
  // The hint would show that the same key press had reached the chat as well.
  await expect(page.getByText('Press Esc again to stop')).toBeHidden()

  await toggleOf(page).click()
  await panelOf(page).getByRole('button', { name: 'Choose sections' }).click()
  const dialog = page.getByRole('dialog', { name: 'Sections of the work status' })
  await dialog.getByRole('checkbox', { name: 'Project' }).click()
  // With the dialog above the panel, one Escape may close only the dialog. The panel stays, now
  // without the section that was unticked.
  await page.keyboard.press('Escape')
  await expect(dialog).toBeHidden()
  await expect(panelOf(page).getByRole('region', { name: 'Session' })).toBeVisible()
  await expect(panelOf(page).getByRole('region', { name: 'Project' })).toBeHidden()
  await page.getByRole('article', { name: 'You' }).first().click()
  await expect(panelOf(page)).toBeHidden()

  // Hiding the floating panel doesn't count for the wide window: there it shows again without a
  // click, until the button closes it.
  await page.setViewportSize({ width: 1440, height: 900 })
  await expect(panelOf(page)).toBeVisible()
  await toggleOf(page).click()
  await expect(panelOf(page)).toBeHidden()
})

test('when another panel opens or closes, the chat makes room in one way, not there and back', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page, await agent.createSession({ title: 'Bread' }))
  await expect(panelOf(page)).toBeVisible()
  // A handle leaves the array in the page, where the observer goes on filling it between the
  // calls. A plain `evaluate` would bring back a copy.
  const widths = await chat.card.evaluateHandle((card) => {
    const seen: number[] = []
    new ResizeObserver(() => seen.push(card.clientWidth)).observe(card)
    return seen
  })
  const widthsDuring = async (press: () => Promise<void>, isStatusShown: boolean) => {
    // Keeps the last width as the starting point: [900, 850, 800] becomes [800].
    await widths.evaluate((seen) => void seen.splice(0, seen.length - 1))
    await press()
    await expect(panelOf(page)).toBeVisible({ visible: isStatusShown })
    // The panel may be shown or hidden before the chat has stopped moving, and a late step back
    // has to be recorded, too.
    await page.waitForTimeout(500)
    return widths.evaluate((seen) => [...seen])
  }
  const closing = await widthsDuring(
    () => page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Notes' }).click(),
    false,
  )
  // A single width would count as sorted although nothing had moved.
  expect(closing.length).toBeGreaterThan(1)
  // Widths of 900, 700, 760 sort to 900, 760, 700, so one step back is enough to fail.
  expect(closing).toEqual(closing.toSorted((one, other) => other - one))
  const opening = await widthsDuring(() => page.getByRole('button', { name: 'Close panel' }).click(), true)
  expect(opening).toEqual(opening.toSorted((one, other) => one - other))
})

test('a panel that lay over the chat leaves it as wide as it was', async ({ page, workspace: { agent } }) => {
  await page.setViewportSize({ width: 960, height: 1000 })
  const chat = await openChat(page, await agent.createSession({ title: 'Bread' }))
  const widthOfChat = async () => (await chat.card.boundingBox())?.width
  const before = await widthOfChat()
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Notes' }).click()
  // It makes way for the panel, and leaves no room for both when it comes back.
  await page.locator('[data-sidebar-toggle]').click()
  await expect(page.getByRole('main', { name: 'Right panel' })).toBeVisible()
  await page.getByRole('button', { name: 'Close panel' }).click()
  // The width is read once, without retrying, so the right zone has to be marked as away first.
  await expect(page.locator('[data-context-zone="right"]')).toHaveAttribute('data-away', 'true')
  expect(await widthOfChat()).toBe(before)
})

test('a new session has a panel, too, which runs the commands of its project', async ({ page, workspace: { project } }) => {
  const config = { projectPath: project, projectActions: [{ id: 'wait', name: 'Wait', command: 'sleep 60' }] }
  await page.request.put(`/api/projects/${encodeURIComponent(projectIdForPath(project))}/config`, { data: config })
  await openChat(page)
  await expect(panelOf(page)).toBeHidden()
  await toggleOf(page).click()
  await panelOf(page).getByRole('button', { name: 'Run Wait' }).click()
  await expect(page.getByRole('region', { name: 'Right panel' })).toContainText('Running')
  // Clicking the button while the panel is open would close it, so it is pressed only if the panel
  // is hidden by now.
  if (await panelOf(page).isHidden()) await toggleOf(page).click()
  await panelOf(page).getByRole('button', { name: 'Stop Wait' }).click()
  await expect(panelOf(page).getByRole('button', { name: 'Run Wait' })).toBeVisible()
})

test('the panel hardly takes time while an answer streams, and none while it is closed', async ({ page, workspace: { agent } }) => {
  const id = await agent.createSession({ title: 'Bread', model: 'steady' })
  await agent.show(id, 'stream seconds=60 rate=200')
  await openChat(page, id)
  await expect(panelOf(page)).toContainText('Composing')
  const ownFile = await page.evaluate(
    () => performance.getEntriesByType('resource').find(({ name }) => /work-status-panel.*\.js/.test(name))?.name,
  )
  // Without an address no node would match, and both shares would be 0 whatever the panel did.
  expect(ownFile).toBeDefined()

  const devTools = await openDevtools(page)
  await devTools.send('Profiler.enable')
  /** The share of time in which the panel's code, or what it called, was at work. */
  const measureShare = async () => {
    await devTools.send('Profiler.start')
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 4_000)))
    const { nodes, samples = [], timeDeltas = [] } = (await devTools.send('Profiler.stop')).profile
    const own = new Set<number>()
    // Parents come before their children.
    for (const { id: node, callFrame, children = [] } of nodes) {
      if (callFrame.url === ownFile) own.add(node)
      // Handing the mark on to children counts work done elsewhere on the panel's behalf: if node
      // 5 is the panel's, calls 9, and 9 calls 12, all three count.
      if (own.has(node)) for (const child of children) own.add(child)
    }
    const sum = (times: number[]) => times.reduce((total, time) => total + time, 0)
    // Sample and time delta of the same index belong together. Own samples of 40 ms within 4 s
    // make 0.01, which is just too much below.
    return sum(timeDeltas.filter((_time, index) => own.has(samples[index]!))) / sum(timeDeltas)
  }
  expect(await measureShare()).toBeLessThan(0.01)
  await toggleOf(page).click()
  await expect(panelOf(page)).toBeHidden()
  // Exactly 0: not one sample may fall into the panel's code, even though the answer is still
  // streaming.
  expect(await measureShare()).toBe(0)
})
