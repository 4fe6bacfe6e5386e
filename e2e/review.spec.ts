/*
 * Drives the panel of changes in a real browser against git repositories that are made for the
 * test, and looks at the result from both sides: at what the page draws and at what git or the
 * disk then holds. A typical test writes and commits files, changes them again, opens the panel
 * through a new chat session, and then presses, types or scrolls. Files are mostly written before
 * the panel opens, and a later write stands for somebody who works meanwhile. Locators are looked
 * up anew at each use, so one that was made early still finds its row after the list has been
 * redrawn. Where something has to keep its place, its position is measured before the change and
 * polled afterwards, with a tolerance of a few pixels.
 */
import type { Page } from '@playwright/test'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { expectNoBarriers, findBarriersInBothSchemes } from './barriers'
import { chatOf } from './composer'
import { allowClipboard, needChromium } from './engine'
import { panelOf, togglePanel } from './panels-and-settings'
import { openWay } from './way'
import { addOtherWork, addProject, createRepository, expect, git, openWindow, test, type Workspace } from './workspace'

// What was changed, beside the chat: read, staged, unstaged and taken back part by part.

const fileOf = (page: Page, name: string) => panelOf(page).getByRole('region', { name })

/** Lines of a file by their numbers, with others in the place of some. */
const numbered = (count: number, changes: Record<number, string> = {}) => {
  return Array.from({ length: count }, (_, index) => `${changes[index + 1] ?? `line ${index + 1}`}\n`).join('')
}

/**
 * The session is made first because the window is opened on it. Its id is handed back for the
 * tests that go on to prompt the agent; the others leave it unused.
 */
async function openChanges(page: Page, { agent }: Workspace): Promise<string> {
  const session = await agent.createSession()
  await openWindow(page, session)
  await togglePanel(page, 'Changes')
  return session
}

/**
 * The menu is sought in the whole page, as it need not lie within the panel. The name is matched
 * from its beginning, so that an entry may go on with more words, and so that Staged does not also
 * find Not staged. The scope goes into the pattern as it is, so it must hold no special signs.
 */
async function choose(page: Page, scope: string): Promise<void> {
  await panelOf(page).getByRole('button', { name: 'Shown changes' }).click()
  await page.getByRole('menuitemradio', { name: new RegExp(`^${scope}`) }).click()
}

/** A file with three changes that lie far apart. Answers its path. */
async function changeList(project: string): Promise<string> {
  const path = join(project, 'list.txt')
  await writeFile(path, numbered(60))
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=List')
  await writeFile(path, numbered(60, { 5: 'five', 30: 'thirty', 55: 'fifty-five' }))
  return path
}

test('a changed word at the end of a long line shows at once, until somebody wants each line in one row', async ({ page, workspace }) => {
  const { project } = workspace
  // The repeated words make 80 times 15, that is 1,200 characters, so the last word is far outside
  // the panel unless the line is wrapped. Both versions share this long beginning, and nothing but
  // the word at the end differs.
  const write = (word: string) => writeFile(join(project, 'code.ts'), `${'So it goes on. '.repeat(80)}${word}\n`)
  await write('Before')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Long lines')
  await write('Ann’s')
  await openChanges(page, workspace)
  // An exact match looks at the whole text of an element. It finds the word because what has
  // changed is drawn in an element of its own, apart from the rest of the line.
  const word = fileOf(page, 'code.ts').getByText('Ann’s', { exact: true })
  await expect(word).toBeInViewport()
  await panelOf(page).getByRole('button', { name: 'How changes are drawn' }).click()
  // Asking for the checked entry also proves that wrapping is on from the start. The click then
  // turns it off, and the word is out of sight at the end of one long row.
  await page.getByRole('menuitemcheckbox', { name: 'Wrap long lines', checked: true }).click()
  await expect(word).not.toBeInViewport()
  await page.keyboard.press('Escape')
  await panelOf(page).getByRole('button', { name: 'Search in the changes' }).click()
  // Typed in small letters and with a straight apostrophe, while the file has a capital and a
  // curly one. The search has to take both for the same, and then has to scroll sideways to the
  // word.
  await page.keyboard.type("ann's")
  await expect(word).toBeInViewport()
})

test('wrapped prose leaves its end free for the buttons of a change, and fills the lines where there are none', async ({
  page,
  workspace,
}) => {
  const { project } = workspace
  await writeFile(join(project, 'README.md'), `${'So it goes on. '.repeat(60)}\n`)
  await openChanges(page, workspace)
  const line = fileOf(page, 'README.md').locator('[data-line]').filter({ hasText: 'So it goes on' })
  // The right edge is taken from a range around the words. The element of the line would answer
  // with its own box, which tells nothing about where the wrapped text ends.
  const findEnd = () =>
    line.evaluate((element) => {
      const text = document.createRange()
      text.selectNodeContents(element)
      return text.getBoundingClientRect().right
    })
  // The pointer has to be on the line before the place of its buttons is read. The number kept
  // here is their left edge, and it is used again below when the buttons themselves are gone.
  await line.hover()
  const { x: buttons } = (await fileOf(page, 'README.md').getByRole('button', { name: 'Discard change' }).boundingBox())!
  expect(await findEnd()).toBeLessThanOrEqual(buttons)
  // The same text is now looked at as part of a commit, where nothing can be discarded. The README
  // is known to git already, so committing with --all takes it along. The rows are laid out anew,
  // hence the poll, and now they have to reach beyond the edge where the buttons stood.
  await git(project, 'commit', '--all', '--message=Go on')
  await choose(page, 'Commit')
  await expect.poll(findEnd).toBeGreaterThan(buttons)
})

test('single parts of a file are staged, unstaged and discarded', async ({ page, workspace }) => {
  const { project } = workspace
  const path = await changeList(project)
  // An untracked file whose one line is a comment. It gives the check of contrast below a word in
  // the colour of comments, and later a part whose discarding means to delete the file.
  await writeFile(join(project, 'new.ts'), '// new\n')
  await openChanges(page, workspace)
  const list = fileOf(page, 'list.txt')
  await expect(list.getByText('fifty-five')).toBeVisible()
  await expectNoBarriers(panelOf(page))
  // Comments are the faintest words of a diff.
  await expect(fileOf(page, 'new.ts').locator('span[style*="comment"]')).toBeVisible()
  expect(await findBarriersInBothSchemes(page, (axe) => axe.withRules('color-contrast'))).toEqual([])

  // The buttons of the part that is pointed at show, also on the way from one to the next.
  for (const [index, word] of ['five', 'thirty'].entries()) {
    await list.getByText(word, { exact: true }).hover()
    await expect(list.locator(`[data-hunk="${index}"]`)).toHaveCSS('opacity', '1')
  }
  // The pointer went from five to thirty in the loop, so the buttons of the first part have to be
  // gone again while those of the second one show.
  await expect(list.locator('[data-hunk="0"]')).toHaveCSS('opacity', '0')
  // Once thirty is staged it leaves this view, and what was change 3 becomes change 2. The button
  // of that name which has the focus afterwards thus belongs to fifty-five, so that whoever works
  // with the keys can go on at once.
  await list.getByRole('button', { name: 'Stage change 2' }).press('Enter')
  await expect(list.getByText('thirty')).toBeHidden()
  // With the pointer in the corner of the window, no hovering can account for buttons that show.
  // It has to be the focus that keeps them in sight.
  await page.mouse.move(0, 0)
  await expect(list.getByRole('button', { name: 'Stage change 2' })).toBeFocused()
  await expect(list.locator('[data-hunk="1"]')).toHaveCSS('opacity', '1')
  await expect(list.locator('[data-framed]').last()).toHaveText('fifty-five')
  // A path after a colon makes git show the staged version. It must have thirty alone: five and
  // fifty-five are still no more than changes in the folder. The expected text loses its last line
  // break because the answer of this helper comes without one.
  expect(await git(project, 'show', ':list.txt')).toBe(numbered(60, { 30: 'thirty' }).trim())

  // These keys lead from line to line, also from between them.
  await list.getByRole('button', { name: 'Show unchanged lines' }).first().press('End')
  await expect(list.locator('[data-line]:focus')).toHaveCount(1)

  await list.getByRole('button', { name: 'Discard change 1' }).click()
  // Without the exact name this would also match the buttons that are called Discard change, as
  // names are otherwise compared by a part of them.
  await page.getByRole('button', { name: 'Discard', exact: true }).click()
  await expect(list.getByText('five', { exact: true })).toBeHidden()
  expect(await readFile(path, 'utf8')).toBe(numbered(60, { 30: 'thirty', 55: 'fifty-five' }))

  // Git has never had this file, so there is nothing to go back to. Discarding its one part
  // removes the file, and the question before that has to say so, with Delete in place of Discard
  // on its button.
  await fileOf(page, 'new.ts').getByRole('button', { name: 'Discard change 1' }).click()
  await expect(page.getByText('It is deleted, and git has no copy')).toBeVisible()
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect(fileOf(page, 'new.ts')).toBeHidden()

  // Thirty is the one part that was staged, so here it counts as change 1. After it is taken back
  // the index equals the last commit, and the difference between the two is empty.
  await choose(page, 'Staged')
  await list.getByRole('button', { name: 'Unstage change 1' }).click()
  await expect(page.getByRole('heading', { name: 'Nothing is staged' })).toBeVisible()
  expect(await git(project, 'diff', '--cached')).toBe('')
})

test('whoever stages the next part before git is done with the last one loses neither, and whole files go with one press', async ({
  page,
  workspace,
}) => {
  const { project } = workspace
  await changeList(project)
  for (const name of ['next.txt', 'other.txt']) await writeFile(join(project, name), 'new\n')
  await openChanges(page, workspace)
  const list = fileOf(page, 'list.txt')
  // The function given to a promise runs at once, so answer already is the real resolve when the
  // route is set up. Until it is called, requests to stage a part are held back, which makes git
  // as slow as the test needs it.
  let answer = () => {}
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  await page.route(/apply-hunk/, async (route) => {
    await isAnswered
    await route.continue()
  })
  await list.getByRole('button', { name: 'Stage change 1' }).press('Enter')
  // The first request is still held, so the parts keep their old numbers and the focus goes on to
  // change 2, which is thirty. The second press falls into this gap, and only then are both
  // requests let through.
  await expect(list.getByRole('button', { name: 'Stage change 2' })).toBeFocused()
  await page.keyboard.press('Enter')
  answer()
  await expect(list.getByText('thirty')).toBeHidden()
  await expect(list.getByText('five', { exact: true })).toBeHidden()
  // With five and thirty staged, fifty-five is the one part left and is now change 1. The focus
  // has to follow it through the new numbering.
  await expect(list.getByRole('button', { name: 'Stage change 1' })).toBeFocused()
  expect(await git(project, 'show', ':list.txt')).toBe(numbered(60, { 5: 'five', 30: 'thirty' }).trim())

  // This takes the rest of list.txt, and the focus goes to the same button of the file below. So
  // one further press stages next.txt without a search for the button.
  await list.getByRole('button', { name: 'Stage this file' }).press('Enter')
  await expect(fileOf(page, 'next.txt').getByRole('button', { name: 'Stage this file' })).toBeFocused()
  await page.keyboard.press('Enter')
  await expect(fileOf(page, 'next.txt')).toBeHidden()
  // The two columns tell index and folder apart. An M or A in the first one with a space after it
  // means staged in full, and the question marks show that other.txt has not been taken along by
  // either press.
  await expect.poll(() => git(project, 'status', '--short')).toBe('M  list.txt\nA  next.txt\n?? other.txt')
  // Stages other.txt, the last file, after which the list has no button that could take the focus.
  // The steps that follow use the keys alone, so they arrive at the commit message only if the
  // focus has landed close before the button for it.
  await page.keyboard.press('Enter')
  await expect(page.getByRole('button', { name: 'Commit…' })).toBeVisible()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await expect(page.getByRole('textbox', { name: 'Commit message' })).toBeFocused()
})

test('whoever presses into a diff in the middle of a message goes on with that', async ({ page, workspace }) => {
  await changeList(workspace.project)
  await openChanges(page, workspace)
  const { field } = chatOf(page)
  await field.click()
  await page.keyboard.type('Start')
  const list = fileOf(page, 'list.txt')
  // The text is carried along to compare the field after each key. It goes from Start to Start
  // with a space, then gets a b, then another space. Backspace takes that last space away, and eta
  // makes it Start beta.
  let text = 'Start'
  // The first line is the one that keys begin a comment at.
  for (const [line, key] of [
    ['fifty-five', 'Space'],
    ['line 2', 'b'],
    ['line 2', 'Space'],
  ] as const) {
    await list.getByText(line, { exact: true }).first().click()
    await page.keyboard.press(key)
    text += key === 'Space' ? ' ' : key
    // The raw text is compared here because toHaveText folds white space and cuts it at the ends.
    // A space that got lost, or one too many, would pass unnoticed with it.
    await expect.poll(() => field.textContent()).toBe(text)
  }
  await list.getByText('line 2', { exact: true }).first().click()
  await page.keyboard.press('Backspace')
  await page.keyboard.type('eta')
  await expect(field).toHaveText('Start beta')
  // They go on where the cursor was.
  await page.keyboard.press('Home')
  // Home has put the cursor before the first letter. The press into the diff takes the focus away,
  // and what is typed afterwards must still go in at that place and not at the end, so it reads
  // ReStart.
  await list.getByText('fifty-five', { exact: true }).first().click()
  await page.keyboard.type('Re')
  await expect(field).toHaveText('ReStart beta')
})

test('the diff follows whoever writes, and what is read stays where it is', async ({ page, workspace }) => {
  const { project } = workspace
  const path = join(project, 'long.txt')
  await writeFile(path, numbered(400))
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Long')
  const own = Object.fromEntries(Array.from({ length: 100 }, (_, index) => [index * 4 + 1, `own ${index}`]))
  await writeFile(path, numbered(400, own))
  await openChanges(page, workspace)
  const read = fileOf(page, 'long.txt').getByText('own 70', { exact: true })
  await expect(fileOf(page, 'long.txt').getByText('own 0', { exact: true })).toBeVisible()
  // In one column each group takes five rows: one taken out, one put in and three unchanged. Own
  // 70 has 70 such groups before it, 350 rows, so this distance fits rows of about twenty pixels.
  // With another height of rows it has to be changed, or the line is not in sight.
  await panelOf(page)
    .locator('.overlay-scrollbar-target')
    .last()
    .evaluate((element) => element.scrollTo({ top: 6_800 }))
  await expect(read).toBeInViewport()
  const before = await read.boundingBox()

  // Above and below in the same file at once, then a file above that.
  await writeFile(path, `first\nsecond\nthird\n${numbered(400, { ...own, 302: 'newest' })}`)
  // Wait until the new diff is drawn before the next file is written. Otherwise the two changes
  // could arrive together, and the list would have to hold its place once instead of twice.
  await expect(fileOf(page, 'long.txt').getByText('newest', { exact: true })).toBeAttached()
  await writeFile(join(project, 'above.txt'), numbered(30))
  await expect(fileOf(page, 'above.txt').getByRole('heading')).toContainText('+30')
  await expect(fileOf(page, 'long.txt').getByRole('heading')).toContainText('+104')
  // Its row may just be drawn anew.
  await expect.poll(async () => Math.abs(((await read.boundingBox())?.y ?? Infinity) - before!.y)).toBeLessThan(2)
})

test('among lines of many rows the search leads to the right one, and that stays where it is while others come above it', async ({
  page,
  workspace,
}) => {
  const { project } = workspace
  const path = join(project, 'tale.md')
  const tale = Array.from({ length: 300 }, (_, index) => `part ${index}\n${'So it goes on. '.repeat(index % 40)}\n`).join('')
  await writeFile(path, tale)
  await openChanges(page, workspace)
  // A diff of this length is not drawn until somebody asks for it, and the search below needs its
  // rows.
  await panelOf(page).getByRole('button', { name: 'Show it' }).click()
  await panelOf(page).getByRole('button', { name: 'Search in the changes' }).click()
  await page.keyboard.type('part 21')
  // Part 21 and the parts 210 to 219 have these words, eleven lines in all. The search begins at
  // part 21, so one press of Enter leads to part 210 as the second.
  await expect(panelOf(page).getByText('1/11')).toBeVisible()
  await page.keyboard.press('Enter')
  const sought = fileOf(page, 'tale.md').getByText('part 210', { exact: true })
  await expect(sought).toBeInViewport()
  const { y } = (await sought.boundingBox())!
  await writeFile(path, `${'Once upon a time. '.repeat(40)}\n${tale}`)
  await expect(fileOf(page, 'tale.md').getByRole('heading')).toContainText('+601')
  await expect(fileOf(page, 'tale.md').locator('[data-line="422"]')).toHaveText('part 210')
  await expect.poll(async () => Math.abs(((await sought.boundingBox())?.y ?? Infinity) - y)).toBeLessThan(2)
  await writeFile(path, tale.split('\n').slice(2).join('\n'))
  await expect(fileOf(page, 'tale.md').locator('[data-line="419"]')).toHaveText('part 210')
  await expect(panelOf(page).getByText('2/11')).toBeVisible()
})

test('the search leads to its words, also where the line begins in sight and they are rows below', async ({ page, workspace }) => {
  const { project } = workspace
  const path = join(project, 'code.ts')
  // The last line has 900 characters and wraps into many rows. With eighteen lines above it, its
  // beginning can be in sight while the word at its end is still further down.
  const write = (above: string, word: string) => writeFile(path, `${above}${'So it goes on. '.repeat(60)}${word}\n`)
  await write('', 'Before')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=A long line')
  await write(numbered(18), 'After')
  await openChanges(page, workspace)
  const word = fileOf(page, 'code.ts').getByText('After', { exact: true })
  // The word has to be drawn but out of sight before the search begins. Otherwise the last check
  // would hold even if the search did not scroll at all.
  await expect(word).toBeAttached()
  await expect(word).not.toBeInViewport()
  await panelOf(page).getByRole('button', { name: 'Search in the changes' }).click()
  await page.keyboard.type('after')
  await expect(word).toBeInViewport()
})

test('whoever stages the file that the search has led to goes on with the next one', async ({ page, workspace }) => {
  // Two finds in each of three files make six: 1 and 2 in a, 3 and 4 in b, 5 and 6 in c. Two
  // presses of Enter lead to the third, the first one in b.
  for (const name of ['a', 'b', 'c']) await writeFile(join(workspace.project, `${name}.txt`), 'one lamp\nanother lamp\n')
  await openChanges(page, workspace)
  await panelOf(page).getByRole('button', { name: 'Search in the changes' }).click()
  await page.keyboard.type('lamp')
  await expect(panelOf(page).getByText('1/6')).toBeVisible()
  for (const place of ['2/6', '3/6']) {
    await page.keyboard.press('Enter')
    await expect(panelOf(page).getByText(place)).toBeVisible()
  }
  // Both finds of b go away together, and four are left. The count falls back to the last one
  // before the gap, the second in a, so that the next step leads to the first in c, which is now 3
  // of 4. Were it to stand at that one already, Enter would leave it out.
  await fileOf(page, 'b.txt').getByRole('button', { name: 'Stage this file' }).click()
  await expect(panelOf(page).getByText('2/4')).toBeVisible()
  await panelOf(page).getByRole('textbox', { name: 'Search in the changes' }).press('Enter')
  await expect(panelOf(page).getByText('3/4')).toBeVisible()
})

test('whoever stages one found change after the other leaves none out, on the way back neither', async ({ page, workspace }) => {
  // The helper is called for its commit and its path, and its own three changes are written over
  // at once. What is left against the commit are four single lines with the word, each a part of
  // its own.
  await writeFile(await changeList(workspace.project), numbered(60, { 5: 'lamp', 20: 'lamp', 35: 'lamp', 50: 'lamp' }))
  await openChanges(page, workspace)
  await panelOf(page).getByRole('button', { name: 'Search in the changes' }).click()
  await page.keyboard.type('lamp')
  await expect(panelOf(page).getByText('1/4')).toBeVisible()
  const field = panelOf(page).getByRole('textbox', { name: 'Search in the changes' })
  const stage = (change: number) =>
    fileOf(page, 'list.txt')
      .getByRole('button', { name: `Stage change ${change}` })
      .press('Enter')
  await stage(1)
  await expect(panelOf(page).getByText('1/3')).toBeVisible()
  for (const _ of [1, 2]) await field.press('Enter')
  await expect(panelOf(page).getByText('2/3')).toBeVisible()
  await stage(2)
  await expect(panelOf(page).getByText('1/2')).toBeVisible()
  for (const _ of [1, 2]) await field.press('Shift+Enter')
  await expect(panelOf(page).getByText('2/2')).toBeVisible()
})

test('whoever stages a later find before the one they stand at is not led back, neither at once nor by the next step', async ({
  page,
  workspace,
}) => {
  const { project } = workspace
  const path = join(project, 'list.txt')
  await writeFile(path, numbered(200))
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=List')
  const lamps = Array.from({ length: 12 }, (_, index) => [index * 15 + 5, 'lamp'])
  await writeFile(path, numbered(200, Object.fromEntries(lamps)))
  await openChanges(page, workspace)
  await panelOf(page).getByRole('button', { name: 'Search in the changes' }).click()
  await page.keyboard.type('lamp')
  await expect(panelOf(page).getByText('1/12')).toBeVisible()
  await page.keyboard.press('Enter')
  await expect(panelOf(page).getByText('2/12')).toBeVisible()
  const file = fileOf(page, 'list.txt')
  const second = file.locator('[data-line="20"]', { hasText: 'lamp' })
  await expect(second).toBeInViewport()
  // The pointer has to be over the diff for the wheel to scroll that. The search stays at its
  // second find while the view goes on to the end, so the place of the search and that of the
  // reader now differ.
  await second.hover()
  await page.mouse.wheel(0, 9_000)
  await file.getByRole('button', { name: 'Stage change 12' }).click()
  await expect(panelOf(page).getByText('2/11')).toBeVisible()
  await expect(second).not.toBeInViewport()
  await file.getByRole('button', { name: 'Stage change 2', exact: true }).press('Enter')
  await expect(panelOf(page).getByText('1/10')).toBeVisible()
  await panelOf(page).getByRole('textbox', { name: 'Search in the changes' }).press('Enter')
  await expect(panelOf(page).getByText('2/10')).toBeVisible()
})

test('a change that has several of the found lines is staged with all of them, and the next one follows', async ({ page, workspace }) => {
  const { project } = workspace
  const path = join(project, 'list.txt')
  await writeFile(path, numbered(60, { 5: 'old lamp' }))
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=List')
  await writeFile(path, numbered(60, { 5: 'new lamp', 20: 'lamp\nlamp', 35: 'lamp', 50: 'lamp' }))
  await writeFile(join(project, 'above.txt'), 'lamp\n')
  // The diff of above.txt is held back until goOn is called. The search therefore begins in
  // list.txt and learns later that there is a find before the one it stands at.
  let goOn = () => {}
  const isHeld = new Promise<void>((resolve) => (goOn = resolve))
  await page.route(/diff\?.*above\.txt/, (route) => isHeld.then(() => route.continue()))
  await openChanges(page, workspace)
  await panelOf(page).getByRole('button', { name: 'Search in the changes' }).click()
  await page.keyboard.type('lamp')
  await expect(panelOf(page).getByText('1/6')).toBeVisible()
  goOn()
  // The late file comes first in the list. The find that was 1 of 6 is now 2 of 7: the search
  // stays with its line, and not with its number.
  await expect(panelOf(page).getByText('2/7')).toBeVisible()
  const field = panelOf(page).getByRole('textbox', { name: 'Search in the changes' })
  for (const left of [5, 3]) {
    await fileOf(page, 'list.txt').getByRole('button', { name: 'Stage change 1' }).press('Enter')
    await expect(panelOf(page).getByText(`1/${left}`)).toBeVisible()
    for (const _ of [1, 2]) await field.press('Enter')
    await expect(panelOf(page).getByText(`3/${left}`)).toBeVisible()
  }
})

test('a long paragraph that is read, and later a line that is commented on, stay where they are while many rows come above them', async ({
  page,
  workspace,
}) => {
  const { project } = workspace
  const path = join(project, 'tale.md')
  // Up to 117 sentences in one paragraph make it higher than the panel. Part 119 has the longest
  // one, and part 120 after it has an empty one, so that its name stands right below the long
  // text.
  let tale = Array.from({ length: 200 }, (_, index) => `part ${index}\n${'So it goes on. '.repeat((index % 40) * 3)}\n`).join('')
  await writeFile(path, tale)
  await openChanges(page, workspace)
  const file = fileOf(page, 'tale.md')
  const part = (index: number) => file.getByText(`part ${index}`, { exact: true })
  const lineOf = (index: number) => tale.split('\n').indexOf(`part ${index}`) + 1
  // Measures first, then writes. It waits until the part is drawn with its new number, because
  // before that the old picture would still be in place and would pass for one that has not moved.
  const expectToStay = async (index: number) => {
    const { y } = (await part(index).boundingBox())!
    tale = `${`${'Once upon a time. '.repeat(40)}\n`.repeat(40)}${tale}`
    await writeFile(path, tale)
    await expect(file.locator(`[data-line="${lineOf(index)}"]`)).toHaveText(`part ${index}`)
    await expect.poll(async () => Math.abs(((await part(index).boundingBox())?.y ?? Infinity) - y)).toBeLessThan(2)
  }
  await panelOf(page).getByRole('button', { name: 'Search in the changes' }).click()
  await page.keyboard.type('part 119')
  await expect(part(119)).toBeInViewport()
  await page.keyboard.press('Escape')
  await part(119).hover()
  // The wheel goes as far as the name of the part is below the heading of the file, and 270 pixels
  // more. That leaves the view within the long paragraph, whose beginning is now hidden above.
  await page.mouse.wheel(0, (await part(119).boundingBox())!.y - (await file.getByRole('heading').boundingBox())!.y + 270)
  await expect(part(119)).not.toBeInViewport()
  await expectToStay(120)

  // A press on the number of the line opens a comment at it. The number is worked out again here,
  // as forty lines have already come above. The words typed stay unsent while the next forty are
  // added.
  await file.locator(`[data-column-number="${lineOf(125)}"]`).click()
  await page.keyboard.type('Why?')
  await expectToStay(125)
})

test('whoever watches from the top of the list sees what is written above it, and nothing moves under a hand', async ({
  page,
  workspace,
}) => {
  const { project } = workspace
  await writeFile(join(project, 'm.txt'), numbered(3))
  await openChanges(page, workspace)
  // Nothing can hold its place while the list is shorter than the panel, and later nobody waits for that.
  await fileOf(page, 'm.txt').getByText('line 1', { exact: true }).hover()
  await writeFile(join(project, 'f.txt'), numbered(3))
  await expect(fileOf(page, 'f.txt').getByText('line 3', { exact: true })).toBeInViewport()
  // Takes the pointer and the focus out of the list. With neither in it, the list may show what is
  // new at the top, which the last part of this test sets against a pointer that rests on a line.
  await chatOf(page).field.click()
  await writeFile(join(project, 'c.txt'), numbered(60))
  const watched = fileOf(page, 'c.txt').getByText('line 2', { exact: true })
  await expect(watched).toBeInViewport()

  // So does whoever has been led to a line, once they have scrolled back.
  await panelOf(page).getByRole('button', { name: 'Search in the changes' }).click()
  await page.keyboard.type('line 50')
  await expect(watched).not.toBeInViewport()
  await page.keyboard.press('Escape')
  await fileOf(page, 'c.txt').hover()
  await page.mouse.wheel(0, -5000)
  await expect(watched).toBeInViewport()
  await chatOf(page).field.click()
  await writeFile(join(project, 'b.txt'), numbered(60))
  const newest = fileOf(page, 'b.txt').getByText('line 2', { exact: true })
  await expect(newest).toBeInViewport()

  // From here on the pointer lies on a line again. The same kind of change, a new file above, must
  // now leave that line where it is, although the list still stood at its top a moment ago.
  await newest.hover()
  const { y } = (await newest.boundingBox())!
  await writeFile(join(project, 'a.txt'), numbered(30))
  // The last line of the new file proves that it is drawn in full. Until then the position would
  // be unchanged for the wrong reason.
  await expect(fileOf(page, 'a.txt').getByText('line 30', { exact: true })).toBeAttached()
  await expect.poll(async () => Math.abs((await newest.boundingBox())!.y - y)).toBeLessThan(2)
})

test('whoever came for a file sees what is written above all others once they have scrolled back to the top', async ({
  page,
  workspace,
}) => {
  await page.setViewportSize({ width: 1_600, height: 800 })
  for (const name of ['m.txt', 'n.txt']) await writeFile(join(workspace.project, name), numbered(60))
  await openChanges(page, workspace)
  await page.getByRole('button', { name: 'Expand panel' }).click()
  // The list of files belongs to the wide panel, so that is opened for this one press. The view is
  // then led to n.txt, and this aim must not outlast the scrolling back to the top below.
  await panelOf(page).getByRole('list', { name: 'Changed files' }).getByText('n.txt').click()
  await page.getByRole('button', { name: 'Restore panel' }).click()
  const read = fileOf(page, 'n.txt').getByText('line 2', { exact: true })
  await expect(read).toBeInViewport()
  await read.hover()
  await page.mouse.wheel(0, -9_000)
  await expect(fileOf(page, 'm.txt').getByText('line 2', { exact: true })).toBeInViewport()
  await chatOf(page).field.click()
  await writeFile(join(workspace.project, 'a.txt'), numbered(30))
  await expect(fileOf(page, 'a.txt').getByText('line 2', { exact: true })).toBeInViewport()
})

test('what somebody has opened stays open while the file and the width change', async ({ page, workspace }) => {
  await page.setViewportSize({ width: 1_600, height: 800 })
  const { project } = workspace
  const path = await changeList(project)
  // With list.txt that makes 32 changed files, so many that they are closed at first. Whatever is
  // open later was opened by a press in this test.
  for (let index = 1; index < 32; index++) await writeFile(join(project, `part-${index}.txt`), `part ${index}\n`)
  await openChanges(page, workspace)
  await page.getByRole('button', { name: 'Expand panel' }).click()
  // The list has to sort numbers by their value. By letters part-10 would stand before part-2, and
  // the pattern would not match.
  await expect(panelOf(page).getByRole('list', { name: 'Changed files' })).toContainText(/part-1\.txt.*part-2\.txt.*part-10\.txt/)
  await panelOf(page).getByRole('button', { name: 'list.txt' }).click()
  const list = fileOf(page, 'list.txt')
  await list.getByRole('button', { name: 'Show unchanged lines' }).nth(1).click()
  await expect(list.getByText('line 15', { exact: true }).first()).toBeVisible()

  await writeFile(path, numbered(60, { 5: 'five', 17: 'seventeen', 30: 'thirty', 55: 'fifty-five' }))
  await expect(list.getByText('seventeen')).toBeVisible()
  for (const line of ['line 11', 'line 23']) await expect(list.getByText(line, { exact: true }).first()).toBeVisible()

  await page.getByRole('button', { name: 'Restore panel' }).click()
  // The first round does nothing and looks at the narrow panel, the second does the same after a
  // reload. Part 1 must still be closed both times, as nobody has opened it.
  for (const comeBack of [() => {}, () => page.reload()]) {
    await comeBack()
    await expect(list.getByText('seventeen')).toBeInViewport()
    await expect(fileOf(page, 'part-1.txt').getByText('part 1', { exact: true })).toBeHidden()
  }
})

test('two columns are one while a panel is too narrow for both, and come back with the room', async ({ page, workspace }) => {
  await changeList(workspace.project)
  await openChanges(page, workspace)
  // The choice is made once. The narrow window draws one column in spite of it, and the second
  // comes back with the width, without another press.
  await page.getByRole('toolbar', { name: 'What is shown' }).getByRole('button', { name: 'Show side by side' }).click()
  const columns = fileOf(page, 'list.txt').locator('[data-code]')
  await expect(columns).toHaveCount(2)
  await page.setViewportSize({ width: 1_000, height: 900 })
  await expect(columns).toHaveCount(1)
  await expect(fileOf(page, 'list.txt').getByText('thirty')).toBeVisible()
  await page.setViewportSize({ width: 1_440, height: 900 })
  await expect(columns).toHaveCount(2)
})

test('the line that somebody reads stays in sight when the panel becomes wide, over a reload, and when it is small again', async ({
  page,
  workspace,
}) => {
  await page.setViewportSize({ width: 1_600, height: 800 })
  for (const name of ['a.txt', 'b.txt', 'c.txt']) await writeFile(join(workspace.project, name), numbered(60))
  await openChanges(page, workspace)
  const read = fileOf(page, 'b.txt')
  // The last file has to be there before the keys are used, so that the list is no longer growing
  // while the focus goes from a.txt to b.txt.
  await expect(fileOf(page, 'c.txt').getByRole('button', { name: 'c.txt' })).toBeVisible()
  await fileOf(page, 'a.txt').getByRole('button', { name: 'a.txt' }).press('ArrowDown')
  await expect(read.getByRole('button', { name: 'b.txt' })).toBeFocused()
  const line = read.getByText('line 30', { exact: true })
  await line.scrollIntoViewIfNeeded()
  // A further 200 pixels take the line away from wherever scrolling into view has left it. So its
  // height in the window is one that no rule of the panel would give it by chance.
  await panelOf(page)
    .locator('.overlay-scrollbar-target')
    .last()
    .evaluate((element) => element.scrollBy({ top: 200 }))
  const { y } = (await line.boundingBox())!
  const files = panelOf(page).getByRole('list', { name: 'Changed files' })
  // The order matters: the reload happens while the panel is wide and has to bring it back wide.
  // That is why the list of files is expected in the first two rounds and not in the third.
  const changes = [
    () => page.getByRole('button', { name: 'Expand panel' }).click(),
    () => page.reload(),
    () => page.getByRole('button', { name: 'Restore panel' }).click(),
  ]
  for (const [index, change] of changes.entries()) {
    await change()
    await expect(files).toBeVisible({ visible: index < 2 })
    await expect.poll(async () => Math.abs(((await line.boundingBox())?.y ?? Infinity) - y)).toBeLessThan(2)
  }
})

test('the keys lead from a line to the first and the last one, also where the whole diff is in sight', async ({ page, workspace }) => {
  await writeFile(join(workspace.project, 'short.txt'), numbered(6))
  await openChanges(page, workspace)
  const lineOf = (number: number) => fileOf(page, 'short.txt').locator(`[data-line="${number}"]`)
  await lineOf(1).focus()
  // The diff has six lines and is in sight as a whole. A page down thus has nothing to scroll, and
  // still has to go to the last line, as a page up has to go to the first.
  for (const [key, number] of [
    ['End', 6],
    ['Home', 1],
    ['PageDown', 6],
    ['PageUp', 1],
  ] as const) {
    await page.keyboard.press(key)
    await expect(lineOf(number)).toBeFocused()
  }
})

test('whoever went to a line by the keys is still there when the file has changed', async ({ page, workspace }) => {
  const path = join(workspace.project, 'short.txt')
  await writeFile(path, numbered(6))
  await openChanges(page, workspace)
  const short = fileOf(page, 'short.txt')
  await short.locator('[data-line="1"]').focus()
  for (const [key, number, text] of [
    ['End', 6, 'three'],
    ['ArrowUp', 5, 'tres'],
  ] as const) {
    await page.keyboard.press(key)
    await expect(short.locator(`[data-line="${number}"]`)).toBeFocused()
    await writeFile(path, numbered(6, { 3: text }))
    await expect(short.getByText(text)).toBeVisible()
    await expect(short.locator(`[data-line="${number}"]`)).toBeFocused()
  }
})

test('the keys lead to a paragraph that is higher than the view, and to no line below the name of its file', async ({
  page,
  workspace,
}) => {
  await page.setViewportSize({ width: 1280, height: 620 })
  await writeFile(join(workspace.project, 'tale.md'), `${'So it goes on. '.repeat(190)}\n${numbered(60)}`)
  await openChanges(page, workspace)
  const tale = fileOf(page, 'tale.md')
  const lineOf = (number: number) => tale.locator(`[data-line="${number}"]`)
  await lineOf(1).focus()
  await page.keyboard.press('End')
  await expect(lineOf(61)).toBeFocused()
  const name = (await tale.getByRole('heading').boundingBox())!
  // Its element may be replaced at any time, by one in colour for instance.
  const findFocused = () => tale.locator('diffs-container').evaluate((diff) => diff.shadowRoot!.activeElement!.getBoundingClientRect().y)
  // Thirty steps upwards, more than fit into the view, so it has to scroll. The heading of the
  // file stays at the top meanwhile, and each focused line must begin below its lower edge, with
  // one pixel left for rounding.
  for (let number = 60; number > 30; number--) {
    await page.keyboard.press('ArrowUp')
    await expect(lineOf(number)).toBeFocused()
    expect(await findFocused()).toBeGreaterThan(name.y + name.height - 1)
  }
  await page.keyboard.press('Home')
  await expect(lineOf(1)).toBeFocused()
})

test('white space is hidden, and the view says so', async ({ page, workspace }) => {
  const { project } = workspace
  const path = join(project, 'code.py')
  await writeFile(path, 'if a:\n  b = 1\n  c = 2  # Two.\n')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Code')
  // The second line differs in nothing but how far it is indented, the third also in its number
  // and its comment. With white space hidden one of the two deletions is left, and the view has to
  // say that it leaves out the other.
  await writeFile(path, 'if a:\n    b = 1\n    c = 3  # Three.\n')
  await openChanges(page, workspace)
  const code = fileOf(page, 'code.py')
  await expect(code.getByRole('deletion')).toHaveCount(2)
  await expect(code.locator('[data-diff-span]', { hasText: 'Three' })).toBeVisible()
  // The words that have changed lie on a stronger colour than their line.
  expect(await findBarriersInBothSchemes(page, (axe) => axe.include('diffs-container'))).toEqual([])
  await panelOf(page).getByRole('button', { name: 'How changes are drawn' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Hide changes of white space' }).click()
  await page.keyboard.press('Escape')
  await expect(code.getByRole('deletion')).toHaveCount(1)
  await expect(code.getByText('1 line that differs only in white space is shown as unchanged.')).toBeVisible()
  // What is drawn now is less than what git would stage, so single parts cannot be staged from
  // here until the hidden line is shown again.
  await expect(code.getByRole('button', { name: 'Stage change' })).toHaveCount(0)
  await code.getByRole('button', { name: 'Show them' }).click()
  await expect(code.getByRole('deletion')).toHaveCount(2)
})

test('below large pictures the changed code of a notebook shows, and the pictures still count as changed', async ({ page, workspace }) => {
  const { project } = workspace
  // Six lines of 240,000 characters and a word each, then a short one. The word that differs is at
  // the very end of the long lines, where a shortened line no longer shows it. They must still
  // count as changed, which makes seven deletions.
  const write = (word: string) =>
    writeFile(join(project, 'plots.ipynb'), `${`${'iVBORw0K'.repeat(30_000)}${word}\n`.repeat(6)}total = ${word}\n`)
  await write('one')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Plots')
  await write('two')
  // Set before the panel opens. Hiding white space compares lines once more, and long lines that
  // look alike when shortened must not be taken for unchanged there.
  await workspace.saveSettings({ diffHideWhitespace: true })
  await openChanges(page, workspace)
  const plots = fileOf(page, 'plots.ipynb')
  await plots.getByText('total = two').scrollIntoViewIfNeeded()
  await expect(plots.getByRole('deletion')).toHaveCount(7)
  // They would write the shortened lines into the file.
  await expect(plots.getByRole('button', { name: /^(Stage|Discard) change/ })).toHaveCount(0)
})

test('the last turn shows what the agent did, also when that is committed', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const session = await openChanges(page, workspace)
  await expect(page.getByText('Every change is staged or committed.')).toBeVisible()
  await agent.show(session, 'edit')
  await agent.idle(session)
  await expect(fileOf(page, 'morvalen-demo/recipes/scale.mjs').getByText('const decimals = 2')).toBeVisible()
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Done')
  // Everything is committed, so there is nothing left to stage. What the agent did in its last
  // turn is still on record, and it can be read but not staged.
  await page.getByRole('button', { name: 'Show the agent’s last turn' }).click()
  await expect(fileOf(page, 'morvalen-demo/recipes/scale.mjs').getByText('const decimals = 2')).toBeVisible()
  await expect(panelOf(page).getByRole('button', { name: 'Stage change' })).toHaveCount(0)
  // Whoever asks about it goes on seeing it, until the agent changes something else.
  const scope = panelOf(page).getByRole('button', { name: 'Shown changes: Last turn' })
  await agent.prompt(session, 'Why two?')
  await agent.idle(session)
  await expect(page.getByRole('blockquote')).toContainText('Why two?')
  // Two files were changed by the first turn. The question that came after changed none, so the
  // number stays at two. The copy made below is the first work since then, and the view goes over
  // to that one file.
  await expect(scope).toHaveText(/2$/)
  await expect(fileOf(page, 'morvalen-demo/recipes/scale.mjs').getByText('const decimals = 2')).toBeVisible()
  await agent.prompt(session, 'run cp README.md COPY.md')
  await page.getByRole('button', { name: 'Allow once' }).click()
  await expect(fileOf(page, 'COPY.md')).toBeVisible()
  await expect(scope).toHaveText(/1$/)
})

test('the last turn leaves out what another session has edited meanwhile', async ({ page, workspace: { agent } }) => {
  const [session, other] = [await agent.createSession(), await agent.createSession()]
  await openWindow(page, session)
  const allow = page.getByRole('button', { name: 'Allow once' })
  // The command stops at the question for leave, and the other session does its whole work in that
  // time. Both changes thus fall between the beginning and the end of the same turn, where time
  // alone cannot tell whose they are.
  const runBeside = async (command: string, script: string) => {
    await agent.prompt(session, `run ${command}`)
    await expect(allow).toBeVisible()
    await agent.show(other, script)
    await agent.idle(other)
    await allow.click()
    await agent.idle(session)
  }
  const expectCopyAlone = async () => {
    await expect(fileOf(page, 'COPY.md')).toBeVisible()
    await expect(panelOf(page).getByRole('button', { name: 'Shown changes: Last turn' })).toHaveText(/1$/)
  }
  await runBeside('cp README.md COPY.md', 'edit')
  await togglePanel(page, 'Changes')
  // First the view of what is not staged, to be sure that the work of the other session is really
  // in the folder. Without this, its absence from the last turn would prove nothing.
  await expect(fileOf(page, 'scale.mjs')).toBeVisible()
  await choose(page, 'Last turn')
  await expectCopyAlone()
  // A turn that has only seen others at work leads back to the one before it.
  await togglePanel(page, 'Changes')
  // Reading the log changes no file, and the other session makes the only change during this turn.
  // So the turn has nothing of its own to show, and the copy from the turn before has to stay.
  await runBeside('git log', 'patch')
  await togglePanel(page, 'Changes')
  await expectCopyAlone()
})

test('the last turn shows although another session edits more quickly than it is read', async ({ page, workspace: { agent } }) => {
  const [session, other] = [await agent.createSession(), await agent.createSession()]
  await openWindow(page, session)
  const allow = page.getByRole('button', { name: 'Allow once' })
  await agent.prompt(session, 'run cp README.md COPY.md')
  await allow.click()
  await agent.idle(session)
  // Nobody presses the button this time, so this turn is still open while the changes are read.
  await agent.prompt(session, 'run git log')
  await expect(allow).toBeVisible()
  // Whenever the diff of the session is asked for, the other one makes a further edit before the
  // answer. A view that dropped its answer and began again with each edit would not come to an
  // end.
  await page.route(/\/session\/[^/]+\/diff/, async (route) => {
    await agent.show(other, 'edit')
    await agent.idle(other)
    // Until the window has heard of it.
    await new Promise((resolve) => setTimeout(resolve, 1_000))
    await route.continue()
  })
  await togglePanel(page, 'Changes')
  await choose(page, 'Last turn')
  await expect(fileOf(page, 'COPY.md')).toBeVisible()
  // The route may still be in the middle of an edit when the test is over. Errors from that are
  // ignored here, so that they do not count against the test.
  await page.unrouteAll({ behavior: 'ignoreErrors' })
})

test('of marked lines only the words are copied, without numbers, signs and colours', async ({ page, context, workspace }) => {
  await allowClipboard(context)
  await changeList(workspace.project)
  await openChanges(page, workspace)
  // Both filters also match later lines, fifty-five for one, hence the first match. The press with
  // Shift extends the selection that the first press began.
  const lines = fileOf(page, 'list.txt').locator('[data-line]')
  await lines
    .filter({ hasText: 'line 4' })
    .first()
    .click({ position: { x: 17, y: 8 } })
  await lines
    .filter({ hasText: 'five' })
    .first()
    .click({ modifiers: ['Shift'] })
  await page.keyboard.press('ControlOrMeta+c')
  const readCopied = () =>
    page.evaluate(async () => {
      const [copied] = await navigator.clipboard.read()
      return { types: copied?.types, text: await navigator.clipboard.readText() }
    })
  await expect.poll(readCopied).toEqual({ types: ['text/plain'], text: 'line 4\nline 5\nfive' })
})

test('a double click stages one part, and the view goes on although text is selected', async ({ page, workspace }) => {
  const { project } = workspace
  await changeList(project)
  await openChanges(page, workspace)
  const list = fileOf(page, 'list.txt')
  // A double click selects the word. The selection must not keep the view from going on to the
  // next part once one is staged.
  await list.getByText('thirty').dblclick()
  const stage = list.getByRole('button', { name: 'Stage change 1' })
  // The place is kept as numbers. The button is replaced after the first press by that of the next
  // part, and the second press has to hit the same spot, whatever stands there then.
  const { x, y } = (await stage.boundingBox())!
  await page.mouse.click(x + 8, y + 8)
  await expect(list.getByText('five', { exact: true })).toBeHidden()
  // This scrolls, and presses nothing.
  await page.keyboard.press('Space')
  // The next part stands there now.
  needChromium(page, 'other browsers count the clicks of a test by the clock')
  await page.mouse.move(x + 8, y + 8)
  // The mouse says that this is the second click of a double click. It falls on thirty, which
  // nobody meant to stage. The check of the index further down would find fifty-five staged, too,
  // if this click had counted.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await stage.press('Enter')
  await expect(list.getByText('thirty')).toBeHidden()
  expect(await git(project, 'show', ':list.txt')).toBe(numbered(60, { 5: 'five', 30: 'thirty' }).trim())
  // The first click only closes a menu.
  await panelOf(page).getByRole('button', { name: 'Shown changes' }).click()
  await expect(page.getByRole('menu')).toBeVisible()
  // The open menu lies in the way, so force is needed to press without waiting for the button to
  // be free. The first click goes to the menu and the second stages fifty-five, the last part,
  // after which the file is gone from the list.
  await stage.dblclick({ force: true })
  await expect(list).toBeHidden()
})

test('a file below an answer leads to its change, and only when it is pressed', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession()
  await agent.show(session, 'edit')
  await agent.idle(session)
  // Two long files beside what the agent does. They show whether the view is limited to the last
  // turn, and they give the list enough height to scroll away from the settings.
  for (const name of ['y.txt', 'z.txt']) await writeFile(join(project, name), numbered(60))
  await openWindow(page, session)
  const settings = 'morvalen-demo/recipes/settings.json'
  const scope = (name: string) => panelOf(page).getByRole('button', { name: `Shown changes: ${name}` })
  const topOf = async (name: string) => (await fileOf(page, name).boundingBox())?.y ?? 0
  const chip = page.getByRole('group', { name: 'Changed files' }).getByRole('button', { name: /settings\.json/ })
  // Of the last answer it shows what the agent did, and of an earlier one what is changed by now.
  await chip.click()
  await expect(scope('Last turn')).toBeVisible()
  await expect(fileOf(page, settings)).toBeVisible()
  await expect(fileOf(page, 'y.txt')).toBeHidden()
  await fileOf(page, settings).locator('[data-column-number="1"]').click()
  await page.keyboard.type('Why ')
  await agent.prompt(session, 'Thanks')
  // Forty characters at 30 milliseconds take more than a second, so the agent is at work on its
  // answer while the comment is being typed. The full sentence below proves that the redrawing
  // took neither the focus nor a letter.
  await page.keyboard.type('only these two files, and not the others', { delay: 30 })
  await agent.idle(session)
  await page.keyboard.type(', too?')
  await expect(panelOf(page).getByRole('textbox')).toHaveText('Why only these two files, and not the others, too?')
  await page.keyboard.press('Escape')
  // Nothing is taken away from whoever reads it, and the next time all is there that is still to be reviewed.
  await expect(scope('Last turn')).toBeVisible()
  // Going to another panel and back ends the look at the last turn. The panel then opens with what
  // is not staged, where the settings are still listed.
  for (const name of ['Git', 'Changes']) await togglePanel(page, name)
  await expect(scope('Not staged')).toBeVisible()
  await expect(fileOf(page, settings)).toBeVisible()
  await chip.click()
  const top = (await panelOf(page).getByRole('toolbar').boundingBox())!
  // On top means that the file begins where the toolbar ends, give or take eight pixels. A file
  // that is not drawn counts as 0, which leaves the poll waiting.
  const isOnTop = (name: string) => expect.poll(async () => Math.abs((await topOf(name)) - top.y - top.height)).toBeLessThan(8)
  await isOnTop(settings)
  // The same button is pressed a second time after scrolling away. The aim has not changed since,
  // and still the view has to go there again.
  await fileOf(page, 'y.txt').evaluate((element) => element.scrollIntoView())
  await chip.click()
  await isOnTop(settings)

  // The file goes and comes back while another one is read.
  await fileOf(page, 'y.txt').evaluate((element) => element.scrollIntoView())
  await git(project, 'add', 'morvalen-demo')
  await git(project, 'commit', '--message=Demo')
  await expect(fileOf(page, settings)).not.toBeAttached()
  // The file that was once the aim appears anew above the one that is read. The view must stay
  // with y.txt, because nobody has pressed the button again.
  await writeFile(join(project, settings), '{}\n')
  await expect(fileOf(page, settings)).toBeAttached()
  await isOnTop('y.txt')
})

test('changes of another project than that of the chat, and the tour through them, say whose they are', async ({ page, workspace }) => {
  const { agent } = workspace
  const lighthouse = await addProject(workspace, 'lighthouse')
  const lamp = await agent.createSession({ title: 'Lamp', directory: lighthouse })
  await agent.show(lamp, 'edit')
  await agent.idle(lamp)
  await openChanges(page, workspace)
  // Narrowed to what is visible, since the same words may also be in the page without being shown.
  // The chat begins in its own project, so there the folder is not named.
  const folder = panelOf(page).getByText('In lighthouse', { exact: true }).filter({ visible: true })
  await expect(panelOf(page).getByRole('button', { name: 'Shown changes' })).toBeVisible()
  await expect(folder).toBeHidden()
  const review = panelOf(page).getByRole('button', { name: 'Have this work reviewed' })
  await expect(review).toBeVisible()
  await page.locator('[data-left-sidebar]').getByRole('button', { name: 'Lamp' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  await panelOf(page)
    .getByRole('group', { name: 'Changed files' })
    .getByRole('button', { name: /settings\.json/ })
    .click()
  await expect(fileOf(page, 'morvalen-demo/recipes/settings.json')).toBeVisible()
  await expect(folder).toBeVisible()
  // The chat in the main column has done none of it.
  await expect(review).toBeHidden()
  await panelOf(page).getByRole('button', { name: 'Tour' }).click()
  await expect(panelOf(page).getByText('A tour through this change')).toBeVisible()
  await expect(folder).toBeVisible()
})

test('whoever came for the last turn still sees it after a glance at another project, until the next one', async ({ page, workspace }) => {
  const { agent } = workspace
  await addOtherWork(workspace)
  const session = await agent.createSession({ title: 'Boats' })
  await agent.show(session, 'edit')
  await agent.idle(session)
  await openWindow(page, session)
  // The panel belongs to the chat it was opened in: it shows with Boats and is absent with Lamp.
  // Waiting for this makes sure that the change of chats is done before the next step.
  const turnTo = async (title: string) => {
    await page.locator('[data-left-sidebar]').getByRole('button', { name: title }).click()
    await expect(panelOf(page)).toBeVisible({ visible: title === 'Boats' })
  }
  const expectScope = (name: string) => expect(panelOf(page).getByRole('button', { name: `Shown changes: ${name}` })).toBeVisible()
  await page
    .getByRole('group', { name: 'Changed files' })
    .getByRole('button', { name: /settings\.json/ })
    .click()
  await expectScope('Last turn')
  await turnTo('Lamp')
  await turnTo('Boats')
  await expectScope('Last turn')
  await turnTo('Lamp')
  // The turn is taken while the other chat is in front. It changes no file, but it is a new turn
  // all the same, so the return no longer leads to the last turn but to what is not staged.
  await agent.prompt(session, 'Thanks')
  await agent.idle(session)
  await turnTo('Boats')
  await expectScope('Not staged')
})

test('once all is committed, a file below an earlier answer no longer shows what a later one did to it', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession()
  // The second one takes back what the first one did.
  for (const script of ['edit', 'search']) {
    await agent.show(session, script)
    await agent.idle(session)
  }
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Done')
  await openWindow(page, session)
  // Both answers name the same file, so there are two such buttons: the first belongs to the
  // earlier answer, the last to the later one.
  const chips = page.getByRole('group', { name: 'Changed files' }).getByRole('button', { name: /scale\.mjs/ })
  const changed = fileOf(page, 'morvalen-demo/recipes/scale.mjs')
  await chips.last().click()
  await expect(changed).toBeVisible()
  await chips.first().click()
  // The earlier work is undone and all is committed, so there is no diff to lead to. The press
  // opens the file itself, and the changes of the later turn must not be shown in its place.
  await expect(panelOf(page).getByRole('textbox', { name: 'scale.mjs' })).toBeVisible()
  await expect(changed).toBeHidden()
  // A question changes nothing: what was done last can still be seen.
  await agent.prompt(session, 'Thanks')
  await agent.idle(session)
  await chips.last().click()
  await expect(changed).toBeVisible()
})

test('a file below an earlier answer leads to what that did, however the same file was changed later', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession()
  await agent.show(session, 'edit')
  await agent.idle(session)
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Done')
  await agent.show(session, 'search')
  await agent.idle(session)
  await openWindow(page, session)
  const chips = page.getByRole('group', { name: 'Changed files' }).getByRole('button', { name: /scale\.mjs/ })
  const scale = panelOf(page).getByRole('textbox', { name: 'scale.mjs' })
  await chips.first().click()
  await expect(scale).toBeVisible()

  // What the second turn did is staged, and the line put on top afterwards is not. The file now
  // has changes in both places, and the button has to lead to the staged one, where the work of
  // that answer is.
  await git(project, 'add', '.')
  const path = join(project, 'morvalen-demo/recipes/scale.mjs')
  await writeFile(path, `// Bread\n${await readFile(path, 'utf8')}`)
  await agent.prompt(session, 'Thanks')
  await agent.idle(session)
  // The state of the repository arrives a second late. The right scope has to be found in spite of
  // that, and not be settled by what the window knew when the button was pressed.
  await page.route('**/api/git/status*', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 1_000))
    await route.continue()
  })
  await chips.last().click()
  await expect(panelOf(page).getByRole('button', { name: 'Shown changes: Staged' })).toBeVisible()
  await expect(fileOf(page, 'morvalen-demo/recipes/scale.mjs')).toBeInViewport()
})

test('a branch shows all that it has over its base, and a commit what it changed', async ({ page, workspace }) => {
  const { project } = workspace
  await git(project, 'switch', '--create=tea')
  await writeFile(join(project, 'tea.txt'), 'green\n')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Tea')
  // One line is committed on the branch and the second is merely written. The view of the branch
  // has to show both of them, and that of the commit the first alone.
  await writeFile(join(project, 'tea.txt'), 'green\nblack\n')
  await openChanges(page, workspace)
  await choose(page, 'Branch')
  await expect(panelOf(page).getByRole('button', { name: 'Compared with: main' })).toBeVisible()
  const tea = fileOf(page, 'tea.txt')
  await expect(tea.getByRole('insertion')).toHaveText(['green', 'black'])
  await expect(tea.getByRole('button', { name: 'Stage change' })).toHaveCount(0)
  await expectNoBarriers(panelOf(page))
  await panelOf(page).getByRole('button', { name: 'Search in the changes' }).click()
  await page.keyboard.type('black')
  await expect(panelOf(page).getByText('1/1')).toBeVisible()
  // As many lines as before.
  await writeFile(join(project, 'tea.txt'), 'green\nwhite\n')
  await expect(panelOf(page).getByText('Not found')).toBeVisible()
  await page.keyboard.press('Escape')

  await choose(page, 'Commit')
  await expect(tea.getByRole('insertion')).toHaveText(['green'])
  // An agent has committed more: it can be chosen, but does not take the place of what is read.
  await git(project, 'commit', '--allow-empty', '--message=Milk')
  await panelOf(page)
    .getByRole('button', { name: /^Commit: Tea/ })
    .click()
  await expect(page.getByRole('option', { name: /Milk/ })).toBeVisible()
  await expect(tea.getByRole('insertion')).toHaveText(['green'])
  await page.getByRole('option', { name: /Begin/ }).click()
  await expect(fileOf(page, 'README.md').getByText('# Harbor')).toBeVisible()
  // An agent goes on elsewhere.
  const isListed = page.waitForResponse((answer) => answer.url().includes('refs%2Fheads%2Fcoffee'))
  await git(project, 'switch', '--create=coffee')
  // The listening began before the branch was switched, so that the answer cannot slip by. Only
  // when the window has heard of the new branch does it mean something that the chosen commit is
  // still shown.
  await isListed
  await panelOf(page)
    .getByRole('button', { name: /^Commit: / })
    .click()
  await expect(page.getByRole('option', { name: /Tea/ })).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(fileOf(page, 'README.md').getByText('# Harbor')).toBeVisible()
})

test('the search finds lines in files that nobody has opened', async ({ page, workspace }) => {
  const { project } = workspace
  // So many that all are closed at first, and one that is too long to be shown without being asked for.
  const names = Array.from({ length: 40 }, (_, index) => `part-${String(index).padStart(2, '0')}.txt`)
  for (const name of names) await writeFile(join(project, name), numbered(60))
  await writeFile(join(project, 'part-30.txt'), numbered(900, { 700: 'a needle' }))
  await openChanges(page, workspace)
  await fileOf(page, 'part-00.txt').getByRole('button', { name: 'part-00.txt' }).click()
  // The press puts the focus into a diff, from where the usual keys for searching have to open the
  // search of the panel.
  await fileOf(page, 'part-00.txt').getByText('line 1', { exact: true }).click()
  await page.keyboard.press('ControlOrMeta+f')
  await page.getByRole('textbox', { name: 'Search in the changes' }).fill('NEEDLE')
  await expect(panelOf(page).getByText('1/1')).toBeVisible()
  await expect(fileOf(page, 'part-30.txt').getByText('a needle')).toBeInViewport()
  // As many lines as before.
  await writeFile(join(project, 'part-35.txt'), numbered(60, { 7: 'another needle' }))
  await expect(panelOf(page).getByText('1/2')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(page.getByRole('search')).toBeHidden()
})

test('in a folder that holds several repositories everything follows the one that is chosen', async ({ page, workspace }) => {
  const { home, agent, saveSettings } = workspace
  const many = join(home, 'many')
  // The folder itself is no repository but has two within it. Each gets a branch with its own name
  // and a changed README, so that what is shown tells which of them it comes from.
  for (const name of ['app', 'site']) {
    await git(await createRepository(join(many, name)), 'switch', `--create=${name}-topic`)
    await writeFile(join(many, name, 'README.md'), `# The ${name}\n`)
  }
  const id = projectIdForPath(many)
  await saveSettings({ projects: [{ id, path: many }], activeProjectId: id })
  await openWindow(page, await agent.createSession({ directory: many }))
  await togglePanel(page, 'Changes')
  await expect(fileOf(page, 'README.md').getByText('# The app')).toBeVisible()
  await panelOf(page).getByRole('button', { name: 'Repository: app' }).click()
  await page.getByRole('menuitemradio', { name: 'site' }).click()
  // Staged from the view of site. Git is asked in that folder, as the file has the same name in
  // both and a wrong choice would otherwise look the same.
  await fileOf(page, 'README.md').getByRole('button', { name: 'Stage change 1' }).click()
  await expect.poll(() => git(join(many, 'site'), 'diff', '--cached', '--name-only')).toBe('README.md')
  await page.getByRole('button', { name: 'Work status', exact: true }).click()
  const project = page.getByRole('complementary', { name: 'Work status' }).getByRole('region', { name: 'Project' })
  await expect(project).toContainText('site-topic')
  await expect(project).toContainText('+1')
  await togglePanel(page, 'Git')
  await expect(panelOf(page).getByRole('button', { name: 'Repository: site' })).toBeVisible()
})

test('a submodule tells its commits', async ({ page, workspace }) => {
  const { project, home } = workspace
  const inner = await createRepository(join(home, 'inner'))
  // Git refuses to fetch a submodule from a folder on the same disk unless this is allowed. The
  // setting is given for this one command and changes nothing else.
  await git(project, '-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', inner, 'inner')
  await git(project, 'commit', '--message=Inner')
  await git(join(project, 'inner'), 'commit', '--allow-empty', '--message=Next')
  await openChanges(page, workspace)
  // The commit was made in the copy within the project, so the repository it came from still
  // stands at the old one. That gives both ends of the step, and their first seven characters are
  // what the view names.
  const [from, to] = [await git(inner, 'rev-parse', 'HEAD'), await git(join(project, 'inner'), 'rev-parse', 'HEAD')]
  await expect(fileOf(page, 'inner')).toContainText(`This submodule went from commit ${from.slice(0, 7)} to ${to.slice(0, 7)}.`)
  await togglePanel(page, 'Git')
  await expect(panelOf(page).getByRole('button', { name: 'Stage all' })).toBeVisible()
  // They are taken back where the submodule is a project.
  await expect(panelOf(page).getByRole('button', { name: /^Discard/ })).toHaveCount(0)
  await togglePanel(page, 'Changes')
  // Records the new commit of the submodule in the project, so that no step between commits is
  // left to tell. What follows are changes inside the submodule alone.
  await git(project, 'commit', '--all', '--message=Next')
  await writeFile(join(project, 'inner/new.txt'), 'new\n')
  await expect(fileOf(page, 'inner')).toContainText('It has its own changes and commits')
  await expect(fileOf(page, 'inner')).toContainText('new.txt')
  // The submodule counted as changed before this, because of new.txt. The list of its files has to
  // be read anew nonetheless.
  await writeFile(join(project, 'inner/README.md'), 'other\n')
  await expect(fileOf(page, 'inner')).toContainText('README.md')
})

test('the line that somebody reads is there again after a glance at another project, other changes and a reload', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  await addOtherWork(workspace)
  const names = ['a.txt', 'b.txt', 'c.txt']
  for (const name of names) await writeFile(join(project, name), numbered(300))
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Long')
  // Their diffs are far longer than the number of changed lines tells.
  const own = Object.fromEntries(Array.from({ length: 30 }, (_, index) => [index * 10 + 5, `own ${index}`]))
  for (const name of names) await writeFile(join(project, name), numbered(300, own))
  await openWindow(page, await agent.createSession({ title: 'Boats' }))
  await togglePanel(page, 'Changes')
  const read = fileOf(page, 'b.txt').getByText('own 20', { exact: true }).last()
  await fileOf(page, 'b.txt').hover()
  await expect(fileOf(page, 'b.txt').locator('[data-diff-loading]')).toHaveCount(0)
  // Scrolls in small steps until the line shows, because the height of the diffs is not known
  // before they are drawn. The short wait at each step lets the next turn of the wheel follow
  // quickly.
  await expect(async () => {
    await page.mouse.wheel(0, 300)
    await expect(read).toBeInViewport({ timeout: 100 })
  }).toPass({ intervals: [50] })
  // A comment above takes room that nobody knows before it is drawn.
  await fileOf(page, 'b.txt').locator('[data-column-number="205"]').last().click()
  await page.keyboard.type('Half-written')
  await page.mouse.wheel(0, 450)
  const next = fileOf(page, 'b.txt').getByText('own 23', { exact: true }).last()
  await expect(next).toBeInViewport()
  const { y } = (await next.boundingBox())!
  const turnTo = async (title: string) => {
    await page.locator('[data-left-sidebar]').getByRole('button', { name: title }).click()
    await expect(panelOf(page)).toBeVisible({ visible: title === 'Boats' })
  }
  // Each round leaves the view in another way and comes back: by another chat, by another scope
  // and by a reload. The height is compared with the first measurement, so small shifts cannot add
  // up unnoticed.
  const glances = [
    () => turnTo('Lamp').then(() => turnTo('Boats')),
    () => choose(page, 'Staged').then(() => choose(page, 'Not staged')),
    () => page.reload(),
  ]
  for (const glance of glances) {
    await glance()
    await expect.poll(async () => Math.abs(((await next.boundingBox())?.y ?? Infinity) - y)).toBeLessThan(2)
  }
})

test('whoever jumps far into unread files stays there', async ({ page, workspace }) => {
  const { project } = workspace
  const places = Array.from({ length: 60 }, (_, index) => join(project, `part-${index + 10}.txt`))
  for (const place of places) await writeFile(place, numbered(60))
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Parts')
  // Their diffs are far longer than the number of changed lines tells.
  for (const place of places) await writeFile(place, numbered(60, { 5: 'five', 30: 'thirty', 55: 'fifty-five' }))
  await openChanges(page, workspace)
  const first = fileOf(page, 'part-10.txt')
  // One file is opened by hand before all are closed and opened again together. That leaves sixty
  // open files, of which most have not been read when the jump comes.
  await first.getByRole('button', { name: 'part-10.txt' }).click()
  await expect(first.getByText('five', { exact: true })).toBeInViewport()
  await panelOf(page).getByRole('button', { name: 'Collapse all' }).click()
  await panelOf(page).getByRole('button', { name: 'Expand all' }).click()
  const area = panelOf(page).locator('.overlay-scrollbar-target').last()
  await area.evaluate((element) => element.scrollTo({ top: 10_000 }))
  // Finds out which file the jump has ended in: the first one that reaches more than 38 pixels
  // below the upper edge. Its name is kept, as the place in the list alone would not tell it again
  // after a redraw.
  const name = await area.evaluate((element) => {
    const edge = element.getBoundingClientRect().top
    return [...element.querySelectorAll('section')].find((section) => section.getBoundingClientRect().bottom > edge + 38)!.ariaLabel!
  })
  const before = (await fileOf(page, name).boundingBox())!.y
  await expect(fileOf(page, name).getByText('thirty')).toBeAttached()
  // Some twenty files are read, a few at a time. Those that they push far away wait until somebody comes near.
  const countUnreadNearby = () =>
    area.evaluate((element) => {
      const { top, bottom } = element.getBoundingClientRect()
      const places = [...element.querySelectorAll('[role="status"]')].map((loading) => loading.getBoundingClientRect())
      return places.filter((place) => place.bottom > top - 1_000 && place.top < bottom + 1_000).length
    })
  await expect.poll(countUnreadNearby, { timeout: 45_000 }).toBe(0)
  // By now the files above have grown from their guessed to their real height. The file that was
  // jumped to may have moved by less than three pixels through all that.
  expect(Math.abs((await fileOf(page, name).boundingBox())!.y - before)).toBeLessThan(3)
})

test('of many files that are opened at once only those on screen are read', async ({ page, workspace }) => {
  const { project } = workspace
  const places = Array.from({ length: 40 }, (_, index) => join(project, `part-${index + 10}.txt`))
  // The files are committed empty, so that all sixty lines of each are new later and one diff is
  // enough to fill a good part of the panel.
  for (const place of places) await writeFile(place, '')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Parts')
  for (const place of places) await writeFile(place, numbered(60))
  // Names are gathered in a set, so that a file that is asked for twice counts once. The listening
  // begins before the panel opens and thus misses no request.
  const read = new Set<string | null>()
  page.on('request', (request) => {
    const { pathname, searchParams } = new URL(request.url())
    if (pathname === '/api/git/diff') read.add(searchParams.get('path'))
  })
  await openChanges(page, workspace)
  await panelOf(page).getByRole('button', { name: 'Expand all' }).click()
  await expect(fileOf(page, 'part-10.txt').getByText('line 1', { exact: true })).toBeInViewport()
  await expect(panelOf(page).locator('.overlay-scrollbar-target').getByRole('status')).toHaveCount(0)
  expect(read.size).toBeLessThan(8)
})

test('changes that were asked for in a tunnel are there soon after it', async ({ page, workspace, expectedErrors }) => {
  // Requests fail on purpose here, and the browser reports that. The patterns name the kinds of
  // messages that are to be expected from an outage.
  expectedErrors.push(/ERR_|WebSocket|Failed to/)
  const { address, agent, project } = workspace
  await changeList(project)
  // The page reaches the server by a way that the test can interrupt. That is why the address is
  // put together here, with the session, and not left to the usual opening of a window.
  const way = await openWay(Number(new URL(address).port))
  // The clock has to be in place before the page loads, so that the timers of the page run by it.
  await page.clock.install()
  await page.goto(`${way.address}/?session=${await agent.createSession()}`)
  await togglePanel(page, 'Changes')
  const line = fileOf(page, 'list.txt').getByText('fifty-five')
  await expect(line).toBeVisible()
  const comeBack = way.leave()
  const silence = panelOf(page).getByText(/does not answer/)
  // The page gives up after some time by its own clock. Moving that on by five seconds at each try
  // brings the message without the wait, however many steps it takes.
  await expect(async () => {
    await page.clock.fastForward(5_000)
    await expect(silence).toBeVisible({ timeout: 500 })
  }).toPass()
  comeBack()
  await expect(silence).toBeHidden()
  await expect(line).toBeVisible()
  await way.cut()
})

test('what a commit changed is there after an outage, too', async ({ page, context, workspace, expectedErrors }) => {
  expectedErrors.push(/ERR_|WebSocket|Failed to/)
  await changeList(workspace.project)
  await openChanges(page, workspace)
  // The first request for the commit takes the browser offline and fails with it. The route is
  // used up after that one time, so the next request goes through once the connection is back.
  await page.route('**/api/git/commit-diff?*', (route) => context.setOffline(true).then(() => route.abort()), { times: 1 })
  await choose(page, 'Commit')
  await expect(panelOf(page).getByText('The change could not be loaded.')).toBeVisible()
  await context.setOffline(false)
  // Nobody presses anything after the connection returns. The page has to ask again by itself and
  // put the lines of the commit in the place of the message.
  await expect(fileOf(page, 'list.txt').getByText('line 1', { exact: true })).toBeVisible()
})
