/*
 * A conversation view is tested for two promises: it follows the end of a growing answer, and it
 * leaves what somebody reads where it is once they scroll back, reach for something, select or
 * open a card. Sessions are imported or played by the agent, the view is moved by wheel, keys or
 * touch, and it comes to rest before a place is noted. Watchers are started in the page before a
 * disturbance and asked after it, so movement in between counts as well. Further tests cover
 * links, loading on the way up, errors, focus and the place found again after a reload.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator, Page } from '@playwright/test'
import { openDevtools, skipFirefox } from './engine'
import { describeMessage, importLongSession, importSession, longSessionMessageId } from './long-session'
import { expect, openWindow, test, type Workspace } from './workspace'

/**
 * Locators and functions are used here instead of elements, so they still work after a reload or
 * when a row is drawn anew.
 */
const transcript = (page: Page) => page.getByRole('region', { name: 'Conversation' })
const answer = (page: Page, turn: number) => page.getByRole('heading', { name: `Answer ${turn}`, exact: true })
const toLatest = (page: Page) => page.getByRole('button', { name: 'Go to the latest message' })
/**
 * Zero means that the view is at its very end. The two heights are whole numbers while scrollTop
 * may be a fraction, so the tests compare with a margin and not with 0.
 */
const distanceToEnd = (page: Page) => transcript(page).evaluate((node) => node.scrollHeight - node.clientHeight - node.scrollTop)
const scrollTopOf = (page: Page) => transcript(page).evaluate((node) => node.scrollTop)
const heightOf = (page: Page) => transcript(page).evaluate((node) => node.scrollHeight)

/**
 * A negative distance goes towards the start. The wheel acts on what is under the mouse, which is
 * why the pointer is first put into the view, close to its left edge. The pointer stays there
 * afterwards, and the function returns only when the view has come to rest.
 */
async function wheel(page: Page, distance: number): Promise<void> {
  const box = (await transcript(page).boundingBox())!
  await page.mouse.move(box.x + 12, box.y + 200)
  await page.mouse.wheel(0, distance)
  await untilAtRest(page)
}

/** What the agent asks for next. */
async function allowNext({ client }: Workspace['agent'], sessionID: string): Promise<void> {
  // Waits until exactly one request is open, as the run may still be on its way to it. The reply
  // counts for this request alone, so a later one has to be answered by another call.
  await expect.poll(async () => (await client.permission.list({ sessionID })).length).toBe(1)
  const [request] = await client.permission.list({ sessionID })
  await client.permission.reply({ sessionID, requestID: request!.id, decision: 'once' })
}

async function untilAtRest(page: Page): Promise<void> {
  await transcript(page).evaluate(async (node) => {
    // Rest means 15 frames in a row with the same scrollTop; any change sets the count back to 0.
    // The start value of -1 makes the first frame count as a change, so a view that stands still
    // takes 16 frames. Only the position is looked at: content may go on growing below. While the
    // end of a growing answer is followed, this may not return.
    for (let calm = 0, top = -1; calm < 15; top = node.scrollTop) {
      await new Promise(requestAnimationFrame)
      calm = node.scrollTop === top ? calm + 1 : 0
    }
  })
}

/** Looks at the element in every frame, as it is painted. Answers how to ask how far it has ever been from where it began. */
async function watchPlace(element: Locator): Promise<() => Promise<number>> {
  // The handle keeps the object alive in the page, where the observer goes on writing to it
  // between calls of the test. The place noted here is the one all later frames are compared with,
  // so the watch has to begin before the step that might move something. The element itself is
  // held, not the way it was found.
  const watch = await element.evaluateHandle((watched) => {
    const { top } = watched.getBoundingClientRect()
    const seen = { farthest: 0 }
    // Observers of sizes are told last before a paint, in the order in which they were made.
    const probe = document.body.appendChild(document.createElement('div'))
    probe.style.cssText = 'position:fixed;top:0;height:1px;pointer-events:none'
    // As a late observer it sees the element after earlier ones have corrected the scroll
    // position, so a shift that is made good before the paint doesn't count. An element that was
    // taken out of the document counts as infinitely far away: drawing a new one in its place is a
    // failure too.
    new ResizeObserver(() => {
      seen.farthest = Math.max(seen.farthest, watched.isConnected ? Math.abs(watched.getBoundingClientRect().top - top) : Infinity)
    }).observe(probe)
    // A size that stays the same is not reported, so the probe changes between 1 and 2 px in width
    // and the observer is called in each frame. This runs on until the page is left or loaded
    // again.
    const tick = () => {
      probe.style.width = probe.style.width === '1px' ? '2px' : '1px'
      requestAnimationFrame(tick)
    }
    tick()
    return seen
  })
  // The number is the largest distance so far and never shrinks. A jump of 30 px that was taken
  // back still answers 30.
  return () => watch.evaluate(({ farthest }) => farthest)
}

/** Answers how to ask how far the view moved on while the next press began. A busy machine may take long to go on with the test. */
async function watchPress(page: Page): Promise<() => Promise<number>> {
  // The promise is wrapped in an object on purpose. Given back bare, it would be waited for right
  // here, before the test could make the press that fulfils it.
  const watch = await transcript(page).evaluateHandle((node) => {
    const held = async () => {
      const { timeStamp } = await new Promise<Event>((pressed) => document.addEventListener('pointerdown', pressed, { once: true }))
      const { scrollTop } = node
      // The 300 ms count from the time stamp of the press, by the clock of the page, so a slow
      // test makes the span no longer. The answer is negative if the view went back.
      while (performance.now() - timeStamp < 300) await new Promise(requestAnimationFrame)
      return node.scrollTop - scrollTop
    }
    return { drift: held() }
  })
  return () => watch.evaluate(({ drift }) => drift)
}

/** The first paragraph, heading or prompt that begins inside the view. */
async function firstInView(page: Page): Promise<Locator> {
  // The attribute gives the locator something to find. The old mark goes first, so one block at
  // most has it, and a locator from an earlier call then leads to the new block. A watcher that
  // was started before isn't affected, as it holds its element. If no block begins at or below the
  // top edge, nothing is marked.
  await transcript(page).evaluate((node) => {
    const { top } = node.getBoundingClientRect()
    node.querySelector('[data-watched]')?.removeAttribute('data-watched')
    const blocks = Array.from(node.querySelectorAll('p, h2, h3, li, pre'))
    blocks.find((block) => block.getBoundingClientRect().top >= top)?.setAttribute('data-watched', '')
  })
  return page.locator('[data-watched]')
}

test('the end is followed until the reader turns back, and then nothing moves them', async ({ page, workspace }) => {
  const { agent } = workspace
  // Four messages make a turn, so 40 of them end with Answer 10. The other numbers in these tests
  // follow in the same way: 600 messages have 150 turns.
  const session = await importLongSession(agent, 40)
  await openWindow(page, session)
  await expect(answer(page, 10)).toBeInViewport()
  await agent.client.session.switchModel({ sessionID: session, model: { providerID: 'demonstration', id: 'steady' } })
  await agent.show(session, 'stream seconds=120 rate=100')

  const opened = await heightOf(page)
  // The growth has to be seen first, since a view that stands at the end of a still text would
  // pass the next check as well. The 60 px after it leave room for a glide that trails a little
  // behind.
  await expect.poll(() => heightOf(page)).toBeGreaterThan(opened + 900)
  await expect.poll(() => distanceToEnd(page)).toBeLessThan(60)
  await expect(page.getByRole('status', { name: /is composing/ })).toBeVisible()
  await expect(toLatest(page)).toBeHidden()

  // For somebody who types, the answer grows in larger steps and is followed without a glide.
  const beforeTyping = await heightOf(page)
  // Each attempt types one more letter, which keeps the typing going while the answer grows. Until
  // 600 px have been added the result is Infinity, so an early moment at the end can't pass. The
  // limit of 2 px, in place of 60, is what tells a jump from a glide. The letters stay in the
  // field and are the message that is queued later.
  await expect
    .poll(
      async () => {
        await page.getByRole('textbox', { name: 'Message' }).press('a')
        return (await heightOf(page)) > beforeTyping + 600 ? distanceToEnd(page) : Infinity
      },
      { intervals: [30] },
    )
    .toBeLessThan(2)

  // A swipe to the side is none, though no finger moves quite level.
  const box = (await transcript(page).boundingBox())!
  await page.mouse.move(box.x + 12, box.y + 200)
  // Together the five events go 200 px to the side and 5 px up. Those 5 px must not count as
  // turning back.
  for (let step = 0; step < 5; step++) await page.mouse.wheel(40, -1)
  const beforeGrowth = await heightOf(page)
  await expect.poll(() => heightOf(page)).toBeGreaterThan(beforeGrowth + 400)
  await expect.poll(() => distanceToEnd(page)).toBeLessThan(60)

  // The smallest turn of the wheel is enough.
  await wheel(page, -10)
  const drift = await watchPlace(await firstInView(page))
  await page.evaluate('__morvalenStreamPerformance.setEnabled(true)')
  await expect.poll(() => distanceToEnd(page)).toBeGreaterThan(600)
  // A metric without an entry counts as 0, which is also what a recording that doesn't work would
  // give.
  const count = (name: string) =>
    page.evaluate<number>(`__morvalenStreamPerformance.getSnapshot().entries.find(({ metric }) => metric === '${name}')?.count ?? 0`)
  // This count proves that rows are drawn and recorded while the answer grows. Only with that does
  // the 0 for the settled ones say something: they were not drawn again.
  await expect.poll(() => count('ui.message_list_entry.render')).toBeGreaterThan(5)
  expect(await count('ui.message_list_entry.render.settled')).toBe(0)
  expect(await drift()).toBeLessThan(1)

  // What is queued is not in the conversation yet, so there is nothing to go to.
  await page.getByRole('textbox', { name: 'Message' }).press('Enter')
  const removeQueued = page.getByRole('button', { name: 'Remove from the queue' })
  await expect(removeQueued).toBeVisible()
  // The watcher is still the one from the turn of the wheel, so the limit covers everything since
  // then, the queued message included.
  await untilAtRest(page)
  expect(await drift()).toBeLessThan(1)
  await removeQueued.click()

  // Without a glide too.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await toLatest(page).click()
  await expect.poll(() => distanceToEnd(page)).toBeLessThan(60)
  const resumed = await heightOf(page)
  // The earlier watcher is of no use from here on, as the view moves again. Growth by 1,500 px
  // shows that the press took up following and didn't just go to the end once.
  await expect.poll(() => heightOf(page)).toBeGreaterThan(resumed + 1500)
  await expect.poll(() => distanceToEnd(page)).toBeLessThan(60)

  // Selecting text is reading too.
  await transcript(page)
    .getByText('Then it cools.')
    .last()
    .evaluate((text) => getSelection()!.selectAllChildren(text))
  await expect(toLatest(page)).toBeVisible()
  // Announcements are asked to be attached and not visible, since they are there to be read out.
  await expect(page.locator('[aria-live=polite]').getByText('Working', { exact: true })).toBeAttached()
  await agent.client.session.interrupt({ sessionID: session })
  await expect(page.getByRole('status', { name: /is composing/ })).toBeHidden()
  await expect(page.locator('[aria-live=polite]').getByText('Stopped', { exact: true })).toBeAttached()
})

test('what somebody reaches for stays under the mouse while an answer grows, and then the end is followed again', async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession({ model: 'steady' })
  await openWindow(page, session)
  await agent.show(session, 'stream seconds=60 rate=100')
  const copyButtons = page.getByRole('button', { name: 'Copy code' })
  await expect.poll(() => copyButtons.count()).toBeGreaterThan(4)

  const view = (await transcript(page).boundingBox())!
  await page.mouse.move(view.x + 12, view.y + 200)
  // The last block may still be written to, so the one before it is taken. The same locator would
  // mean another button as soon as a further block appears, which is why the watcher and the box
  // are both taken now.
  const button = copyButtons.nth(-2)
  // The mouse is already over the text at this point. The button must therefore keep its place
  // from the first movement on, not only once the pointer has reached it; otherwise the measured
  // spot would be wrong by the time of the press.
  const drift = await watchPlace(button)
  const { x, y, width, height } = (await button.boundingBox())!
  await page.waitForTimeout(50)
  await page.mouse.move(x + width / 2, y + height / 2)
  await page.waitForTimeout(150)
  await page.mouse.down()
  // Some press slowly.
  await page.waitForTimeout(700)
  // More than 200 px below the view show that the answer went on growing meanwhile. Without that,
  // a button at rest would prove nothing.
  expect(await distanceToEnd(page)).toBeGreaterThan(200)
  expect(await drift()).toBeLessThan(1)
  await page.mouse.up()
  await expect(page.getByRole('button', { name: 'Copied' })).toBeAttached()
  await expect.poll(() => distanceToEnd(page)).toBeLessThan(60)

  // A hand that goes on across the text reaches for nothing.
  const grown = (await heightOf(page)) + 1500
  // The remainder moves the pointer between 0 and 8 px to the right, so each step is a real
  // movement. The loop ends when the answer has grown by 1,500 px.
  for (let step = 0; (await heightOf(page)) < grown; step++) await page.mouse.move(view.x + 12 + (step % 9), view.y + 200)
  // One that was held would be left behind by all of that.
  expect(await distanceToEnd(page)).toBeLessThan(600)
  await expect(toLatest(page)).toBeHidden()

  // Where it presses, words are about to be selected.
  const moved = await watchPress(page)
  await page.mouse.down()
  expect(await moved()).toBe(0)
  await page.mouse.up()

  // It comes from there to the way back as well, and that works at once.
  await wheel(page, -700)
  await page.waitForTimeout(1_500)
  // Deliberately not awaited: the promise is fulfilled by the click that comes further down. It
  // measures from that click to the first frame in which the view has moved, by the clock of the
  // page, so delays in the test don't count.
  const wait = transcript(page).evaluate(async (node) => {
    await new Promise((pressed) => document.addEventListener('click', pressed, { once: true }))
    const [pressedAt, { scrollTop }] = [performance.now(), node]
    while (node.scrollTop === scrollTop) await new Promise(requestAnimationFrame)
    return performance.now() - pressedAt
  })
  await page.mouse.move(view.x + 20, view.y + 200)
  await toLatest(page).click()
  expect(await wait).toBeLessThan(350)
})

test('a finger presses what it touches while an answer grows', async ({ page, workspace: { agent } }) => {
  const devtools = await openDevtools(page)
  const session = await agent.createSession({ model: 'steady' })
  await openWindow(page, session)
  await agent.show(session, 'stream seconds=60 rate=100')
  await expect.poll(() => scrollTopOf(page)).toBeGreaterThan(400)
  const { x, y } = (await page.getByRole('button', { name: 'Copy code' }).last().boundingBox())!
  const top = await scrollTopOf(page)
  const drift = await watchPress(page)
  // Start and end of the touch are sent one by one, so the finger stays down while the drift is
  // measured. A tap would have ended before the 300 ms are over.
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 10, y: y + 10 }] })
  expect(await drift()).toBe(0)
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  // The 0 px above mean something only if the answer was still growing. That the view moves on by
  // 100 px after the finger is lifted shows both this and that following goes on.
  await expect.poll(() => scrollTopOf(page)).toBeGreaterThan(top + 100)
})

test('a command that is opened just above the message field shows what it writes', async ({ page, workspace: { agent } }) => {
  const sessionID = await importLongSession(agent, 40)
  await agent.client.session.switchModel({ sessionID, model: { providerID: 'demonstration', id: 'steady' } })
  await openWindow(page, sessionID)
  await agent.show(sessionID, 'slow-command')
  const command = transcript(page).getByRole('button', { name: /Shell Command/ })
  await expect(command).toBeInViewport()
  await untilAtRest(page)
  await command.click()
  await expect(page.getByText('15 to go')).toBeAttached()
  const composer = page.getByRole('region', { name: 'Composer' })
  // The space between the top of the command and the top of the message field. It has to pass 150
  // px, so the command must move up to make room for its output, while its header stays in view.
  const room = async () => (await composer.boundingBox())!.y - (await command.boundingBox())!.y
  await expect.poll(room).toBeGreaterThan(150)
  await expect(command).toBeInViewport()
})

test('a change that is opened just above the message field stays in sight while the agent goes on', async ({
  page,
  workspace: { agent, project },
}) => {
  const sessionID = await importLongSession(agent, 40)
  await agent.client.session.switchModel({ sessionID, model: { providerID: 'demonstration', id: 'steady' } })
  // So the run waits whenever it writes the settings, the second time right after a change of another file.
  const permissions = [{ action: 'edit', resource: '*settings.json', effect: 'ask' }]
  await writeFile(join(project, 'opencode.json'), JSON.stringify({ permissions }))
  await openWindow(page, sessionID)
  await agent.show(sessionID, 'edit')
  // Lets the first change of the settings through. The run then goes on to the second and waits
  // again, and by that time both changes of the other file are in the conversation.
  await allowNext(agent, sessionID)
  const change = transcript(page).getByRole('button', { name: /Edit File.*scale/ })
  await expect(change).toHaveCount(2)
  await page.getByRole('button', { name: 'Collapse the permission request' }).click()
  await untilAtRest(page)
  // The change is opened while the run waits for a reply, so nothing grows at that moment. The
  // replies and the stream that follow push content in below the open card, which must not carry
  // it away.
  await change.last().click()
  await allowNext(agent, sessionID)
  await allowNext(agent, sessionID)
  await agent.show(sessionID, 'stream seconds=4 rate=200')
  await agent.idle(sessionID)
  await expect(toLatest(page)).toBeVisible()
  await expect(transcript(page).getByText('const decimals = 2')).toBeInViewport()
})

test('the place stays when cards open, things above grow, history arrives and the window changes', async ({ page, workspace }) => {
  skipFirefox(page, 'a test scrolls what it clicks to the middle there')
  await openWindow(page, await importLongSession(workspace.agent, 600))
  await expect(answer(page, 150)).toBeInViewport()

  // At the end, where following would pull the card away.
  const activity = page
    .locator('[data-turn-id]', { has: answer(page, 150) })
    .getByRole('button', { expanded: false })
    .first()
  const header = await watchPlace(activity)
  await activity.click()
  // Message 598 belongs to the last turn, made of 596 to 599, so its command becomes visible only
  // by unfolding that turn.
  await expect(page.getByText('npm test -- part-598')).toBeVisible()
  await untilAtRest(page)
  expect(await header()).toBeLessThan(1)

  await wheel(page, -1500)
  const place = await watchPlace(await firstInView(page))
  // Stands in for a row above that grows late: 333 px are put straight into the first drawn turn,
  // without the application knowing of it.
  await transcript(page).evaluate((node) => {
    const above = node.querySelector('[data-turn-id]')!
    above.append(Object.assign(document.createElement('div'), { style: 'height: 333px' }))
  })
  await untilAtRest(page)
  // Measured after the added block has settled, so its 333 px don't count towards the growth that
  // older messages have to bring.
  const before = await heightOf(page)
  // A real click would scroll the button into view and so move the reader. The event reaches it
  // where it is.
  await page.getByRole('button', { name: 'Load older messages' }).dispatchEvent('click')
  await expect.poll(() => heightOf(page)).toBeGreaterThan(before + 2000)
  await untilAtRest(page)
  expect(await place()).toBeLessThan(1)

  await page.getByRole('navigation', { name: 'Prompts of this conversation' }).getByRole('option', { name: 'Question 140' }).click()
  await untilAtRest(page)
  const prompt = await watchPlace(transcript(page).getByText('Question 140'))
  for (const size of [
    { width: 900, height: 600 },
    { width: 1300, height: 900 },
  ]) {
    await page.setViewportSize(size)
    await untilAtRest(page)
  }
  expect(await prompt()).toBeLessThan(1.5)
  // The panels make room only after a moment in which they leave next to nothing.
  await page.setViewportSize({ width: 390, height: 844 })
  await untilAtRest(page)
  await expect(transcript(page).getByText('Question 140')).toBeInViewport()

  // So narrow is the window in the sidebar of an editor.
  await page.setViewportSize({ width: 190, height: 844 })
  await page.reload()
  await expect(transcript(page).getByText('Question 140')).toBeInViewport()
})

test('a session of 5,000 messages opens with a few rows, and has no blank on the way to its start', async ({ page, workspace }) => {
  test.slow()
  await openWindow(page, await importLongSession(workspace.agent, 5000))
  await expect(answer(page, 1250)).toBeInViewport()
  expect(await distanceToEnd(page)).toBeLessThan(2)
  // Of the 1,250 turns fewer than 20 may be in the document.
  expect(await page.locator('[data-turn-id]').count()).toBeLessThan(20)

  // A page that arrives in the middle of a scroll lasts the reader for a while: it is not followed by the next at once.
  const pages = await transcript(page).evaluate(async (node) => {
    const count = () => performance.getEntriesByType('resource').filter(({ name }) => /\/message\?.*cursor=/.test(name)).length
    performance.clearResourceTimings()
    // The count of frames goes down only once a page has arrived, so there are 40 more frames
    // after the first one, in which a second would be noticed. The list of requests is cleared
    // before, and only those with a cursor count.
    for (let framesLeft = 40; framesLeft > 0; framesLeft -= Math.min(1, count())) {
      // Steps of 200 px lead quickly towards the start. Within four heights of the view from the
      // top, or once a page is there, they shrink to 2 px, which makes 80 px in the 40 frames: the
      // reader is still moving but hardly gets further.
      node.scrollTop -= count() === 0 && node.scrollTop > 4 * node.clientHeight ? 200 : 2
      await new Promise(requestAnimationFrame)
    }
    return count()
  })
  expect(pages).toBe(1)

  const trip = await transcript(page).evaluate(async (node) => {
    const seen = { blanks: 0, jumps: 0, mostRows: 0 }
    const painted = () => new Promise((resolve) => requestAnimationFrame(resolve))
    // Short and long strides, which end among rows that are drawn and far beyond them.
    for (let step = 0; node.scrollTop > 0 || node.querySelector('button')?.textContent === 'Load older messages'; step++) {
      const view = node.getBoundingClientRect()
      const read = Array.from(node.querySelectorAll('p')).find((text) => text.getBoundingClientRect().top > view.top)!
      // The strides repeat as 400, 400, 1500 and 9000 px and never go beyond the top: with 250 px
      // left, the stride is 250. At the top it is 0, and the loop then waits there for older
      // messages while the text has to stay where it is.
      const [top, stride] = [read.getBoundingClientRect().top, Math.min(node.scrollTop, [400, 400, 1500, 9000][step % 4]!)]
      node.scrollTop -= stride
      // Rows that turn out lower than estimated bring the top nearer, and a stride towards it ends sooner.
      const isChecked = stride === 0 || (stride <= 400 && node.scrollTop > 400)
      await painted()
      // Scrolling up by a stride moves the text down by the same amount: from 120 px, a stride of
      // 400 has to bring it to 520. More than 1 px of difference counts as a jump.
      if (isChecked && Math.abs(read.getBoundingClientRect().top - top - stride) > 1) seen.jumps += 1
      const rows = node.querySelectorAll('[data-turn-id]')
      const [first, last] = [rows[0]!.getBoundingClientRect(), rows[rows.length - 1]!.getBoundingClientRect()]
      // The drawn rows have to cover the view. A first row that begins more than 50 px below its
      // top, or a last one that ends more than 10 px above its bottom, leaves a blank.
      if (first.top > view.top + 50 || last.bottom < view.bottom - 10) seen.blanks += 1
      seen.mostRows = Math.max(seen.mostRows, rows.length)
    }
    return seen
  })
  expect(trip).toMatchObject({ blanks: 0, jumps: 0 })
  // Rows that were passed have to leave the document again, or their number would grow all the way
  // up.
  expect(trip.mostRows).toBeLessThan(40)
  await expect(answer(page, 1)).toBeInViewport()

  await transcript(page).press('End')
  await expect(answer(page, 1250)).toBeInViewport()
})

test('links, the timeline and the navigator lead to a message, also one that is folded away or not loaded', async ({ page, workspace }) => {
  test.slow()
  const session = await importLongSession(workspace.agent, 400)
  // Message 21 is a step inside the sixth turn, which has messages 20 to 23. The link must
  // therefore load older messages and unfold the work as well.
  await openWindow(page, `${session}&message=${longSessionMessageId(21)}`)
  await expect(page.getByText('npm test -- part-21', { exact: true })).toBeInViewport({ timeout: 20_000 })

  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.press('t')
  const timeline = page.getByRole('dialog', { name: 'Timeline' })
  await timeline.getByRole('combobox').fill('nothing of the kind')
  await expect(timeline.getByText('No prompts found')).toBeVisible()
  await timeline.getByRole('combobox').fill('question 4')
  // Going up from the first match leads around to the last one. Among 100 prompts, the text
  // matches 4 and 40 to 49, so Question 49 is chosen.
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  await expect(timeline).toBeHidden()
  await expect(answer(page, 49)).toBeInViewport()
  // Messages are counted from 0 and turns from 1, so turn 49 begins with message 48 × 4 = 192.
  await expect(page).toHaveURL(new RegExp(`#message-${longSessionMessageId(48 * 4)}$`))

  await expect(transcript(page)).toBeFocused()
  // The focus is taken out of the conversation first. That it is back there at the end is then the
  // work of the navigator.
  await page.getByRole('textbox', { name: 'Message' }).focus()
  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.press('n')
  const rail = page.getByRole('listbox', { name: 'Prompts of this conversation' })
  await expect(rail.getByRole('option', { selected: true })).toHaveAccessibleName('Question 49')
  await page.keyboard.press('Home')
  await page.keyboard.press('Enter')
  await expect(answer(page, 1)).toBeInViewport()
  await expect(transcript(page)).toBeFocused()

  // Only the fragment changes, so nothing is loaded anew and the view has to react to the change
  // itself. The reload after it tests the same address on opening.
  await page.evaluate((id) => (location.hash = `#turn-${id}`), longSessionMessageId(59 * 4))
  await expect(answer(page, 60)).toBeInViewport()
  await page.reload()
  await expect(answer(page, 60)).toBeInViewport()
  await toLatest(page).click()
  await expect(answer(page, 100)).toBeInViewport()
  // If the fragment stayed, the next reload would lead back to turn 60 and not to the end.
  await expect(page).not.toHaveURL(/#/)
})

test('a picture that arrives above what is read moves nothing, and following stops at a tall page', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession()
  for (const script of ['images', 'stream seconds=0.1 rate=1500']) {
    await agent.show(session, script)
    await agent.idle(session)
  }
  const missing = transcript(page).getByText('And a picture that is not there')
  for (const { distance, isInSight } of [
    { distance: 450, isInSight: false },
    { distance: 40, isInSight: true },
  ]) {
    // Holds the pictures back until the test calls this. The real function is put in as soon as
    // the promise is made, which happens at once, so the empty one is never the one called below.
    let deliver = () => {}
    const delivered = new Promise<void>((resolve) => (deliver = resolve))
    await page.route('**/api/fs/raw?*', (route) => delivered.then(() => route.continue()))
    // Waiting begins before the window is opened, since the request might otherwise be over before
    // anybody listens. It is awaited only after the way to the end and back.
    const asked = page.waitForRequest('**/api/fs/raw?*')
    await openWindow(page, session)
    await transcript(page).press('End')
    await expect(page.getByText('Then it cools.').last()).toBeInViewport()
    await transcript(page).press('Home')
    await asked
    await wheel(page, distance)
    const place = await watchPlace(isInSight ? missing : await firstInView(page))
    const before = await heightOf(page)
    deliver()
    await expect.poll(() => heightOf(page)).toBeGreaterThan(before + 50)
    // In the first round the picture has to be out of sight, or the case of one that arrives above
    // the view would not have been tested.
    if (!isInSight) await expect(transcript(page).getByText('Hills at noon')).not.toBeInViewport()
    await untilAtRest(page)
    expect(await place()).toBeLessThan(1)
  }

  // Nor does it when the page is opened again at a place where the picture was there already.
  await page.setViewportSize({ width: 1440, height: 600 })
  const { y } = (await missing.boundingBox())!
  // Brings the text to about 315 px below the top of the window: if it was at 700, the wheel goes
  // 385 px down.
  await wheel(page, y - 315)
  let deliverAgain = () => {}
  const deliveredAgain = new Promise<void>((resolve) => (deliverAgain = resolve))
  await page.route('**/api/fs/raw?*', (route) => deliveredAgain.then(() => route.continue()))
  await page.reload()
  await expect(missing).toBeInViewport()
  await untilAtRest(page)
  // The reload has held the picture back once more, so this is the height without it, and the
  // growth that follows is its arrival.
  const before = await heightOf(page)
  const place = await watchPlace(missing)
  deliverAgain()
  await expect.poll(() => heightOf(page)).toBeGreaterThan(before + 50)
  expect(await place()).toBeLessThan(1)
  await page.setViewportSize({ width: 1440, height: 900 })

  await transcript(page).press('End')
  // With 1,100 px the page is taller than the window of 900, so its beginning and its end can't
  // both be in view.
  await writeFile(join(project, 'tall.html'), '<h1>Top</h1><div style="height:1100px"></div>')
  await agent.show(session, 'ask-page tall.html')
  await expect(toLatest(page)).toBeVisible()
  const topOf = async (element: Locator) => (await element.boundingBox())!.y
  // How far the frame begins below the top of the view. Between 0 and 40 px its beginning can
  // still be seen; had the end been followed further, the number would be negative.
  const belowTop = (await topOf(page.locator('iframe[title="tall.html"]'))) - (await topOf(transcript(page)))
  expect(belowTop).toBeGreaterThan(0)
  expect(belowTop).toBeLessThan(40)
})

test('a chat that can not be loaded or drawn says so, and can be tried again', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/500/, /Broken on purpose/)
  const session = await importLongSession(workspace.agent, 8)
  await page.route('**/api/session/*/message?*', (route) => route.fulfill({ status: 500, json: { message: 'Broken on purpose' } }))
  await openWindow(page, session)
  await expect(page.getByText('This conversation could not be loaded.')).toBeVisible()

  // Loading works again from here, so what fails next is the drawing and not the request.
  await page.unrouteAll()
  // The list makes this observer when it is first drawn.
  const mend = await page.evaluateHandle(() => {
    const { observe } = ResizeObserver.prototype
    ResizeObserver.prototype.observe = function (this: ResizeObserver, element, options) {
      // Only the element of the conversation raises the error. Other observers are passed on to
      // the real method, so the rest of the page keeps working.
      if (element.matches('.mv-transcript')) throw new Error('Broken on purpose')
      observe.call(this, element, options)
    }
    // The way back is given out as a function that stays in the page. It has to be called before
    // the button is pressed, or drawing would fail again.
    return () => void (ResizeObserver.prototype.observe = observe)
  })
  await page.getByRole('main').getByRole('button', { name: 'Try again' }).click()
  const card = page.getByRole('alert').filter({ hasText: 'This chat could not be shown' })
  await card.getByText('Details').click()
  await expect(card).toContainText('Error: Broken on purpose')
  await mend.evaluate((restore) => restore())
  await card.getByRole('button', { name: 'Show it again' }).click()
  await expect(answer(page, 2)).toBeInViewport()
})

test('a newcomer without a project is told what to do, and who answers', async ({ page, workspace }) => {
  await workspace.saveSettings({ projects: [] })
  await openWindow(page)
  const main = page.getByRole('main')
  await expect(main.getByRole('heading', { name: 'What shall we work on?' })).toBeVisible()
  await expect(main.getByRole('button', { name: 'Add a project' })).toBeVisible()
  await expect(main.getByText('The demonstration agent answers here')).toBeVisible()
  await main.getByRole('button', { name: '/show' }).click()
  await expect(transcript(page).getByText('/show edit')).toBeVisible()
})

test('a session is where its reader left it after a switch and after a reload, with what was unfolded', async ({
  page,
  context,
  workspace,
}) => {
  const session = await importLongSession(workspace.agent, 600)
  await importLongSession(workspace.agent, 8)
  await openWindow(page, session)
  await expect(answer(page, 150)).toBeInViewport()
  // Beyond the messages that a session is opened with.
  for (let turn = 0; turn < 3; turn++) await wheel(page, -4000)
  const activity = transcript(page).getByRole('button', { name: /^Activity/ })
  // The position of the first row that begins below the top edge. It is used to pick the activity
  // button as well, which relies on there being one such button for each drawn row.
  const place = await transcript(page).evaluate((node) => {
    const rows = Array.from(node.querySelectorAll('[data-turn-id]'))
    return rows.findIndex((row) => row.getBoundingClientRect().top > node.getBoundingClientRect().top)
  })
  await activity.nth(place).click()
  await untilAtRest(page)
  // Moves on into the unfolded work, so the place to be found again is a row that exists only
  // while the work is unfolded.
  await wheel(page, 130)

  // A row of the work that was unfolded.
  const command = await transcript(page).evaluate((node) => {
    const rows = Array.from(node.querySelectorAll('button')).filter(({ textContent }) => /npm test -- part-\d+/.test(textContent))
    const seen = rows.find((row) => row.getBoundingClientRect().top > node.getBoundingClientRect().top)
    return /npm test -- part-\d+/.exec(seen!.textContent)![0]
  })
  const row = page.getByText(command, { exact: true })
  const left = (await row.boundingBox())!.y
  // While the row is missing the distance is Infinity, so polling goes on. The short timeout and
  // the catch keep a single attempt from waiting long or ending the test.
  const distance = async () => Math.abs(((await row.boundingBox({ timeout: 500 }).catch(() => null))?.y ?? Infinity) - left)

  await page.getByRole('button', { name: '8 messages', exact: true }).click()
  await expect(answer(page, 2)).toBeInViewport()
  await page.goBack()
  await expect.poll(distance).toBeLessThan(1.5)
  await page.reload()
  await expect.poll(distance).toBeLessThan(1.5)

  // Whoever was at the end finds the end.
  await transcript(page).press('End')
  await expect(answer(page, 150)).toBeInViewport()
  await page.reload()
  await expect(answer(page, 150)).toBeInViewport()

  // Nor does another window show where they once were, when they have gone on since they came back to it.
  await wheel(page, -4000)
  await page.reload()
  await expect(answer(page, 150)).not.toBeInViewport()
  await untilAtRest(page)
  // A page of the same context shares the local storage of the first but has a session storage of
  // its own, so it stands for a second window of the same browser.
  const openBeside = async () => {
    // Both windows of a test believe that they have the focus.
    await page.evaluate(() => window.dispatchEvent(new Event('blur')))
    const other = await context.newPage()
    await openWindow(other, session)
    return other
  }
  const beside = await openBeside()
  // Something has to be drawn first, since an empty conversation would pass the check that the end
  // is not in view.
  await expect(transcript(beside).getByRole('article').first()).toBeVisible()
  await expect(answer(beside, 150)).not.toBeInViewport()

  // Whoever reads on there finds the first window where that one was left.
  await page.getByRole('button', { name: '8 messages', exact: true }).click()
  await expect(answer(page, 2)).toBeInViewport()
  await transcript(beside).press('End')
  await expect(answer(beside, 150)).toBeInViewport()
  await beside.evaluate(() => window.dispatchEvent(new Event('blur')))
  await beside.close()
  await page.goBack()
  // The other session has to be gone before rest is waited for; otherwise its view might be the
  // one that is measured.
  await expect(answer(page, 2)).toBeHidden()
  await untilAtRest(page)
  await expect(answer(page, 150)).not.toBeInViewport()
  await transcript(page).press('End')
  await expect(answer(page, 150)).toBeInViewport()
  await expect(answer(await openBeside(), 150)).toBeInViewport()
})

test('a long answer that was seen growing is where its reader left it after a reload', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ model: 'steady' })
  await openWindow(page, session)
  await agent.show(session, 'stream seconds=2 rate=600')
  await agent.idle(session)
  // The reply must have left its streaming form before the place is taken, so the heights are
  // those of the finished answer.
  await expect(page.locator('[data-streaming-reply]')).toHaveCount(0)
  await wheel(page, -700)
  const left = await scrollTopOf(page)
  // Makes sure that the answer is long. Near the start, a view that had lost its place could be
  // close to the right one by chance.
  expect(left).toBeGreaterThan(5000)
  await page.reload()
  await expect.poll(async () => Math.abs((await scrollTopOf(page)) - left)).toBeLessThan(1.5)
})

test('a chat opens at the turn that was read when its work is folded away by then', async ({ page, workspace: { agent, project } }) => {
  const session = await importLongSession(agent, 40)
  // So the run waits before each of its two commands.
  const permissions = [{ action: 'shell', resource: '*', effect: 'ask' }]
  await writeFile(join(project, 'opencode.json'), JSON.stringify({ permissions }))
  await openWindow(page, session)
  await agent.show(session, 'day')
  await allowNext(agent, session)
  await expect(page.getByText('so one change is enough')).toBeAttached()
  // Opening a command counts as reading, so the end is no longer followed, as the button checked
  // next shows.
  await transcript(page).getByRole('button', { name: 'Shell Command' }).first().click()
  await expect(toLatest(page)).toBeVisible()
  await allowNext(agent, session)
  await agent.idle(session)
  const result = page.getByText('Scaled amounts are rounded')
  await expect(result).toBeAttached()
  // The result lies outside the view before the reload. That it is in view afterwards is therefore
  // due to opening the chat, not to where the view already was.
  await expect(result).not.toBeInViewport()
  await page.reload()
  await expect(result).toBeInViewport()
})

test('a chat opens where it was left in a turn that is longer than what is loaded at first', async ({ page, workspace: { agent } }) => {
  const messages = Array.from({ length: 440 }, (_, index) => {
    const message = describeMessage(index, Date.now() - (500 - index) * 1000)
    const isStep = index > 4 && index < 427
    // Messages 5 to 426 become steps of the turn that began before them. A number of the form 4n +
    // 1 gives such a step, so message 400 is described as number 1601. Its own id and time are
    // kept, so the order stays right and a link to message 400 still finds it.
    return isStep ? { ...describeMessage(index * 4 + 1, message.time.created), id: message.id } : message
  })
  const session = await importSession(agent, 'Long turn', messages)
  const step = page.getByText(`npm test -- part-${400 * 4 + 1}`, { exact: true })
  await openWindow(page, `${session}&message=${longSessionMessageId(400)}`)
  await expect(step).toBeInViewport()
  await untilAtRest(page)
  // Opened without the link this time, so the step can be found only from the place that was kept.
  await openWindow(page, session)
  await expect(step).toBeInViewport()
})

test('the Tab key moves nobody away, and the focus stays in the conversation when its row goes', async ({ page, workspace }) => {
  await openWindow(page, await importLongSession(workspace.agent, 600))
  await expect(answer(page, 150)).toBeInViewport()
  await wheel(page, -1500)
  const place = await watchPlace(await firstInView(page))
  const focused = page.locator(':focus')

  // The last control of the conversation comes before this one, far below the view.
  await toLatest(page).focus()
  // How many controls lie between the button and the conversation isn't fixed here, so up to five
  // steps back are allowed. The check after the loop fails if that was not enough.
  for (let steps = 0; steps < 5 && !(await transcript(page).evaluate((node) => node === document.activeElement)); steps++) {
    await page.keyboard.press('Shift+Tab')
  }
  await expect(transcript(page)).toBeFocused()
  // The first control of the conversation is the button for older messages, far above.
  await page.keyboard.press('Tab')
  // The Tab key has to go to a control that is in sight. Going to the first in the document would
  // scroll the reader far up.
  await expect(transcript(page).locator(':focus')).toBeInViewport()
  await expect(focused).not.toHaveText('Load older messages')
  await untilAtRest(page)
  expect(await place()).toBeLessThan(1)

  // Takes the row with the focused control so far away that it leaves the document. The focus has
  // to pass to the conversation, or the End key would no longer reach it.
  await wheel(page, -9000)
  await expect(transcript(page)).toBeFocused()
  await page.keyboard.press('End')
  await expect(answer(page, 150)).toBeInViewport()
})

test('folding away a turn’s work moves no text that is being read, also when the turn ends', async ({ page, workspace }) => {
  const { agent } = workspace
  const messages = Array.from({ length: 40 }, (_, index) => describeMessage(index, Date.now() - (100 - index) * 1000))
  const start = [
    { type: 'text' as const, text: 'One moment.' },
    { type: 'reasoning' as const, text: 'That should do.' },
  ]
  const session = await importSession(
    agent,
    'Folds',
    messages.map((message) => {
      // Only the answer that ends a turn gets the two extra parts in front, so folding has text
      // and thinking to hide right before what is read.
      return message.type === 'assistant' && message.finish === 'stop' ? { ...message, content: [...start, ...message.content] } : message
    }),
  )
  await openWindow(page, session)
  await expect(answer(page, 10)).toBeInViewport()
  const turn = page.locator('[data-turn-id]', { has: answer(page, 9) })
  const activity = turn.getByRole('button', { name: /^Activity/ })
  await activity.click()
  await expect(turn).toContainText(/One moment\..*Thinking.*Answer 9/s)
  await untilAtRest(page)
  // Puts the heading 5 px below the top edge. With the view at 50 and the heading at 300, the view
  // scrolls by 245 and the heading ends at 55. All of the work above it is then out of sight.
  await answer(page, 9).evaluate((heading) => {
    const node = heading.closest('[data-scrollbar="chat"]')!
    node.scrollTop += heading.getBoundingClientRect().top - node.getBoundingClientRect().top - 5
  })
  await untilAtRest(page)
  const read = await watchPlace(answer(page, 9))
  // The button is above the view, and a real click would scroll to it and spoil the place that is
  // being watched.
  await activity.dispatchEvent('click')
  await expect(activity).toHaveAttribute('aria-expanded', 'false')
  await untilAtRest(page)
  expect(await read()).toBeLessThan(1)

  await transcript(page).press('End')
  await agent.show(session, 'question')
  await expect(page.getByText('Which units should recipes use?').first()).toBeVisible()
  await untilAtRest(page)
  await wheel(page, -60)
  const place = await watchPlace(await firstInView(page))
  const lastActivity = page.getByRole('button', { name: /^Activity/ }).last()
  const lastRow = page.locator('[data-live-activity-content]').last().getByRole('button').last()
  // Gives the focus to a row of the work that is about to be folded, without letting the browser
  // scroll to it.
  await lastRow.evaluate((row) => row.focus({ preventScroll: true }))
  // The turn waits for an answer to its question. Cancelling the form lets it end while the reader
  // is scrolled back and the watcher runs.
  const [form] = await agent.client.session.form.list({ sessionID: session })
  await agent.client.session.form.cancel({ sessionID: session, formID: form!.id })
  await expect(transcript(page).getByText('No answer, then.')).toBeAttached()
  // What is in sight of somebody who has scrolled back is for them to fold away.
  await expect(lastActivity).toHaveAttribute('aria-expanded', 'true')
  await lastActivity.dispatchEvent('click')
  await expect(lastActivity).toHaveAttribute('aria-expanded', 'false')
  await untilAtRest(page)
  expect(await place()).toBeLessThan(1)
  // From here the Tab key goes on to what is next to the work.
  await expect(lastActivity).toBeFocused()
})
