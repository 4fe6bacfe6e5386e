/*
 * Times a sidebar twice, in a full workspace and in a small one that serves as the baseline. In
 * each, renamed and new sessions are timed first, while the page is otherwise quiet. Then four
 * sessions are set to work, and the frames are timed while a project toggles, a search runs and
 * the list scrolls. Changes are measured as script time from the browser's metrics and its trace,
 * the rest as the length of frames.
 */
import { chromium, type Page } from '@playwright/test'
import { timeFrames, traceMainThread } from '../e2e/frame-times'
import { fillWorkspace } from '../e2e/many-sessions'
import { openWindow, startWorkspace } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { type Figure, median, percentile } from './figure'

const rounds = 9
const against = 'with 60 sessions'

type Times = Record<'title' | 'titleEvent' | 'session' | 'sessionEvent' | 'scrolling' | 'searching' | 'toggling', number>

/** The sidebar with 2,000 sessions in 30 projects, beside the same with as few sessions as fill the screen. */
export async function figures(): Promise<Figure[]> {
  // The second starts when the first has been closed and stopped, so the two don't compete for the
  // processor.
  const [many, few] = [await measure({ projects: 30, sessions: 2000 }), await measure({ projects: 6, sessions: 60 })]
  const figure = (name: string, key: keyof Times, aim?: string) => {
    return { name, value: many[key], baseline: few[key], unit: 'ms', against, aim }
  }
  return [
    figure('Sidebar, 2,000 sessions: a changed title, from the store', 'title', 'under 4 ms'),
    figure('Sidebar, 2,000 sessions: a changed title, from the event', 'titleEvent'),
    figure('Sidebar, 2,000 sessions: a new session, from the store', 'session', 'under 4 ms'),
    figure('Sidebar, 2,000 sessions: a new session, from the event', 'sessionEvent'),
    figure('Sidebar, four at work: scrolling, 95 % of frames', 'scrolling', 'under 16 ms'),
    figure('Sidebar, four at work: a search, longest frame', 'searching', 'under 16 ms'),
    figure('Sidebar, four at work: a project opens or closes', 'toggling', 'under 16 ms'),
  ]
}

async function measure(counts: { projects: number; sessions: number }): Promise<Times> {
  const workspace = await startWorkspace()
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    const { agent } = workspace
    const projects = await fillWorkspace(workspace, counts)
    const { path, sessionIds } = projects[0]!
    const page = await browser.newPage({ baseURL: workspace.address, viewport: { width: 1440, height: 900 } })
    await openWindow(page)
    const header = page.getByRole('navigation').getByRole('button', { name: 'project-1', exact: true })
    // The number in the header shows that the project's sessions have arrived, and not just its
    // name.
    await header.filter({ hasText: String(sessionIds.length) }).waitFor()
    // What a window loads once it is idle is no part of these figures.
    await page.waitForTimeout(4000)

    const rename = (text: string) => agent.client.session.update({ sessionID: sessionIds.at(-1)!, title: text })
    // Has to come before the streams below start: without isAmidOtherWork, all microtasks in the
    // trace are counted as the change's own.
    const [title, titleEvent] = await timeChanges(page, 'Renamed', rename)
    const [session, sessionEvent] = await timeChanges(page, 'Fresh', (text) => agent.createSession({ title: text, directory: path }))

    // One session in each of the first four projects, so that the sidebar has updates of its own
    // during what follows.
    for (const project of projects.slice(0, 4)) await agent.show(project.sessionIds[0]!, 'stream seconds=120')
    // Enter acts on the focused header, so each of the nine rounds turns it the other way.
    await header.focus()
    const toggling = await timeLongestFrames(page, () => page.keyboard.press('Enter'))
    await page.getByRole('button', { name: 'Search sessions' }).click()
    const field = page.getByRole('searchbox')
    // Alternates between two words, so that each search differs from the one before: round 0 looks
    // for 'project', round 1 for 'calendar'. It is filled in before the timing, which covers only
    // Enter.
    const type = (round: number) => field.fill(round % 2 ? 'calendar' : 'project')
    const searching = await timeLongestFrames(page, () => page.keyboard.press('Enter'), type)
    await page.mouse.move(120, 400)
    const frames = await timeFrames(page, async () => {
      // In every 40 steps, 30 go down and 10 up: 2,400 px less 800 px. The list moves on by 1,600
      // px each time, but also changes direction.
      for (let step = 0; step < 120; step += 1) await page.mouse.wheel(0, step % 40 < 30 ? 80 : -80)
    })
    return { title, titleEvent, session, sessionEvent, toggling, searching, scrolling: percentile(frames, 95) }
  } finally {
    await browser.close()
    await workspace.stop()
  }
}

/**
 * Script until the row with the text is in the page: from the store's change, and from the server's event. React draws in the
 * microtasks behind the task in which a store changed, so the first is the time of all microtasks. `isAmidOtherWork`: the page does
 * more than this, so only those count that run together with the row's change, and the second time says nothing.
 */
export async function timeChanges(
  page: Page,
  prefix: string,
  change: (text: string) => Promise<unknown>,
  isAmidOtherWork = false,
): Promise<[number, number]> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const readScript = async () => {
    return (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
  }
  const [fromStore, fromEvent]: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round += 1) {
    // The full stop ends the number, so that 'Renamed 1.' wouldn't be found in 'Renamed 10.' if
    // there were more rounds.
    const text = `${prefix} ${round}.`
    // An observer, because polling would be script of its own.
    const shown = page.evaluate(
      (wanted) =>
        new Promise<void>((resolve) => {
          const sidebar = document.querySelector('[data-left-sidebar]')!
          const observer = new MutationObserver(() => {
            if (!sidebar.textContent.includes(wanted)) return
            observer.disconnect()
            // Leaves a mark in the trace. Observers are called in microtasks, so it lies within
            // the run of microtasks that changed the row.
            console.timeStamp()
            // Resolves only after the next frame, so that the script of this frame belongs to the
            // time from the event.
            requestAnimationFrame(() => setTimeout(resolve))
          })
          // A rename may change no more than the text of an existing node, which childList alone
          // wouldn't report.
          observer.observe(sidebar, { subtree: true, childList: true, characterData: true })
        }),
      text,
    )
    // The observer has to be in place, and its setting up done, before the script time is first
    // read.
    await page.waitForTimeout(300)
    const events = await traceMainThread(page, async () => {
      const before = await readScript()
      await change(text)
      await shown
      fromEvent.push((await readScript()) - before)
    }, ['v8.execute'])
    // Without a mark this is NaN, with which every comparison is false. Amid other work no run is
    // then left, and the round gives NaN.
    const shownAt = events.find(({ name }) => name === 'TimeStamp')?.ts ?? NaN
    const runs = events.filter(({ name, ts, dur = 0 }) => {
      // Trace times are in microseconds. A run from 4,200 that takes 1,500 contains a mark at
      // 5,000 and counts. One that begins at 6,000 doesn't.
      return name === 'RunMicrotasks' && (!isAmidOtherWork || (ts <= shownAt && shownAt <= ts + dur))
    })
    // Adds up processor time and not duration: runs of 1,200 and 800 µs make 2 ms.
    fromStore.push(runs.length > 0 ? runs.reduce((sum, { tdur = 0 }) => sum + tdur / 1000, 0) : NaN)
  }
  return [median(fromStore), median(fromEvent)]
}

/**
 * Takes the longest frame of each round and the median of those, so that a single hiccup doesn't
 * decide. What prepare does stays outside the timing.
 */
async function timeLongestFrames(page: Page, act: () => Promise<unknown>, prepare?: (round: number) => Promise<unknown>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < rounds; round += 1) {
    await prepare?.(round)
    // The 250 ms are within the timed stretch, because the slow frame may come after the action
    // has been answered.
    times.push(Math.max(...(await timeFrames(page, () => act().then(() => page.waitForTimeout(250))))))
  }
  return median(times)
}
