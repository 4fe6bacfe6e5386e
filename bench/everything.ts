/*
 * Measures one window first at rest and then under the load of ten streaming sessions, and reports
 * the loaded values beside the resting ones or beside a plain or shorter case. The steps build on
 * each other: values at rest must be taken before the first stream starts, the opening rounds
 * leave the long session on screen, and scrolling, reading and typing then work on that session.
 * The streams outlast all of this, so the load stays the same until the browser and the workspace
 * are closed.
 */
import { chromium, type Page } from '@playwright/test'
import { importLongSession } from '../e2e/long-session'
import { fillWorkspace } from '../e2e/many-sessions'
import { type Agent, connectAgent } from '../e2e/prompt'
import { startWorkspace } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { composerText, describeKeys, timeKeys, timePlainKeys, whileTyping } from './composer'
import { type Figure, median } from './figure'
import { timeChanges } from './sidebar'
import {
  allowNamedFunctions,
  measureScrolling,
  measureStreaming,
  startStreaming,
  startWithoutSession,
  timeClick,
  timeMainThread,
} from './transcript'

const title = 'All at once'
const openings = 5
/** Longer than the whole measurement. */
const streamSeconds = 600

/**
 * The figures of composer, transcript and sidebar with all loads at once: 2,000 sessions in the sidebar, ten of them answering
 * at 200 deltas a second each, one of these open with 5,000 messages, and somebody typing behind 20 KB of text.
 */
export async function figures(): Promise<Figure[]> {
  const workspace = await startWorkspace()
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    const projects = await fillWorkspace(workspace, { projects: 30, sessions: 2000 })
    const agent = connectAgent(workspace.address, projects[0]!.path)
    const longest = await importLongSession(agent, 5000, 'Longest')
    await importLongSession(agent, 52, 'Short')
    // Two in each of five projects, that of the open session among them.
    const others = projects.slice(0, 5).flatMap((project) => project.sessionIds.slice(-2))
    const plainKeys = await timePlainKeys(browser)

    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    await allowNamedFunctions(page)
    // Brings the window back to having no session open. It is used for the first load and again
    // before each timed click.
    const start = () => startWithoutSession(page, workspace.address)
    await start()
    await timeClick(page, 'Longest', 1250)
    const timeSidebar = (name: string) => timeSidebarChanges(page, agent, name)
    const sidebarAtRest = await timeSidebar('At rest')
    // Serves as the baseline three times: for the unseen answers, for reading and for typing.
    const atRest = await timeMainThread(page, 3)

    for (const session of others) await startStreaming(agent, session, streamSeconds)
    const opening = await measureOpening(page, start)
    // The session on screen isn't answering yet, so the main thread's extra work here comes from
    // sessions that are out of view.
    const unseen = await timeMainThread(page, 5)

    // One answer stops before the open session starts its own, which keeps the load at ten: nine
    // out of view and one on screen.
    await agent.client.session.interrupt({ sessionID: others.at(-1)! })
    await startStreaming(agent, longest, streamSeconds)
    await page.getByText('Then it cools.').first().waitFor()
    const scrolling = await measureScrolling(page, `${title}, scrolling at 6,000 px/s`)
    // Scrolling may have left the end of the transcript, where the streamed text appears.
    await page.getByRole('button', { name: 'Go to the latest message' }).click()
    // Filled in before reading is measured, so that reading and typing both have the long text in
    // the composer and differ by the typing.
    await page.getByRole('textbox', { name: 'Message' }).fill(composerText)
    const reading = await measureStreaming(page, `${title}, reading`, atRest)
    const keys = describeKeys(`${title}, key to paint`, await timeKeys(page), plainKeys)
    const typing = await whileTyping(page, () => measureStreaming(page, `${title}, typing`, atRest))
    const sidebar = await whileTyping(page, () => timeSidebar('At work'))

    // The same key picks the value under load and the one at rest, so both sides of a figure come
    // from the same kind of change.
    const ofSidebar = (name: string, key: keyof typeof sidebar): Figure => {
      const [value, baseline] = [sidebar[key], sidebarAtRest[key]]
      return { name: `${title}, ${name}`, value, baseline, unit: 'ms', against: 'at rest', aim: 'under 4 ms' }
    }
    return [
      opening,
      { name: 'Ten answers that nobody sees: main thread a second', value: unseen, baseline: atRest, unit: 'ms', against: 'at rest' },
      scrolling,
      ...reading,
      ...typing,
      ...keys,
      ofSidebar('typing: a changed title, from the store', 'title'),
      ofSidebar('typing: a new session, from the store', 'session'),
    ]
  } finally {
    await browser.close()
    await workspace.stop()
  }
}

/** Leaves the long session open. */
async function measureOpening(page: Page, start: () => Promise<void>): Promise<Figure> {
  // Short and long take turns, so that a slow drift of the machine falls on both alike. The long
  // one comes last in each round, which is why it is still open at the end.
  const [short, longest]: [number[], number[]] = [[], []]
  for (let round = 0; round < openings; round++) {
    await start()
    short.push(await timeClick(page, 'Short', 13))
    await start()
    longest.push(await timeClick(page, 'Longest', 1250))
  }
  const name = `${title}, click on 5,000 messages to last turn painted`
  return { name, value: median(longest), baseline: median(short), unit: 'ms', against: 'with 50', aim: 'as quickly' }
}

async function timeSidebarChanges(page: Page, agent: Agent, name: string) {
  const created: string[] = []
  const create = async (text: string) => created.push(await agent.createSession({ title: text }))
  const [session] = await timeChanges(page, `${name}, fresh`, create, true)
  // Renames the session created last. At least one must exist by then, so the run with fresh
  // sessions has to come before this one.
  const rename = (text: string) => agent.client.session.update({ sessionID: created.at(-1)!, title: text })
  const [renamed] = await timeChanges(page, `${name}, renamed`, rename, true)
  // They would push the long session out of sight.
  for (const id of created) await agent.client.session.remove({ sessionID: id })
  return { title: renamed, session }
}
