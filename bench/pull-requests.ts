/*
 * Measures how the cost of pull requests grows with their number, by doing the same with 300 and
 * with 10. Each measurement starts its own host service, workspace and browser. It counts what the
 * host is asked while the window loads, then changes one pull request several times and watches
 * which rows of the sidebar react. The pull requests are objects in this process, so changing one
 * here changes what the host answers.
 */
import { chromium, type Page } from '@playwright/test'
import { join } from 'node:path'
import { openWindow, git, startWorkspace, type Workspace } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { startHostService } from '../server/source-control/test-host-service'
import type { TestItem } from '../server/source-control/test-host-data'
import { type Figure, median } from './figure'

const repository = 'harbor/quay'
const [many, few] = [300, 10]
const rounds = 7

type Result = { questions: number; drawnRows: number; script: number }

/** Sessions that each have a worktree with a pull request of its own, beside the same with only a few of them. */
export async function figures(): Promise<Figure[]> {
  // The second starts only when the first has stopped everything, so the two don't compete for the
  // machine.
  const [value, baseline] = [await measure(many), await measure(few)]
  const figure = (name: string, key: keyof Result, unit: string, aim?: string): Figure => {
    return { name: `${many} pull requests: ${name}`, value: value[key], baseline: baseline[key], unit, against: `with ${few}`, aim }
  }
  return [
    figure('questions to the host until all in sight show', 'questions', '', 'as many'),
    figure('rows that change when one of them does', 'drawnRows', '', 'one'),
    figure('script of that, from the notice to the row', 'script', 'ms'),
  ]
}

async function measure(count: number): Promise<Result> {
  const host = await startHostService()
  // The host has to run first, as the workspace gets its address at the start.
  const workspace = await startWorkspace({ MORVALEN_HOST_SERVICE: host.address })
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    host.data.addRepository(repository)
    const pulls = await makeSessions(workspace, count, (head) => host.data.addItem(repository, { kind: 'pull', head }))
    const page = await browser.newPage({ baseURL: workspace.address, viewport: { width: 1440, height: 900 } })
    // Drops what was asked during the setup. This empties the array in place, so that the host and
    // this code go on sharing the same one.
    host.seen.length = 0
    await openWindow(page)
    await page
      .locator('[data-session-row]')
      .getByRole('img', { name: /^#\d+ / })
      .first()
      .waitFor()
    // What a window loads once it is idle is no part of these figures.
    await page.waitForTimeout(4000)
    const questions = host.seen.filter((call) => call.includes('/graphql')).length
    const [drawnRows, script] = await timeChanges(page, workspace, pulls.at(-1)!)
    return { questions, drawnRows, script }
  } finally {
    await browser.close()
    await workspace.stop()
    await host.close()
  }
}

/**
 * Index 7 makes `work-7`, which is the branch, the folder of its worktree and the title of the
 * session. The pull request is given only the branch as its head, so that name is what ties it to
 * a session.
 */
async function makeSessions(
  { address, project, home, agent }: Workspace,
  count: number,
  addPull: (head: string) => TestItem,
): Promise<TestItem[]> {
  await git(project, 'remote', 'add', 'origin', `https://github.com/${repository}.git`)
  const pulls: TestItem[] = []
  for (let index = 0; index < count; index += 1) {
    const [branch, path] = [`work-${index}`, join(home, 'trees', `work-${index}`)]
    await git(project, 'worktree', 'add', '--quiet', '-b', branch, path)
    pulls.push(addPull(branch))
    await agent.createSession({ title: branch, directory: path })
  }
  // The account is added last, when every branch already has its pull request.
  await post(address, 'auth/token', { provider: 'github', instance: 'github.com', token: 'token-ada' })
  return pulls
}

async function post(address: string, path: string, body: object): Promise<void> {
  const answer = await fetch(`${address}/api/source-control/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', origin: address },
    body: JSON.stringify(body),
  })
  // Without this, a refused change would only show as a timeout in `timeChanges`, which waits for
  // a row to change.
  if (!answer.ok) throw new Error(await answer.text())
}

/** One pull request becomes a draft and back again, and a change at the host has the window ask. Answers how many rows changed, and the script. */
async function timeChanges(page: Page, { address }: Workspace, pull: TestItem): Promise<[number, number]> {
  const devtools = await page.context().newCDPSession(page)
  // Counts the time in which the thread really ran, so that waiting for other processes isn't in
  // the figure.
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  // The browser gives a running total in seconds, so only the difference of two readings means
  // something: 1.250 and 1.262 make 12 ms.
  const readScript = async () =>
    (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
  const context = { provider: 'github', instance: 'github.com', accountId: '1', owner: 'harbor', repo: 'quay' }
  const [rows, scripts]: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round += 1) {
    // Each round starts with an empty set. It is kept on `window` because the later calls into the
    // page have to find it again.
    await page.evaluate(() => {
      const changed = new Set<Element>()
      new MutationObserver((changes) => {
        for (const { target } of changes) {
          // A text node has no `closest`, so its parent is asked. The set holds rows, so ten
          // changes within one row still count as one.
          const row = (target instanceof Element ? target : target.parentElement)?.closest('[data-session-row]')
          if (row) changed.add(row)
        }
      }).observe(document.querySelector('[data-left-sidebar]')!, { subtree: true, childList: true, characterData: true, attributes: true })
      Object.assign(window, { changedRows: changed })
    })
    // Flipped and not set, so that every round is a real change. The round in the key below keeps
    // the requests from passing for repetitions of the first.
    pull.isDraft = !pull.isDraft
    const before = await readScript()
    await post(address, 'act', {
      context,
      idempotencyKey: `bench-round-${round}`,
      action: { type: 'set-state', kind: 'pull', number: pull.number, state: 'open' },
    })
    await page.waitForFunction(() => (Reflect.get(window, 'changedRows') as Set<Element>).size > 0)
    // The script is read as soon as the first row has changed. The rows are counted half a second
    // later, so that those that follow late are included.
    scripts.push((await readScript()) - before)
    await page.waitForTimeout(500)
    rows.push(await page.evaluate(() => (Reflect.get(window, 'changedRows') as Set<Element>).size))
  }
  return [median(rows), median(scripts)]
}
