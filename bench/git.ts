import { chromium, type Locator, type Page } from '@playwright/test'
import { execFileSync } from 'node:child_process'
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { togglePanel } from '../e2e/panels-and-settings'
import { git, openWindow, startWorkspace } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { type Figure, median } from './figure'
import { scrollArea, type Scrolling } from './shown-frames'

const rounds = 9
const changedFiles = 5_000
const manyCommits = 100_000
/** In milliseconds. */
const scrollingTime = 5_000
const frame = 1000 / 60

/** How long a change that was made in a terminal takes to the screen, beside git's own answer to the same question. */
export async function figures(): Promise<Figure[]> {
  const workspace = await startWorkspace()
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    const { project, agent } = workspace
    await writeFiles(project, 'first')
    await git(project, 'add', '.')
    await git(project, 'commit', '--quiet', '--message=Many files')
    await writeFiles(project, 'second')
    const page = await browser.newPage({ baseURL: workspace.address, viewport: { width: 1440, height: 900 } })
    // What runs the measurements wraps functions with this, also those that go to the page.
    await page.addInitScript('globalThis.__name = (value) => value')
    await openWindow(page, await agent.createSession({ title: 'Many changes' }))
    await togglePanel(page, 'Git')
    const list = page.getByRole('list', { name: 'Changed files' })
    await list.getByText(String(changedFiles), { exact: true }).waitFor()
    await page.waitForTimeout(3000)

    const times: number[] = []
    const own: number[] = []
    for (let round = 1; round <= rounds; round += 1) {
      // The panel looks by itself three seconds after the last look: not while this is measured.
      await page.evaluate(() => void window.dispatchEvent(new Event('focus')))
      await page.waitForTimeout(1500)
      await writeFile(join(project, `new-${round}`), 'new')
      own.push(timeGitStatus(project))
      times.push(await timeToPaint(list, null, String(changedFiles + round)))
    }
    await page.waitForTimeout(1500)
    const clicks: number[] = []
    for (let round = 1; round <= rounds; round += 1) {
      clicks.push(await timeToPaint(list, 'Stage all', `Staged${changedFiles + rounds}`))
      await page.waitForTimeout(2000)
      await list.getByRole('button', { name: 'Unstage all' }).click()
      await list.getByRole('button', { name: 'Unstage all' }).waitFor({ state: 'detached' })
      await page.waitForTimeout(2000)
    }
    return [
      {
        name: 'Git, 5,000 changed files: a new change, to paint',
        value: median(times),
        baseline: median(own),
        unit: 'ms',
        against: '`git status`',
        aim: 'at most 1.3 times as long, and a frame',
      },
      {
        name: 'Git, 5,000 changed files: "Stage all", to paint',
        value: median(clicks),
        baseline: frame,
        unit: 'ms',
        against: 'a frame',
        aim: 'two frames',
      },
      ...(await measureGraph(page, project)),
      await countIdleProcesses(page, workspace.home),
    ]
  } finally {
    await browser.close()
    await workspace.stop()
  }
}

/** Until the list with that text is on screen, from a click on a button in it, or else from coming back to the window. */
export function timeToPaint(list: Locator, button: string | null, text: string): Promise<number> {
  return list.evaluate(
    (element, [label, awaited]) =>
      new Promise<number>((resolve) => {
        const begin = performance.now()
        const observer = new MutationObserver(() => {
          if (!element.textContent?.includes(awaited)) return
          observer.disconnect()
          // The first thing after the frame. What the program itself puts off until then isn't waited for.
          requestAnimationFrame(() => void scheduler.postTask(() => resolve(performance.now() - begin), { priority: 'user-blocking' }))
        })
        observer.observe(element, { subtree: true, childList: true, characterData: true })
        if (label === null) window.dispatchEvent(new Event('focus'))
        else element.querySelector<HTMLElement>(`[aria-label="${label}"]`)!.click()
      }),
    [button, text] as const,
  )
}

/** With the mouse wheel, as somebody who looks for an old commit. */
async function measureGraph(page: Page, project: string): Promise<Figure[]> {
  importCommits(
    project,
    Array.from({ length: manyCommits }, (_, index) => describeCommit('long', index)),
  )
  await openGraph(page)
  await page
    .getByRole('dialog')
    .getByText(`Commit ${manyCommits - 1}`, { exact: true })
    .waitFor()
  const { stood, white, work } = await scrollGraph(page)
  return [
    {
      name: 'Git, graph of 100,000 commits: frames that stood still in 5 s of scrolling',
      value: stood,
      baseline: 0,
      unit: 'frames',
      against: 'none',
    },
    { name: 'The same: frames with white where commits belong', value: white, baseline: 0, unit: 'frames', against: 'none' },
    { name: 'The same: main thread a second', value: work, baseline: 1_000, unit: 'ms', against: 'at most' },
  ]
}

/** For `git fast-import`. The number of a commit is in its message. `mark`: what others can name it by. */
export function describeCommit(branch: string, index: number, mark?: number): string {
  const message = `Commit ${index}`
  const date = `${1_600_000_000 + index * 60} +0000`
  return `commit refs/heads/${branch}\n${mark ? `mark :${mark}\n` : ''}committer Tester <tester@example.com> ${date}\ndata ${message.length}\n${message}`
}

export function importCommits(project: string, stream: string[]): void {
  // On Linux git would otherwise give its memory back after each commit, and take eight times as long.
  const env = { ...process.env, MALLOC_TOP_PAD_: String(2 ** 26) }
  execFileSync('git', ['fast-import', '--quiet', '--force'], { cwd: project, input: `${stream.join('\n')}\n`, env })
}

export function openGraph(page: Page): Promise<void> {
  return page.getByRole('button', { name: 'Graph of all branches' }).click()
}

/** Closes it afterwards. */
export async function scrollGraph(page: Page): Promise<Scrolling> {
  await page.waitForTimeout(2000)
  const devtools = await page.context().newCDPSession(page)
  const scroller = page
    .getByRole('dialog')
    .locator('.overlay-scrollbar-target')
    .filter({ has: page.getByRole('list', { name: 'Commits' }) })
  const scrolling = await scrollArea(page, devtools, scroller, { time: scrollingTime, filled: 'li:has([data-commit])' })
  await page.keyboard.press('Escape')
  return scrolling
}

/** Git itself notes each of its processes, in a file of its own. */
async function countIdleProcesses(page: Page, home: string): Promise<Figure> {
  await togglePanel(page, 'Git')
  await page.waitForTimeout(5000)
  const notes = join(home, 'git-processes')
  await mkdir(notes)
  await writeFile(join(home, '.gitconfig'), `[trace2]\n\teventTarget = ${notes}\n`)
  await page.waitForTimeout(10_000)
  const value = (await readdir(notes)).length
  return { name: 'Git, processes in 10 s while nobody looks', value, baseline: 0, unit: '', against: 'nothing to do', aim: 'none' }
}

async function writeFiles(project: string, content: string): Promise<void> {
  for (let folder = 0; folder < 50; folder += 1) {
    await mkdir(join(project, `part-${folder}`), { recursive: true })
    const names = Array.from({ length: changedFiles / 50 }, (_, index) => join(project, `part-${folder}`, `file-${index}.ts`))
    await Promise.all(names.map((name) => writeFile(name, `export const text = '${content}'\n`)))
  }
}

function timeGitStatus(project: string): number {
  const begin = performance.now()
  execFileSync('git', ['status', '--untracked-files=all'], {
    cwd: project,
    env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
    maxBuffer: 1e9,
  })
  return performance.now() - begin
}
