/*
 * Compares a small and a large repository by taking both through the same steps in the
 * application. The order in `measure` is fixed, because a step builds on what the one before left:
 * the open panel, the new files, the number of changes. Each repository is written as one stream
 * for git to import, which makes tens of thousands of commits affordable. Every size gets its own
 * folder, server and page, while the browser is shared.
 */
import { type Browser, chromium, type Locator, type Page } from '@playwright/test'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { togglePanel } from '../e2e/panels-and-settings'
import { git, openWindow, startWorkspace } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { type Figure, median } from './figure'
import { describeCommit, importCommits, openGraph, scrollGraph, timeToPaint } from './git'
import { ServerHoldings } from './holdings'

const rounds = 5
/** In milliseconds. */
const idleTime = 15_000

/**
 * `changes` may not be more than `files`, since the first files are the ones that are rewritten.
 * `branches` may not be more than `commits`, or some would get no commit.
 */
type Amounts = { files: number; commits: number; branches: number; changes: number }
type Figures = Record<'opening' | 'change' | 'staging' | 'idleGit' | 'graph' | 'stood' | 'work' | 'reviewing' | 'idleChanges', number>

/** What git, its graph and the changes cost in a repository that many people have worked in for years, and in a small one. */
export async function figures(): Promise<Figure[]> {
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    const small = await measure(browser, { files: 100, commits: 50, branches: 3, changes: 3 })
    const large = await measure(browser, { files: 100_000, commits: 50_000, branches: 300, changes: 3_000 })
    const figure = (name: string, key: keyof Figures, unit = 'ms'): Figure => {
      return { name: `Large repository: ${name}`, value: large[key], baseline: small[key], unit, against: 'small one' }
    }
    return [
      figure('the Git panel, click to paint', 'opening'),
      figure('a new change, to paint', 'change'),
      figure('"Stage all", to paint', 'staging'),
      figure('Git open, nothing changes: processor time a second', 'idleGit'),
      figure('the graph, click to paint', 'graph'),
      figure('the graph, frames that stood still in 5 s of scrolling', 'stood', 'frames'),
      figure('the same: main thread a second', 'work'),
      figure('the changes, click to paint', 'reviewing'),
      figure('Changes open, nothing changes: processor time a second', 'idleChanges'),
    ]
  } finally {
    await browser.close()
  }
}

async function measure(browser: Browser, amounts: Amounts): Promise<Figures> {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-repository-'))
  // Has to exist before the workspace, which is started with its variables.
  const server = await ServerHoldings.in(folder)
  const workspace = await startWorkspace(server.variables)
  const page = await browser.newPage({ baseURL: workspace.address, viewport: { width: 1440, height: 900 } })
  try {
    const { project, agent } = workspace
    await fillRepository(project, amounts)
    // What runs the measurements wraps functions with this, also those that go to the page.
    await page.addInitScript('globalThis.__name = (value) => value')
    await openWindow(page, await agent.createSession({ title: 'Many changes' }))
    await page.waitForTimeout(5_000)
    // Waits 5 s first, so that the end of the step before isn't counted. The rest is an average:
    // 300 ms of processor time in 15 s make 20 a second.
    const timeIdle = async () => {
      await page.waitForTimeout(5_000)
      const before = await server.readProcessorTime()
      await page.waitForTimeout(idleTime)
      return ((await server.readProcessorTime()) - before) / (idleTime / 1_000)
    }

    const list = page.getByRole('list', { name: 'Changed files' })
    // The panel counts as shown once the list has the full number, written without a separator, as
    // in `3000`. The exact match keeps 3 from being found in a longer number.
    const opening = await timeShowing(page, () => togglePanel(page, 'Git'), list.getByText(String(amounts.changes), { exact: true }))
    const idleGit = await timeIdle()
    const [changing, staging]: [number[], number[]] = [[], []]
    for (let round = 1; round <= rounds; round += 1) {
      // Each round adds a file that stays, so the awaited number goes up by one: 3,001 in the
      // first round and 3,005 in the last.
      await writeFile(join(project, `new-${round}`), 'new')
      changing.push(await timeToPaint(list, null, String(amounts.changes + round)))
      await page.waitForTimeout(2_000)
    }
    for (let round = 1; round <= rounds; round += 1) {
      // The new files are staged as well: 3,000 and 5 give `Staged3005`.
      staging.push(await timeToPaint(list, 'Stage all', `Staged${amounts.changes + rounds}`))
      await page.waitForTimeout(2_000)
      await list.getByRole('button', { name: 'Unstage all' }).click()
      // Only when this button is gone is the list back where the next round has to begin.
      await list.getByRole('button', { name: 'Unstage all' }).waitFor({ state: 'detached' })
      await page.waitForTimeout(2_000)
    }
    // Commits are numbered from 0, so the last of 50 is `Commit 49`.
    const graph = await timeShowing(page, () => openGraph(page), page.getByText(`Commit ${amounts.commits - 1}`, { exact: true }))
    const { stood, work } = await scrollGraph(page)
    // Closes the panel again, so that the figures for the changes don't include its work.
    await togglePanel(page, 'Git')
    await page.waitForTimeout(2_000)
    // The name of the button depends on whether the files are folded, so either one will do.
    const folding = page.getByRole('region', { name: 'Right panel' }).getByRole('button', { name: /^(Expand|Collapse) all$/ })
    const reviewing = await timeShowing(page, () => togglePanel(page, 'Changes'), folding)
    const idleChanges = await timeIdle()
    return { opening, change: median(changing), staging: median(staging), idleGit, graph, stood, work, reviewing, idleChanges }
  } finally {
    await page.close()
    await workspace.stop()
    await rm(folder, { recursive: true, force: true })
  }
}

/**
 * The clock runs here and not in the page, so the way to the browser and back is part of the time.
 * After the element appears, one more frame is awaited, because being in the document doesn't mean
 * being painted.
 */
async function timeShowing(page: Page, open: () => Promise<void>, shown: Locator): Promise<number> {
  const begin = performance.now()
  await open()
  await shown.first().waitFor({ timeout: 120_000 })
  await page.evaluate(() => new Promise(requestAnimationFrame))
  return performance.now() - begin
}

/** Its branches have all begun at the first commit, and grow side by side. */
async function fillRepository(project: string, { files, commits, branches, changes }: Amounts): Promise<void> {
  // File 12,345 becomes `area-2/part-123/file-12345.ts`: 100 files to a part and 5,000 to an area.
  const nameOf = (index: number) => `area-${Math.floor(index / 5_000)}/part-${Math.floor(index / 100)}/file-${index}.ts`
  const textOf = (word: string) => Array.from({ length: 20 }, (_, line) => `export const value${line} = '${word}'\n`).join('')
  const code = textOf('first')
  // All files share this one blob, so the content is written once, however many there are. `data`
  // wants bytes; the text is plain ASCII, so its length in characters is the same.
  const stream = [`blob\nmark :1\ndata ${code.length}\n${code}`]
  // One branch after the other: git reads the files of a branch anew when it comes back to it.
  for (let branch = 0; branch < branches; branch += 1) {
    const name = branch === 0 ? 'main' : `work-${branch}`
    // Deals the commits out in turn. With 50 commits and 3 branches, `main` gets 0, 3, 6 and so on
    // to 48, and `work-1` gets 1, 4, 7 and so on to 49.
    for (let index = branch; index < commits; index += branches) {
      // Only commit 0 gets a mark, as it is the only one referred to later. The first commit of
      // every other branch names it as its parent; those after it need no `from`, since the import
      // continues at the tip of the branch.
      stream.push(describeCommit(name, index, index === 0 ? 2 : undefined))
      if (index === 0) for (let file = 0; file < files; file += 1) stream.push(`M 100644 :1 ${nameOf(file)}`)
      else if (index < branches) stream.push('from :2')
      stream.push('')
    }
  }
  importCommits(project, stream)
  // The import makes commits but no files in the folder. Without this step, git would report all
  // of them as changed.
  await git(project, 'reset', '--quiet', '--hard')
  for (let index = 0; index < changes; index += 1) await writeFile(join(project, nameOf(index)), textOf('second'))
}
