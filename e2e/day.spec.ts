/*
 * Plays whole stretches of work through the window three times over, by mouse, by keyboard and by
 * finger, against a real git repository on disk. Each journey is cut into steps that depend on
 * those before them: a worktree made in the first is changed, committed and removed in later ones.
 * Small helpers such as `use` and `send` turn one intention into the gesture of the current hand,
 * so the steps branch where the ways truly differ. Results are checked on disk, in git and in the
 * window.
 */
import type { Locator } from '@playwright/test'
import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { files } from '../server/agent/scripts/demonstration-files'
import { chatOf, shownSession } from './composer'
import { reach, reachAndPress, stepsOf } from './journey'
import { expect, git, openWindow, removeModels, test, type Workspace } from './workspace'

// What people do all day, from one room of the window to the next.

const ways = [
  { name: 'by mouse', hand: 'mouse', options: { viewport: { width: 1440, height: 900 }, colorScheme: 'light' } },
  { name: 'by keyboard alone', hand: 'keyboard', options: { viewport: { width: 1024, height: 768 }, colorScheme: 'dark' } },
  {
    name: 'by finger',
    hand: 'finger',
    options: { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true, colorScheme: 'dark' },
  },
] as const

/**
 * Ties the steps together: `prepare` writes this file, the agent changes it, and the panel, the
 * remote's log and the checks on disk look for it by this path.
 */
const changedFile = 'morvalen-demo/recipes/scale.mjs'

/** The project as it is when the day begins: with recipes, one of whose tests fails, and a remote on the same disk. */
async function prepare({ home, project, saveSettings }: Workspace): Promise<string> {
  // `as const` keeps the paths as literal types, so that each can serve as a key of `files`.
  for (const path of [changedFile, 'morvalen-demo/recipes/scale.test.mjs', 'morvalen-demo/recipes/settings.json'] as const) {
    await mkdir(dirname(join(project, path)), { recursive: true })
    await writeFile(join(project, path), files[path])
  }
  // Git needs a name and an address to commit. They are set in this repository alone, before the
  // commit below and for the one made from the window later.
  await git(project, 'config', 'user.name', 'Mira')
  await git(project, 'config', 'user.email', 'mira@example.org')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Recipes')
  const remote = join(home, 'remote.git')
  // Cloned after the commit, so the remote starts with the same history and a later push adds to
  // it. It lies in the test's own home and needs no network.
  await git(home, 'clone', '--bare', project, remote)
  await git(project, 'remote', 'add', 'origin', remote)
  await saveSettings({ defaultModel: 'demonstration/instant' })
  return remote
}

// Three ways and three tests make nine runs, grouped by the name of the way.
for (const { name, hand, options } of ways) {
  test.describe(name, () => {
    // Applies to this group alone: size of the window, colours and touch differ from way to way.
    test.use(options)

    test('the first question leads to a provider, and is answered', async ({ page, workspace }, { outputDir }) => {
      // Has to happen before the window opens, so that the first message finds no model.
      await removeModels(workspace)
      const { keyboard } = page
      const chat = chatOf(page)
      const step = stepsOf(page, outputDir)
      const settings = page.getByRole('dialog', { name: 'Settings' })
      // Acts on a control in the manner of the current hand. The keyboard has to get to it first,
      // so a control that cannot be reached by keys fails the test.
      const use = (control: Locator) =>
        hand === 'keyboard' ? reachAndPress(page, control) : hand === 'finger' ? control.tap() : control.click()
      const send = () => (hand === 'finger' ? chat.card.getByRole('button', { name: 'Send' }).tap() : keyboard.press('Enter'))
      await openWindow(page)

      await step('1 ask', async () => {
        // A finger has to tap the field first; for the others it must have the focus as soon as
        // the window is open.
        if (hand === 'finger') await chat.field.tap()
        await expect(chat.field).toBeFocused()
        await keyboard.type('What is a lighthouse for?')
        await send()
        await expect(page.getByText('There is no model to answer yet.')).toBeVisible()
      })

      await step('2 choose a provider', async () => {
        // Whoever tries again wants to get on.
        if (hand === 'keyboard') await keyboard.press('Enter')
        else await use(chat.card.getByRole('button', { name: 'Connect a provider' }))
        const lantern = settings.getByRole('button', { name: /Lantern/ })
        await expect(lantern).toBeVisible()
        // Types without going to the search field first, so the dialog has to put the focus there
        // by itself.
        if (hand === 'keyboard') {
          await keyboard.type('lant')
          await expect(settings.getByRole('searchbox', { name: 'Search providers' })).toHaveValue('lant')
        }
        await use(lantern)
      })

      await step('3 connect it', async () => {
        const key = settings.getByLabel('API key', { exact: true })
        // A text field wants the focus and no press, hence `reach` here and not `use` for the
        // keyboard.
        await (hand === 'keyboard' ? reach(page, key) : use(key))
        await keyboard.type('a-good-key')
        if (hand === 'finger') await use(settings.getByRole('button', { name: 'Connect', exact: true }))
        else await keyboard.press('Enter')
        await expect(settings.getByText('Lantern 2')).toBeVisible()
      })

      await step('4 get the answer', async () => {
        const sendNow = settings.getByRole('button', { name: 'Send message' })
        // Whoever connected a provider came to send a message, so the focus must already be on
        // that button; the keyboard relies on it in the next line.
        await expect(sendNow).toBeFocused()
        await (hand === 'keyboard' ? keyboard.press('Enter') : use(sendNow))
        await expect(settings).toBeHidden()
        // The question is itself an article with this word in it, so the second match, `nth(1)`,
        // is the answer.
        await expect(
          page
            .getByRole('article')
            .filter({ hasText: /lighthouse/ })
            .nth(1),
        ).toBeVisible()
      })
    })

    test('an idea becomes a worktree, a change, a second round, a commit on the remote, and leaves nothing behind', async ({
      page,
      workspace,
      expectedErrors,
    }, { outputDir }) => {
      // What is just being read in the worktree when that goes.
      expectedErrors.push(/status of 40\d .*worktrees/)
      // `project` is the main checkout; the worktree made in the first step has a folder of its
      // own, and later steps must look there for the changes.
      const { agent, project } = workspace
      const remote = await prepare(workspace)
      const { keyboard } = page
      const chat = chatOf(page)
      const step = stepsOf(page, outputDir)
      const panel = page.getByLabel('Right panel', { exact: true })
      // The optional `key` is handed to `reachAndPress` and means nothing to mouse or finger.
      const use = (control: Locator, key?: string) => {
        return hand === 'keyboard' ? reachAndPress(page, control, key) : hand === 'finger' ? control.tap() : control.click()
      }
      const send = () => (hand === 'finger' ? chat.card.getByRole('button', { name: 'Send' }).tap() : keyboard.press('Enter'))
      // The two arguments name the same panel twice: the digit is for the keyboard's shortcut, the
      // title for whoever presses its button.
      const openPanel = (title: RegExp, digit: number) => {
        if (hand === 'keyboard') return keyboard.press(`ControlOrMeta+Alt+${digit}`)
        return use(page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: title }))
      }
      // The day begins in an existing session, so the first step really has to leave it for a new
      // one.
      await openWindow(page, await agent.createSession({ title: 'Yesterday' }))
      await chat.ready()

      await step('1 begin in a worktree', async () => {
        if (hand === 'keyboard') await keyboard.press('ControlOrMeta+Shift+n')
        else {
          await use(page.getByRole('button', { name: 'New session' }).first())
          if (hand === 'finger') await use(page.getByRole('button', { name: 'main', exact: true }))
          await use(page.getByText('New worktree', { exact: true }).first())
        }
        // Git lists each worktree on a line of its own, so a line break between two lines shows
        // that the second one exists.
        await expect.poll(() => git(project, 'worktree', 'list')).toMatch(/\n/)
        await expect(page.getByRole('main').getByText('main', { exact: true })).toBeHidden()
      })
      // Read between the steps, because the path exists only after the first and is needed from
      // the fourth on. In this format each entry has a line such as "worktree /tmp/a"; the last
      // one is the newest, and cutting off the first nine characters leaves "/tmp/a".
      const worktree = (await git(project, 'worktree', 'list', '--porcelain'))
        .match(/^worktree .*$/gm)!
        .at(-1)!
        .slice('worktree '.length)
      // The button that commits and pushes in step 5 bears this name.
      const branch = await git(worktree, 'branch', '--show-current')

      await step('2 ask for a change', async () => {
        if (hand === 'finger') await chat.field.tap()
        await expect(chat.field).toBeFocused()
        await keyboard.type('/show edit ')
        await send()
        // The agent is idle, too, before the message has reached it.
        await expect(page.getByText(/Amounts are now rounded/)).toBeVisible({ timeout: 30_000 })
        await agent.idle(await shownSession(page))
      })

      await step('3 comment on a line of it', async () => {
        // The keyboard goes to the line itself, a pointer presses the number beside it.
        const firstLine = panel
          .getByRole('region', { name: changedFile })
          .locator(hand === 'keyboard' ? '[data-line="1"]' : '[data-column-number="1"]')
        if (hand === 'keyboard') {
          await openPanel(/Changes/, 3)
          await reach(page, firstLine)
        } else {
          await use(page.getByRole('main').getByRole('button', { name: /^scale\.mjs/ }))
          await use(firstLine)
          // After a press the comment field must have the focus by itself, since the text is typed
          // next without choosing it.
          await expect(panel.getByRole('textbox', { name: 'Comment on Line 1' })).toBeFocused()
        }
        await keyboard.type('Rename decimals to digits')
        if (hand === 'finger') await use(panel.getByRole('button', { name: 'Comment', exact: true }))
        else await keyboard.press('Enter')
        await expect(panel.getByRole('group', { name: 'Comment on Line 1' })).toContainText('Rename decimals to digits')
      })

      await step('4 have it mended', async () => {
        if (hand === 'keyboard') await keyboard.press('ControlOrMeta+i')
        if (hand === 'finger') await use(page.getByRole('button', { name: 'Write it' }))
        await expect(chat.field).toBeFocused()
        // Nothing is typed before sending: the comment on the line is the whole message.
        await send()
        // Looks into the worktree's own file, so the comment has reached the agent and was carried
        // out in the right folder. Waiting for the agent to be idle afterwards keeps the commit
        // from catching a half-done change.
        await expect.poll(() => readFile(join(worktree, changedFile), 'utf8')).toContain('const digits = 2')
        await agent.idle(await shownSession(page))
      })

      await step('5 commit and push', async () => {
        await openPanel(/^Git/, 2)
        await use(panel.getByRole('button', { name: 'Stage all' }), 'Shift+Tab')
        const message = panel.getByRole('textbox', { name: 'Commit message' })
        await (hand === 'keyboard' ? reach(page, message) : use(message))
        await keyboard.type('Round the amounts')
        await use(panel.getByRole('button', { name: `Commit and push to origin/${branch}` }))
        // Asks the remote and not the project, so the commit must have been pushed. `--all` covers
        // every branch there, and the path limits the answer to commits that touch the changed
        // file.
        await expect.poll(() => git(remote, 'log', '-1', '--format=%s', '--all', '--', changedFile)).toBe('Round the amounts')
        await expect(panel.getByRole('button', { name: 'Sync', exact: true })).toBeVisible()
        // The button that was pressed gives way to another one; whoever works by keyboard must
        // find the focus there and not lose it.
        if (hand === 'keyboard') await expect(panel.locator(':focus')).toHaveText('Sync')
      })

      await step('6 clean up', async () => {
        if (hand === 'keyboard') {
          await keyboard.press('ControlOrMeta+p')
          await keyboard.type('remove this worktree')
          // Enter takes the selected option, so the search must have settled on the right one
          // first.
          await expect(page.getByRole('option', { selected: true })).toContainText('Remove this worktree')
          await keyboard.press('Enter')
        } else {
          if (hand === 'finger') {
            await use(panel.getByRole('button', { name: 'Close panel' }))
            await use(page.getByRole('banner').getByRole('button', { name: 'Session menu' }))
          } else await page.locator('[data-session-row-main]').filter({ hasText: 'Show edit' }).click({ button: 'right' })
          await use(page.getByRole('menuitem', { name: 'Remove worktree' }))
        }
        const question = page.getByRole('dialog', { name: 'Remove worktree' })
        // Holds because step 5 staged and committed everything.
        await expect(question).toContainText('No uncommitted changes')
        await use(question.getByRole('button', { name: 'Remove worktree' }))
        // Removal takes a while and is judged by the folder on disk, not by what the window says.
        await expect.poll(() => existsSync(worktree)).toBe(false)
        // The window has to leave the vanished worktree for the main checkout, and the session
        // that worked there must go from the list.
        await expect(page.getByRole('main').getByText('main', { exact: true })).toBeVisible()
        await expect(page.locator('[data-session-row-main]').filter({ hasText: 'Show edit' })).toBeHidden()
      })
    })

    test('a test that fails in the terminal becomes a quote, and passes afterwards', async ({ page, workspace }, { outputDir }) => {
      const { agent, project } = workspace
      await prepare(workspace)
      const { keyboard } = page
      const chat = chatOf(page)
      const step = stepsOf(page, outputDir)
      const panel = page.getByLabel('Right panel', { exact: true })
      // Knows no keyboard, because the places that use it take a shortcut for that hand
      // beforehand.
      const press = (control: Locator) => (hand === 'finger' ? control.tap() : control.click())
      // Called twice. The first time the panel is closed and its button opens it; later it is open
      // already, and pressing the button again might close it, so the terminal's canvas is pressed
      // for the focus instead.
      const goToTerminal = async () => {
        if (hand === 'keyboard') await keyboard.press('ControlOrMeta+j')
        else if (await panel.isVisible()) await press(panel.locator('canvas'))
        else await press(page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Terminal' }))
      }
      const session = await agent.createSession({ title: 'Recipes' })
      await openWindow(page, session)
      await chat.ready()
      const run = async (result: string) => {
        // The semicolon lets `echo` run even when the test fails, and `$?` is then the exit code
        // of `node --test`. The closing line break sends the command.
        await keyboard.type(`node --test morvalen-demo/recipes/scale.test.mjs; echo $? > ${result}\n`)
        const path = join(project, result)
        // The shell creates the file before `echo` has written to it, so being there is not
        // enough: the poll waits for a digit.
        await expect.poll(async () => (existsSync(path) ? readFile(path, 'utf8') : '')).toMatch(/\d/)
        return Number(await readFile(path, 'utf8'))
      }

      await step('1 it fails', async () => {
        await goToTerminal()
        // An exit code of 1 means that a test failed, which is how `prepare` left the recipes. The
        // second run writes to another file, so it cannot read this result by mistake.
        expect(await run('before.txt')).toBe(1)
      })

      await step('2 ask about it', async () => {
        if (hand === 'keyboard') await keyboard.press('ControlOrMeta+Shift+l')
        else await press(panel.getByRole('button', { name: 'Add last output to message' }))
        // The quote must be in the composer, and the focus in its field, before typing begins;
        // otherwise the words would go to the terminal.
        await expect(chat.card.getByRole('button', { name: /Terminal, lines/ })).toBeVisible()
        await expect(chat.field).toBeFocused()
        await keyboard.type('Mend this, please')
        if (hand === 'finger') await chat.card.getByRole('button', { name: 'Send' }).tap()
        else await keyboard.press('Enter')
        await expect.poll(() => readFile(join(project, changedFile), 'utf8')).toContain('Math.round')
        // The agent must be done before the test is run again, or the run could meet a file that
        // is still being changed.
        await agent.idle(session)
      })

      await step('3 it passes', async () => {
        await goToTerminal()
        // The same command as before now ends with 0, so the change really mended the recipe.
        expect(await run('after.txt')).toBe(0)
      })
    })
  })
}
