/*
 * Tests the file tree, its dialogs and its search against a real project folder, which the tests
 * also change directly on the disk as another program would. A typical test prepares files, opens
 * the tree, acts with keys or the mouse, and then compares the page with the disk. Much of it is
 * about which row or field the next key is for, so many steps press a key on purpose without
 * clicking first. Where a request could slip by, waiting for it begins before the step that sets
 * it off.
 */
import type { Page } from '@playwright/test'
import { existsSync } from 'node:fs'
import { mkdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chatOf, openChat, readPrompts } from './composer'
import { drag } from './engine'
import { panelOf, togglePanel } from './panels-and-settings'
import { addOtherWork, createRepository, expect, openWindow, test } from './workspace'

// The tree beside the chat shows what is on the disk, whoever changes it.

const row = (page: Page, name: string) => page.getByRole('treeitem', { name })
/**
 * The same field takes the name of a new file, of a new folder and of something that is renamed.
 */
const nameField = (page: Page) => page.getByRole('textbox', { name: 'Name' })

/**
 * Waits for a row, so that a test doesn't act on a tree that is still empty. This needs a
 * README.md at the top of the project.
 */
async function openTree(page: Page): Promise<void> {
  await openWindow(page)
  await togglePanel(page, 'Files')
  await expect(row(page, 'README.md')).toBeVisible()
}

test('follows other programs, and opens again as it was left', async ({ page, workspace: { project } }) => {
  await mkdir(join(project, 'src/deep'), { recursive: true })
  await writeFile(join(project, '.gitignore'), 'build\n')
  await mkdir(join(project, 'build'))
  await openTree(page)
  await row(page, 'src').click()
  await expect(row(page, 'deep')).toBeVisible()
  await expect(row(page, 'build')).toBeHidden()
  // Git doesn't count empty folders, so of what was made above only .gitignore is a change.
  await expect(page.getByRole('button', { name: 'Git, 1 changed file' })).toBeVisible()

  // Written while "deep" is still closed, so opening the folder has to read it afresh. new.ts
  // comes later, into a folder that is already open.
  await writeFile(join(project, 'src/deep/early.ts'), '')
  await row(page, 'deep').click()
  await expect(row(page, 'early.ts New')).toBeVisible()
  await expect(page.getByRole('button', { name: 'Git, 2 changed files' })).toBeVisible()
  await writeFile(join(project, 'src/deep/new.ts'), '')
  await expect(row(page, 'new.ts New')).toBeVisible()
  await expect(page.getByRole('button', { name: 'Git, 3 changed files' })).toBeVisible()
  // The file moves from one open folder into another, so one row has to go and another has to
  // come.
  await rename(join(project, 'src/deep/new.ts'), join(project, 'src/other.ts'))
  await expect(row(page, 'new.ts')).toBeHidden()
  await page.reload()
  // Nothing is clicked after the reload: the row can be there only if "src" has been opened again.
  await expect(row(page, 'other.ts New')).toBeVisible()
  await rm(join(project, 'src'), { recursive: true })
  await expect(row(page, 'src')).toBeHidden()
})

test('what somebody looks at in the tree stays where it is while a script writes into a folder above it', async ({ page, workspace }) => {
  const output = join(workspace.project, 'output')
  const write = async (from: number, to: number) => {
    await mkdir(output, { recursive: true })
    for (let number = from; number < to; number++) await writeFile(join(output, `${number}.txt`), '')
  }
  // Numbers with three digits sort the same as text and as numbers. The later files from 100 on
  // therefore come in above these, and the folder as a whole stands above the text files.
  await write(200, 300)
  for (let number = 10; number < 70; number++) await writeFile(join(workspace.project, `text-${number}.md`), '')
  await openTree(page)
  await row(page, 'output').click()
  await expect(row(page, '200.txt')).toBeVisible()
  const tree = page.getByRole('tree')
  const readHeight = () => tree.evaluate((element) => element.scrollHeight)
  const read = row(page, 'text-50.md')
  await tree.evaluate((element) => (element.scrollTop = element.scrollHeight))
  // Nineteen text files follow this one, and many rows are above it. In the middle of the view it
  // could be pushed either way, so a shift in either direction would be noticed.
  await read.evaluate((element) => element.scrollIntoView({ block: 'center' }))
  const place = await read.boundingBox()
  // The tree notes a moment later that somebody has scrolled.
  await page.waitForTimeout(300)
  const search = page.getByRole('searchbox', { name: 'Search files' })
  // They run in this order and build on each other: thirty files are added, the open folder
  // vanishes with its rows, it comes back with a hundred, and twenty more arrive while the search
  // hides the tree.
  const changes = [
    () => write(100, 130),
    () => rm(output, { recursive: true }),
    () => write(200, 300),
    async () => {
      await search.fill('text-3')
      await expect(tree).toBeHidden()
      // The tree is out of sight while these are written. When it returns it has to take them in
      // and still have the row at its old place.
      await write(130, 150)
      await search.fill('')
      await expect(tree).toBeVisible()
    },
  ]
  for (const change of changes) {
    // The height tells that a change has arrived. Without it, a row that hasn't moved would prove
    // nothing, since the tree might not have heard of the change yet.
    const height = await readHeight()
    await change()
    // Until the tree shows it.
    await expect.poll(readHeight).not.toBe(height)
    await expect.poll(() => read.boundingBox()).toEqual(place)
  }

  // Whoever is at the top sees what comes.
  await tree.evaluate((element) => (element.scrollTop = 0))
  await mkdir(join(workspace.project, 'early'))
  await expect(row(page, 'early')).toBeInViewport()
})

test('where words run from right to left, folders open towards the left, and a picture tells its width first', async ({
  page,
  workspace,
}) => {
  await mkdir(join(workspace.project, 'src'))
  await writeFile(join(workspace.project, 'src/flag.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="40" />')
  // An init script runs before the scripts of the page, so the language is already stored when the
  // page first asks for it.
  await page.addInitScript(() => localStorage.setItem('morvalen.i18n.v1', '{"locale":"ar"}'))
  await openWindow(page)
  await page.getByRole('navigation', { name: 'اللوحات' }).getByRole('button', { name: 'الملفات', exact: true }).click()
  await row(page, 'src').click()
  await expect(row(page, 'flag.svg')).toBeVisible()
  // The arrows are mirrored along with the layout: right closes the folder here, and left opens
  // it.
  await page.keyboard.press('ArrowRight')
  await expect(row(page, 'flag.svg')).toBeHidden()
  await page.keyboard.press('ArrowLeft')
  await row(page, 'flag.svg').click()
  // A part of its own, whose order is that of its digits.
  await expect(page.getByText('60 × 40', { exact: true })).toBeVisible()
})

test('files are made, renamed and deleted with the keyboard, and never replace another', async ({ page, workspace, expectedErrors }) => {
  // The editor looks at its file now and then, and the file may be deleted before that arrives.
  expectedErrors.push(/409 \(Conflict\)/, /404 \(Not Found\) .*\/fs\/(read|stat)\?path=[^&]*(notes|one)\.md&/)
  const { project } = workspace
  await openTree(page)
  await page.getByRole('button', { name: 'New file' }).press('Enter')
  await nameField(page).fill('README.md')
  await nameField(page).press('Enter')
  await expect(page.getByRole('alert')).toHaveText('There is already something called “README.md” in harbor.')
  expect(await readFile(join(project, 'README.md'), 'utf8')).toBe('# Harbor\n')
  // The refused name leaves the dialog open, so another can be entered at once. That README.md
  // still has its old content shows that nothing was written over it.
  await nameField(page).fill('plan.md')
  await nameField(page).press('Enter')
  // No click comes before this: making a file has to put the cursor into its editor.
  await page.keyboard.type('First.')
  await expect(page.getByRole('textbox', { name: 'plan.md' })).toHaveText('First.')
  await expect(page.getByRole('button', { name: 'Git, 1 changed file' })).toBeVisible()

  const tree = page.getByRole('tree')
  // The key goes to the tree as a whole, without a row being chosen. The file that was just made
  // must be the current one.
  await tree.press('F2')
  // Only the name is selected, not its ending.
  await nameField(page).pressSequentially('README')
  // "README" typed over "plan" leaves the ending alone and gives README.md, which is taken.
  await nameField(page).press('Enter')
  await expect(page.getByRole('alert')).toHaveText('There is already something called “README.md” in harbor.')
  // After the refusal the name is selected once more without its ending. Were it not, this would
  // be added to "README" instead of making notes.md.
  await nameField(page).pressSequentially('notes')
  await nameField(page).press('Enter')
  await expect(page.getByRole('tab', { name: 'notes.md' })).toBeVisible()
  expect([existsSync(join(project, 'plan.md')), existsSync(join(project, 'notes.md'))]).toEqual([false, true])

  await expect(tree).toBeFocused()
  // What was typed under the old name can still be undone.
  const notes = page.getByRole('textbox', { name: 'notes.md' })
  // The undo history belongs to the open text and has to survive the change of its name from
  // plan.md to notes.md.
  await notes.press('ControlOrMeta+z')
  // All of it, or its end when it was typed slowly.
  await expect(notes).not.toHaveText('First.')
  await notes.press('ControlOrMeta+Shift+z')
  await expect(notes).toHaveText('First.')
  await tree.press('Delete')
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).press('Enter')
  await expect.poll(() => existsSync(join(project, 'notes.md'))).toBe(false)
  await expect(page.getByRole('tab', { name: 'notes.md' })).toBeHidden()
  await expect(tree).toBeFocused()
  await page.getByRole('button', { name: 'New file' }).press('Enter')
  // The name of the file that was deleted just before must not turn up here again.
  await expect(nameField(page)).toHaveValue('')
  await nameField(page).press('Escape')

  // A folder that was just made is the one that the next key is for.
  await mkdir(join(project, 'docs'))
  await row(page, 'docs').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'New folder…' }).click()
  await nameField(page).fill('frist')
  await nameField(page).press('Enter')
  await expect(row(page, 'frist')).toBeVisible()
  await tree.press('F2')
  await expect(nameField(page)).toHaveValue('frist')
  await nameField(page).press('Escape')

  // Whoever deletes one file after another does so without looking for the next one, also when each was on screen.
  for (const name of ['one.md', 'other.md']) await writeFile(join(project, name), '')
  await row(page, 'one.md').click()
  await expect(page.getByRole('tab', { name: 'one.md' })).toBeVisible()
  await tree.press('Delete')
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).press('Enter')
  await expect(row(page, 'one.md')).toBeHidden()
  // No row is clicked between the two deletions. Once one.md is gone, the current row has to be
  // other.md.
  await tree.press('Delete')
  await expect(page.getByRole('dialog')).toContainText('Delete “other.md”?')
})

test('whoever deletes what takes long goes on meanwhile, and hears when it fails', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/ERR_FAILED/)
  await mkdir(join(workspace.project, 'docs'))
  await openTree(page)
  // The function given to a promise runs at once, so "fail" is set before anything below can call
  // it. That is what the exclamation mark promises to the compiler.
  let fail!: () => void
  const failed = new Promise<void>((resolve) => (fail = resolve))
  // Holds the deletion back until the test calls "fail" and then breaks it off. The same request
  // is thus first slow and then failed, at a moment that the test chooses.
  await page.route('**/api/fs/delete**', async (route) => {
    await failed
    await route.abort()
  })
  await row(page, 'docs').click()
  await page.getByRole('tree').press('Delete')
  // Waiting begins before the click, because a request that had already gone out would not be
  // noticed any more.
  const begun = page.waitForRequest('**/api/fs/delete**')
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  await begun
  // Closes the question while the deletion is still under way. The next steps open a dialog for
  // another file, so the failure arrives when something else is on screen.
  await page.keyboard.press('Escape')
  await row(page, 'README.md').click()
  await page.getByRole('tree').press('F2')
  await expect(nameField(page)).toHaveValue('README.md')
  fail()
  await expect(page.getByText('The server does not answer.')).toBeVisible()
  // It is not about this dialog.
  await expect(page.getByRole('dialog').getByRole('alert')).toBeHidden()
  await expect(nameField(page)).toBeVisible()
})

test('a new file goes where the user was last in the tree', async ({ page, workspace: { project }, expectedErrors }) => {
  for (const name of ['docs', 'src']) await mkdir(join(project, name))
  await writeFile(join(project, 'docs/guide.md'), '')
  await openTree(page)
  // Reads the place from the dialog and leaves it with Escape. No file is made, so the tree is the
  // same for the next check.
  const expectPlace = async (folder: string) => {
    await page.getByRole('button', { name: 'New file' }).click()
    await expect(page.getByRole('dialog')).toContainText(`It is created in ${folder}.`)
    await nameField(page).press('Escape')
    await expect(page.getByRole('dialog')).toBeHidden()
  }
  await row(page, 'docs').click()
  await row(page, 'guide.md').click()
  await expect(page.getByRole('tab', { name: 'guide.md' })).toBeVisible()
  // The last click was on a file, so the place is the folder around it. For "src" below it is the
  // clicked folder itself.
  await expectPlace('docs')
  await row(page, 'src').click()
  await expectPlace('src')

  // Below the last row is the folder at the top, which has no row of its own.
  const tree = page.getByRole('tree')
  const { height } = (await tree.boundingBox())!
  // Ten pixels above the lower edge there is no row, as long as the few rows don't fill the tree.
  const pressBelow = () => tree.click({ position: { x: 40, y: height - 10 } })
  await pressBelow()
  await expectPlace('harbor')
  // Also once the agent has put another above it.
  await mkdir(join(project, 'nets'))
  await expect(row(page, 'nets')).toBeVisible()
  // "nets" sorts between "docs" and "src" and pushes "src" down by one. The key still has to mean
  // "src", so the current row must be kept by what it is and not by its number.
  await tree.press('F2')
  await expect(nameField(page)).toHaveValue('src')
  await nameField(page).press('Escape')

  // What comes into an empty tree gets its keys.
  expectedErrors.push(/404/)
  for (const name of ['docs', 'nets', 'src', 'README.md']) await rm(join(project, name), { recursive: true })
  await expect(page.getByRole('treeitem')).toHaveCount(0)
  // With no row left to click, this press puts the tree in charge of the keys before the first
  // file arrives.
  await pressBelow()
  await writeFile(join(project, 'first.md'), '')
  await expect(row(page, 'first.md')).toBeVisible()
  await tree.press('F2')
  await expect(nameField(page)).toHaveValue('first.md')
})

test('whoever renames or deletes a file that they had left by a key goes on in the tree', async ({ page, workspace: { project } }) => {
  // Each file contains its own first name. After the renaming, the text "// boats.ts" under the
  // name anchors.ts shows that it is still the same file.
  for (const name of ['boats.ts', 'cranes.ts']) await writeFile(join(project, name), `// ${name}\n`)
  const editorOf = (name: string) => page.getByRole('textbox', { name, exact: true })
  await openTree(page)
  await row(page, 'boats.ts').dblclick()
  await expect(editorOf('boats.ts')).toBeFocused()
  // Goes to the other file by keys alone, so boats.ts is left without a click anywhere else.
  await page.keyboard.press('Control+p')
  await page.keyboard.type('cranes')
  await page.keyboard.press('Enter')
  await expect(editorOf('cranes.ts')).toBeFocused()

  await row(page, 'boats.ts').click()
  await page.keyboard.press('F2')
  await nameField(page).fill('anchors.ts')
  await page.keyboard.press('Enter')
  await expect(editorOf('anchors.ts')).toHaveText('// boats.ts')
  await expect(page.getByRole('tree')).toBeFocused()
  await page.keyboard.press('Delete')
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).press('Enter')
  // Deleting the shown file brings cranes.ts into view, but its editor must not take the focus:
  // the next Delete is meant for the tree and would otherwise change the text.
  await expect(editorOf('cranes.ts')).toBeVisible()
  await expect(page.getByRole('tree')).toBeFocused()
  await page.keyboard.press('Delete')
  await expect(page.getByRole('dialog')).toContainText('Delete “cranes.ts”?')
})

test('a folder that was just renamed is the one to be deleted, but not with what is written in it while the user is asked', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // The marks of changed lines may be asked for just when the folder gets its new name.
  expectedErrors.push(/409 \(Conflict\)/, /404 .*\/git\/diff/)
  const { project } = workspace
  await openTree(page)
  await page.getByRole('button', { name: 'New file' }).press('Enter')
  // A name with slashes makes the folders on the way too, here "docs" and "ideas" within it.
  await nameField(page).fill('docs/ideas/first.md')
  await nameField(page).press('Enter')
  await expect(row(page, 'first.md')).toBeVisible()

  const tree = page.getByRole('tree')
  // Home goes to the first row, which is the folder "docs", so that F2 renames this and not the
  // open file.
  await tree.press('Home')
  await tree.press('F2')
  await nameField(page).fill('texts')
  await nameField(page).press('Enter')
  await expect(row(page, 'texts')).toBeVisible()
  // The open file has moved with it.
  await expect(row(page, 'first.md')).toBeVisible()
  // The state of the folder is asked for when the question opens. The second file is written only
  // after that answer, so it surely counts as something new since the question.
  const asked = page.waitForResponse('**/api/fs/state**')
  await tree.press('Delete')
  await expect(page.getByRole('dialog')).toContainText('Delete the folder “texts”?')
  await asked
  await writeFile(join(project, 'texts/ideas/second.md'), 'Written meanwhile')
  const confirm = page.getByRole('dialog').getByRole('button', { name: 'Delete' })
  await confirm.click()
  await expect(page.getByRole('alert')).toContainText('Something has changed meanwhile')
  expect(existsSync(join(project, 'texts/ideas/second.md'))).toBe(true)
  // The refusal leaves the question open. Pressing again is a new consent, given after the
  // warning, and now second.md goes as well.
  await confirm.click()
  await expect.poll(() => existsSync(join(project, 'texts'))).toBe(false)

  // The link leads to a folder, yet the question has to speak of a link. The test ends there and
  // doesn't confirm.
  await symlink(workspace.home, join(project, 'a-link'))
  await row(page, 'a-link').click()
  await tree.press('Delete')
  await expect(page.getByRole('dialog')).toContainText('Delete the link “a-link”?')
})

test('dropped files are uploaded, and a dragged one is moved, each after a question when something is at stake', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/409 \(Conflict\)/)
  const { project } = workspace
  await mkdir(join(project, 'docs'))
  await openTree(page)
  // The files have to be made inside the page, since a DataTransfer exists only there; the handle
  // lets the event carry it. One of the names is taken and the other is free.
  const dataTransfer = await page.evaluateHandle(() => {
    const transfer = new DataTransfer()
    for (const name of ['README.md', 'added.txt']) transfer.items.add(new File(['dropped'], name))
    return transfer
  })
  // Dropped on a file, they go into the folder that this file is in, here the top of the project.
  await row(page, 'README.md').dispatchEvent('drop', { dataTransfer })
  const question = page.getByRole('dialog')
  await expect(question.getByRole('listitem')).toHaveText(['README.md'])
  // The question is about README.md alone. By the time it is shown, added.txt has been uploaded
  // without one, and Cancel doesn't take that back.
  expect(await readFile(join(project, 'added.txt'), 'utf8')).toBe('dropped')
  await question.getByRole('button', { name: 'Cancel' }).click()
  expect(await readFile(join(project, 'README.md'), 'utf8')).toBe('# Harbor\n')

  const { field, prompts } = chatOf(page)
  // Swiftly, so that little is heard of it in the tree.
  await drag(row(page, 'README.md'), field, { steps: 1 })
  await expect(field).toContainText('README.md')

  await drag(row(page, 'added.txt'), row(page, 'docs'))
  // While the question is open, the file must still be at its old place.
  expect(existsSync(join(project, 'added.txt'))).toBe(true)
  await question.getByRole('button', { name: 'Move' }).click()
  // "docs" is closed, so the moved file has no row until somebody opens it.
  await expect(row(page, 'added.txt')).toBeHidden()
  expect(existsSync(join(project, 'docs/added.txt'))).toBe(true)
  // A drag is no press: no file has been opened.
  await expect(panelOf(page).getByRole('tab')).toHaveText(['Files'])

  // In the middle of a message, too, it is chosen already, and Enter sends.
  await field.fill('Is  good?')
  // Three steps from the beginning lead behind "Is " and in front of the second space. The name
  // put there gives "Is README.md good?" with one space on either side.
  for (const key of ['ControlOrMeta+Home', 'ArrowRight', 'ArrowRight', 'ArrowRight']) await field.press(key)
  await drag(row(page, 'README.md'), field, { steps: 1 })
  await field.press('Enter')
  await expect(prompts).toContainText('Is README.md good?')
})

test('a file that is dragged into a message for another folder is still the same file', async ({ page, context, workspace }) => {
  const { agent, home, project } = workspace
  // The chat works in another repository than the tree, so a bare "README.md" would not tell whose
  // file is meant.
  const session = await agent.createSession({ directory: await createRepository(join(home, 'lantern')) })
  await openTree(page)
  const chat = await openChat(await context.newPage(), session)
  // The field is there before its editor.
  await chat.expectEmpty()
  // No mouse of a test carries anything from one window to another.
  const carried = await row(page, 'README.md').evaluate((element) => {
    const dataTransfer = new DataTransfer()
    // The dragstart lets the row fill in its data, and the dragend finishes the drag so that the
    // page doesn't go on waiting for a drop.
    for (const event of ['dragstart', 'dragend']) element.dispatchEvent(new DragEvent(event, { bubbles: true, dataTransfer }))
    return dataTransfer.types.map((type) => [type, dataTransfer.getData(type)] as const)
  })
  // A DataTransfer can't pass between pages, so its types and texts travel as plain pairs and are
  // put into a new one here.
  await chat.field.evaluate((element, data) => {
    const dataTransfer = new DataTransfer()
    for (const [type, text] of data) dataTransfer.setData(type, text)
    element.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }))
  }, carried)
  await chat.card.getByRole('button', { name: 'Send' }).click()
  await expect
    .poll(() => readPrompts(agent, session))
    .toMatchObject([{ files: [{ source: { uri: `file://${join(project, 'README.md')}` } }] }])
})

test('letters lead to names, but whoever looks at a file in the middle of a message goes on with that', async ({
  page,
  workspace: { project },
}) => {
  for (const name of ['boats.txt', 'charts.txt']) await writeFile(join(project, name), '')
  await openTree(page)
  await row(page, 'charts.txt').click()
  // The message is still empty, so the letters look for a name in the tree: "bo" leads from
  // charts.txt to boats.txt, and Enter opens it.
  await page.keyboard.type('bo')
  await page.keyboard.press('Enter')
  await expect(page.getByRole('textbox', { name: 'boats.txt' })).toBeAttached()
  const { field, expectEmpty } = chatOf(page)
  await expectEmpty()
  await field.click()
  await page.keyboard.type('Mend')
  // Another agent is chosen, and the cursor stays.
  await page.keyboard.press('Tab')
  await row(page, 'charts.txt').click()
  await expect(page.getByRole('textbox', { name: 'charts.txt' })).toBeAttached()
  // Unlike before, a message has been begun. The same kind of letters now go on with it, although
  // a row was clicked last.
  await page.keyboard.press('Shift+B')
  await page.keyboard.type('oth')
  await expect(field).toHaveText('MendBoth')
  // Two steps left put the cursor between "MendBo" and "th". Backspace then removes the "o" and
  // the "a" takes its place, but only if the click on the row hasn't moved the cursor.
  for (const key of ['ArrowLeft', 'ArrowLeft']) await page.keyboard.press(key)
  await row(page, 'boats.txt').click()
  await page.keyboard.press('Backspace')
  await page.keyboard.type('a')
  await expect(field).toHaveText('MendBath')

  // The cursor is behind "MendBa", so that much is selected and copied. End then goes behind "th",
  // which is where the paste has to arrive.
  for (const key of ['Shift+Home', 'ControlOrMeta+c', 'End']) await page.keyboard.press(key)
  await row(page, 'charts.txt').click()
  await page.keyboard.press('ControlOrMeta+v')
  await expect(field).toHaveText('MendBathMendBa')
  // It may be meant for the file or the message, and the cursor shows what the next one is for.
  await row(page, 'boats.txt').click()
  await page.keyboard.press('Enter')
  await expect(field).toBeFocused()
  await expect(field).toHaveText('MendBathMendBa')
})

test('the search finds names and text, and a place opens its file', async ({ page, workspace: { project } }) => {
  await writeFile(join(project, 'boats.ts'), 'const anchor = 1\n  const second = anchor\n')
  // Has the letters of a word that is searched, and no more.
  await writeFile(join(project, 'an-charts-of-rain.txt'), '')
  await openTree(page)
  await page.getByRole('searchbox', { name: 'Search files' }).fill('boat')
  await expect(page.getByRole('region', { name: 'Names' }).getByRole('button')).toHaveText([/boats\.ts/])
  await page.getByRole('searchbox', { name: 'Search files' }).fill('anchor')
  const places = page.getByRole('region', { name: 'Text in files' }).getByRole('button')
  // The text of a button runs together: a file with the number of its places, then its lines with
  // their line numbers. So "boats.ts2" means two places in boats.ts.
  await expect(places).toHaveText([/boats\.ts2/, /1const anchor = 1/, /2const second = anchor/])
  await expect(page.getByRole('region', { name: 'Names' }).getByRole('button')).toHaveText([/rain/])
  await page.getByRole('searchbox', { name: 'Search files' }).press('Enter')
  const editor = page.getByRole('textbox', { name: 'boats.ts', exact: true })
  await expect(editor).toBeFocused()
  // A place that has moved since it was found.
  await writeFile(join(project, 'boats.ts'), `${'// More\n'.repeat(9)}const anchor = 1\n  const second = anchor\n`)
  await places.nth(2).press('Enter')
  await expect(editor.locator('.cm-activeLine')).toHaveText('  const second = anchor')
  await expect(editor).toBeFocused()

  // Outwards from a line to its file, which folds together.
  await places.nth(2).press('ArrowLeft')
  // The first press went from the line to its file, and this one folds the file, so its two lines
  // leave the list.
  await places.first().press('ArrowLeft')
  await expect(places).toHaveText([/boats\.ts2/])
  // One step back, and not out of the panel.
  await page.keyboard.press('Escape')
  await expect(page.getByRole('searchbox', { name: 'Search files' })).toBeFocused()

  // What was folded is open again for other words, and a file that is chosen with the keys shows its first place.
  await page.getByRole('searchbox', { name: 'Search files' }).fill('const anchor')
  await expect(places).toHaveText([/boats\.ts1/, /const anchor = 1/])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect(editor.locator('.cm-activeLine')).toHaveText('const anchor = 1')
  await expect(editor).toBeFocused()
})

test('a text that is found far to the right in its line is in sight, and with it the beginning of a short one', async ({
  page,
  workspace: { project },
}) => {
  // One repetition has 16 characters. The last statement therefore begins after 96 characters in
  // the first line and after 6,400 in the second.
  const far = (count: number) => `${'const pier = 1; '.repeat(count)}const lighthouse = 1`
  await writeFile(join(project, 'boats.ts'), [far(6), far(400), 'const lighthouse = 2'].join('\n'))
  await page.setViewportSize({ width: 960, height: 900 })
  await openTree(page)
  await page.getByRole('searchbox', { name: 'Search files' }).fill('lighthouse')
  const places = page.getByRole('region', { name: 'Text in files' }).getByRole('button')
  const editor = page.getByRole('textbox', { name: 'boats.ts', exact: true })
  // The button at 0 is the file itself, and 1 to 3 are its lines. A ratio of 1 asks for the whole
  // word in sight, not just an edge of it.
  for (const place of [1, 2, 3]) {
    await places.nth(place).click()
    await expect(editor.locator('.cm-activeLine').getByText(/lighthouse/)).toBeInViewport({ ratio: 1 })
  }
  // The short third line was opened last, after the view had gone far to the right for the second.
  // It has to come back all the way to the left.
  expect(await editor.evaluate((content) => content.closest('.cm-scroller')!.scrollLeft)).toBe(0)
})

test('what the tree shows is found by its name, also when it is hidden, new or ignored', async ({ page, workspace: { project } }) => {
  await writeFile(join(project, '.gitignore'), '.env\n')
  for (const name of ['.flake8', '.env']) await writeFile(join(project, name), '')
  await openTree(page)
  const search = page.getByRole('searchbox', { name: 'Search files' })
  const names = page.getByRole('region', { name: 'Names' })
  await search.fill('.flake8')
  await expect(names.getByRole('button')).toHaveText([/^\.flake8/])
  await search.fill('.env')
  // An ignored file isn't found as long as the tree leaves it out. Once the menu shows such files,
  // the same words have to find it without being typed again.
  await expect(names).toContainText('No files found')
  await page.getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('menuitem', { name: 'Show files that git ignores' }).click()
  await expect(names.getByRole('button')).toHaveText([/^\.env/])
})

test('what is sought in one project is still there after a glance at another', async ({ page, workspace }) => {
  const { agent } = workspace
  await addOtherWork(workspace)
  await openWindow(page, await agent.createSession({ title: 'Boats' }))
  const turnTo = (title: string) => page.locator('[data-left-sidebar]').getByRole('button', { name: title }).click()
  const search = page.getByRole('searchbox', { name: 'Search files' })
  await togglePanel(page, 'Files')
  // The dot makes this match "# Harbor" only as a regular expression. The result thus shows later
  // that the switch was kept along with the text.
  await search.fill('^# H.r')
  await page.getByRole('button', { name: 'Regular expression' }).click()
  const places = page.getByRole('region', { name: 'Text in files' }).getByRole('button')
  await expect(places).toHaveText([/README/, /# Harbor/])
  await turnTo('Lamp')
  // The panel is opened anew for the other project, and its search must start empty instead of
  // taking over the words from "Boats".
  await togglePanel(page, 'Files')
  await expect(search).toHaveValue('')
  await turnTo('Boats')
  // Neither the panel nor the switch is touched after coming back; the text and the places have to
  // be there by themselves.
  await expect(places).toHaveText([/README/, /# Harbor/])
  await expect(search).toHaveValue('^# H.r')
})

test('what is found follows the disk, but not under the pointer', async ({ page, workspace: { project }, expectedErrors }) => {
  expectedErrors.push(/ERR_FAILED/)
  for (const name of ['boats.ts', 'old-boats.ts']) await writeFile(join(project, name), 'const anchor = 1\n')
  await openTree(page)
  const search = page.getByRole('searchbox', { name: 'Search files' })
  await search.fill('boats')
  const names = page.getByRole('region', { name: 'Names' }).getByRole('button')
  await expect(names).toHaveText([/^boats\.ts/, /^old-boats\.ts/])
  // As long as the pointer rests on a result, the list has to hold still, so that a click doesn't
  // hit something that has just moved there.
  await names.last().hover()
  await rm(join(project, 'boats.ts'))
  await rename(join(project, 'old-boats.ts'), join(project, 'new-boats.ts'))
  // The tree below has seen it, and would have searched again.
  await expect(page.getByRole('button', { name: 'Git, 1 changed file' })).toBeVisible()
  // Nothing is supposed to happen here, so there is no sign to wait for. The second gives a wrong
  // update the time to show itself.
  await page.waitForTimeout(1_000)
  await expect(names).toHaveText([/^boats\.ts/, /^old-boats\.ts/])
  // Moving the pointer off the results lets the list catch up: of boats.ts and old-boats.ts, one
  // is gone and the other has its new name.
  await search.hover()
  await expect(names).toHaveText([/^new-boats\.ts/])

  // It stays, too, when the server can't be asked for a while.
  const searches = '**/api/find/file*'
  // From here on, searches for names fail. An empty list would say that nothing was found, so the
  // last good result has to stay.
  await page.route(searches, (route) => route.abort())
  for (const name of ['one.md', 'two.md']) {
    // Each new file sets off a search of its own. Waiting for it in every round makes sure that
    // two have really been asked for before the list is checked.
    const asked = page.waitForRequest(searches)
    await writeFile(join(project, name), '')
    await asked
  }
  await expect(names).toHaveText([/^new-boats\.ts/])
})
