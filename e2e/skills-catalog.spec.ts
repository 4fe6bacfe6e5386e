/*
 * Two browser tests take skills from a git repository on disk through the settings dialog and
 * judge the outcome by reading the installed files. The hook commits the skills lint and letters
 * to a folder in the workspace's home, and both tests add that folder as a catalog named Ours
 * before they install from it. The first goes through conflict, keeping, overwriting and deletion.
 * The second closes the chosen project while the install dialog is open.
 */
import type { Page } from '@playwright/test'
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { expectNoBarriers } from './barriers'
import { createRepository, expect, git, test } from './workspace'

/**
 * Makes the parent folders first, so a nested skill path can be written in one call.
 */
async function put(path: string, text: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, text)
}
/**
 * A failed read gives null, so a missing file can be asserted with toBeNull, and a poll may begin
 * before the file exists.
 */
const read = (path: string) => readFile(path, 'utf8').catch(() => null)
/**
 * Without exact, Playwright would accept a dialog whose name merely contains the given one.
 */
const dialogOf = (page: Page, name: string) => page.getByRole('dialog', { name, exact: true })

// The insteadOf rule makes git turn GitHub addresses into a folder under home that this hook does
// not create, so such a fetch fails locally instead of reaching the network.
test.beforeEach(async ({ workspace: { home } }) => {
  // The catalog that Morvalen comes with lies on another machine.
  await put(join(home, '.gitconfig'), `[url "file://${home}/nowhere"]\n\tinsteadOf = https://github.com/\n`)
  const repository = await createRepository(join(home, 'skills'))
  await put(join(repository, 'lint/SKILL.md'), '---\nname: lint\ndescription: Finds faults\n---\nRun it.\n')
  // Run from its own folder, the script would leave a file named ran one folder higher, which the
  // first test looks for.
  await put(join(repository, 'lint/run.sh'), 'touch ../ran\n')
  // The mode is set before git add, so that the commit records the file as executable.
  await chmod(join(repository, 'lint/run.sh'), 0o755)
  await put(join(repository, 'letters/SKILL.md'), '---\nname: letters\ndescription: How we write letters\n---\nDear\n')
  await git(repository, 'add', '.')
  await git(repository, 'commit', '--message=Add skills')
})

test('skills come from a repository: looked at, installed, kept or replaced, and deleted', async ({ page, workspace }) => {
  const { home, project, saveSettings } = workspace
  const lighthouse = await createRepository(join(home, 'lighthouse'))
  // Same skill name, other text: “Mine” or “Finds faults” later tells which version is on disk.
  const own = join(lighthouse, '.opencode/skills/lint/SKILL.md')
  await put(own, '---\nname: lint\ndescription: Mine\n---\nMine\n')
  const projects = [project, lighthouse].map((path) => ({ id: projectIdForPath(path), path }))
  // The active project is not the one with the conflict, so lighthouse has to be picked in the
  // dialog.
  await saveSettings({ projects, activeProjectId: projects[0]!.id })

  await page.goto('/?settings=skills.catalog')
  const settings = dialogOf(page, 'Settings')
  await settings.getByRole('button', { name: 'Add a catalog' }).click()
  const adding = dialogOf(page, 'Add a catalog')
  await adding.getByLabel('Repository').fill(join(home, 'skills'))
  await page.keyboard.press('Enter')
  await expect(adding.getByText('2 skills found: letters, lint')).toBeVisible()
  await adding.getByLabel('Name').fill('Ours')
  await page.keyboard.press('Enter')

  // For the other project, which has a skill of that name.
  await settings.getByRole('button', { name: 'Install lint' }).click()
  // A locator looks its dialog up at each use, so this one and those for the button and the
  // conflict serve the second install too.
  const installing = dialogOf(page, 'Install lint')
  await installing.getByRole('button', { name: /run\.sh/ }).click()
  await expect(installing.getByText('touch ../ran')).toBeVisible()
  await expectNoBarriers(installing)
  await installing.getByRole('combobox', { name: 'Install for' }).click()
  await page.getByRole('option', { name: /^One project In its folder/ }).click()
  await installing.getByRole('combobox', { name: 'Project' }).click()
  await page.getByRole('option', { name: 'lighthouse' }).click()
  const install = installing.getByRole('button', { name: 'Install', exact: true })
  const conflict = dialogOf(page, 'Replace what is there?')
  await install.click()
  await expect(conflict.getByText(dirname(own))).toBeVisible()
  await expectNoBarriers(conflict)
  // Continue without choosing Overwrite keeps the skill that is there.
  await conflict.getByRole('button', { name: 'Continue' }).click()
  await expect(page.getByText('Left as they were: lint')).toBeVisible()
  expect(await read(own)).toContain('Mine')

  await settings.getByRole('button', { name: 'Install lint' }).click()
  await installing.getByRole('combobox', { name: 'Install for' }).click()
  await page.getByRole('option', { name: /^One project In its folder/ }).click()
  await installing.getByRole('combobox', { name: 'Project' }).click()
  await page.getByRole('option', { name: 'lighthouse' }).click()
  await install.click()
  await conflict.getByRole('button', { name: 'Overwrite', exact: true }).click()
  await conflict.getByRole('button', { name: 'Continue' }).click()
  // The closed dialog marks the end of the install. The reads below happen once and do not wait.
  await expect(installing).toBeHidden()
  expect(await read(own)).toContain('Finds faults')
  // From lighthouse/.opencode/skills/lint, the script's ../ran would be this path, so null shows
  // that installing did not run it there.
  expect(await read(join(lighthouse, '.opencode/skills/ran'))).toBeNull()

  // For all projects. Broken afterwards, it can still be deleted.
  await settings.getByRole('button', { name: 'Install letters' }).click()
  await dialogOf(page, 'Install letters').getByRole('button', { name: 'Install', exact: true }).click()
  const letters = join(home, '.config/opencode/skills/letters/SKILL.md')
  // Polled, because nothing on the page is awaited between the click and this read.
  await expect.poll(() => read(letters)).toContain('Dear')
  // The open bracket is invalid YAML, so the name can't be read from the front matter, yet the
  // button must still say letters.
  await writeFile(letters, '---\nname: [\n---\n')
  await page.reload()
  await settings.getByRole('button', { name: /^Ours/ }).click()
  await settings.getByRole('button', { name: 'Delete letters' }).click()
  const deleting = dialogOf(page, 'Delete letters?')
  await expect(deleting.getByText(dirname(letters))).toBeVisible()
  await deleting.getByRole('button', { name: 'Delete' }).click()
  // The install button comes back once the skill is gone, which makes the single read below
  // meaningful.
  await expect(settings.getByRole('button', { name: 'Install letters' })).toBeVisible()
  expect(await read(letters)).toBeNull()
})

test('a skill goes to no other project when the chosen one is closed meanwhile', async ({ page, workspace }) => {
  const { home, project, saveSettings } = workspace
  const others = [await createRepository(join(home, 'lighthouse')), await createRepository(join(home, 'quay'))]
  const [harbor, lighthouse, quay] = [project, ...others].map((path) => ({ id: projectIdForPath(path), path }))
  await saveSettings({ projects: [harbor, lighthouse, quay], activeProjectId: harbor!.id })
  await page.goto('/?settings=skills.catalog')
  await dialogOf(page, 'Settings').getByRole('button', { name: 'Add a catalog' }).click()
  await dialogOf(page, 'Add a catalog').getByLabel('Repository').fill(join(home, 'skills'))
  await page.keyboard.press('Enter')
  await expect(dialogOf(page, 'Add a catalog').getByText(/2 skills found/)).toBeVisible()
  await dialogOf(page, 'Add a catalog').getByLabel('Name').fill('Ours')
  await page.keyboard.press('Enter')
  await dialogOf(page, 'Settings').getByRole('button', { name: 'Install lint' }).click()
  const installing = dialogOf(page, 'Install lint')
  await installing.getByRole('combobox', { name: 'Install for' }).click()
  await page.getByRole('option', { name: /^One project In its folder/ }).click()
  const chosen = installing.getByRole('combobox', { name: 'Project' })
  await chosen.click()
  await page.getByRole('option', { name: 'lighthouse' }).click()
  // The choice must have been taken before the project is closed, or the test would prove nothing.
  await expect(chosen).toHaveText('lighthouse')

  await saveSettings({ projects: [harbor, quay] })
  // Waits until the page has heard of the new settings. Only then does the disabled button show
  // that neither remaining project was chosen in its place.
  await expect(chosen).not.toHaveText('lighthouse')
  const install = installing.getByRole('button', { name: 'Install', exact: true })
  await expect(install).toBeDisabled()
  // A letter chooses without opening the list.
  await chosen.press('q')
  // Of harbor and quay only the latter begins with q.
  await expect(chosen).toHaveText('quay')
  await install.click()
  await expect(page.getByText('lint installed in quay')).toBeVisible()
  // The workspace's own project was active at first and must not have received the skill.
  expect(await read(join(project, '.opencode/skills/lint/SKILL.md'))).toBeNull()
})
