import { chromium } from '@playwright/test'
import { execFileSync } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { git, openWindow, startWorkspace } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { type Figure, median } from './figure'

const rounds = 9
const changedFiles = 5_000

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
    await openWindow(page, await agent.createSession({ title: 'Many changes' }))
    await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: /^Git/ }).click()
    const list = page.getByRole('list', { name: 'Changed files' })
    await list.getByText(String(changedFiles), { exact: true }).waitFor()
    await page.waitForTimeout(3000)

    const times: number[] = []
    const own: number[] = []
    for (let round = 1; round <= rounds; round += 1) {
      await writeFile(join(project, `new-${round}`), 'new')
      own.push(timeGitStatus(project))
      times.push(await list.evaluate((element, count) => new Promise<number>((resolve) => {
        const begin = performance.now()
        const observer = new MutationObserver(() => {
          if (!element.textContent?.includes(count)) return
          observer.disconnect()
          requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begin)))
        })
        observer.observe(element, { subtree: true, childList: true, characterData: true })
        window.dispatchEvent(new Event('focus'))
      }), String(changedFiles + round)))
      await page.waitForTimeout(1500)
    }
    return [{
      name: 'Git, 5,000 changed files: a new change, to paint', value: median(times), baseline: median(own), unit: 'ms',
      against: '`git status`', aim: 'at most 1.3 times as long',
    }]
  } finally {
    await browser.close()
    await workspace.stop()
  }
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
  execFileSync('git', ['status', '--untracked-files=all'], { cwd: project, env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' }, maxBuffer: 1e9 })
  return performance.now() - begin
}
