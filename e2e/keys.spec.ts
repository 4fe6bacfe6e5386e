/*
 * Checks what keys do in the window: which shortcut runs, which field gets what is typed, and
 * where the focus goes when something closes. Most tests open a session of a workspace and send
 * real key presses, then look at the field that should have received them; a group in the middle
 * uses a page of the gallery instead, where status elements show the outcome. Many steps type a
 * piece of a sentence after each change of view, so the final text proves that every piece arrived
 * in the same place. The steps within a test therefore depend on their order and on what was typed
 * before.
 */
import type { Locator, Page } from '@playwright/test'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chatOf } from './composer'
import { allowClipboard, openDevtools } from './engine'
import { expect, test as gallery } from './gallery'
import { settingsOf, togglePanel } from './panels-and-settings'
import { openPlainWindow } from './plain-views'
import { git, openWindow, test } from './workspace'

const dialog = (page: Page, name: string) => page.getByRole('dialog', { name })
const sidebar = (page: Page) => page.locator('[data-left-sidebar]').getByText('harbor')
const panel = (page: Page) => page.getByRole('region', { name: 'Right panel' })
/**
 * Reads the inline style of the root element, so it is an empty string as long as nothing has been
 * set there.
 */
const colorScheme = (page: Page) => page.evaluate(() => document.documentElement.style.colorScheme)

async function press(page: Page, keys: string): Promise<void> {
  // A space separates presses that follow one another: `Control+k h` is Control+K, released, and
  // then H. The space bar itself can therefore not be given here, and the tests press it by the
  // name `Space` or type it.
  for (const chord of keys.split(' ')) await page.keyboard.press(chord)
}

/** The keys of each shortcut, by what the help calls it. */
async function readHelp(page: Page): Promise<Record<string, string>> {
  // The same keys open the help and close it again, so the window is left as it was found.
  await press(page, 'Control+k h')
  const help = dialog(page, 'Keyboard shortcuts')
  await expect(help).toBeVisible()
  const rows = await help
    .getByRole('listitem')
    .filter({ has: page.locator('kbd') })
    .allInnerTexts()
  await press(page, 'Control+k h')
  await expect(help).toBeHidden()
  // The text of a row has the name on its first line and the keys on the second: `Settings` and
  // `Ctrl+,` become one entry of the record. `fromEntries` looks at the first two parts only, so a
  // third line would be ignored.
  return Object.fromEntries(rows.map((text) => text.trim().split('\n')))
}

test('every shortcut that the help lists does something, and the help lists no other', async ({ page, workspace }) => {
  test.slow()
  const { agent } = workspace
  // Two favorites are the least with which the keys for the next and the previous favorite can be
  // told apart from doing nothing: they lead from Steady to Instant and back.
  await workspace.saveSettings({ favoriteModels: ['steady', 'instant'].map((modelID) => ({ providerID: 'demonstration', modelID })) })
  const session = await agent.createSession({ title: 'Storage', model: 'steady' })
  // The answer goes on for up to 120 seconds, so a run is still there when the test comes to the
  // keys that stop it.
  await agent.show(session, 'stream seconds=120 rate=1')
  await openPlainWindow(page, session)
  const { card, field, prompts } = chatOf(page)
  await expect(prompts).toHaveCount(1)

  // The help lists what can be done at the moment. It is read three times, here during a run,
  // later with more in the conversation, and in the draft of a new session; only the three
  // together are compared with what was tried.
  const listed = await readHelp(page)
  // `readHelp` has just used these keys itself, so they count as tried.
  const tried: Record<string, string> = { 'Keyboard shortcuts': 'Ctrl+K H' }
  /** Presses the keys once for each check. */
  const attempt = (name: string, shown: string, keys: string, ...checks: (() => Promise<unknown>)[]) =>
    test.step(name, async () => {
      // Notes the keys as the help should write them, while `keys` are the ones to press. The
      // comparison at the end covers both the names and this spelling.
      tried[name] = shown
      for (const check of checks) {
        await press(page, keys)
        await check()
      }
    })
  // Two checks mean two presses: the first shows the view, the second hides it. For a view that is
  // there already the callers reverse the pair.
  const onAndOff = (view: Locator) => [() => expect(view).toBeVisible(), () => expect(view).toBeHidden()]
  const showsAndLeaves = (view: Locator) => async () => {
    await expect(view).toBeInViewport()
    // Escape leaves nothing open, so the next attempt starts from the same window as this one.
    await page.keyboard.press('Escape')
    await expect(view).toBeHidden()
  }
  const choice = (name: string | RegExp) => () => expect(card.getByRole('button', { name })).toBeVisible()

  // The window.
  await attempt('Command palette', 'Ctrl+P', 'Control+p', showsAndLeaves(dialog(page, 'Command palette')))
  await attempt('Project actions', 'Ctrl+Alt+R', 'Control+Alt+r', showsAndLeaves(dialog(page, 'Project actions')))
  await attempt('Settings', 'Ctrl+,', 'Control+,', showsAndLeaves(dialog(page, 'Settings')))
  await attempt('Show or hide sidebar', 'Ctrl+B', 'Control+b', ...onAndOff(sidebar(page)).reverse())
  // From the system's choice to light, then to dark.
  const schemes = ['light', 'dark'].map((scheme) => () => expect.poll(() => colorScheme(page)).toBe(scheme))
  await attempt('Change between light and dark theme', 'Ctrl+K C', 'Control+k c', ...schemes)
  await attempt('Issues and pull requests', 'Ctrl+K B', 'Control+k b', ...onAndOff(page.getByRole('heading', { name: 'The board' })))
  // The help names a whole row of digits in one entry, and a single one is tried for it: 3 stands
  // for the notes.
  await attempt('Go to panel', 'Ctrl+Alt + 1...0', 'Control+Alt+3', ...onAndOff(panel(page).getByRole('tab', { name: 'Notes' })))
  await attempt('Enlarge terminal', 'Ctrl+Shift+J', 'Control+Shift+j', ...onAndOff(page.getByRole('button', { name: 'Restore panel' })))
  // After two presses of the keys before, the terminal is back at its usual size but still open.
  // So the first press here hides it and the second shows it, which is why one more press follows
  // to put it away.
  await attempt('Show or hide terminal', 'Ctrl+J', 'Control+j', ...onAndOff(panel(page).getByRole('tab', { name: 'Terminal' })).reverse())
  await press(page, 'Control+j')
  await attempt('Search sessions', 'Ctrl+K L', 'Control+k l', () => expect(page.getByLabel('Search sessions')).toBeFocused())
  await attempt('Go to message field', 'Ctrl+I', 'Control+i', () => expect(field).toBeFocused())

  // The session.
  await expect(card.getByRole('button', { name: /^Stop/ })).toBeVisible()
  // Needs the run that the line before has waited for. The second check is not a look at the page:
  // the agent itself must come to rest.
  await attempt('Stop the agent, pressed twice', 'Esc', 'Escape Escape', () => agent.idle(session))
  // Gives the agent a command that lasts, since there must be work in progress that can be moved
  // to the background.
  await agent.show(session, 'slow-command')
  await expect(page.getByRole('main').getByRole('button', { name: /background/ })).toBeVisible()
  const shells = page.getByRole('group', { name: 'Commands in the background' })
  await attempt('Move work to the background', 'Ctrl+Shift+B', 'Control+Shift+b', () => expect(shells).toBeVisible())
  const navigator = page.getByRole('listbox', { name: 'Prompts of this conversation' })
  const focusChecks = [() => expect(navigator).toBeFocused(), () => expect(navigator).not.toBeFocused()]
  // By now there is a second prompt and a command in the background, so the help is read once more
  // for entries that the first reading could not contain.
  const laterListed = await readHelp(page)
  await attempt('Show or hide prompt navigator', 'Ctrl+K N', 'Control+k n', ...focusChecks)
  await attempt('Show timeline', 'Ctrl+K T', 'Control+k t', showsAndLeaves(dialog(page, 'Timeline')))
  await attempt('Search this session', 'Ctrl+F', 'Control+f', showsAndLeaves(page.getByPlaceholder('Search this session')))
  await attempt('Rename session', 'Ctrl+K R', 'Control+k r', showsAndLeaves(page.getByRole('textbox', { name: 'Rename' })))
  await attempt('Archive session', 'Ctrl+K Backspace', 'Control+k Backspace', showsAndLeaves(dialog(page, 'Archive this session?')))
  // By mouse, which takes the focus along: an editor that has it sets its caret again as soon as anything about it changes.
  await prompts.last().getByText('slow-command').click({ clickCount: 3 })
  await attempt('Add selection to message', 'Ctrl+L', 'Control+l', () => expect(card).toContainText('Quotes1'))

  // The composer.
  await field.focus()
  await attempt('Next agent, with Shift the one before', 'Tab', 'Tab', choice('Agent: Plan'))
  // Tab alone has just changed the agent. After Escape it must move the focus on, or people who
  // use only the keyboard could not leave the field.
  await attempt('Go on from the message to the next control', 'Esc, Tab', 'Escape Tab', () => expect(field).not.toBeFocused())
  await attempt('Next thinking level', 'Ctrl+Shift+T', 'Control+Shift+t', choice(/^Thinking: low/i))
  const highlighted = page.getByRole('listbox', { name: 'Models' }).locator('[data-highlighted]')
  // This opens the list and leaves it open, because the two attempts that follow use arrow keys
  // that have this meaning only inside it. The locator is looked up again at each check and so
  // follows the highlight from Steady to Instant.
  await attempt('Choose model', 'Ctrl+Shift+M', 'Control+Shift+m', () => expect(highlighted).toContainText('Steady'))
  await attempt('Let the model think less or more', '←→', 'ArrowRight', () => expect(highlighted).toContainText(/medium|high/i))
  await attempt('Go through the models', '↑↓', 'ArrowDown', () => expect(highlighted).toContainText('Instant'))
  // Called directly, without a key before it: the list is open already and only has to be closed.
  // Escape chooses nothing, so the model is still Steady, and the next favorite is Instant.
  await showsAndLeaves(highlighted)()
  await attempt('Next favorite model', 'Ctrl+Alt+]', 'Control+Alt+]', choice('Model: Instant'))
  await attempt('Previous favorite model', 'Ctrl+Alt+[', 'Control+Alt+[', choice('Model: Steady'))
  await attempt(
    'Change permission mode',
    'Ctrl+K A',
    'Control+k a',
    showsAndLeaves(page.getByRole('menuitemradio', { name: /^Allow all/ })),
  )
  // Matches the button only while it is pressed, so being hidden here means that the mode is off,
  // not that the button is gone.
  const focusMode = card.getByRole('button', { name: /focus mode/i, pressed: true })
  await attempt('Enlarge message field', 'Ctrl+Shift+E', 'Control+Shift+e', ...onAndOff(focusMode))

  // The draft of a new session.
  await attempt('New session', 'Ctrl+N', 'Control+n', () => expect(page.getByRole('heading', { level: 1 })).toContainText('harbor'))
  // The draft must be ready before the help is read, since the entries for project and branch are
  // expected from this state.
  await expect(page.getByRole('combobox', { name: 'Branch' })).toBeVisible()
  const listedInDraft = await readHelp(page)
  await attempt('Choose project for new session', 'Ctrl+K P', 'Control+k p', showsAndLeaves(dialog(page, 'Project')))
  await attempt('Choose branch for new session', 'Ctrl+K G', 'Control+k g', showsAndLeaves(page.getByRole('option', { name: 'main' })))
  await attempt('New session in a new worktree', 'Ctrl+Shift+N', 'Control+Shift+n', async () => {
    await expect(page.getByRole('combobox', { name: 'Branch' })).not.toHaveText('main')
    // A name other than `main` shows that the worktree was chosen, and the enabled control that
    // the choice can be changed again.
    await expect(page.getByRole('combobox', { name: 'Branch' })).toBeEnabled()
  })

  // From session to session.
  const shows = (id: string) => () => expect(page.locator('[data-chat-column]')).toHaveAttribute('data-chat-session-id', id)
  await attempt('Go to tab', 'Ctrl + 1...9', 'Control+1', shows(session))
  // The second session is opened by mouse to give the window a history of two chats. Back then
  // leads to the first and forward to the second; the keys for the previous and the next session
  // afterwards make the same round through the list.
  const other = await agent.createSession({ title: 'Billing' })
  await page.locator('[data-session-row-main]').filter({ hasText: 'Billing' }).click()
  await shows(other)()
  await attempt('Back to last session', 'Ctrl+[', 'Control+[', shows(session))
  await attempt('Forward again', 'Ctrl+]', 'Control+]', shows(other))
  await attempt('Previous session', 'Ctrl+Alt+←', 'Control+Alt+ArrowLeft', shows(session))
  await attempt('Next session', 'Ctrl+Alt+→', 'Control+Alt+ArrowRight', shows(other))
  // This closes the second session's tab, so its id must vanish from the address.
  await attempt('Close tab', 'Alt+W', 'Alt+w', () => expect(page).not.toHaveURL(new RegExp(other)))

  // Fails in both directions: for an entry of the help that no attempt has covered, and for an
  // attempt that the help does not list. Whoever adds a shortcut has to add an attempt here.
  expect({ ...listed, ...laterListed, ...listedInDraft }).toEqual(tried)
  // An array as the path takes the name as one key. These two lines also make sure that the help
  // does change with the situation and does not list everything at all times.
  expect(listed).not.toHaveProperty(['Choose project for new session'])
  expect(listedInDraft).not.toHaveProperty(['Move work to the background'])
})

test('typing finds the composer, and Escape stops the chat beside the main one in which it is pressed', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const [main, beside] = await Promise.all([agent.createSession(), agent.createSession({ model: 'steady' })])
  await openWindow(page, main)
  const { field } = chatOf(page)
  // The full editor takes the place of a plain field.
  await expect(field).toHaveAttribute('contenteditable', 'true')
  // With the focus nowhere in particular, the first letter itself has to bring it to the field and
  // must not be lost on the way.
  await field.blur()
  await page.keyboard.type('Hello there')
  await expect(field).toHaveText('Hello there')
  // Whoever writes on begins with a space, which must not press once more what the mouse has pressed meanwhile.
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Git' }).click()
  await page.keyboard.type(' and')
  await expect(field).toHaveText('Hello there and')
  await expect(panel(page)).toBeVisible()
  // Whoever marks all of it from there begins anew.
  for (const _look of ['away', 'back']) await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Git' }).click()
  // The focus is on a button of the rail now. If this marked the page instead of the message, the
  // text typed next would be added to the old one, and the field would contain it twice.
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('Hello there and')
  await expect(field).toHaveText('Hello there and')
  await page.locator(`[data-session-row="${beside}"]`).click({ button: 'right' })
  await expect(page.getByRole('menu')).toBeVisible()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Escape')
  await expect(page.getByRole('menu')).toBeHidden()
  await page.keyboard.type(' here')
  await expect(field).toHaveText('Hello there and here')
  await page.locator(`[data-session-row="${beside}"]`).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  await expect(page.locator(`[data-session-row="${beside}"]`).getByRole('textbox')).toBeFocused()
  // The opposite of the steps before: a field that has the focus for renaming keeps what is typed,
  // and nothing of it reaches the message.
  await page.keyboard.type('Aside')
  await page.keyboard.press('Enter')
  await expect(page.locator(`[data-session-row="${beside}"]`)).toContainText('Aside')
  await page.getByRole('region', { name: 'Conversation' }).click()
  await page.keyboard.type(' now')
  await expect(field).toHaveText('Hello there and here now')
  // Nothing else is there for Enter, and the cursor shows what the next one is for.
  await page.getByRole('region', { name: 'Conversation' }).click()
  // Enter only moves the focus. Had it sent the message or added a line, the text expected a few
  // lines below would not be complete.
  await page.keyboard.press('Enter')
  await expect(field).toBeFocused()
  // The locator matches only while the entry is expanded, so visible means open and hidden means
  // closed.
  const commit = panel(page).getByRole('button', { name: 'Begin', expanded: true })
  await panel(page).getByRole('button', { name: 'Begin' }).first().click()
  await expect(commit).toBeVisible()
  // The text begins with a space while the button that was just clicked could still take it. The
  // entry must stay open, and the space must arrive in the message.
  await page.keyboard.type(' too')
  await expect(field).toHaveText('Hello there and here now too')
  await expect(commit).toBeVisible()
  // `press` moves the focus to the button first. Having come there by a key and not by the mouse,
  // the button is now the one that Enter is meant for.
  await commit.press('Home')
  await expect(commit).toBeFocused()
  // A held key is one press.
  for (let repetition = 0; repetition < 2; repetition += 1) await page.keyboard.down('Enter')
  // Playwright reports a second `down` without an `up` between as the repetition of a held key. If
  // both counted, the entry would close and open again; it has to be closed afterwards.
  await page.keyboard.up('Enter')
  await expect(commit).toBeHidden()

  await agent.show(beside, 'stream seconds=120 rate=5')
  await page.addInitScript(
    ([directory, id]) => {
      // Runs on each load before the scripts of the page, and puts the second session into the
      // panel beside the chat. An absent record would make `JSON.parse` fail on the empty text, so
      // the window must have stored its state once before; that is why it is opened first and then
      // reloaded.
      const record = JSON.parse(localStorage.getItem('ui-store') ?? '')
      const tabs = [{ mode: 'chat', dedupeKey: `session:${id}` }]
      record.state.contextPanelByDirectory = { [directory]: { isOpen: true, tabs } }
      localStorage.setItem('ui-store', JSON.stringify(record))
    },
    [project, beside] as const,
  )
  await page.reload()
  const pinnedField = panel(page).getByRole('textbox', { name: 'Message' })
  await expect(panel(page).getByRole('button', { name: /^Stop/ })).toBeVisible()
  await expect(page.getByRole('navigation', { name: 'Panels' })).toBeVisible()
  // A click on the tab is enough to make the chat in the panel the one that is written to. The tab
  // in the banner then does the same for the main chat, where the earlier text has survived the
  // reload.
  await panel(page).getByRole('tab').click()
  await page.keyboard.type('Hi')
  await expect(pinnedField).toHaveText('Hi')
  await page.getByRole('banner').getByRole('tab').click()
  await page.keyboard.type('!')
  await expect(chatOf(page.locator('[data-chat-column="main"]')).field).toHaveText('Hello there and here now too!')
  await panel(page).getByRole('region', { name: 'Conversation' }).click()
  await page.keyboard.type(' you')
  await expect(pinnedField).toHaveText('Hi you')
  // After a look at another panel the message there goes on, too, and where it was left.
  for (let step = 0; step < ' you'.length; step += 1) await page.keyboard.press('ArrowLeft')
  for (const name of ['Git', 'Other session']) await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name }).click()
  // Four steps to the left have put the caret right behind `Hi`. Typed there, the text becomes `Hi
  // to you`; a caret that had jumped to the end would make it `Hi you to`.
  await page.keyboard.type(' to')
  await expect(pinnedField).toHaveText('Hi to you')
  await pinnedField.focus()
  // Holding Escape counts as one press, so it only asks. The hint must appear both in the panel
  // and in the region that screen readers announce; the run ends with the separate press below.
  for (let repetition = 0; repetition < 5; repetition += 1) await page.keyboard.down('Escape')
  await page.keyboard.up('Escape')
  await expect(panel(page).getByText('Press Esc again to stop')).toBeVisible()
  await expect(page.locator('body > [aria-live="polite"]').getByText('Press Esc again to stop')).toBeAttached()
  await pinnedField.press('Escape')
  await agent.idle(beside)
})

test('whoever has only looked elsewhere by mouse goes on with a commit message, a comment or an answer', async ({ page, workspace }) => {
  const { agent, project } = workspace
  await writeFile(join(project, 'README.md'), 'Harbor\n')
  const session = await agent.createSession()
  await openWindow(page, session)
  const chat = chatOf(page)
  const rail = page.getByRole('navigation', { name: 'Panels' })
  const show = (name: string) => panel(page).getByRole('tab', { name }).click()
  await rail.getByRole('button', { name: 'Changes' }).click()
  await rail.getByRole('button', { name: 'Git' }).click()
  const message = panel(page).getByRole('textbox', { name: 'Commit message' })
  await message.click()
  await page.keyboard.type('Ships come')
  // Between two pieces of the commit message lies a look at another tab, with scrolling by key.
  // Coming back by mouse must be enough to go on; nothing clicks into the field again.
  await show('Changes')
  await page.keyboard.press('PageDown')
  await show('Git')
  // A menu that was only looked at chooses no other chat.
  const row = page.locator('[data-session-row]').first()
  for (const [word, open] of [
    [' la', () => row.click({ button: 'right' })],
    ['ter', () => row.getByRole('button', { name: 'Session menu' }).click()],
  ] as const) {
    // The first round opens the menu by the right button and the second by the button in the row.
    // Together the two words complete `Ships come later`, so a menu that took the focus for good
    // would leave a gap.
    await open()
    await expect(page.getByRole('menu')).toBeVisible()
    await page.keyboard.press('Escape')
    await expect(page.getByRole('menu')).toBeHidden()
    await page.keyboard.type(word)
  }
  await expect(message).toHaveValue('Ships come later')
  // By keys they press what they have come to.
  await panel(page).getByRole('tab', { name: 'Git' }).click()
  const focused = page.locator(':focus')
  // Walks on until the focus is at the control that stages the file, at most 30 steps, so a
  // missing control fails in the check below and does not loop forever. `:focus` is looked up
  // again each time.
  for (let step = 0; step < 30 && !(await focused.getAttribute('aria-label'))?.startsWith('Stage README'); step += 1) {
    await page.keyboard.press('Tab')
  }
  await page.keyboard.press('Space')
  // In this format the first column is the index: `M` followed by two spaces means that the change
  // is staged and nothing else is left. So Space has pressed the control, and the message checked
  // below got no space.
  await expect.poll(() => git(project, 'status', '--porcelain')).toMatch(/^M {2}README/)
  await git(project, 'restore', '--staged', '.')
  await expect(message).toHaveValue('Ships come later')

  await show('Changes')
  // A click on the line number opens the comment, and typing starts without a click into its
  // field.
  await panel(page).locator('[data-column-number="1"]').last().click()
  const comment = panel(page).getByRole('textbox', { name: /^Comment on/ })
  await page.keyboard.type('Better at')
  await show('Git')
  await show('Changes')
  await expect(comment).toBeVisible()
  await page.keyboard.type(' dawn')
  await expect(comment).toHaveText('Better at dawn')
  // A click on the code itself is still only a look, and the comment gets the next character.
  await panel(page).locator('[data-line]').last().click()
  await page.keyboard.type('!')
  await expect(comment).toHaveText('Better at dawn!')
  await page.keyboard.press('Escape')

  await agent.show(session, 'question')
  await page.getByText('Metric').click()
  await page.getByRole('button', { name: 'Next' }).click()
  await page.getByText('Something else', { exact: true }).click()
  await page.keyboard.type('A knot')
  // A click near the corner of the conversation hits nothing that could be chosen. The
  // half-written answer belongs to this chat, so the typing goes on there and not in the message.
  await page.getByRole('region', { name: 'Conversation' }).click({ position: { x: 9, y: 9 } })
  await page.keyboard.type(' an hour')
  await expect(page.getByPlaceholder('Your answer')).toHaveValue('A knot an hour')
  // Who presses into the chat turns to that.
  await page.getByRole('tab', { name: 'Git' }).click()
  await message.press('End')
  await page.keyboard.type('!')
  // The same kind of click as before, but now from the commit message in the panel. This time it
  // turns to the chat, and the text lands in the composer.
  await page.getByRole('region', { name: 'Conversation' }).click()
  await page.keyboard.type('Hello')
  await expect(chat.field).toHaveText('Hello')
  await rail.getByRole('button', { name: 'Notes' }).click()
  await expect(panel(page).getByPlaceholder('Write a note')).toBeVisible()
  // The notes have been opened and are visible, but nothing was written in them, so the message
  // that was begun keeps the typing.
  await page.keyboard.type(' there')
  await expect(chat.field).toHaveText('Hello there')
  // So does whoever goes to another chat by a key.
  for (const key of ['Control+n', 'Control+1']) {
    await panel(page).getByRole('tab', { name: 'Git' }).click()
    await message.click()
    // The focus starts in the commit message each time, which shows that the key itself has moved
    // it: once to a new draft and once to the first tab.
    await page.keyboard.press(key)
    await expect(chat.field).toBeFocused()
  }
  // So does whoever has answered, while that is still on its way.
  await page.route('**/form/*/reply*', async (route) => {
    // Holds the answer back until the character typed after it is in the composer. That makes
    // certain that the typing happens while the reply is on its way, whatever the speed of the
    // machine.
    await expect(chat.field).toHaveText('Hello there!')
    await route.continue()
  })
  await page.getByPlaceholder('Your answer').click()
  // Nobody answers what has only just come.
  await expect(page.getByRole('button', { name: 'Submit' })).toBeEnabled()
  await page.keyboard.press('Enter')
  await page.keyboard.type('!')
  await expect(page.getByPlaceholder('Your answer')).toBeHidden()
  await expect(chat.field).toHaveText('Hello there!')
  // The chat that a key leads to may be on screen already.
  await message.click()
  // The chat is already in view, so nothing on screen changes. Only the focus can show that the
  // key has worked.
  await page.keyboard.press('Control+1')
  await expect(chat.field).toBeFocused()
})

test('whoever leaves the settings by the Back of the browser goes on with the message', async ({ page, workspace }) => {
  await openWindow(page, await workspace.agent.createSession())
  const { field } = chatOf(page)
  await field.click()
  await page.keyboard.type('Half a')
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  // The focus must have moved into the settings first. Otherwise the message might simply never
  // have lost it, and going back would prove nothing.
  await expect(settingsOf(page).getByRole('combobox', { name: 'Search settings' })).toBeFocused()
  await page.goBack()
  await expect(settingsOf(page)).toBeHidden()
  await page.keyboard.type(' message')
  await expect(field).toHaveText('Half a message')
})

test('whoever corrects a word in a file goes on with the commit message or comment that they come back to', async ({
  page,
  workspace: { agent, project },
}) => {
  await writeFile(join(project, 'README.md'), 'Harbor\nQuay\n')
  await openWindow(page, await agent.createSession())
  const rail = page.getByRole('navigation', { name: 'Panels' })
  const show = (name: string) => panel(page).getByRole('tab', { name }).click()
  await rail.getByRole('button', { name: 'Files', exact: true }).click()
  await panel(page).getByRole('treeitem', { name: 'README.md' }).dblclick()
  const file = panel(page).getByRole('textbox', { name: 'README.md' })
  await panel(page).getByRole('button', { name: 'Edit' }).click()
  await rail.getByRole('button', { name: 'Changes' }).click()
  await panel(page).locator('[data-column-number="1"]').last().click()
  const comment = panel(page).getByRole('textbox', { name: /^Comment on/ })
  await page.keyboard.type('Better')
  await rail.getByRole('button', { name: 'Git' }).click()
  const message = panel(page).getByRole('textbox', { name: 'Commit message' })
  await message.click()
  await page.keyboard.type('Name')
  await show('README.md')
  // The double click marks the whole word, so typing replaces `Quay` by `Pier`. This is the
  // correction in between, after which the file must not hold on to the keys.
  await file.getByText('Quay').dblclick()
  await page.keyboard.type('Pier')
  await expect(file).toContainText('Pier')
  // The space presses nothing.
  await rail.getByRole('button', { name: 'Git' }).click()
  await page.keyboard.type(' the pier')
  await expect(message).toHaveValue('Name the pier')
  await show('Changes')
  await page.keyboard.type(' so')
  await expect(comment).toHaveText('Better so')
  // A key takes leave of this text alone, and whoever walks on by keys presses what they come to.
  await panel(page).locator('[data-column-number="2"]').last().click()
  await page.keyboard.type('No')
  // Two comments are open now, the older with `Better so` and the new one with `No`.
  await expect(comment).toHaveCount(2)
  await page.keyboard.press('Tab')
  // Tab has led from the text to a control, and Space presses it there instead of returning to the
  // text. One comment goes away, and the commit message can be continued afterwards.
  await page.keyboard.press('Space')
  await expect(comment).toHaveCount(1)
  await show('Git')
  await page.keyboard.type('!')
  await expect(message).toHaveValue('Name the pier!')
})

test('whoever comes back to a file or a note goes on in it, whatever else they have written, until they turn to the agent', async ({
  page,
  workspace: { agent, project },
}) => {
  await writeFile(join(project, 'README.md'), 'Harbor\n')
  await writeFile(join(project, 'plan.txt'), '')
  await openWindow(page, await agent.createSession())
  const { card, field, prompts, expectEmpty } = chatOf(page)
  const show = (name: string) => panel(page).getByRole('tab', { name }).click()
  await togglePanel(page, 'Files')
  await panel(page).getByRole('treeitem', { name: 'plan.txt' }).dblclick()
  const file = panel(page).getByRole('textbox', { name: 'plan.txt' })
  // Opening the file by a double click puts the caret into it, so that the first word is typed
  // without another click.
  await expect(file).toBeFocused()
  await page.keyboard.type('Sail')

  await togglePanel(page, 'Terminal')
  await expect(panel(page).getByRole('textbox', { name: 'Terminal input' })).toBeFocused()
  await page.keyboard.type('true\n')
  await show('plan.txt')
  // The terminal was the last place that was typed in. Still the file that is shown again gets the
  // next word, since the panel now shows the file and not the terminal.
  await page.keyboard.type(' at')
  await expect(file).toHaveText('Sail at')

  await togglePanel(page, 'Git')
  const message = panel(page).getByRole('textbox', { name: 'Commit message' })
  await message.click()
  await page.keyboard.type('Name')
  await togglePanel(page, 'Notes')
  const note = panel(page).getByPlaceholder('Write a note')
  // Typed right after the notes have appeared: an empty note that is opened while the composer is
  // empty, too, takes the text without a click.
  await page.keyboard.type('Ask')
  await expect(note).toHaveValue('Ask')
  await togglePanel(page, 'Git')
  await page.keyboard.type(' it')
  await expect(message).toHaveValue('Name it')
  // The space presses nothing.
  await togglePanel(page, 'Notes')
  await page.keyboard.type(' them')
  await expect(note).toHaveValue('Ask them')

  // A comment leads on to the message, in which nothing is written yet.
  await togglePanel(page, 'Changes')
  await panel(page).locator('[data-column-number="1"]').last().click()
  await page.keyboard.type('Better')
  await panel(page).getByRole('button', { name: 'Comment', exact: true }).click()
  // Finishing the comment leads the focus to the composer. As nothing is written there yet, this
  // does not count as turning to the agent, and the commit message and the file can still be
  // continued.
  await expect(field).toBeFocused()
  await togglePanel(page, 'Git')
  await page.keyboard.type(' so')
  await expect(message).toHaveValue('Name it so')
  await togglePanel(page, 'Files')
  await page.keyboard.type(' dawn')
  await expect(file).toHaveText('Sail at dawn')
  // All pieces so far went to the panel; the composer must not have caught a single one.
  await expectEmpty()

  await field.click()
  // From here on a message is begun. The same looks at the file and the notes that resumed those
  // before now leave the typing with the message: `Is`, ` that` and ` all?` end up in one
  // sentence.
  await page.keyboard.type('Is')
  await show('plan.txt')
  await page.keyboard.type(' that')
  await togglePanel(page, 'Notes')
  await page.keyboard.type(' all?')
  await expect(field).toHaveText('Is that all?')
  await page.keyboard.press('Enter')
  await expect(prompts).toHaveCount(1)

  // A comment may be all that the agent is told.
  await show('plan.txt')
  await file.click()
  await togglePanel(page, 'Changes')
  await panel(page).locator('[data-column-number="1"]').last().click()
  await page.keyboard.type('Good')
  await page.keyboard.press('Enter')
  await expect(field).toBeFocused()
  // The composer contains no text of its own, only the comment, and that must be enough to send.
  // Sending turns to the agent, so `Thanks` below goes to the composer although the file is shown.
  await card.getByRole('button', { name: /^Send/ }).click()
  await expect(prompts).toHaveCount(2)
  await show('plan.txt')
  await page.keyboard.type('Thanks')
  await expect(field).toHaveText('Thanks')
})

test('the keys for a session mean the chat in which they are pressed', async ({ page, workspace }) => {
  const { agent, project } = workspace
  // The sessions are created one after the other, which gives them a definite order.
  const [main, beside] = [await agent.createSession({ title: 'In front' }), await agent.createSession({ title: 'At the side' })]
  await agent.prompt(main, 'Prompt in front')
  await agent.prompt(beside, 'Prompt at the side')
  await openWindow(page, main)
  await page.addInitScript(
    ([directory, id]) => {
      const record = JSON.parse(localStorage.getItem('ui-store') ?? '')
      // Opens the panel with the second session from the next load on. The record must exist
      // already, so the window has been opened once before this.
      record.state.contextPanelByDirectory = { [directory]: { isOpen: true, tabs: [{ mode: 'chat', dedupeKey: `session:${id}` }] } }
      localStorage.setItem('ui-store', JSON.stringify(record))
    },
    [project, beside] as const,
  )
  await page.reload()
  const field = panel(page).getByRole('textbox', { name: 'Message' })
  // A plain field stands in for it at first.
  await expect(field).toHaveAttribute('contenteditable', 'true')
  await field.focus()
  // Pressed in the panel's field, the keys must mean the session there. The name found in the
  // dialog and the titles read from the server afterwards both tell which session was meant.
  await press(page, 'Control+k r')
  const name = dialog(page, 'Rename').getByRole('textbox')
  await expect(name).toHaveValue('At the side')
  await expect(name).toBeFocused()
  await page.keyboard.type('Beside')
  await page.keyboard.press('Enter')
  await expect(dialog(page, 'Rename')).toBeHidden()
  await expect(field).toBeFocused()
  const readTitles = () => Promise.all([main, beside].map(async (sessionID) => (await agent.client.session.get({ sessionID })).title))
  // Asks the server and not the page, and repeats it, because the new title may arrive there a
  // moment after the dialog has closed.
  await expect.poll(readTitles).toEqual(['In front', 'Beside'])

  await press(page, 'Control+k r')
  await expect(name).toBeFocused()
  await page.keyboard.press('Escape')
  await expect(dialog(page, 'Rename')).toBeHidden()
  await expect(field).toBeFocused()

  const expectTimeline = async () => {
    await press(page, 'Control+k t')
    // The session at the side has one prompt, so one row is expected; the timeline of the chat in
    // front would show another text.
    await expect(dialog(page, 'Timeline').getByRole('row')).toContainText('Prompt at the side')
    await page.keyboard.press('Escape')
    await expect(field).toBeFocused()
  }
  await expectTimeline()
  await press(page, 'Control+Shift+e')
  // The enlarged composer carries the id of the session it belongs to. The second press below puts
  // it back in its place.
  await expect(page.locator('[data-composer-place="expanded"]')).toHaveAttribute('data-chat-session-id', beside)
  await press(page, 'Control+Shift+e')

  // Whoever chooses the chat in front from a list writes there, though it was there already.
  await field.focus()
  await press(page, 'Control+p')
  await page.keyboard.type('In front')
  await page
    .getByRole('option', { name: /In front/ })
    .first()
    .click()
  await page.keyboard.type('Hello')
  // The chat in front was visible all the time, so choosing it opens nothing new. What must change
  // is where the typing goes: away from the panel, which had the focus before.
  await expect(chatOf(page.locator('[data-chat-column="main"]')).field).toHaveText('Hello')

  // The main column may have nothing of the kind.
  await press(page, 'Control+n')
  await expect(page.getByRole('heading', { name: /What shall we work on/ })).toBeVisible()
  await field.focus()
  // The main column shows a new draft now, which has no timeline, and the one of the chat at the
  // side must still open.
  await expectTimeline()
})

test('what is closed by keys hands the focus on', async ({ page, context, workspace }) => {
  await workspace.agent.createSession({ title: 'Pier' })
  await openWindow(page, await workspace.agent.createSession({ title: 'Storage' }))
  const { field, ready } = chatOf(page)
  await ready()
  const rail = page.getByRole('navigation', { name: 'Panels' })
  // Closes the panel in two ways, by the shortcut and by Enter on its button. In both cases the
  // focused button disappears with the panel, and the focus has to return to the button in the
  // rail that opened it.
  for (const close of [() => press(page, 'Alt+w'), () => panel(page).getByRole('button', { name: 'Close panel' }).press('Enter')]) {
    await rail.getByRole('button', { name: 'Context' }).press('Enter')
    await expect(panel(page).getByRole('button', { name: 'Close panel' })).toBeVisible()
    await panel(page).getByRole('button', { name: 'Close panel' }).focus()
    await close()
    await expect(panel(page)).toBeHidden()
    await expect(rail.getByRole('button', { name: 'Context' })).toBeFocused()
  }

  await page.locator('[data-session-row-main]').first().focus()
  await press(page, 'Control+b')
  await expect(sidebar(page)).not.toBeInViewport()
  // The focused row has left the screen with the sidebar. Without a new place for the focus the
  // next key would go to something that nobody sees.
  await expect(field).toBeFocused()

  const board = page.getByRole('region', { name: 'Issues and pull requests' })
  await press(page, 'Control+k b')
  await expect(board).toBeVisible()
  await press(page, 'Escape')
  await expect(board).toBeHidden()
  await expect(field).toBeFocused()

  await togglePanel(page, 'Notes')
  // A field outside the chat, used from here on to tell whether the focus returns to where it was
  // and does not merely fall to the composer.
  const search = panel(page).getByRole('textbox').first()
  // The last name is there twice on purpose: the second time the session is already shown, and
  // choosing it must move the focus to its message all the same.
  for (const name of ['Pier', 'Storage', 'Storage']) {
    await search.focus()
    await press(page, 'Control+k l')
    await page.getByRole('menuitem', { name }).press('Enter')
    await expect(field).toBeFocused()
  }
  await search.focus()
  for (const [keys, name] of Object.entries({
    'Control+p': 'Command palette',
    'Control+,': 'Settings',
    'Control+k h': 'Keyboard shortcuts',
    'Control+Shift+m': 'Choose a model',
  })) {
    await press(page, keys)
    await expect(dialog(page, name)).toBeVisible()
    // The dialog still fades then.
    await press(page, 'Escape x')
    await expect(dialog(page, name)).toBeHidden()
  }
  await press(page, 'Control+p')
  await page.keyboard.type('shortcuts')
  await expect(dialog(page, 'Command palette').getByRole('option').first()).toContainText('Shortcuts')
  await press(page, 'Enter')
  // The command palette has led on to the settings. Closing these must lead back past the palette,
  // which no longer exists, to the field in the notes.
  await expect(dialog(page, 'Settings').getByLabel('Search settings')).toBeFocused()
  await press(page, 'Escape x')
  await expect(dialog(page, 'Settings')).toBeHidden()
  // A field of the settings is left before they close.
  await press(page, 'Control+,')
  await dialog(page, 'Settings').getByText('Appearance', { exact: true }).first().click()
  await dialog(page, 'Settings').getByRole('textbox', { name: 'Spacing' }).click()
  await press(page, 'Escape x')
  await expect(dialog(page, 'Settings')).toBeHidden()
  // Counts the letters typed directly after Escape: four from the loop, one after the settings
  // that the palette opened, one after leaving a field of the settings. A letter lost to a fading
  // dialog would be missing here.
  await expect(search).toHaveValue('xxxxxx')
  // Whoever chooses another chat writes there.
  await press(page, 'Control+p')
  await page.keyboard.type('Pier')
  await expect(dialog(page, 'Command palette').getByRole('option', { selected: true })).toContainText('Pier')
  // `y` follows Enter at once and must reach the chat that was chosen, not the palette or the chat
  // before.
  await press(page, 'Enter y')
  await expect(field).toHaveText('y')
  await search.focus()
  await press(page, 'Control+k r')
  await expect(page.getByRole('textbox', { name: 'Rename' })).toBeFocused()
  await press(page, 'Enter')
  await expect(search).toBeFocused()
  // The first keys bring back the sidebar that was hidden above, and only with it there is a field
  // for searching in which the focus can be.
  await press(page, 'Control+b Control+k l')
  await expect(page.getByLabel('Search sessions')).toBeFocused()
  // With nothing to undo here, it leaves the message alone.
  await press(page, 'Control+z')
  await expect(field).toHaveText('y')
  await press(page, 'Escape')
  await expect(search).toBeFocused()

  // An answered question fades, too.
  await press(page, 'Control+k Backspace')
  await dialog(page, 'Archive this session?').getByRole('button', { name: 'Cancel' }).click()
  // The text begins with a space, which would press the `Cancel` button again if that still had
  // the focus while the question fades.
  await page.keyboard.type(' za')
  await expect(search).toHaveValue('xxxxxx za')
  // What it leads to keeps the focus.
  await page.locator('[data-session-row]', { hasText: 'Pier' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Archive' }).click()
  await dialog(page, 'Archive this session?').getByRole('button', { name: 'Archive' }).click()
  await expect(dialog(page, 'Archive this session?')).toBeHidden()
  // The session that was archived is the one on screen. Its row and its chat go away, so the focus
  // belongs to the composer that follows and not to the field used before.
  await expect(field).toBeFocused()

  // So does a list.
  await allowClipboard(context)
  await page.evaluate(() => navigator.clipboard.writeText('less than'))
  await press(page, 'Control+n')
  await expect(page.getByRole('combobox', { name: 'Branch' })).toContainText('main')
  await press(page, 'Control+k g')
  await expect(page.getByRole('option', { name: 'main' })).toBeVisible()
  // The paste comes right after the choice, while the list may still be closing. The text in the
  // field afterwards shows that neither the paste nor the letters behind it were lost.
  await press(page, 'Enter Control+v')
  await page.keyboard.type(' zero')
  await expect(field).toHaveText('less than zero')
})

test('while a menu or a list fades out, shortcuts are for the window, and Enter chooses nothing again', async ({ page, workspace }) => {
  await workspace.agent.createSession({ title: 'Pier' })
  await openWindow(page, await workspace.agent.createSession({ title: 'Storage' }))
  // The keys that follow surely come meanwhile.
  await page.addStyleTag({
    content: ':is([role="menu"], [data-slot="select-content"])[data-closed] { transition-duration: 1s !important }',
  })
  // Matches both `Pin` and `Unpin`, so the same locator serves before and after the click.
  const pin = page.getByRole('menuitem', { name: /pin/i })
  const openMenu = () => page.locator('[data-session-row]', { hasText: 'Pier' }).click({ button: 'right' })
  await openMenu()
  await pin.click()
  await press(page, 'Enter Control+k l')
  await expect(page.getByLabel('Search sessions')).toBeFocused()
  await openMenu()
  // One change leaves the entry at `Unpin`. If Enter had chosen the fading entry a second time, it
  // would read `Pin` again.
  await expect(pin).toHaveText('Unpin')
  await page.getByRole('menuitem', { name: 'Move to worktree' }).click()
  await page.getByRole('menuitem', { name: 'New worktree' }).click()
  const palette = dialog(page, 'Command palette')
  // Pressed while the nested menu is still fading out, which must not keep the shortcut from the
  // window.
  await press(page, 'Control+p')
  await expect(palette).toBeVisible()
  await press(page, 'Escape')
  await expect(palette).toBeHidden()

  await press(page, 'Control+n')
  await expect(page.getByRole('combobox', { name: 'Branch' })).toContainText('main')
  await press(page, 'Control+k g')
  await page.getByRole('option', { name: 'main' }).press('Enter')
  await press(page, 'Control+p')
  await page.keyboard.type('Pier')
  // The whole word must be in the palette; letters taken by the fading list of branches would be
  // missing from it.
  await expect(palette.getByRole('combobox')).toHaveValue('Pier')
})

test('what an agent opens leaves whoever writes where they are, and is offered', async ({ page, workspace }) => {
  const { agent } = workspace
  const session = await agent.createSession()
  await openWindow(page, session)
  await togglePanel(page, 'Notes')
  const search = panel(page).getByRole('textbox').first()
  await search.pressSequentially('Rye')
  await agent.show(session, 'open-file')
  const offer = page.getByText('The agent wants to show you picture.mjs')
  await expect(offer).toBeVisible()
  // Typing goes on while the offer is visible, and the complete text proves that neither the file
  // nor the offer took the focus.
  await page.keyboard.type(' flour')
  await expect(search).toHaveValue('Rye flour')
  await press(page, 'Control+,')
  await expect(settingsOf(page)).toBeVisible()
  // The offer is accepted from within the settings, which have to make way so that the opened file
  // can be seen.
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  await expect(settingsOf(page)).toBeHidden()
  await expect(panel(page).getByRole('tab', { name: 'picture.mjs' })).toBeVisible()
})

test('what the agent of another session opens takes no panel away, and is offered', async ({ page, workspace: { agent } }) => {
  const [read, other] = [await agent.createSession(), await agent.createSession()]
  await openWindow(page, read)
  await togglePanel(page, 'Git')
  const commit = panel(page).getByText('Begin')
  await expect(commit).toBeVisible()
  await agent.show(other, 'open-file')
  await expect(page.getByText('The agent wants to show you picture.mjs')).toBeVisible()
  await expect(commit).toBeVisible()
  // The same request, now from the agent of the session on screen. Nobody is writing here, so the
  // file opens and takes the place of the Git panel; for the other session it was only offered.
  await agent.show(read, 'open-file')
  await expect(commit).toBeHidden()
})

test('what somebody asks for on the side opens beside their session', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  await agent.prompt(session, 'Plan the harbor')
  await agent.idle(session)
  await openWindow(page, session)
  await togglePanel(page, 'Git')
  for (const text of ['/btw ', 'Where is the picture?']) await chatOf(page).send(text)
  await expect(page.getByRole('dialog', { name: 'btw' }).getByRole('log')).toContainText('Where is the picture?')
  // Apart from the session of the test there is only the one that the question on the side has
  // created, so the first other id is the right one.
  const side = (await agent.client.session.list({})).data.find(({ id }) => id !== session)!.id
  await agent.idle(side)
  await agent.show(side, 'open-file')
  // The side session is not the one in the main column, but it was asked for from there. So its
  // file opens and is selected, unlike a file from an unrelated session.
  await expect(panel(page).getByRole('tab', { name: 'picture.mjs', selected: true })).toBeVisible()
})

test('while an input method composes, no shortcut runs', async ({ page }) => {
  await openPlainWindow(page)
  const devtools = await openDevtools(page)
  // In the DevTools protocol `modifiers` is a sum of bits, with 1 for Alt and 2 for Control. So
  // these are Control+B, Control+J and Control+Alt+3.
  const keys = [
    { key: 'b', code: 'KeyB', modifiers: 2 },
    { key: 'j', code: 'KeyJ', modifiers: 2 },
    { key: '3', code: 'Digit3', modifiers: 3 },
  ]
  for (const key of keys) {
    // 229 is the key code that browsers report while an input method is handling the key. The name
    // of the key is still there, so a handler that looks at it alone would run the shortcut.
    await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, windowsVirtualKeyCode: 229 })
    await devtools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
  }
  // An ordinary shortcut follows to show that the window does listen to keys. If the composed ones
  // had worked, the sidebar would be hidden and the panel open by now.
  await press(page, 'Control+p')
  await expect(dialog(page, 'Command palette')).toBeVisible()
  await expect(sidebar(page)).toBeInViewport()
  await expect(panel(page)).toBeHidden()
})

test('menus of a host do by name what the window does by keys', async ({ page, context }) => {
  await openPlainWindow(page)
  const perform = (name: string) =>
    page.evaluate((detail) => window.dispatchEvent(new CustomEvent('morvalen:menu-action', { detail })), name)
  // Every plain object inherits a member of this name. An action looked up without care for that
  // would be found here; the name has to be ignored, and the next one must still work.
  await perform('toString')
  await perform('theme-dark')
  await expect.poll(() => colorScheme(page)).toBe('dark')
  await perform('command-palette')
  await expect(dialog(page, 'Command palette')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(dialog(page, 'Command palette')).toBeHidden()

  // The panel that was there last comes back.
  await page.keyboard.press('Control+Alt+3')
  // The first call hides the panel, the second brings it back with the same tab.
  for (const visible of [false, true]) {
    await perform('toggle-right-sidebar')
    await expect(panel(page).getByRole('tab', { name: 'Notes' })).toBeVisible({ visible })
  }
  await allowClipboard(context)
  await panel(page).getByLabel('Text').fill('half a thought')
  await panel(page).getByLabel('Text').selectText()
  await perform('copy')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('half a thought')

  // What is typed after it must not run where nobody sees it. A terminal that was open behind the settings is not closed unseen.
  for (const before of ['closed', 'open']) {
    await test.step(`a terminal that is ${before}`, async () => {
      await perform('settings')
      await expect(settingsOf(page)).toBeVisible()
      // In the second round the terminal is still open from the first, hidden behind the settings.
      // A plain switch would close it; what is expected in both rounds is that the settings go and
      // the terminal is shown.
      await perform('toggle-terminal')
      await expect(settingsOf(page)).toBeHidden()
      await expect(panel(page).getByRole('tab', { name: 'Terminal', selected: true })).toBeVisible()
    })
  }
})

// ---- the rules for keys around a chat, on a page of the gallery

const message = (page: Page) => page.getByRole('textbox', { name: 'Message', exact: true })
/**
 * The locator above needs `exact` because of this one: names are otherwise compared by part and
 * regardless of case, so `Message` would find `Pinned message`, too.
 */
const pinned = (page: Page) => page.getByRole('textbox', { name: 'Pinned message' })

gallery.describe('around a chat', () => {
  gallery.beforeEach(({ openGallery }) => openGallery({ page: 'keys' }))

  gallery('whoever starts to type or paste writes to the chat touched last', async ({ page, context }) => {
    await page.keyboard.type('Hello there')
    await expect(message(page)).toHaveText('Hello there')

    await page.getByText('A chat beside it').click()
    await page.keyboard.type('you')
    await expect(pinned(page)).toHaveText('you')

    await allowClipboard(context)
    await page.evaluate(() => navigator.clipboard.writeText(' two'))
    // A click on the heading touches no chat. So the paste still goes to the pinned one, which was
    // touched last, and is added to the text there.
    await page.getByRole('heading', { level: 1 }).click()
    await page.keyboard.press('Control+v')
    await expect(pinned(page)).toHaveText('you two')

    // Firefox would paste as well, wherever the middle button is pressed.
    const isCalledOff = page.evaluate(
      () =>
        new Promise((resolve) => {
          // The answer is read in a later task, when the other listeners for this event have run
          // and could call it off.
          window.addEventListener('auxclick', (event) => setTimeout(() => resolve(event.defaultPrevented)), { once: true })
        }),
    )
    // The promise above is deliberately not awaited before this click, which is the very event
    // that settles it.
    await page.getByRole('heading', { level: 1 }).click({ button: 'middle' })
    expect(await isCalledOff).toBe(true)

    // Keys with a meaning of their own keep it.
    await page.getByRole('button', { name: 'Select' }).focus()
    // The button has the focus and acts on Space, so the key must not be written to the chat as
    // text.
    await page.keyboard.press('Space')
    await expect(page.getByText('Selected')).toBeVisible()
    await expect(pinned(page)).toHaveText('you two')
  })

  gallery('Escape stops a run only when it is pressed twice, soon and in that chat', async ({ page }) => {
    const stopped: string[] = []
    await page.route('**/interrupt', (route) => {
      // Keeps the id from the address, such as `ses_main` from `session/ses_main/interrupt`, and
      // answers in place of a server. The list shows which runs were stopped and in which order.
      stopped.push(/session\/(\w+)/.exec(route.request().url())?.[1] ?? '')
      return route.fulfill({ status: 204 })
    })
    // With the clock of the page in the hands of the test, the time after which the question
    // lapses passes without waiting.
    await page.clock.install()
    const state = page.getByRole('status', { name: 'Stop' })

    await message(page).press('Escape')
    await expect(state).toHaveText('ses_main')
    // After 3.1 seconds the first press no longer counts, so the next one asks again and does not
    // stop anything.
    await page.clock.runFor(3_100)
    await expect(state).toHaveText('not asked')
    await message(page).press('Escape')
    // Two presses in quick succession, but in different chats: the question moves from one to the
    // other, and the list of stopped runs stays empty.
    await pinned(page).press('Escape')
    await expect(state).toHaveText('ses_pinned')
    expect(stopped).toEqual([])

    await pinned(page).press('Escape')
    await expect(state).toHaveText('not asked')
    await message(page).press('Escape')
    await message(page).press('Escape')
    await expect.poll(() => stopped).toEqual(['ses_pinned', 'ses_main'])
  })

  gallery('agents, models and ways of thinking are chosen where the message is written', async ({ page }) => {
    const chosen = page.getByRole('status', { name: 'Chosen' })
    await message(page).focus()
    // Each row starts from the result of the one before, so the order matters. Going back from
    // `build` leads round to `review`. The level `low` belongs to the large model: it is gone with
    // the small one and returns with the large one.
    for (const [keys, choice] of [
      ['Tab', 'plan, large'],
      ['Shift+Tab', 'build, large'],
      ['Shift+Tab', 'review, large'],
      ['Control+Shift+t', 'review, large, low'],
      ['Control+Alt+]', 'review, small'],
      // The model thinks as it did before.
      ['Control+Alt+[', 'review, large, low'],
    ]) {
      await page.keyboard.press(keys!)
      await expect(chosen, keys).toHaveText(choice!)
    }
    await page.getByRole('textbox', { name: 'Terminal' }).focus()
    // In the terminal's field Tab does not change the agent. It moves the focus to the next
    // control, and the choice stays as it was.
    await page.keyboard.press('Tab')
    await expect(page.getByRole('button', { name: 'Select' })).toBeFocused()
    await expect(chosen).toHaveText('review, large, low')
  })

  gallery('in a terminal all keys are its own', async ({ page }) => {
    const terminal = page.getByRole('textbox', { name: 'Terminal' })
    await terminal.press('Control+i')
    await terminal.press('Control+k')
    // Control+K must not have begun a sequence, or H would open the help. Instead the letter is
    // written into the terminal.
    await terminal.press('h')
    await expect(terminal).toBeFocused()
    await expect(terminal).toHaveValue('h')
    await expect(page.getByRole('dialog')).toBeHidden()
  })

  gallery('selected text is taken with its keys or let go, and other shortcuts go on', async ({ page }) => {
    const select = page.getByRole('button', { name: 'Select' })
    for (const keys of ['Control+l', 'Escape']) {
      await select.click()
      await expect(page.getByText('Selected')).toBeVisible()
      await page.keyboard.press(keys)
      await expect(page.getByText('Nothing selected')).toBeVisible()
    }
    await select.click()
    // While text is selected, a plain letter does not start a message. A shortcut that has nothing
    // to do with the selection must still run, as the next press shows.
    await page.keyboard.type('x')
    await expect(message(page)).toHaveText('')
    await page.keyboard.press('Control+Shift+e')
    await expect(page.getByRole('status', { name: 'Field' })).toHaveText('large')
  })
})

test('no key does anything behind a dialog, where nobody would see it', async ({ page, workspace }) => {
  const session = await workspace.agent.createSession({ title: 'Ships' })
  await openWindow(page, session)
  await page.keyboard.press('Control+p')
  await page.keyboard.type('add a project')
  await page.keyboard.press('Enter')
  const field = dialog(page, 'Add a project').getByRole('combobox')
  await expect(field).toBeFocused()
  // Each of these would change something in the window: open a panel or a search, start a session
  // or a worktree, hide the sidebar, change the permissions. The checks after the dialog has
  // closed look for those traces.
  const keys = 'Control+j Control+Shift+j Control+Alt+3 Control+Shift+f Control+f Control+n Control+Shift+n Control+b Control+p Control+k a'
  await press(page, keys)
  await expect(field).toBeFocused()
  // The final A arrived as a letter in the field, so it was not taken as the second half of
  // Control+K A.
  await expect(field).toHaveValue(/a$/)
  await page.keyboard.press('Escape')
  await expect(dialog(page, 'Add a project')).toBeHidden()
  await expect(page.getByLabel('Right panel', { exact: true })).toBeHidden()
  await expect(page.getByPlaceholder('Search this session')).toBeHidden()
  await expect(page.getByRole('button', { name: /^Permissions: ask/ })).toBeVisible()
  await expect(sidebar(page)).toBeVisible()
  await expect(page).toHaveURL(new RegExp(session))
  // Git prints one line for each worktree, so an output without a line break means that no second
  // one was made.
  expect(await git(workspace.project, 'worktree', 'list')).not.toContain('\n')
  // The palette takes the place of what only shows something, and makes room for what it can open itself.
  for (const [opening, name] of [
    ['Control+,', 'Settings'],
    ['Control+k h', 'Keyboard shortcuts'],
  ] as const) {
    await press(page, opening)
    await expect(dialog(page, name)).toBeVisible()
    await press(page, 'Control+p')
    await expect(dialog(page, name)).toBeHidden()
    await expect(dialog(page, 'Command palette').getByRole('combobox')).toBeFocused()
    await press(page, 'Escape')
    await expect(dialog(page, 'Command palette')).toBeHidden()
  }
  await page.keyboard.press('Control+p')
  await expect(dialog(page, 'Command palette')).toBeVisible()
  const terminal = page.getByRole('textbox', { name: 'Terminal input' })
  await page.keyboard.press('Control+j')
  // Unlike the dialog for a project, the palette gives way to the shortcut, and the focus goes to
  // the terminal and not back to where it was before the palette.
  await expect(terminal).toBeFocused()
  await page.keyboard.press('Control+j')
  await expect(terminal).toBeHidden()
  await page.keyboard.press('Control+p')
  await dialog(page, 'Command palette').getByRole('option', { name: 'Show or hide terminal' }).click()
  // Chosen from the palette, the command must end in the same state as by its keys. The closing
  // palette would otherwise hand the focus back and take it from the terminal.
  await expect(terminal).toBeFocused()
})
