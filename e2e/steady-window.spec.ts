/*
 * Two recorders are put into the page before it loads: noteMoves compares the places of controls
 * from frame to frame, and noteJumps collects the browser's layout shifts. They write to two
 * arrays on window, which takeNotes empties and expectStillness requires to be empty once the
 * network is quiet. Taking notes and dropping them therefore forgives what a press has just moved,
 * and starts the next measurement. slowDown delays the answers of the server so that late content
 * shows. The tests of the Git and Files panels use no recorders: they change files on disk while a
 * real mouse moves, and compare the boxes of rows and fields.
 */
import type { Page } from '@playwright/test'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { projectIdForPath } from '../src/contract/projects'
import { panelOf, togglePanel } from './panels-and-settings'
import { createRepository, expect, git, openWindow, test, type Workspace } from './workspace'

// Nothing moves by itself under a pointer or a finger, however late the server answers.

type Move = { control: string; from: number[]; to: number[] }

/** Notes each control that is elsewhere than in the frame before. What has only just come, or can't be pressed yet, may still find its place. */
function noteMoves(): void {
  // This function is sent to the page as text, so it can use nothing of this module but types,
  // which are gone by then.
  const moves: Move[] = []
  // Each document gets a new array, so a reload or a navigation drops the notes of the page
  // before.
  Reflect.set(window, 'moves', moves)
  // The places in the last two frames. A control counts only if it was in both: one that appears
  // in frame 1 may settle in frame 2, and is noted if it moves in frame 3.
  let [earlier, last] = [new Map<Element, number[]>(), new Map<Element, number[]>()]
  const look = () => {
    const next = new Map<Element, number[]>()
    for (const control of document.querySelectorAll('button:enabled, a[href], [role="textbox"], [role="switch"]')) {
      const { left, top, right, bottom, width } = control.getBoundingClientRect()
      // Panels that were open before keep their place behind the others, as does all that a dialog covers.
      if (control.closest('[inert], [aria-hidden="true"]') || !control.checkVisibility({ visibilityProperty: true, opacityProperty: true }))
        continue
      // What is outside the window is left out of this frame's map, so a control that comes into
      // view starts as a new one.
      if (width === 0 || right <= 0 || bottom <= 0 || left >= innerWidth || top >= innerHeight) continue
      const [from, to] = [earlier.has(control) && last.get(control), [Math.round(left), Math.round(top)]]
      // Stored before the distance is judged, so that the next frame compares with this one
      // whether or not a move is noted.
      next.set(control, to)
      // Distance in pixels: 3 to the right and 2 down is about 3.6 and is ignored, while 4
      // straight down is noted.
      if (!from || Math.hypot(to[0]! - from[0]!, to[1]! - from[1]!) < 4) continue
      moves.push({ control: control.ariaLabel ?? control.textContent.slice(0, 40), from, to })
    }
    ;[earlier, last] = [last, next]
    requestAnimationFrame(look)
  }
  requestAnimationFrame(look)
}

type Jump = { size: number; at: number; what: string[] }
/**
 * The fields that a layout-shift entry has beyond those of every performance entry.
 */
type LayoutShift = PerformanceEntry & { value: number; hadRecentInput: boolean; sources: { node: Node | null }[] }

/** As Chromium counts it: the part of the window that moves, times how far that is. */
const smallestJump = 0.005

/** Notes what else moves, such as texts. What a press has moved at once is none of it. Other browsers don't tell. */
function noteJumps(smallest: number): void {
  // The limit comes in as an argument, because this function runs in the page, where the constant
  // above doesn't exist.
  const jumps: Jump[] = []
  Reflect.set(window, 'jumps', jumps)
  const observer = new PerformanceObserver((list) => {
    for (const { value, startTime, hadRecentInput, sources } of list.getEntries() as LayoutShift[]) {
      // For example, if what moved covers a tenth of the window, before and after taken together,
      // and went 5% of its longer side, the value is 0.1 × 0.05 = 0.005, which is just enough to
      // be noted.
      if (hadRecentInput || value < smallest) continue
      jumps.push({ size: value, at: startTime, what: sources.map(({ node }) => (node?.textContent ?? '').slice(0, 60)) })
    }
  })
  // With buffered, shifts from before the observer began are handed over too. A browser that
  // doesn't know this type of entry ignores the call, and the array stays empty.
  observer.observe({ type: 'layout-shift', buffered: true })
}

function takeNotes(page: Page): Promise<{ moves: Move[]; jumps: Jump[] }> {
  return page.evaluate(() => {
    // splice empties the array in place. The recorders hold on to that same array, so a new one
    // put on window would never be filled. Both recorders must have been installed, or there is
    // nothing to read.
    const take = <Note>(name: string) => (Reflect.get(window, name) as Note[]).splice(0)
    // Before that there was nothing to be seen.
    const [firstPicture] = performance.getEntriesByName('first-contentful-paint')
    // Both times count from the start of the document. Jumps up to the first picture are dropped
    // for good, and if there has been no picture yet, all of them are.
    return { moves: take<Move>('moves'), jumps: take<Jump>('jumps').filter(({ at }) => firstPicture && at > firstPicture.startTime) }
  })
}

/** Waits until the server has said all that the page asked for. */
async function expectStillness(page: Page, when: string): Promise<void> {
  await page.waitForLoadState('networkidle')
  // Longer than the longest delay of slowDown, 800 + 150 × 3 = 1250 ms, so a call made just after
  // the network fell quiet is not held back beyond this wait.
  await page.waitForTimeout(1_500)
  // The notes are taken away in the same step, so a following call judges only what came after
  // this one.
  expect(await takeNotes(page), when).toEqual({ moves: [], jumps: [] })
}

/** Several projects and sessions, and files that were changed. Answers the session with most in it. */
async function prepareWork({ agent, home, project, saveSettings }: Workspace): Promise<string> {
  const others = await Promise.all(['dock', 'pier'].map((name) => createRepository(join(home, name))))
  const projects = [project, ...others].map((path) => ({ id: projectIdForPath(path), path }))
  await saveSettings({ projects, activeProjectId: projects[0]!.id })
  // Two sessions in each of three projects, with the same titles everywhere.
  for (const { path } of projects) for (const title of ['Crane', 'Quay']) await agent.createSession({ title, directory: path })
  const session = await agent.createSession({ title: 'Lighthouse' })
  await agent.show(session, 'markdown')
  await agent.idle(session)
  const remote = join(home, 'remote.git')
  // Cloned before the lamp is committed, so the project is ahead of its remote by that commit.
  await git(home, 'clone', '-q', '--bare', project, remote)
  await git(project, 'remote', 'add', 'origin', remote)
  // Forty lines, of which the one with the given number becomes 240 characters long. No line has
  // the number -1, so that call gives the plain text to commit.
  const lines = (changed: number) =>
    Array.from({ length: 40 }, (_, line) => `line ${line === changed ? 'new '.repeat(60) : line}\n`).join('')
  await writeFile(join(project, 'lamp.ts'), lines(-1))
  await git(project, 'add', '.')
  await git(project, 'commit', '-q', '-m', 'Add a lamp')
  await writeFile(join(project, 'lamp.ts'), lines(20))
  await mkdir(join(project, 'src'))
  // With the changed lamp.ts these two untracked files make the "3 changed files" that a test
  // below waits for.
  for (const name of ['src/a.ts', 'src/b.ts']) await writeFile(join(project, name), 'one\ntwo\n')
  return session
}

/** Lets each answer come at another time. */
async function slowDown(page: Page): Promise<void> {
  let calls = 0
  // Leaves out addresses with "event" anywhere after /api/, so that the stream of events is not
  // held back.
  await page.route(/\/api\/(?!.*event)/, async (route) => {
    calls += 1
    // The delays go 950, 1100, 1250, 800 ms and then begin again, so the fourth of four calls made
    // together can be answered first.
    await pause(800 + 150 * (calls % 4))
    // The test may be over by then.
    await route.continue().catch(() => {})
  })
}

test('on a first visit, projects and starters come where they stay', async ({ page, workspace }) => {
  await prepareWork(workspace)
  await page.addInitScript(noteMoves)
  await page.addInitScript(noteJumps, smallestJump)
  await slowDown(page)
  await page.goto('/')
  const project = page.getByRole('complementary', { name: 'Sessions sidebar' }).getByRole('button', { name: /^\w*pier/ })
  await expect(project.first()).toBeVisible()
  await page.waitForLoadState('networkidle')
  // Taken before the check for the starter, so the notes cover the time up to the quiet network.
  const { moves, jumps } = await takeNotes(page)
  await expect(page.getByRole('button', { name: 'Weigh options', exact: true })).toBeVisible()
  // Of the controls only these are judged here, whereas every noted jump fails the test.
  expect(moves.filter(({ control }) => /dock|pier|Weigh options|^Agent|^Model/.test(control))).toEqual([])
  expect(jumps).toEqual([])
})

for (const [device, use] of Object.entries({
  'a wide window': { isMobile: false },
  'a phone': { viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true },
})) {
  test.describe(device, () => {
    test.use(use)

    test('nothing moves for a newcomer without a project', async ({ page, workspace }) => {
      // Replaces the settings of the workspace, so the page starts with no project to show.
      await workspace.saveSettings({ projects: [], activeProjectId: null })
      await page.addInitScript(noteMoves)
      await page.addInitScript(noteJumps, smallestJump)
      await slowDown(page)
      await page.goto('/')
      await expect(page.getByRole('button', { name: /^Model: / })).toBeVisible()
      await page.waitForLoadState('networkidle')
      expect(await takeNotes(page)).toEqual({ moves: [], jumps: [] })
    })

    test('what a slow server says late moves nothing, at the start and in the panels', async ({ page, workspace }) => {
      // Triples the time limit, as the body waits out the delays for a reload, four panels and
      // another start.
      test.slow()
      const session = await prepareWork(workspace)
      // Asks the page to do without animations, which would be noted as moves frame by frame.
      await page.emulateMedia({ reducedMotion: 'reduce' })
      // This first visit is neither slowed nor watched. It lets the server finish its work, so
      // that the reload further down meets a settled session.
      await openWindow(page, session)
      // The server makes it once the agent has ended.
      await expect(page.getByRole('button', { name: /Use the suggestion/ })).toBeVisible()
      if (!use.isMobile) await expect(page.getByText('3 changed files')).toBeVisible()
      await page.waitForLoadState('networkidle')

      // Init scripts take effect with the next document, so the page that is open now stays
      // without recorders until the reload.
      await page.addInitScript(noteMoves)
      await page.addInitScript(noteJumps, smallestJump)
      await slowDown(page)
      await page.reload()
      await expectStillness(page, 'at the start, beside a session')
      for (const name of ['Changes', 'Git', 'Files', 'Notes']) {
        await togglePanel(page, name)
        // The chat makes room for it at once, and what the panel shows comes later.
        await expect(panelOf(page)).toBeVisible()
        await page.waitForTimeout(300)
        // Drops what opening the panel itself has moved. From here on only late answers can move
        // anything.
        await takeNotes(page)
        await expectStillness(page, `in "${name}"`)
      }
      // The panel opened last is still open, and the new document begins with empty notes.
      await page.goto('/')
      await expectStillness(page, 'at the start with an open panel')
    })
  })
}

for (const name of ['Git', 'Files']) {
  test(`in "${name}" a row stays under the pointer that is on its way to it, whatever files come and go`, async ({ page, workspace }) => {
    const { agent, project } = workspace
    // The file that goes and the two that come later all sort before index.ts, so each of them
    // would shift its row if the list followed at once.
    for (const file of ['gone.ts', 'index.ts']) await writeFile(join(project, file), '')
    await openWindow(page, await agent.createSession({ title: 'Quay' }))
    await togglePanel(page, name)
    // The part "tage" fits both "Stage" and "Unstage", so the row is found whether or not its file
    // is staged.
    const row = (file: string) =>
      name === 'Git' ? page.getByRole('checkbox', { name: `tage ${file}` }) : page.getByRole('treeitem', { name: file })
    // The panel may still be on its way into the window.
    await row('index.ts').hover()
    // Measured before any file changes. All later moves and the press go by this box and not by
    // where the row is then.
    const { x, y, width, height } = (await row('index.ts').boundingBox())!
    for (const file of ['dawn.ts', 'early.ts']) await writeFile(join(project, file), '')
    await rm(join(project, 'gone.ts'))
    // It looks again when somebody comes back to it.
    await page.evaluate(() => window.dispatchEvent(new Event('focus')))
    for (let step = 0; step < 30; step += 1) {
      // Shifts by 0, 1 or 2 pixels, so that the page gets a real movement each time. Thirty steps
      // of 50 ms keep the pointer busy for at least 1.5 seconds.
      await page.mouse.move(x + width / 2 + (step % 3), y + height / 2)
      await page.waitForTimeout(50)
      expect((await row('index.ts').boundingBox())!.y).toBe(y)
    }
    // Pressed without looking the row up again. A click on the locator would go to wherever the
    // row is and hide a shift.
    await page.mouse.down()
    await page.mouse.up()
    if (name === 'Git') await expect.poll(() => git(project, 'diff', '--cached', '--name-only')).toBe('index.ts')
    else await expect(row('index.ts')).toHaveAttribute('aria-selected', 'true')
    // The list must show the changes after the press, so it didn't stay still by missing them
    // altogether.
    await expect(row('early.ts')).toBeVisible()
    await expect(row('gone.ts')).toBeHidden()
  })
}

test('what was staged and committed is not called a change again while the pointer goes on in the list', async ({ page, workspace }) => {
  const { agent, project } = workspace
  for (const file of ['done.ts', 'next.ts']) await writeFile(join(project, file), '')
  await openWindow(page, await agent.createSession({ title: 'Quay' }))
  await togglePanel(page, 'Git')
  // Exact, since "Unstage done.ts" would otherwise fit as well.
  const stage = (file: string) => page.getByRole('checkbox', { name: `Stage ${file}`, exact: true })
  await stage('done.ts').click()
  await expect.poll(() => git(project, 'diff', '--cached', '--name-only')).toBe('done.ts')
  await git(project, 'commit', '--message=Finished')
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  const { x, y } = (await stage('next.ts').boundingBox())!
  const isKnown = () => page.getByRole('button', { name: /Finished/ }).isVisible()
  // Only steps in which the panel already shows the commit count down, so the row is watched
  // before the news arrives and for ten steps after it. Until then only the time limit of the test
  // ends the loop.
  for (let step = 0, left = 10; left > 0; step += 1) {
    await page.mouse.move(x + 3 * (step % 2), y)
    await page.waitForTimeout(50)
    // The short limit makes this a look at the present moment. With the usual one, a row that
    // flashed up and went away again would pass.
    await expect(stage('done.ts')).toBeHidden({ timeout: 1 })
    if (await isKnown()) left -= 1
  }
  await expect(page.getByRole('checkbox', { name: 'tage done.ts' })).toBeHidden()
})

test('a dragged file goes into the folder below the pointer, though others come meanwhile, and a mouse that trembles hides none', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  const makeFolder = async (name: string) => {
    await mkdir(join(project, name))
    // Git takes no notice of an empty folder, so each one gets a file.
    await writeFile(join(project, name, '.keep'), '')
  }
  await makeFolder('lamps')
  await writeFile(join(project, 'dropped.ts'), '')
  await openWindow(page, await agent.createSession({ title: 'Quay' }))
  await togglePanel(page, 'Files')
  const row = (name: string) => page.getByRole('treeitem', { name })
  await row('dropped.ts').hover()
  // Read before the drag, while lamps is the only new folder. The pointer stays on this spot until
  // the drop.
  const { x, y } = (await row('lamps').boundingBox())!
  await page.mouse.down()
  await page.mouse.move(x + 60, y + 10, { steps: 5 })
  // Sorts before lamps, so an immediate update would put docks under the pointer and the file
  // would go there.
  await makeFolder('docks')
  for (let step = 0; step < 50; step += 1) {
    // Swings by 3 pixels for fifty steps, at least 2.5 seconds in all, so the pointer never rests
    // before the drop.
    await page.mouse.move(x + 60 + 3 * (step % 2), y + 10)
    await page.waitForTimeout(50)
  }
  await page.mouse.up()
  await expect(page.getByRole('dialog', { name: 'Move “dropped.ts”?' })).toContainText('to lamps')
  await page.keyboard.press('Escape')

  await writeFile(join(project, 'late.ts'), '')
  const tremble = async (step: number): Promise<void> => {
    // One pixel to and fro, less than in the drag above, must not count as pointing at something,
    // so late.ts has to appear during it.
    await page.mouse.move(x + 60 + (step % 2), y + 10)
    if (step < 200 && (await row('late.ts').isHidden())) return tremble(step + 1)
  }
  await tremble(0)
  // The trembling ends when the row is seen or after 200 steps. The short limit makes the second
  // case fail.
  await expect(row('late.ts')).toBeVisible({ timeout: 1 })
})

test('the message of a commit stays in its place while it is written, unless the commit takes the new files, too', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  const make = (...names: string[]) => Promise.all(names.map((name) => writeFile(join(project, name), '')))
  await make('a.ts', 'b.ts')
  await openWindow(page, await agent.createSession({ title: 'Quay' }))
  await togglePanel(page, 'Git')
  const field = page.getByRole('textbox', { name: 'Commit message' })
  const readTop = async () => (await field.boundingBox())!.y
  await field.click()
  const first = await readTop()
  await make('c.ts')
  // Nothing is staged yet, so the commit would take c.ts as well, and its row may push the field
  // down even while it has the focus.
  await expect.poll(readTop).toBeGreaterThan(first)
  const second = await readTop()
  await page.getByRole('checkbox', { name: 'Stage a.ts' }).click()
  // Staging must leave the focus in the field, because it still has to count as being written in
  // when the next files come.
  await expect(field).toBeFocused()
  await make('d.ts', 'e.ts')
  await expect(page.getByRole('checkbox', { name: 'Stage e.ts' })).toHaveCount(1)
  expect(await readTop()).toBe(second)
  // Leaving the field lets it move down past the rows of d.ts and e.ts. Exact keeps "Commit
  // message" from fitting too.
  await page.getByRole('textbox', { name: 'Message', exact: true }).click()
  await expect.poll(readTop).toBeGreaterThan(second)
  // As high as it is by now, also where files were staged before the panel opened.
  await page.reload()
  await expect(page.getByRole('checkbox', { name: 'Stage e.ts' })).toHaveCount(1)
  await field.click()
  const third = await readTop()
  // a.ts is still staged after the reload, since that is kept by git and not by the page. So f.ts
  // must not move the field.
  await make('f.ts')
  await expect(page.getByRole('checkbox', { name: 'Stage f.ts' })).toHaveCount(1)
  expect(await readTop()).toBe(third)
})

test.describe('the settings on a phone', () => {
  test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })

  // The workspace is named although the body doesn't use it, because Playwright sets up only the
  // fixtures that a test asks for.
  test('what is read or saved slowly moves no button', async ({ page, workspace: _workspace }) => {
    await page.emulateMedia({ reducedMotion: 'reduce' })
    await page.addInitScript(noteMoves)
    await page.addInitScript(noteJumps, smallestJump)
    await slowDown(page)
    // For each screen a text that shows that its content has come.
    const buttons = { integrations: 'Browse integrations', git: 'New identity', chat: 'Fold finished work into one line' }
    for (const [name, button] of Object.entries(buttons)) {
      await page.goto(`/?settings=${name}`)
      await expect(page.getByRole('dialog').getByText(button)).toBeVisible()
      // The screen itself still comes in.
      await page.waitForTimeout(300)
      await takeNotes(page)
      await expectStillness(page, `in "${name}"`)
    }
    await page.getByRole('switch').first().tap()
    // Shows that the saving is under way, so that the check after it covers the wait as well as
    // the end.
    await expect(page.getByText('Saving', { exact: true })).toBeVisible()
    await expectStillness(page, 'while a switch is saved')
  })
})
