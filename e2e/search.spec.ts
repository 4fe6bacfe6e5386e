/*
 * Drives the search inside a session, and the search across sessions, through a browser window. A
 * session is prepared first, by import or by prompts to the agent, then a window opens on it and
 * the keyboard does the rest. What counts as found is read from the page's highlight registry and
 * checked against what is really on top at that spot, so a match that is scrolled away or covered
 * does not pass. Requests that shall be late are held by routes, which have to stand before the
 * window opens.
 */
import type { Page } from '@playwright/test'
import { describeMessage, importSession } from './long-session'
import { expect, openWindow, test } from './workspace'

/** The text around the current match, while nothing hides it. */
function readMatch(page: Page) {
  // This function runs in the browser and can use nothing from the module around it. It answers
  // the whole text node of the match, not just the marked letters.
  return page.evaluate(() => {
    // Without a highlight of this name the list is empty, and "range" and all that follows from it
    // stay undefined, which ends in null.
    const [range] = [...(CSS.highlights.get('mv-search-current') ?? [])] as Range[]
    const box = range?.getBoundingClientRect()
    // The middle of the box is in coordinates of the viewport. Outside of it elementFromPoint
    // gives null, and under an overlay it gives the overlay.
    const seen = box && document.elementFromPoint(box.left + box.width / 2, box.top + box.height / 2)
    return seen && seen === range?.startContainer.parentElement ? range.startContainer.textContent : null
  })
}

/**
 * The words stand as "says nothing" here, so the later search for "nothing says" meets them in the
 * wrong order 120 times around its one match.
 */
const filler = Array.from({ length: 60 }, (_, index) => `Paragraph ${index} says nothing.`).join('\n\n')
const bury = (text: string) => `${filler}\n\n${text}\n\n${filler}`
/** Written, it takes a line; drawn, half of a view. */
const diagram = '```mermaid\ngraph TD; A --> B --> C --> D --> E --> F --> G --> H\n```'

/** What commands write is not searched. */
const ended = {
  type: 'shell' as const,
  status: 'exited' as const,
  output: { output: 'lighthouse', cursor: 10, size: 10, truncated: false },
}

/** The word stands deep in a prompt, a thought and an answer, each far from the next, and in one of two commands of the user. */
const messages = Array.from({ length: 400 }, (_, index) => {
  // One second lies between neighbours, so the order of the times is that of the indexes.
  const message = describeMessage(index, 1_700_000_000_000 + index * 1000)
  const command = { 280: 'cat keeper.log', 284: 'ping lighthouse.test' }[index]
  // Both commands have "lighthouse" in their output, but 280 does not have it in its command line.
  // So matches are in 8, 203, 284 and 363: four, not five.
  if (command) return { ...ended, id: message.id, time: message.time, shellID: `sh_${index}`, command }
  if (message.type === 'user') return index === 8 ? { ...message, text: bury('Where is the Lighthouse?') } : message
  const thought = { type: 'reasoning' as const, text: bury('The lighthouse may be north.'), time: message.time }
  if (index === 203) return { ...message, content: [thought, ...message.content] }
  // The diagram comes before the buried text, so its growth from a line to half a view would push
  // the match down.
  return index === 363
    ? { ...message, content: [{ type: 'text' as const, text: `${diagram}\n\n${bury('The lighthouse is south. Nothing says why.')}` }] }
    : message
})

test('a match comes into view, also one that is not loaded, folded away or deep in a long text', async ({ page, workspace }) => {
  // The executor of the promise runs at once, so the empty function is replaced before anything
  // can call it.
  let drawDiagrams = () => {}
  const drawing = new Promise<void>((resolve) => (drawDiagrams = resolve))
  await page.route('**/diagram-drawer.*', (route) => drawing.then(() => route.continue()))
  await workspace.saveSettings({ messageSearchReasoning: true })
  const session = await importSession(workspace.agent, 'Long talk', messages)
  await openWindow(page, session)
  await expect(page.getByRole('heading', { name: 'Answer 100' })).toBeVisible()
  await page.keyboard.press('ControlOrMeta+f')
  const search = page.getByRole('search').filter({ has: page.getByRole('textbox', { name: 'Search this session' }) })
  // At once: a slow machine would search for the first letters, too, and a step through their matches is forgotten with them.
  await search.getByRole('textbox').fill('LIGHTHOUSE')
  // The search begins at the last match, in message 363, and Enter goes round to the first, in
  // message 8. Each key is pressed after the checks of its row, so Escape closes the search at
  // 3/4.
  const steps = [
    ['4/4', 'is south', 'Enter'],
    ['1/4', 'Where is', 'Enter'],
    ['2/4', 'may be north', 'Enter'],
    ['3/4', 'ping lighthouse.test', 'Escape'],
  ] as const
  for (const [position, text, key] of steps) {
    await expect(search.getByRole('status')).toHaveText(position)
    await expect.poll(() => readMatch(page)).toContain(text)
    await page.keyboard.press(key)
  }
  await expect(search).toBeHidden()
  expect(await readMatch(page)).toBeNull()

  // Each of the words stands in every paragraph before it. They stay where they are when a diagram further up is drawn at last.
  await page.keyboard.press('ControlOrMeta+f')
  await search.getByRole('textbox').fill('nothing says')
  const found = page.getByText('Nothing says why.')
  await expect(found).toBeInViewport()
  await page.keyboard.press('Escape')
  // Measured from the top of the viewport: content may grow above if the scroll position makes up
  // for it.
  const readTop = () => found.evaluate((element) => element.getBoundingClientRect().top)
  const top = await readTop()
  drawDiagrams()
  // Without this wait the comparison below could pass before the diagram has taken its room.
  await expect(page.locator('[data-markdown="mermaid"] svg')).toBeAttached()
  await expect.poll(async () => Math.abs((await readTop()) - top)).toBeLessThan(2)

  // The window stands in a new session now, so the answer has to come from another one. "may be"
  // lies between the two words that are typed.
  await openWindow(page, await workspace.agent.createSession())
  await page.keyboard.press('ControlOrMeta+p')
  await page.getByRole('dialog').getByRole('combobox').fill('lighthouse north')
  await page.getByRole('option', { name: /may be north/ }).click()
  await expect(page.getByText('The lighthouse may be north.', { exact: true })).toBeInViewport()
})

test('what a keyboard types finds the quotes and accents of a text, and marks them', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  const text = 'Sören’s “gull” is Marta’s.'
  await agent.prompt(session, text)
  await agent.idle(session)
  await openWindow(page, session)
  await expect(page.getByText(text).last()).toBeVisible()
  await page.keyboard.press('ControlOrMeta+f')
  // Straight quotes, a plain "o" and a small "s" have to meet "Sören’s “gull”".
  await page.getByRole('textbox', { name: 'Search this session' }).fill(`soren's "gull"`)
  // Equality with the whole text also shows that marking has not split the text node.
  await expect.poll(() => readMatch(page)).toBe(text)
})

test('what is searched while a chat still loads is found in it, and does not go into the message', async ({
  page,
  workspace: { agent },
}) => {
  const sessions = [await agent.createSession(), await agent.createSession({ title: 'Beside' })] as const
  // Each text carries the id of its session, which tells a match in one column from one in the
  // other.
  for (const session of sessions) await agent.prompt(session, `A gull in ${session}`)
  for (const session of sessions) await agent.idle(session)
  const holdMessages = async (session: string) => {
    let goOn = () => {}
    const mayGo = new Promise<void>((resolve) => (goOn = resolve))
    await page.route(new RegExp(`${session}/message\\?`), (route) => mayGo.then(() => route.continue()))
    return goOn
  }
  // Both are held before the window opens, as either list could be asked for from then on.
  const [showMain, showBeside] = [await holdMessages(sessions[0]), await holdMessages(sessions[1])]
  const search = async (column: 'main' | 'pinned', session: string, goOn: () => void) => {
    await page.keyboard.press('ControlOrMeta+f')
    // Typed to whatever has the focus, not filled into a field: letters that went into the message
    // would be missed by the check of the value, which comes before the messages are let through.
    await page.keyboard.type('gull')
    const field = page.locator(`[data-chat-column="${column}"]`).getByRole('textbox', { name: 'Search this session' })
    await expect(field).toHaveValue('gull')
    goOn()
    await expect.poll(() => readMatch(page)).toBe(`A gull in ${session}`)
    await page.keyboard.press('Escape')
  }
  await openWindow(page, sessions[0])
  await search('main', sessions[0], showMain)
  await page.getByText('Beside', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  // The click puts the focus into the side panel, so that the shortcut opens the search of that
  // column.
  await page.locator('[data-chat-column="pinned"]').getByRole('textbox', { name: 'Message' }).click()
  await search('pinned', sessions[1], showBeside)
})
