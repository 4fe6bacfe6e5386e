/*
 * Follows one identity from the settings to a commit and to the sign-in of two remotes, in a
 * single test whose steps build on each other. The key and the remotes are made on disk before the
 * window opens; the identity is then created in the settings, chosen in the Git panel and checked
 * against the author that git recorded.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { findBarriers } from './barriers'
import { openSettings, togglePanel } from './panels-and-settings'
import { expect, git, openWindow, test } from './workspace'

test('an identity with a key of its own is made once, and commits where it is chosen', async ({ page, workspace }) => {
  const { agent, home, project } = workspace
  await mkdir(join(home, '.ssh'), { mode: 0o700 })
  // The file name and the `-C` comment come back in the list of keys as "work (mira@work)". Giving
  // `-N` keeps ssh-keygen from stopping to ask for a passphrase.
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', 'mira@work', '-f', join(home, '.ssh', 'work')])
  // One remote is reached over SSH and the other over HTTPS, because an identity with an SSH key
  // can sign in to the first only.
  await git(project, 'remote', 'add', 'origin', 'git@code.example:team/harbor.git')
  await git(project, 'remote', 'add', 'mirror', 'https://code.example/team/harbor.git')
  await openWindow(page, await agent.createSession({ title: 'Work' }))

  await openSettings(page, 'Git')
  await page.getByRole('button', { name: 'New identity' }).click()
  const editor = page.getByRole('dialog', { name: 'New identity' })
  await editor.getByRole('textbox', { name: 'Name of the identity' }).fill('Work')
  await editor.getByRole('textbox', { name: 'Your name' }).fill('Mira')
  await editor.getByRole('button', { name: 'SSH key' }).click()
  await editor.getByRole('button', { name: 'Create' }).click()
  await expect(editor.getByRole('alert')).toHaveText('Enter the email for your commits.')
  // The caret is where something is missing.
  await page.keyboard.type('mira@work.example')
  await page.keyboard.press('Enter')
  // With the email filled in, the key is the next thing missing, so the second attempt moves the
  // focus there.
  await expect(editor.getByRole('combobox', { name: 'SSH key' })).toBeFocused()
  await page.keyboard.press('Enter')
  await page.getByRole('option', { name: /^work \(mira@work\).*SHA256:/ }).click()
  await expect(editor.getByRole('combobox', { name: 'SSH key' })).toHaveText('work (mira@work)')
  expect(await findBarriers(page)).toEqual([])
  await editor.getByRole('button', { name: 'Create' }).click()
  await expect(page.getByRole('button', { name: /^Work.*Mira <mira@work\.example>/ })).toBeVisible()
  expect(await findBarriers(page)).toEqual([])
  // Two attempts failed before the one that worked, and neither may have left a key behind.
  expect(await readdir(join(home, 'data', 'ssh-keys'))).toHaveLength(1)
  await page.keyboard.press('Escape')

  await writeFile(join(project, 'a.txt'), 'a\n')
  await togglePanel(page, 'Git')
  await page.getByRole('button', { name: /^Who commits here/ }).click()
  await page.getByRole('menuitemradio', { name: /^Work/ }).click()
  await expect(page.getByRole('button', { name: 'Who commits here: Mira <mira@work.example>' })).toBeVisible()
  await page.getByRole('checkbox', { name: 'Stage a.txt', exact: true }).click()
  await page.getByRole('textbox', { name: 'Commit message' }).fill('A')
  await page.keyboard.press('Control+Enter')
  // The key press returns before the commit is made, so the log is asked until it shows the
  // identity's name and email.
  await expect.poll(() => git(project, 'log', '-1', '--format=%an <%ae>: %s')).toBe('Mira <mira@work.example>: A')

  await page.getByRole('button', { name: /^Who commits here/ }).click()
  await page.getByRole('menuitem', { name: 'Remotes and submodules…' }).click()
  // Only who commits was chosen, and the sign-in for the SSH remote follows from it. The HTTPS one
  // stays with the machine, and "Work" cannot be picked for it.
  await expect(page.getByRole('button', { name: 'Sign-in for origin: Work' })).toBeVisible()
  await page.getByRole('button', { name: 'Sign-in for mirror: This machine' }).click()
  await expect(page.getByRole('menuitemradio', { name: /^Work/ })).toBeDisabled()
  expect(await findBarriers(page)).toEqual([])
})
