import type { Page } from '@playwright/test'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { panelOf, togglePanel } from './panels-and-settings'
import { createRepository, expect, git, openWindow, test } from './workspace'

// Nothing moves by itself under a pointer, however late the server answers.

type Move = { control: string; from: number[]; to: number[] }

/** Notes each control that is elsewhere than in the frame before. */
function noteMoves(): void {
  const moves: Move[] = []
  Reflect.set(window, 'moves', moves)
  let places = new Map<Element, number[]>()
  const look = () => {
    const next = new Map<Element, number[]>()
    for (const control of document.querySelectorAll('button, a[href], [role="textbox"], [role="switch"]')) {
      const { left, top, right, bottom, width } = control.getBoundingClientRect()
      if (width === 0 || right <= 0 || bottom <= 0 || left >= innerWidth || top >= innerHeight) continue
      const [from, to] = [places.get(control), [Math.round(left), Math.round(top)]]
      next.set(control, to)
      if (!from || Math.hypot(to[0]! - from[0]!, to[1]! - from[1]!) < 4) continue
      moves.push({ control: control.ariaLabel ?? control.textContent.slice(0, 40), from, to })
    }
    places = next
    requestAnimationFrame(look)
  }
  requestAnimationFrame(look)
}

/** Answers once the server has said all that the page asked for. */
async function takeMoves(page: Page): Promise<Move[]> {
  await page.waitForLoadState('networkidle')
  await page.waitForTimeout(1_500)
  return page.evaluate(() => (Reflect.get(window, 'moves') as Move[]).splice(0))
}

test('what a slow server says late moves no control, at the start and in the panels', async ({ page, workspace }) => {
  test.slow()
  const { agent, home, project } = workspace
  const others = await Promise.all(['dock', 'pier'].map((name) => createRepository(join(home, name))))
  const projects = [project, ...others].map((path) => ({ id: projectIdForPath(path), path }))
  await workspace.saveSettings({ projects, activeProjectId: projects[0]!.id })
  for (const { path } of projects) for (const title of ['Crane', 'Quay']) await agent.createSession({ title, directory: path })
  const session = await agent.createSession({ title: 'Lighthouse' })
  await agent.show(session, 'markdown')
  await agent.idle(session)
  const remote = join(home, 'remote.git')
  await git(home, 'clone', '-q', '--bare', project, remote)
  await git(project, 'remote', 'add', 'origin', remote)
  const lines = (changed: number) => Array.from({ length: 40 }, (_, line) => `line ${line === changed ? 'new' : line}\n`).join('')
  await writeFile(join(project, 'lamp.ts'), lines(-1))
  await git(project, 'add', '.')
  await git(project, 'commit', '-q', '-m', 'Add a lamp')
  await writeFile(join(project, 'lamp.ts'), lines(20))
  await mkdir(join(project, 'src'))
  for (const name of ['src/a.ts', 'src/b.ts']) await writeFile(join(project, name), 'one\ntwo\n')

  await page.emulateMedia({ reducedMotion: 'reduce' })
  await openWindow(page, session)
  await expect(page.locator('[data-session-row]')).toHaveCount(7)
  await expect(page.getByText('3 changed files')).toBeVisible()
  await page.waitForLoadState('networkidle')

  await page.addInitScript(noteMoves)
  // Each at another time.
  let calls = 0
  await page.route(/\/api\/(?!.*event)/, async (route) => {
    calls += 1
    await page.waitForTimeout(800 + 150 * (calls % 4))
    await route.continue()
  })
  await page.reload()
  expect(await takeMoves(page), 'at the start, beside a session').toEqual([])
  for (const name of ['Git', 'Files', 'Changes']) {
    await togglePanel(page, name)
    // The chat makes room for it at once, and what the panel shows comes later.
    await expect(
      panelOf(page)
        .getByRole('tab', { name })
        .or(panelOf(page).getByText(name, { exact: true }))
        .first(),
    ).toBeVisible()
    await page.waitForTimeout(300)
    await page.evaluate(() => (Reflect.get(window, 'moves') as Move[]).splice(0))
    expect(await takeMoves(page), `in "${name}"`).toEqual([])
  }
  await page.goto('/')
  expect(await takeMoves(page), 'at the start with an open panel').toEqual([])
})
