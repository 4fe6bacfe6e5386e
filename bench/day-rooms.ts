/*
 * Drives the window through one round of use in each of its parts, with real clicks and keys, and
 * checks the outcome in the page, on the disk or in Git. The entries of `rooms` are what a caller
 * runs. Several of them wrap their work in `inSession` and `inPanel`, which open something, run
 * the work and put it away again. All share one page and one project, so they have to run one
 * after another, and each undoes its changes to the project, as the next round waits for the same
 * signs to appear anew.
 */
import type { Locator, Page } from '@playwright/test'
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chatOf, pressOnMessage } from '../e2e/composer'
import { expect as expectSoon, git, type Workspace } from '../e2e/workspace'

// What somebody does in each room of the window. All end where they began: at the long session, with the panel closed.

export type Day = { page: Page; workspace: Workspace; round: number }

/**
 * Conditions in this module get up to a minute, since Git, the disk and the agent may be slow on a
 * busy machine.
 */
const expect = expectSoon.configure({ timeout: 60_000 })
/**
 * The room `chat` takes one by the number of the round: 0 to 4 go through the list, and round 7 is
 * at `read` again, as 7 % 5 is 2.
 */
const scripts = ['edit', 'markdown', 'read', 'output', 'subagents']
const panelOf = (page: Page) => page.getByRole('region', { name: 'Right panel' })
/**
 * `hasText` finds any part of a title and ignores case. A title used here must therefore not be
 * contained in that of another session that is listed at the same time.
 */
const rowOf = (page: Page, title: string) => page.locator('[data-session-row-main]').filter({ hasText: title })
const railOf = (page: Page) => page.getByRole('navigation', { name: 'Panels' })

async function inPanel(page: Page, name: RegExp, work: () => Promise<void>): Promise<void> {
  await railOf(page).getByRole('button', { name }).click()
  await work()
  // The work has to leave the panel open, for the button that closes it is inside.
  await panelOf(page).getByRole('button', { name: 'Close panel' }).click()
  await panelOf(page).waitFor({ state: 'hidden' })
}

/** Until then there is no model to send to. */
export async function untilReady(page: Page): Promise<void> {
  await chatOf(page)
    .card.getByRole('button', { name: /Instant|Steady|Swift/ })
    .waitFor()
}

/** A new session that is gone afterwards. */
async function inSession({ page, workspace: { agent } }: Day, title: string, work: (id: string) => Promise<void>): Promise<void> {
  const sessionID = await agent.createSession({ title })
  await rowOf(page, title).click()
  // Once the address has the id, the window has changed over, and what the work types goes to this
  // session and not to the one before.
  await page.waitForURL(new RegExp(sessionID))
  await untilReady(page)
  await work(sessionID)
  // The window leaves the session before it is removed, so it never has to show one that is gone.
  await rowOf(page, 'The long one').click()
  await agent.client.session.remove({ sessionID })
  // The removal went to the agent directly. The row disappears only when the window has heard of
  // it.
  await page.locator(`[data-session-row="${sessionID}"]`).waitFor({ state: 'hidden' })
}

/** The window keeps what it drew of the sessions seen last. After this it has kept the same, whatever came before. */
export async function visitOtherSessions(day: Day, count = 7): Promise<void> {
  if (count === 0) return
  const { agent } = day.workspace
  await inSession(day, `Other ${count}`, async (sessionID) => {
    await agent.show(sessionID, 'markdown')
    await agent.idle(sessionID)
    await day.page.getByRole('article').last().waitFor()
    // Called from within the session, so all of them exist together: `Other 7` to `Other 1` are
    // opened in turn, then `Other 1` is removed first and `Other 7` last.
    await visitOtherSessions(day, count - 1)
  })
}

/**
 * The keys are the names by which rooms are chosen, and their order here is the order of a round
 * when none are chosen.
 */
export const rooms: Record<string, (day: Day) => Promise<void>> = {
  async chat(day) {
    const {
      page,
      round,
      workspace: { agent, project },
    } = day
    await inSession(day, `Round ${round}`, async (sessionID) => {
      await chatOf(page).send(`/show ${scripts[round % scripts.length]} `)
      await page.locator('[data-message-id]').first().waitFor()
      await agent.idle(sessionID)
      await page.keyboard.press('ControlOrMeta+p')
      await page.getByRole('dialog').waitFor()
      await page.keyboard.press('Escape')
      // Already inside the work the window goes back to the long session, to scroll up 7500 pixels
      // there and return to the end. The click on the same row in `inSession` then changes
      // nothing.
      await rowOf(page, 'The long one').click()
      await page.mouse.move(800, 400)
      for (let turn = 0; turn < 5; turn += 1) await page.mouse.wheel(0, -1500)
      await page.getByRole('button', { name: 'Go to the latest message' }).click()
    })
    // Takes away files and folders that Git does not track. Changes to tracked files would stay.
    await git(project, 'clean', '-fdq')
  },

  async files({ page, workspace: { project }, round }) {
    await inPanel(page, /^Files$/, async () => {
      const item = (name: string) => page.getByRole('treeitem', { name })
      for (const name of ['boats.ts', 'README.md', 'near.svg']) {
        // Beside its name the editor comes to stand once the first one opens.
        await item(name).dblclick({ position: { x: 40, y: 10 } })
        await page.getByRole('tab', { name }).waitFor()
      }
      await page.getByRole('tab', { name: 'boats.ts' }).click()
      const editor = page.getByRole('textbox', { name: 'boats.ts', exact: true })
      await editor.click()
      // Selects the whole text, so that the line typed next replaces it.
      await page.keyboard.press('ControlOrMeta+a')
      await page.keyboard.type(`export const round = ${round}`)
      await page.keyboard.press('ControlOrMeta+s')
      // Asks Git instead of the editor, which proves that the save has reached the disk. The
      // number tells this round's text from any other.
      await expect.poll(() => git(project, 'diff', 'boats.ts')).toContain(`round = ${round}`)
      await item('src').click()
      await item('part-0.ts').click()
      await item('src').click()
      const tabs = panelOf(page).getByRole('tab', { name: /boats\.ts|README\.md|near\.svg|part-0\.ts/ })
      // The tabs are counted once, then closed from the front. After each click the number must
      // have fallen before the next one, or that could hit a tab that is just closing: with four
      // tabs it waits for 3, 2, 1 and 0.
      for (let left = await tabs.count(); left > 0; left -= 1) {
        await tabs.first().click({ button: 'middle' })
        await expect(tabs).toHaveCount(left - 1)
      }
    })
    await git(project, 'checkout', '.')
  },

  async git({ page, workspace: { project, home } }) {
    // Remembered because the room commits to the current branch. The reset at the end goes back to
    // here.
    const start = await git(project, 'rev-parse', 'HEAD')
    await writeFiles(join(project, 'many'), 3_000, 'first')
    await inPanel(page, /^Git/, async () => {
      const panel = panelOf(page)
      await panel.getByRole('list', { name: 'Changed files' }).getByText('3000', { exact: true }).waitFor()
      await panel.getByRole('button', { name: 'Stage all' }).click()
      await panel.getByRole('textbox', { name: 'Commit message' }).fill('Many files')
      await panel.getByRole('button', { name: 'Commit 3000 files' }).click()
      await expect.poll(() => git(project, 'log', '-1', '--format=%s')).toBe('Many files')
      await panel.getByRole('button', { name: /^Branch:/ }).click()
      // The end of the room deletes this branch both here and in the remote, so each round makes
      // it anew.
      await page.getByRole('combobox').fill('tide')
      await page.getByRole('option', { name: /tide/ }).click()
      await expect.poll(() => git(project, 'branch', '--show-current')).toBe('tide')
      // Git is still at it.
      await expect(panel.getByRole('button', { name: 'Branch: tide' })).toBeEnabled()
      await page
        .getByRole('button', { name: /^(Sync|Publish)/ })
        .first()
        .click()
      // The remote is a bare repository on the same disk, so the arrival of the branch can be seen
      // there directly.
      await expect.poll(() => git(join(home, 'remote.git'), 'branch')).toContain('tide')
      await panel.getByRole('button', { name: 'Graph of all branches' }).click()
      const graph = page.getByRole('dialog', { name: 'Graph of all branches' })
      await graph.getByRole('button', { name: /Begin/ }).click()
      await graph
        .getByRole('button', { name: /README\.md/ })
        .first()
        .click()
      await page.keyboard.press('Escape')
      await graph.waitFor({ state: 'hidden' })
    })
    await git(project, 'push', '--quiet', 'origin', '--delete', 'tide')
    // Git does not delete a branch that is checked out, so the switch comes before the deletion.
    // The reset then drops the commit from `main`, and the 3000 files go with it, as they are
    // tracked by now.
    await git(project, 'switch', '--quiet', 'main')
    await git(project, 'branch', '-D', 'tide')
    await git(project, 'reset', '--quiet', '--hard', start)
  },

  /** Of each of these folders the window keeps some 40 kB, most of it until nobody has used it for twenty minutes. */
  async worktrees({ page, workspace: { project } }) {
    await page.keyboard.press('ControlOrMeta+Shift+n')
    const list = async () => (await git(project, 'worktree', 'list')).split('\n').length
    // Git prints one line for each worktree, the project's own folder included. Two means the
    // project and the new one, which holds only if earlier rounds have removed theirs.
    await expect.poll(list).toBe(2)
    // In this format a line such as `worktree /tmp/a b` has the whole path after the first space,
    // so a path with spaces survives. The project's own folder comes first, the new one last.
    const worktree = (await git(project, 'worktree', 'list', '--porcelain'))
      .match(/^worktree .*$/gm)!
      .at(-1)!
      .slice('worktree '.length)
    await expect(page.getByRole('main').getByText('main', { exact: true })).toBeHidden()
    await untilReady(page)
    await chatOf(page).send('/show edit ')
    await expect(rowOf(page, 'Show edit')).toBeVisible()
    // What changes after the question is asked again.
    await expect(page.getByText('Amounts are now rounded')).toBeVisible()
    await page.waitForTimeout(1_000)
    await page.keyboard.press('ControlOrMeta+p')
    await page.keyboard.type('remove this worktree')
    // Enter runs whatever is selected, so the list must have settled on this entry first.
    await expect(page.getByRole('option', { selected: true })).toContainText('Remove this worktree')
    await page.keyboard.press('Enter')
    await page.getByRole('dialog', { name: 'Remove worktree' }).getByRole('button', { name: 'Remove worktree' }).click()
    await expect.poll(() => existsSync(worktree)).toBe(false)
    await rowOf(page, 'The long one').click()
  },

  async review(day) {
    const {
      page,
      workspace: { project, agent },
    } = day
    // The same 40 files are committed with another word, so all 20 lines of each now differ: 800
    // changed lines to draw.
    await writeFiles(join(project, 'src'), 40, 'changed')
    await inSession(day, 'Under review', async (sessionID) => {
      await agent.show(sessionID, 'edit')
      await agent.idle(sessionID)
      await inPanel(page, /^Changes/, async () => {
        const panel = panelOf(page)
        const [expand, collapse] = ['Expand all', 'Collapse all'].map((name) => panel.getByRole('button', { name })) as [Locator, Locator]
        await expand.or(collapse).waitFor()
        // Only one of the two buttons may be there, depending on what is open. Collapsing first
        // makes sure that `Expand all` exists and has every file to open.
        if (await collapse.isVisible()) await collapse.click()
        await expand.click()
        // The list comes back where it was left.
        await page.mouse.move(1_100, 500)
        await page.mouse.wheel(0, -100_000)
        const first = panel.getByRole('region', { name: 'src/part-0.ts' })
        // The click on the line number opens a field for a comment that takes the keys at once, so
        // the text is typed without looking for the field.
        await first.locator('[data-column-number="1"]').last().click()
        await page.keyboard.type('Why?')
        await page.keyboard.press('Enter')
        await panel.getByRole('group', { name: 'Comment on Line 1' }).waitFor()
        // Brings the pointer back over the list, for the ten turns of the wheel that follow, 6000
        // pixels in all.
        await first.getByRole('heading').hover()
        for (let turn = 0; turn < 10; turn += 1) await page.mouse.wheel(0, 600)
        // `Not staged` comes last because the files written above are not staged. So they are
        // among the changes that get explained.
        for (const scope of ['Branch', 'Commit', 'Not staged']) {
          await panel.getByRole('button', { name: 'Shown changes' }).click()
          await page.getByRole('menuitemradio', { name: scope }).click()
        }
        await panel.getByRole('button', { name: 'Have these changes explained' }).click()
        // Which of the two is offered depends on whether there is an explanation already.
        await panel
          .getByRole('button', { name: 'Explain', exact: true })
          .or(panel.getByRole('button', { name: 'Explain again' }))
          .first()
          .click()
        await panel.getByRole('button', { name: /^Stop 1 of/ }).waitFor()
      })
    })
    // Both are needed: the first restores tracked files, the second removes new ones.
    await git(project, 'checkout', '.')
    await git(project, 'clean', '-fdq')
  },

  async terminal({ page, workspace: { project } }) {
    // Keys are kept for a terminal, but not as long as a busy machine may take.
    const focused = page.locator('[data-terminal-owner] :focus')
    await page.keyboard.press('ControlOrMeta+j')
    await focused.waitFor({ state: 'attached' })
    // The shell makes the file only after the last of the 20000 lines, so its appearance shows
    // that the output has been written.
    await page.keyboard.type('seq 20000; touch done.txt\n')
    await expect.poll(() => existsSync(join(project, 'done.txt'))).toBe(true)
    await page.keyboard.press('ControlOrMeta+Shift+f')
    await page.keyboard.type('19999')
    await page.keyboard.press('Escape')
    await panelOf(page).getByRole('button', { name: 'New terminal' }).click()
    await focused.waitFor({ state: 'attached' })
    // The long sleep keeps the shell busy, and closing the tab of a busy terminal brings up the
    // question that is answered below.
    await page.keyboard.type('touch second.txt; sleep 1000\n')
    await expect.poll(() => existsSync(join(project, 'second.txt'))).toBe(true)
    const second = panelOf(page).getByRole('tab', { name: 'Terminal 2' })
    await second.click({ button: 'middle' })
    await page.getByRole('dialog').getByRole('button', { name: 'Close terminal' }).click()
    await second.waitFor({ state: 'hidden' })
    await panelOf(page).getByRole('button', { name: 'Close panel' }).click()
    // Also removes `done.txt` and `second.txt`. Were they left, the next round would find them at
    // once and wait for nothing.
    await git(project, 'clean', '-fdq')
  },

  async actions({ page }) {
    await page.getByRole('button', { name: 'Run Count' }).first().click()
    await panelOf(page).getByRole('button', { name: 'Stop' }).waitFor()
    await page.getByRole('button', { name: 'Stop Count' }).first().click()
    await panelOf(page).getByRole('button', { name: 'Run again' }).waitFor()
    // Beside a shell it has a tab.
    const tab = panelOf(page).getByRole('tab', { name: /Count/ })
    // `isVisible` answers at once and does not wait, so a missing tab costs no time.
    if (await tab.isVisible()) await tab.click({ button: 'middle' })
    await panelOf(page).getByRole('button', { name: 'Close panel' }).click()
  },

  async reviewer(day) {
    const {
      page,
      workspace: { project, agent },
    } = day
    await inSession(day, 'Recipes', async (sessionID) => {
      await agent.client.session.switchModel({ sessionID, model: { providerID: 'demonstration', id: 'swift' } })
      await agent.show(sessionID, 'edit')
      await agent.idle(sessionID)
      await inPanel(page, /^Changes/, async () => {
        await page.getByRole('button', { name: 'Have this work reviewed' }).click()
        const dialog = page.getByRole('dialog')
        await dialog.getByRole('switch', { name: 'Pass answers on automatically' }).click()
        await dialog.getByRole('button', { name: 'Start the review' }).click()
        await page.getByText('Reviewed: nothing is left to mend').waitFor({ timeout: 60_000 })
        await agent.idle(sessionID)
      })
    })
    // The review has sessions of its own, which `inSession` does not know. They are found by their
    // title and removed here.
    const { data } = await agent.client.session.list({ directory: project })
    for (const { id, title } of data) if (title?.startsWith('Review:')) await agent.client.session.remove({ sessionID: id })
    await git(project, 'clean', '-fdq')
  },

  async usage({ page }) {
    await page.getByRole('button', { name: 'Usage', exact: true }).click()
    const usage = page.getByRole('region', { name: 'Usage', exact: true })
    await usage.getByRole('button', { name: '7 days' }).click()
    await usage.getByRole('group', { name: 'Day by day' }).waitFor()
    await page.keyboard.press('Escape')
    await usage.waitFor({ state: 'hidden' })
    const status = page.getByRole('button', { name: 'Work status', exact: true })
    // The first click opens the status, the second closes it.
    for (let time = 0; time < 2; time += 1) await status.click()
    await page.getByRole('button', { name: 'Context', exact: true }).click()
    await page.getByRole('region', { name: 'Messages', exact: true }).waitFor()
    await panelOf(page).getByRole('button', { name: 'Close panel' }).click()
  },

  async voice({ page }) {
    const chat = chatOf(page)
    await chat.card.getByRole('button', { name: 'Dictate' }).click()
    const panel = page.getByRole('dialog', { name: 'Dictation' })
    // On a busy machine the recording has gaps, and a number may be taken for another.
    await expect(panel).toContainText(/\d \d/, { timeout: 60_000 })
    await panel.getByRole('button', { name: 'Insert', exact: true }).click()
    await panel.waitFor({ state: 'hidden' })
    // The dictated text must not stay behind in the field for the next room.
    await chat.field.fill('')
    await pressOnMessage(page.getByRole('article').last(), 'More actions')
    await page.getByRole('menuitem', { name: 'Read aloud' }).click()
    await page.getByText('Reading aloud', { exact: true }).waitFor()
    // It may lie behind the composer.
    await page.getByRole('button', { name: 'Stop reading' }).press('Enter')
  },

  async settings({ page }) {
    await page.keyboard.press('ControlOrMeta+,')
    const settings = page.getByRole('dialog', { name: 'Settings' })
    const pages = settings.getByRole('navigation', { name: 'Pages' }).getByRole('button')
    // `all` takes the buttons that are there at that moment and does not wait, so the first has to
    // have appeared.
    await pages.first().waitFor()
    for (const entry of await pages.all()) {
      await entry.click()
      await settings.locator('[data-settings-page-heading]').first().waitFor()
    }
    await page.keyboard.press('Escape')
    await settings.waitFor({ state: 'hidden' })
  },
}

/**
 * The content depends on the word alone. Writing the same folder again with another word changes
 * every line of the same files, and with the same word changes nothing.
 */
export async function writeFiles(folder: string, count: number, word: string): Promise<void> {
  await mkdir(folder, { recursive: true })
  const text = Array.from({ length: 20 }, (_, line) => `export const value${line} = '${word}'\n`).join('')
  await Promise.all(Array.from({ length: count }, (_, index) => writeFile(join(folder, `part-${index}.ts`), text)))
}
