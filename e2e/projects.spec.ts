/*
 * Checks how projects are added, closed and cloned, in one window or in two. openDialog reaches
 * the dialog by keyboard, projectNames reads the saved list from the server, and the tests compare
 * both with the folders on the disk. Folders are made under workspace.home, which the dialog
 * writes as “~”. For clones a Git configuration in that home replaces the network, so the order
 * matters: it has to be written before the first clone starts.
 */
import type { Page } from '@playwright/test'
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { findBarriers } from './barriers'
import { openChat } from './composer'
import { pressAgain } from './panels-and-settings'
import { expect, openWindow, test, type Workspace } from './workspace'

async function openDialog(page: Page) {
  await page.keyboard.press('ControlOrMeta+p')
  await page.getByRole('dialog').getByRole('combobox').fill('Add a project')
  await page.getByRole('option', { name: 'Add a project', exact: true }).click()
  // Returns a locator without waiting for the dialog; the caller's first action or expectation on
  // it does that.
  return page.getByRole('dialog', { name: 'Add a project' })
}

async function projectNames({ address }: Workspace): Promise<string[]> {
  const { projects } = (await (await fetch(`${address}/api/config/settings`)).json()) as { projects: { path: string }[] }
  // The last part of the path stands for the project: /home/me/harbor gives “harbor”.
  return projects.map(({ path }) => path.split('/').at(-1)!)
}

test('folders become projects by keyboard: one that is there, a new one, several at once', async ({ page, workspace, expectedErrors }) => {
  // Looking up ~/fresh/start is answered with 404, as the folder isn't there yet, and the browser
  // logs that as an error.
  expectedErrors.push(/404.*fs\/list.*fresh/)
  for (const name of ['lantern', 'more/one', 'more/two']) await mkdir(join(workspace.home, name), { recursive: true })
  await openWindow(page)
  const dialog = await openDialog(page)
  const path = dialog.getByRole('combobox', { name: 'Folder' })
  await expect(dialog.getByRole('row', { name: 'harbor' })).toContainText('Added')
  await expect(path).toBeFocused()
  // Examines the dialog alone and leaves out the contrast of colours.
  expect(await findBarriers(page, (axe) => axe.include('[data-slot="dialog-content"]').disableRules('color-contrast'))).toEqual([])

  // The beginning of a name leads into the folder, and makes no new one.
  await path.pressSequentially('lan')
  // The first Enter completes “lan” to ~/lantern/. The second one, with a whole folder in the
  // field, adds it and closes the dialog.
  await path.press('Enter')
  await expect(path).toHaveValue('~/lantern/')
  await path.press('Enter')
  await expect(dialog).toBeHidden()

  await openDialog(page)
  await path.fill('~/fresh/start')
  await expect(dialog.getByText('There is no folder ~/fresh/start.')).toBeVisible()
  // Neither key may create a folder, or a typing error would end up on the disk. The dialog stays
  // open, and the button has to be pressed for it.
  for (const key of ['Enter', 'ControlOrMeta+Enter']) await path.press(key)
  await expect(dialog).toBeVisible()
  expect(existsSync(join(workspace.home, 'fresh'))).toBe(false)
  await dialog.getByRole('button', { name: 'Create it' }).click()
  await expect(dialog).toBeHidden()
  expect(existsSync(join(workspace.home, 'fresh/start'))).toBe(true)

  // The list of projects for a new session leads there, too.
  for (const key of ['ControlOrMeta+k', 'p']) await page.keyboard.press(key)
  await page.getByRole('option', { name: 'Add a project' }).click()
  await expect(path).toBeFocused()
  // As Windows copies a path.
  await path.fill(`"${workspace.home}/more/"`)
  // The quotation marks and the slash at the end are gone from the path if the folders within it
  // are listed.
  await expect(dialog.getByRole('row', { name: 'two' })).toBeVisible()
  // Two steps down lead to “one”, Shift+Enter picks it and leaves the dialog open, one more step
  // and Shift+Enter pick “two”, and the last key adds both.
  for (const key of ['ArrowDown', 'ArrowDown', 'Shift+Enter', 'ArrowDown', 'Shift+Enter', 'ControlOrMeta+Enter']) await path.press(key)
  // New projects go to the end of the list, in the order in which they were added.
  await expect.poll(() => projectNames(workspace)).toEqual(['harbor', 'lantern', 'start', 'one', 'two'])
})

test('a double click opens one folder, not also the one that is then under the pointer', async ({ page, workspace }) => {
  await mkdir(join(workspace.home, 'more/one/deck'), { recursive: true })
  await openWindow(page)
  const dialog = await openDialog(page)
  const path = dialog.getByRole('combobox', { name: 'Folder' })
  await path.fill('~/more/')
  await dialog.getByRole('button', { name: 'one', exact: true }).click()
  // The second press must not come before the list has changed: the danger is that “deck” now lies
  // where “one” was.
  await expect(dialog.getByRole('row', { name: 'deck' })).toBeVisible()
  await pressAgain(page)
  // Had the second press counted, the path would go on with deck/.
  await expect(path).toHaveValue('~/more/one/')
})

test('whoever adds no project after all is back at the button, not at that of an earlier dialog', async ({ page }) => {
  await openWindow(page)
  // Opens and closes another dialog first, so that there is an earlier button to which the focus
  // could wrongly return.
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('dialog', { name: 'Settings' }).getByRole('button', { name: 'Close settings' }).click()
  const button = page.getByRole('button', { name: 'Add project', exact: true })
  const dialog = page.getByRole('dialog', { name: 'Add a project' })
  // Both ways out, the key and the button, have to give the focus back.
  for (const leave of [() => page.keyboard.press('Escape'), () => dialog.getByRole('button', { name: 'Cancel' }).click()]) {
    await button.click()
    await expect(dialog.getByRole('combobox', { name: 'Folder' })).toBeFocused()
    await leave()
    await expect(dialog).toBeHidden()
    await expect(button).toBeFocused()
  }
})

test('what one window opens, closes and files shows in another, and neither undoes the other', async ({ page, context, workspace }) => {
  for (const name of ['lantern', 'buoy']) await mkdir(join(workspace.home, name))
  await workspace.agent.createSession({ title: 'Shared' })
  const other = await context.newPage()
  for (const window of [page, other]) {
    // Runs before the scripts of the page, so the sidebar finds the view by projects already
    // stored when it starts.
    await window.addInitScript(() => {
      localStorage.setItem('session-display-mode', JSON.stringify({ state: { sidebarViewMode: 'projects' }, version: 10 }))
    })
    await openWindow(window)
  }
  const listed = (window: Page) => window.getByRole('navigation', { name: 'Projects and their sessions' })
  const add = async (window: Page, name: string) => {
    const dialog = await openDialog(window)
    await dialog.getByRole('combobox', { name: 'Folder' }).fill(`~/${name}`)
    await window.getByRole('button', { name: `Add “${name}”` }).click()
  }
  // Both windows add at the same time. If either saved the list as it had known it, the other's
  // project would vanish; the loop below looks for all three in both windows.
  await Promise.all([add(page, 'lantern'), add(other, 'buoy')])
  for (const window of [page, other]) {
    for (const name of ['harbor', 'lantern', 'buoy']) await expect(listed(window).getByRole('button', { name, exact: true })).toBeVisible()
  }
  await listed(page).getByRole('button', { name: 'Shared', exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to folder' }).click()
  await page.getByRole('menuitem', { name: 'New folder…' }).click()
  await page.keyboard.type('Filed')
  await page.keyboard.press('Enter')
  // The folder was made in the first window and has to show in the second without a reload.
  await expect(listed(other).getByRole('button', { name: 'Collapse the folder Filed' })).toBeVisible()
})

test('whoever writes in a project goes on there when another device closes it, although its folder lies in another one', async ({
  page,
  workspace: { agent, home, project, saveSettings },
}) => {
  // “library” lies inside the main project, so once it is closed, its session could be taken for
  // one of the project around it.
  const [lantern, library] = [join(home, 'lantern'), join(project, 'library')]
  for (const folder of [lantern, library]) await mkdir(folder)
  // Replaces the whole list of projects and makes the first path the active one, so at least one
  // path has to be given.
  const open = (...paths: string[]) => {
    const projects = paths.map((path) => ({ id: projectIdForPath(path), path }))
    return saveSettings({ projects, activeProjectId: projects[0]!.id })
  }
  await open(lantern, project, library)
  await agent.createSession({ title: 'Here', directory: library })
  const chat = await openChat(page, await agent.createSession({ title: 'Elsewhere', directory: lantern }))
  const listed = page.getByRole('navigation', { name: 'Projects and their sessions' })
  await listed.getByText('Here', { exact: true }).click()
  await expect(page.getByRole('heading', { name: 'Here', level: 1 })).toBeAttached()
  await chat.field.click()
  await page.keyboard.type('Half a')
  await expect(listed.getByRole('button', { name: 'library', exact: true })).toBeVisible()
  // Saves the list without “library”, as another device would that closes it, in the middle of the
  // sentence.
  await open(lantern, project)
  await expect(listed.getByRole('button', { name: 'library', exact: true })).toBeHidden()
  // Typed without a new click: the field must have kept its focus, its text and its session.
  await page.keyboard.type(' thought')
  await expect(chat.field).toHaveText('Half a thought')
})

test('whoever writes the address of a repository for a folder clones it, into the folder that was open', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // The beginning of what is typed is a path yet.
  expectedErrors.push(/404.*fs\/list/)
  await mkdir(join(workspace.home, 'more'))
  await openWindow(page)
  const dialog = await openDialog(page)
  // The folder opened here is the one that the clone has to go into later.
  await dialog.getByRole('button', { name: 'more', exact: true }).click()
  const [folder, address] = [dialog.getByRole('combobox'), dialog.getByLabel('Address of the repository')]
  await expect(folder).toHaveValue('~/more/')
  // Arrives in one piece like something pasted. It has to move to the field for the address, and
  // the folder goes back to ~/more/.
  await page.keyboard.insertText('git@code.example:team/tools.git')
  await expect(address).toHaveValue('git@code.example:team/tools.git')
  await expect(folder).toHaveValue('~/more/')
  // A whole command is accepted too. The address is picked out from between the options and the
  // “&&”, and its last part, “tools”, names the folder.
  await address.fill('git clone --depth 1 https://code.example/team/tools && cd tools')
  await expect(dialog.getByText('Goes to ~/more/tools', { exact: true })).toBeVisible()

  await dialog.getByRole('button', { name: 'From a folder' }).click()
  // Selects the path so that the typing replaces it. The address now comes letter by letter and
  // counts as a path until it can be told apart; the keys after that have to follow into the other
  // field.
  await folder.selectText()
  await page.keyboard.type('https://code.example/team/pier')
  await expect(address).toHaveValue('https://code.example/team/pier')
  await expect(dialog.getByText('Goes to ~/more/pier')).toBeVisible()
})

test('a clone explains what is wrong, outlives a reload, stops, and ends as a project', async ({ page, workspace, expectedErrors }) => {
  const { home } = workspace
  await writeFile(join(home, '.gitconfig'), `[url "${home}/"]\ninsteadOf = https://code.example/\n[core]\nsshCommand = "sleep 600 #"\n`)
  expectedErrors.push(/409.*network-operations/)
  await openWindow(page)
  const dialog = await openDialog(page)
  const chooseClone = () => dialog.getByRole('button', { name: 'Clone a repository' }).click()
  const clone = async (url: string) => {
    await dialog.getByLabel('Address of the repository').fill(url)
    await page.keyboard.press('Enter')
  }
  await chooseClone()
  // An address that carries a credential is turned down before anything is cloned.
  await clone('https://token@code.example/harbor')
  await expect(dialog.getByRole('alert')).toContainText('without a password or token')
  await clone('https://code.example/harbor')
  // The clone would go to ~/harbor, where the project itself already lies.
  await expect(dialog.getByRole('alert')).toContainText('exists and is not empty')
  // Also on a phone, where the keyboard takes half of the screen.
  await page.setViewportSize({ width: 390, height: 480 })
  for (const part of [dialog.getByRole('alert'), dialog.getByRole('button', { name: 'Clone and add' })])
    await expect(part).toBeInViewport({ ratio: 1 })
  // Nor do they cover the field that the reason leads to.
  await dialog.getByLabel('Address of the repository').press('Tab')
  // Runs in the browser, so it can use its argument and the globals of the page, but nothing from
  // this test. It asks what lies on top at the middle of the field, 2 pixels above its lower edge;
  // anything that covers that edge makes it false.
  const isUncovered = (field: Element) => {
    const { x, y, width, height } = field.getBoundingClientRect()
    return document.elementFromPoint(x + width / 2, y + height - 2) === field
  }
  // Polled, since the page may still be scrolling to the field that has just got the focus.
  await expect.poll(() => dialog.getByRole('combobox', { name: 'Clone into' }).evaluate(isUncovered)).toBe(true)
  await page.keyboard.press('Shift+Tab')
  await page.setViewportSize({ width: 1440, height: 900 })
  // Any change to the address makes the reason outdated, so it has to go.
  await dialog.getByLabel('Address of the repository').press('Backspace')
  await expect(dialog.getByRole('alert')).toBeHidden()

  // Goes through the sleeping command, so this clone keeps running until it is stopped.
  await clone('git@code.example:team/slow.git')
  await expect(dialog.getByRole('progressbar')).toContainText('slow.git')
  // Loads the window anew. The clone runs on at the server, and the dialog has to find it again to
  // offer the button that stops it.
  await openWindow(page)
  await openDialog(page)
  await chooseClone()
  await dialog.getByRole('button', { name: 'Stop cloning' }).click()
  await expect(dialog.getByRole('progressbar')).toBeHidden()
  // A stopped clone leaves no half-filled folder behind, which would block the next attempt with
  // the same name.
  expect(existsSync(join(home, 'slow'))).toBe(false)

  // The same address that was refused above works with a folder of its own, and the project is
  // named after that folder, “copy”, not after the repository.
  await dialog.getByRole('combobox', { name: 'Clone into' }).fill('~/copy')
  await clone('https://code.example/harbor')
  await expect.poll(() => projectNames(workspace)).toEqual(['harbor', 'copy'])
  expect(existsSync(join(home, 'copy/README.md'))).toBe(true)
})
