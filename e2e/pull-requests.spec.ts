/*
 * Plays the work with issues and pull requests in the browser, against a host whose data the tests
 * own. Before each test a repository, a bare copy to push to, the branch "lights" and an account
 * are set up. A test then adds items through host.data, acts in the panel or on the board, and
 * checks the page, the host's data or git. Items stay shared: changing one later is how a test
 * plays the part of somebody else at the host. Where git changes under an open page, tests wait
 * until the page has heard of it before they go on.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator, Page, Request } from '@playwright/test'
import { findBarriers } from './barriers'
import { connectAccount, picture, test } from './code-host'
import { chatOf, openChat } from './composer'
import { panelOf, togglePanel } from './panels-and-settings'
import { addOtherWork, expect, git, openWindow } from './workspace'

/** Ada is signed in. The project's remote is at GitHub, and lies in truth in the folder "hosts". */
test.beforeEach(async ({ workspace, host }) => {
  const { home, project } = workspace
  // One changed line in lamp.ts. Later tests look for "battery on" to tell that the pull request's
  // changes are shown.
  const diff = 'diff --git a/lamp.ts b/lamp.ts\n--- a/lamp.ts\n+++ b/lamp.ts\n@@ -1 +1 @@\n-off\n+battery on\n'
  host.data.addRepository('harbor/quay', { branches: ['main', 'next'], diff })
  const bare = join(home, 'hosts/harbor/quay.git')
  await mkdir(bare, { recursive: true })
  await git(bare, 'init', '-q', '--bare', '-b', 'main')
  await writeFile(join(home, '.gitconfig'), `[url "file://${home}/hosts/"]\n\tpushInsteadOf = https://github.com/\n`)
  await git(project, 'remote', 'add', 'origin', 'https://github.com/harbor/quay.git')
  // Pushed by path and not through "origin", so git records no origin/main. Tests that need such a
  // ref set it with update-ref.
  await git(project, 'push', '-q', bare, 'main')
  // The branch starts at the same commit as main and has nothing of its own until a test commits
  // something.
  await git(project, 'checkout', '-q', '-b', 'lights')
  await connectAccount(workspace)
})

test('the pull request of a branch is read, answered and merged beside the chat', async ({ page, workspace, host }) => {
  const { agent } = workspace
  // The returned item is the one the host works with. Its labels, comments and merge state are
  // read from it further down.
  const pull = host.data.addItem('harbor/quay', {
    kind: 'pull',
    number: 12,
    title: 'Keep the lights on',
    body: 'With a battery.<!-- unseen -->\n\n<img width="40" alt="A lamp" src="https://github.com/user-attachments/assets/lamp" />',
    author: 'ben',
    head: 'lights',
    labels: ['bug'],
    runs: [
      {
        name: 'test',
        status: 'completed',
        conclusion: 'failure',
        summary: 'The lamp is dark',
        steps: [{ name: 'Run tests', conclusion: 'failure' }],
      },
    ],
  })
  host.data.addItem('harbor/quay', { kind: 'issue', number: 3, title: 'It is dark' })
  pull.comments.push(host.data.comment('ben', 'Ready when you are, see https://github.com/harbor/quay/issues/3'))
  // The picture is asked for through the program's own server, with its address encoded in the
  // query. Answering that request keeps the test off the network.
  await page.route('**/api/source-control/picture?*url=https%3A%2F%2Fgithub.com%2Fuser-attachments%2Fassets%2Flamp*', (route) =>
    route.fulfill(picture),
  )
  const chat = await openChat(page, await agent.createSession({ title: 'Lights' }))
  await expect(page.getByRole('img', { name: '#12 Checks failed' }).first()).toBeVisible()
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  await expect(panel.getByRole('heading', { name: 'Keep the lights on' })).toBeVisible()
  await expect(panel.getByText('Ready when you are')).toBeVisible()
  await expect(panel.getByRole('img', { name: 'lamp' })).toBeVisible()
  // What belongs to the repository opens beside it.
  await panel.getByRole('link', { name: /issues\/3/ }).click()
  await expect(panel.getByRole('heading', { name: 'It is dark' })).toBeVisible()
  // A name given as text matches a part of the real one, so this finds the tab whatever number
  // follows.
  await panel.getByRole('tab', { name: 'Pull request #' }).click()
  expect(await findBarriers(page)).toEqual([])

  await panel.getByRole('button', { name: '1 of 1 checks failed' }).click()
  await page.getByRole('button', { name: 'Add failed checks to your message' }).click()
  await expect(chat.card.getByRole('button', { name: /Failed checks/ })).toBeVisible()

  const reply = panel.getByRole('textbox', { name: 'Comment' })
  await reply.fill('Looks')
  await panel.getByRole('button', { name: 'Change labels' }).click()
  // The item starts with "bug". This click adds "help wanted", then Enter on the sole option left
  // by the search takes "bug" away, which leaves just "help wanted".
  await page.getByRole('option', { name: 'help wanted' }).click()
  await page.keyboard.type('bug')
  await expect(page.getByRole('option')).toHaveText(['bug'])
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  await expect.poll(() => pull.labels).toEqual(['help wanted'])
  // In the middle of the comment.
  await page.keyboard.type(' good')

  // What is written survives a look elsewhere.
  await expect(reply).toHaveValue('Looks good')
  await togglePanel(page, 'Git')
  await togglePanel(page, 'Pull requests')
  await expect(reply).toHaveValue('Looks good')
  await page.reload()
  await expect(reply).toHaveValue('Looks good')
  await panel.getByRole('button', { name: /^Comment/ }).click()
  await expect(reply).toHaveValue('')
  await expect(panel.getByRole('region', { name: 'Activity' }).getByText('Looks good')).toBeVisible()
  // Compares the whole list, so a comment that was sent twice would fail here.
  expect(pull.comments.map(({ author, body }) => [author, body])).toEqual([
    ['ben', expect.stringContaining('Ready')],
    ['ada', 'Looks good'],
  ])

  await panel.getByRole('button', { name: 'Squash and merge' }).click()
  const question = page.getByRole('dialog', { name: 'Merge #12?' })
  await question.getByRole('button', { name: 'Merge' }).click()
  await expect(panel.getByText('Merged', { exact: true })).toBeVisible()
  expect(pull.isMerged).toBe(true)
  await expect(page.getByRole('img', { name: '#12 Merged' }).first()).toBeVisible()
  await panel.getByRole('button', { name: 'Switch to main' }).click()
  // The switch runs on the server after the click, so git is asked until the branch has changed.
  await expect.poll(() => git(workspace.project, 'branch', '--show-current')).toBe('main')
})

test('a remote that is added in a terminal shows where it was missed', async ({ page, workspace: { agent, project } }) => {
  // Takes away what the setup added, so that the project begins without a remote.
  await git(project, 'remote', 'remove', 'origin')
  await openChat(page, await agent.createSession())
  await togglePanel(page, 'Pull requests')
  await expect(panelOf(page).getByText('Not at GitHub or GitLab')).toBeVisible()
  await togglePanel(page, 'Terminal')
  await expect(panelOf(page).getByRole('textbox')).toBeFocused()
  await page.keyboard.type('git remote add origin https://github.com/harbor/quay.git\n')
  // The terminal runs the command in its own time. Opening the panel before git knows the remote
  // would test the old state.
  await expect.poll(() => git(project, 'remote')).toBe('origin')
  await togglePanel(page, 'Pull requests')
  await expect(panelOf(page).getByRole('heading', { name: 'New pull request' })).toBeVisible()
})

test('whoever wants to merge hears of conflicts before the host refuses', async ({ page, workspace, host }) => {
  // "dirty" is the state that makes the dialog warn of conflicts. The test ends with the dialog
  // open, so no merge is ever asked of the host.
  host.data.addItem('harbor/quay', { kind: 'pull', number: 12, head: 'lights', mergeState: 'dirty' })
  await openChat(page, await workspace.agent.createSession())
  await togglePanel(page, 'Pull requests')
  await panelOf(page).getByRole('button', { name: 'Squash and merge' }).click()
  await expect(page.getByRole('dialog', { name: 'Merge #12?' })).toContainText('Conflicts.')
})

test('Enter compares with the first pull request that a search has found', async ({ page, workspace, host }) => {
  const titles = ['Lamp', 'First pier', 'Second pier', 'Third pier', 'Quay']
  // The index starts at zero, so "Lamp" is #1, the three piers are #2 to #4 and "Quay" is #5. They
  // come from "next", so none belongs to the branch that is checked out.
  titles.forEach((title, number) => host.data.addItem('harbor/quay', { kind: 'pull', number: number + 1, title, head: 'next' }))
  await openChat(page, await workspace.agent.createSession())
  await togglePanel(page, 'Changes')
  await panelOf(page).getByRole('button', { name: 'Shown changes' }).click()
  await page.getByRole('menuitemradio', { name: 'Pull request' }).click()
  await panelOf(page).getByRole('button', { name: 'Choose a pull request' }).click()
  await expect(page.getByRole('option')).toHaveCount(titles.length)
  await page.keyboard.type('pier')
  // Waits until the search has narrowed the five to three. The first of them is #4, as the newest
  // stands on top, and that is the one Enter must choose.
  await expect(page.getByRole('option')).toHaveCount(3)
  await page.keyboard.press('Enter')
  await expect(panelOf(page).getByRole('button', { name: /^Pull request: #4/ })).toBeVisible()
})

test('in the second round of a review, the changes and their tour are those of the newest commit', async ({ page, workspace, host }) => {
  const repository = host.data.find('harbor/quay')!
  const pull = host.data.addItem('harbor/quay', { kind: 'pull', title: 'Light the pier', author: 'ben', head: 'next' })
  const lamps = Array.from({ length: 40 }, (_, index) => `lamp ${index + 1}\n`)
  const push = (headSha: string, light: string) => {
    pull.headSha = headSha
    repository.files = { 'pier.ts': `${lamps.join('')}${light}\n` }
    repository.diff = `diff --git a/pier.ts b/pier.ts\n--- a/pier.ts\n+++ b/pier.ts\n@@ -40,2 +40,2 @@\n ${lamps.at(-1)!}-off\n+${light}\n`
  }
  push('1111111', 'battery on')
  await openChat(page, await workspace.agent.createSession({ title: 'Lights' }))
  const panel = panelOf(page)
  const file = panel.getByRole('region', { name: 'pier.ts' }).first()
  const board = page.getByRole('region', { name: 'Issues and pull requests' })
  const openPull = async () => {
    await page.getByRole('button', { name: 'Issues and pull requests' }).click()
    await board.getByRole('button', { name: 'Pull requests' }).click()
    await board.getByRole('option', { name: /Light the pier/ }).click()
  }
  await openPull()
  // The tour is written for the first commit here, so that it is out of date after the second
  // push.
  await board.getByRole('button', { name: 'Have these changes explained' }).click()
  await panel.getByRole('button', { name: 'Explain', exact: true }).click()
  await expect(file).toContainText('battery on')
  await openPull()
  await board.getByRole('button', { name: 'Review its changes' }).click()
  // Of the lines, the one with tabindex 0 takes the keyboard focus. Typing on it begins a comment
  // there.
  await file.locator('[data-line][tabindex="0"]').focus()
  await page.keyboard.type('Why not')

  // Changes just the host's data. The page learns of it through "Refresh".
  push('2222222', 'sun on')
  await openPull()
  await board.getByRole('button', { name: 'Refresh' }).click()
  await expect(file).toContainText('sun on')
  // The comment was begun on the first commit and isn't sent yet. It has to move over to the new
  // changes instead of being lost with the old ones.
  await expect(file.getByRole('textbox')).toHaveText('Why not')
  await file.getByRole('button', { name: 'Show unchanged lines' }).click()
  // The diff holds no lamp but the fortieth, so this line has to come from the file itself, as it
  // is at the newest commit.
  await expect(file).toContainText('lamp 7')
  await panel.getByRole('tab', { name: /Walkthrough/ }).click()
  await expect(file).toContainText('These lines have changed since the tour was written.')
  await panel.getByRole('button', { name: 'Explain again' }).click()
  // The second tour replaces the outdated one and shows the lines of the second push.
  await expect(file).toContainText('sun on')
})

const expectScope = (page: Page, name: string) =>
  expect(panelOf(page).getByRole('button', { name: `Shown changes: ${name}` })).toBeVisible()

/**
 * Picks the item by its title, so a test has to add a pull request named "Light the pier" before
 * it calls this. The wait at the end makes sure that the changes shown are those of the pull
 * request when the caller goes on.
 */
async function reviewPull(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Issues and pull requests' }).click()
  const board = page.getByRole('region', { name: 'Issues and pull requests' })
  await board.getByRole('button', { name: 'Pull requests' }).click()
  await board.getByRole('option', { name: /Light the pier/ }).click()
  await board.getByRole('button', { name: 'Review its changes' }).click()
  await expectScope(page, 'Pull request')
}

test('whoever has looked at a pull request finds the agent’s changes after its next ones', async ({ page, workspace, host }) => {
  host.data.addItem('harbor/quay', { kind: 'pull', title: 'Light the pier', author: 'ben', head: 'next' })
  const { agent } = workspace
  // Both sessions belong to the same project and share its files, so what "Edits" changes also
  // matters to the view in "Reads".
  const [read, other] = [await agent.createSession({ title: 'Reads' }), await agent.createSession({ title: 'Edits' })]
  await openChat(page, read)
  await reviewPull(page)
  // Another agent would review what lies here, not what is shown.
  await expect(panelOf(page).getByRole('button', { name: 'Have these changes explained' })).toBeVisible()
  // The button serves as a second sign of what is shown: hidden beside a pull request, visible
  // beside the project's own changes.
  const review = panelOf(page).getByRole('button', { name: 'Have this work reviewed' })
  await expect(review).toBeHidden()
  // Questions about it change nothing.
  await agent.prompt(read, 'Why a battery?')
  await agent.idle(read)
  // Going to "Git" and back opens the changes anew, which is when the panel decides what to show.
  // Without new edits it stays with the pull request.
  for (const name of ['Git', 'Changes']) await togglePanel(page, name)
  await expectScope(page, 'Pull request')
  await togglePanel(page, 'Changes')
  await page.getByText('Edits', { exact: true }).click()
  // Closed in one session and opened in the other, the panel starts with the project's own
  // changes.
  await togglePanel(page, 'Changes')
  await expectScope(page, 'Not staged')
  await expect(review).toBeVisible()

  await reviewPull(page)
  await agent.show(other, 'edit')
  await agent.idle(other)
  // The edit alone doesn't take the pull request from the screen. That happens when the panel is
  // opened the next time, two lines below.
  await expectScope(page, 'Pull request')
  for (const name of ['Git', 'Changes']) await togglePanel(page, name)
  await expectScope(page, 'Not staged')
})

test('the comment on a pull request goes on though an agent switches to another branch, which counts once nobody looks', async ({
  page,
  workspace: { agent, project },
  host,
}) => {
  host.data.addItem('harbor/quay', { kind: 'pull', title: 'Light the pier', author: 'ben', head: 'next' })
  await openChat(page, await agent.createSession({ title: 'Lights' }))
  const panel = panelOf(page)
  const file = panel.getByRole('region', { name: 'lamp.ts' })
  // Creates the branch from where the project stands, so the name has to be new. The wait is set
  // up before git runs, or a quick status answer could slip by. The quotes around the name match
  // it as a whole value in the JSON.
  const switchTo = async (branch: string) => {
    const isKnown = page.waitForResponse(
      async (answer) => answer.url().includes('/git/status') && (await answer.text()).includes(`"${branch}"`),
    )
    await git(project, 'switch', '-q', '--create', branch)
    await isKnown
  }
  await reviewPull(page)
  await file.locator('[data-line][tabindex="0"]').focus()
  await page.keyboard.type('Why not')
  await switchTo('cranes')
  await expect(page.getByText('cranes', { exact: true }).first()).toBeVisible()
  // Goes on typing without a click. If the switch to another branch redrew the field, the focus
  // would be lost and these letters with it.
  await page.keyboard.type(' the sun')
  await expect(file.getByRole('textbox')).toHaveText('Why not the sun')
  // Whoever chooses it there reads it on that branch.
  await reviewPull(page)
  await switchTo('gulls')
  await expect(page.getByText('gulls', { exact: true }).first()).toBeVisible()
  await expect(file.getByRole('textbox')).toHaveText('Why not the sun')
  // Leaving the panel ends the hold on the pull request. Opened again, it looks at the branch
  // "gulls", which has none.
  for (const name of ['Git', 'Changes']) await togglePanel(page, name)
  await expect(panel.getByText('No pull request yet')).toBeVisible()
  await reviewPull(page)
  // The draft belongs to the pull request and not to the panel, so it is there again once the pull
  // request is chosen.
  await expect(file.getByRole('textbox')).toHaveText('Why not the sun')
})

test('a pull request stays over a glance at another project although another agent has changed files meanwhile', async ({
  page,
  workspace,
  host,
}) => {
  host.data.addItem('harbor/quay', { kind: 'pull', title: 'Light the pier', author: 'ben', head: 'next' })
  const { agent } = workspace
  await addOtherWork(workspace)
  const [read, other] = [await agent.createSession({ title: 'Reads' }), await agent.createSession({ title: 'Edits' })]
  // The first session has changed something before the window opens, so there is an earlier answer
  // with changes to come back to.
  await agent.show(read, 'patch')
  await agent.idle(read)
  const turns: string[] = []
  // Collects the start of the range from the address of each request for a diff. Requests of other
  // kinds give null, which becomes an empty list and adds nothing.
  page.on('request', (request) => turns.push(...(/diff\?from=\w+/.exec(request.url()) ?? [])))
  await openChat(page, read)
  await reviewPull(page)
  await agent.prompt(read, 'run git log')
  const allow = page.getByRole('button', { name: 'Allow once' })
  // The question for permission keeps this answer unfinished. The other agent edits files in that
  // time, so its changes fall within the turn of the first.
  await expect(allow).toBeVisible()
  await agent.show(other, 'edit')
  await agent.idle(other)
  await allow.click()
  // The window looks into the question, and finds that the answer before it was the last to change something.
  await expect.poll(() => new Set(turns).size === 2 && turns.at(-1) === turns[0]).toBe(true)
  for (const title of ['Lamp', 'Reads']) {
    await page.locator('[data-left-sidebar]').getByRole('button', { name: title }).click()
    // The option turns the check around for "Lamp", where the panel must be hidden. Back in
    // "Reads" it must be there again.
    await expect(panelOf(page)).toBeVisible({ visible: title === 'Reads' })
  }
  await expectScope(page, 'Pull request')
})

test('a pull request stays beside the new chat that is begun about it, until somebody comes for other changes', async ({
  page,
  workspace,
  host,
}) => {
  host.data.addItem('harbor/quay', { kind: 'pull', title: 'Light the pier', author: 'ben', head: 'next' })
  // Gives the project one change of its own, which the work status counts as "1 changed file" and
  // which "Not staged" can show.
  await writeFile(join(workspace.project, 'new.txt'), 'new\n')
  const chat = await openChat(page)
  await reviewPull(page)
  // The first message turns the new chat into a session. The pull request was chosen before that
  // session existed and has to be carried over to it.
  await chat.send('Why a battery?')
  await expect(chat.prompts).toHaveText(/Why a battery/)
  for (const name of ['Git', 'Changes']) await togglePanel(page, name)
  await expectScope(page, 'Pull request')
  await page.getByRole('button', { name: 'Work status', exact: true }).click()
  await page
    .getByRole('complementary', { name: 'Work status' })
    .getByRole('button', { name: /1 changed file/ })
    .click()
  // Coming through the work status asks for the project's own changes, so this takes the place of
  // the pull request.
  await expectScope(page, 'Not staged')
})

test('what reviewers say goes to the agent with the answers to it, and checks that end show by themselves', async ({
  page,
  workspace,
  host,
}) => {
  const { agent } = workspace
  // Kept in a variable because the test ends the check later by changing this very object. The
  // wider types let it go from running to completed.
  const run = { name: 'test', status: 'in_progress' as 'in_progress' | 'completed', conclusion: null as string | null }
  const thread = (id: string, isResolved: boolean, ...words: string[]) => {
    return { id, path: 'lamp.ts', line: 1, isResolved, comments: words.map((body) => host.data.comment('ben', body)) }
  }
  host.data.addItem('harbor/quay', {
    kind: 'pull',
    number: 12,
    title: 'Keep the lights on',
    head: 'lights',
    runs: [run],
    threads: [thread('A', false, 'Why a battery?', 'Take the sun instead'), thread('B', true, 'A letter is missing')],
    comments: [host.data.comment('ben', 'Write a test, too')],
  })
  const session = await agent.createSession({ title: 'Lights' })
  const chat = await openChat(page, session)
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  await expect(panel.getByRole('button', { name: '1 of 1 checks are running' })).toBeVisible()
  // The check ends at the host while the page is open. No refresh is pressed for it, so the words
  // "All checks passed" at the end must come from the page asking again.
  Object.assign(run, { status: 'completed', conclusion: 'success' })

  const addAll = panel.getByRole('button', { name: 'Add comments to your message' })
  await addAll.click()
  // A second click adds nothing.
  await addAll.click()
  // The open thread counts once with both its comments, and the general comment is the second. The
  // settled thread "B" is left out.
  await expect(chat.card.getByRole('button', { name: 'Pull request comments 2' })).toBeVisible()

  // A comment on a line of it names the pull request: the file here may be another one.
  await panel.getByRole('button', { name: 'lamp.ts:1', exact: true }).first().click()
  await expect(panel.getByRole('region', { name: 'lamp.ts' })).toContainText('battery on')
  await panel.getByRole('region', { name: 'lamp.ts' }).locator('[data-line][tabindex="0"]').focus()
  await page.keyboard.type('Ask for the sun')
  // Whoever reviews it knows that nobody but the agent reads this.
  await expect(panel.getByRole('region', { name: 'lamp.ts' }).getByRole('button', { name: 'Add to your message' })).toBeVisible()
  await page.keyboard.press('Enter')
  await expect(chat.card.getByRole('button', { name: 'Pull request comments 3' })).toBeVisible()
  await panel.getByRole('button', { name: 'Have these changes explained' }).click()
  await expect(panel.getByRole('button', { name: 'Explained change: Pull request #12' })).toBeVisible()
  await expect(panel.getByText('1 changed part in 1 file')).toBeVisible()
  await panel.getByRole('tab', { name: 'Pull request #' }).click()
  await chat.send('Do what they ask for')
  await expect(chat.prompts).toHaveCount(1)
  // What was attached reaches the agent in messages of the type "synthetic", apart from the
  // prompt. Others are dropped, so the visible message can't satisfy the checks by itself.
  const readWords = async () => {
    const { data } = await agent.client.message.list({ sessionID: session, order: 'asc' })
    return data.flatMap((message) => (message.type === 'synthetic' ? message.text : [])).join('\n')
  }
  await expect.poll(readWords).toContain('Take the sun instead')
  // The part [^]+ also crosses line breaks, so the place may stand in one line and the comment in
  // a later one.
  await expect.poll(readWords).toMatch(/PR #12 · lamp\.ts:1[^]+Ask for the sun/)
  // Checked after the other words have arrived. Before that, the absence of the settled thread
  // would prove nothing.
  expect(await readWords()).not.toContain('A letter is missing')
  await expect(panel.getByRole('button', { name: 'All checks passed' })).toBeVisible()
})

test('a new pull request takes its branch along to the host, once, though the answer is lost', async ({
  page,
  workspace,
  host,
  expectedErrors,
}) => {
  expectedErrors.push(/source-control\/act/)
  const { agent, project, home } = workspace
  await openChat(page, await agent.createSession({ title: 'Lights' }))
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  await expect(panel.getByText('This branch has no commits of its own yet.')).toBeVisible()
  // The branch still equals main, so there is nothing to propose.
  await expect(panel.getByRole('button', { name: 'Push and create in harbor/quay' })).toBeDisabled()
  await writeFile(join(project, 'lamp.txt'), 'on\n')
  await git(project, 'add', '.')
  await git(project, 'commit', '-q', '-m', 'Switch the lamp on')
  // Its only commit has said it already.
  const title = panel.getByRole('textbox', { name: 'Title' })
  await expect(title).toHaveValue('Switch the lamp on')
  // An agent puts that better, and goes on elsewhere while somebody writes here.
  const body = panel.getByRole('textbox', { name: 'What it does, and why' })
  // Puts the focus into the text without writing anything. This counts as somebody being at work
  // here, which keeps the form on "lights" when the branch changes.
  await body.click()
  await git(project, 'commit', '-q', '--amend', '-m', 'Switch the lamp on at night')
  // Nobody has edited the title, so it follows the commit when that is amended.
  await expect(title).toHaveValue('Switch the lamp on at night')
  // Set up before the switch, since the answer that names "cranes" could otherwise arrive before
  // anyone waits for it.
  const isKnown = page.waitForResponse(async (answer) => answer.url().includes('/git/status') && (await answer.text()).includes('"cranes"'))
  await git(project, 'switch', '-q', '--create=cranes', 'main')
  await git(project, 'commit', '-q', '--allow-empty', '-m', 'Raise the cranes')
  await isKnown
  await panel.getByRole('button', { name: 'Push and create in harbor/quay' }).click()
  // The form is still about "lights" while the project is on "cranes". Pushing is refused then,
  // and the title stays that of the first branch instead of becoming "Raise the cranes".
  await expect(page.getByText('“lights” is not checked out here any more')).toBeVisible()
  await expect(title).toHaveValue('Switch the lamp on at night')
  await panel.getByRole('button', { name: 'Write texts' }).click()
  // The commit on "cranes" is empty, so lamp.txt in the title shows that the texts were written
  // from "lights".
  await expect(title).toHaveValue('Update lamp.txt')
  await expect(body).toBeFocused()
  // There is more to tell by now.
  await git(project, 'switch', '-q', 'lights')
  await writeFile(join(project, 'battery.txt'), 'full\n')
  await git(project, 'add', '.')
  // Adds battery.txt to the same commit and keeps its message. The new title below can therefore
  // come from the changed files alone.
  await git(project, 'commit', '-q', '--amend', '--no-edit')
  await panel.getByRole('button', { name: 'Write texts' }).click()
  await expect(title).toHaveValue('Update battery.txt and lamp.txt')
  await title.fill('Switch on the lamp')
  await page.reload()
  // A title that somebody typed is kept over a reload, and the commit's words don't replace it.
  await expect(panel.getByRole('textbox', { name: 'Title' })).toHaveValue('Switch on the lamp')
  // Names the request whose answer gets lost. The page can't tell from this whether the pull
  // request was made and has to find out.
  host.breaksOff = 'POST /repos/harbor/quay/pulls'
  await panel.getByRole('button', { name: 'Push and create in harbor/quay' }).click()
  await expect(panel.getByRole('heading', { name: 'Switch on the lamp' })).toBeVisible()
  // The list has exactly one entry, so the lost answer didn't lead to a second pull request.
  expect(host.data.find('harbor/quay')!.items.map(({ title, head, base: into }) => [title, head, into])).toEqual([
    ['Switch on the lamp', 'lights', 'main'],
  ])
  // Asks the bare repository itself: the amended commit of "lights" has arrived there.
  expect(await git(join(home, 'hosts/harbor/quay.git'), 'log', '-1', '--format=%s', 'lights')).toBe('Switch the lamp on at night')
})

test('a new pull request goes where its branch began, also when that is known late and an agent has gone on elsewhere', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  // The branches are stacked: "next" starts from "lights" with one commit, and "lamp" starts from
  // "next" with another. Seen from main, "lamp" would have two commits, seen from "next" just one.
  for (const branch of ['next', 'lamp']) {
    await git(project, 'switch', '-q', '--create', branch)
    await git(project, 'commit', '-q', '--allow-empty', '-m', `Only in ${branch}`)
  }
  const isAsked = page.waitForRequest('**/api/git/branch-base?*')
  // The exclamation mark tells TypeScript that this is assigned before use. The promise below does
  // so at once, which the compiler can't see.
  let answer!: () => void
  const answered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/git/branch-base?*', (route) => answered.then(() => route.continue()))
  await openChat(page, await agent.createSession({ title: 'Lights' }))
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  // Makes sure that the question about the origin is on its way and held back. The disabled button
  // is then checked in that very state.
  await isAsked
  const create = panel.getByRole('button', { name: 'Push and create in harbor/quay' })
  await expect(create).toBeDisabled()
  await panel.getByRole('textbox', { name: 'What it does, and why' }).fill('It is dark')
  answer()
  const target = panel.getByRole('button', { name: 'From lamp into: next' })
  await expect(target).toBeVisible()
  // With "next" as the target, one commit remains and gives its words to the title. A wrong target
  // would bring in "Only in next" too.
  await expect(panel.getByRole('textbox', { name: 'Title' })).toHaveValue('Only in lamp')
  await expect(create).toBeEnabled()

  const isKnown = page.waitForResponse(async (answer) => answer.url().includes('/git/status') && (await answer.text()).includes('"main"'))
  await git(project, 'switch', '-q', 'main')
  await isKnown
  await target.click()
  // The project is on main by now, yet the form still belongs to "lamp". Its targets are the
  // branches that the host has.
  await expect(page.getByRole('option')).toHaveText(['main', 'next'])
  await expect(panel.getByRole('textbox', { name: 'Title' })).toHaveValue('Only in lamp')
})

// The same course for both requests that the form needs: the list of branches, and where the
// branch began.
for (const reading of ['branches', 'branch-base']) {
  test(`a new pull request goes nowhere by itself while its branch’s origin is unknown, as ${reading} failed`, async ({
    page,
    workspace: { agent, project },
    expectedErrors,
  }) => {
    expectedErrors.push(/ERR_CONNECTION_RESET/)
    await git(project, 'switch', '-q', '--create', 'next')
    await git(project, 'switch', '-q', '--create', 'lamp')
    await git(project, 'commit', '-q', '--allow-empty', '-m', 'Only in lamp')
    // Breaks off the first request and lets later ones through, so that "Try again" can succeed.
    await page.route(`**/api/git/${reading}?*`, (route) => route.abort('connectionreset'), { times: 1 })
    await openChat(page, await agent.createSession({ title: 'Lights' }))
    await togglePanel(page, 'Pull requests')
    const panel = panelOf(page)
    const create = panel.getByRole('button', { name: 'Push and create in harbor/quay' })
    const failure = panel.getByRole('alert')
    await expect(failure).toContainText('The server does not answer')
    // As long as the origin is unknown, no target is guessed and nothing can be created. The retry
    // fills in "next" and enables the button.
    await expect(create).toBeDisabled()
    await failure.getByRole('button', { name: 'Try again' }).click()
    await expect(panel.getByRole('button', { name: 'From lamp into: next' })).toBeVisible()
    await expect(create).toBeEnabled()
    await expect(failure).toBeHidden()
  })
}

test('from a fork, too, the words of the only commit go to the original', async ({ page, workspace, host }) => {
  const { agent, project, home } = workspace
  host.data.addRepository('pier/quay')
  // Makes harbor/quay, where the project pushes, a fork of pier/quay. New pull requests are then
  // meant for the latter.
  host.data.find('harbor/quay')!.parent = 'pier/quay'
  await writeFile(join(project, 'lamp.txt'), 'on\n')
  await git(project, 'add', '.')
  await git(project, 'commit', '-q', '-m', 'Switch the lamp on')
  await openChat(page, await agent.createSession({ title: 'Lights' }))
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  await expect(panel.getByRole('textbox', { name: 'Title' })).toHaveValue('Switch the lamp on')
  // Many offer the "main" of their fork.
  await git(project, 'update-ref', 'refs/remotes/origin/main', 'main')
  await git(project, 'checkout', '-q', '-B', 'main')
  await expect(panel.getByText('From main into')).toBeVisible()
  await expect(panel.getByRole('textbox', { name: 'Title' })).toHaveValue('Switch the lamp on')
  // Also when it lies there already.
  await git(project, 'remote', 'add', 'upstream', 'https://github.com/pier/quay.git')
  // main~ is the commit before the newest, so the original lacks exactly one commit, whose words
  // become the title.
  await git(project, 'update-ref', 'refs/remotes/upstream/main', 'main~')
  await git(project, 'push', '-q', join(home, 'hosts/harbor/quay.git'), 'main')
  // The push went by path and moved no ref here, so origin/main is set by hand. The fork then has
  // everything, and comparing with it would find no commit to take a title from.
  await git(project, 'update-ref', 'refs/remotes/origin/main', 'main')
  await git(project, 'branch', '-q', '--set-upstream-to=origin/main')
  await page.reload()
  await expect(panel.getByRole('textbox', { name: 'Title' })).toHaveValue('Switch the lamp on')
  // The button says "Create" without "Push", as the commit lies in the fork already.
  await panel.getByRole('button', { name: 'Create in pier/quay' }).click()
  await expect(panel.getByRole('heading', { name: 'Switch the lamp on' })).toBeVisible()
})

test('a branch that the project refuses goes to the fork that was added for it', async ({ page, workspace, host, expectedErrors }) => {
  expectedErrors.push(/network-operations/)
  const { agent, project, home } = workspace
  const refuse = join(home, 'hosts/harbor/quay.git/hooks/pre-receive')
  // Git runs this before it accepts a push, and the exit code 1 refuses it. What it prints is
  // expected on the page. The mode makes it executable, or git would pass over it.
  await writeFile(refuse, '#!/bin/sh\necho Only members may push here.\nexit 1\n', { mode: 0o755 })
  await writeFile(join(project, 'lamp.txt'), 'on\n')
  await git(project, 'add', '.')
  await git(project, 'commit', '-q', '-m', 'Switch the lamp on')
  await openChat(page, await agent.createSession({ title: 'Lights' }))
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  const create = panel.getByRole('button', { name: 'Push and create in harbor/quay' })
  await create.click()
  await expect(page.getByText('Only members may push here.')).toBeVisible()

  host.data.addRepository('ada/quay', { parent: 'harbor/quay' })
  await git(home, 'init', '-q', '--bare', 'hosts/ada/quay.git')
  // Pushes to this remote are redirected as well, to the bare repository that was just made in
  // hosts/ada.
  await git(project, 'remote', 'add', 'fork', 'https://github.com/ada/quay.git')
  const dialog = page.getByRole('dialog', { name: 'Push “lights”' })
  // The page learns of the new remote in its own time, and a click before that brings no dialog.
  // The short limit inside makes room for another click instead of using up the whole time on the
  // first.
  await expect(async () => {
    await create.click()
    await expect(dialog).toBeVisible({ timeout: 2_000 })
  }).toPass()
  await dialog.getByRole('combobox', { name: 'Send commits to: Remote' }).click()
  await page.getByRole('option', { name: 'fork' }).click()
  await dialog.getByRole('button', { name: 'Publish' }).click()
  await expect(panel.getByRole('heading', { name: 'Switch the lamp on' })).toBeVisible()
  // The pull request lies in the project, while its branch comes from the fork.
  expect(host.data.find('harbor/quay')!.items).toMatchObject([{ head: 'lights', headRepo: 'ada/quay' }])
})

test('issues go along with the next message as quoted words, and come back with it', async ({ page, workspace, host }) => {
  const { agent } = workspace
  host.data.addItem('harbor/quay', { kind: 'issue', title: 'The crane squeaks' })
  host.data.addItem('harbor/quay', { kind: 'issue', title: 'The gulls are loud', body: 'All night.<!-- Feed them -->' })
  const session = await agent.createSession({ title: 'Noise' })
  const chat = await openChat(page, session)
  await chat.card.getByRole('button', { name: 'Attach', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Attach an issue or pull request' }).click()
  const picker = page.getByRole('dialog', { name: 'Attach issues and pull requests' })
  await expect(picker.getByRole('option')).toHaveCount(2)
  expect(await findBarriers(page)).toEqual([])
  // Enter means what the search finds, also before it has.
  await page.keyboard.type('gulls')
  // Pressed right after typing, while the unfiltered list may still be shown. Taking its first
  // entry at once could attach the wrong issue.
  await page.keyboard.press('Enter')
  await expect(picker).toBeHidden()
  await expect(chat.card.getByRole('button', { name: /The gulls are loud/ })).toBeVisible()
  await page.reload()
  await expect(chat.card.getByRole('button', { name: /The gulls are loud/ })).toBeVisible()

  await chatOf(page).send('Quieten them')
  await expect(chat.prompts).toHaveCount(1)
  // Reads just the messages of the type "synthetic", in which the attached issue travels. The
  // prompt "Quieten them" isn't among them.
  const readWords = async () => {
    const { data } = await agent.client.message.list({ sessionID: session, order: 'asc' })
    return data.flatMap((message) => (message.type === 'synthetic' ? message.text : [])).join('\n')
  }
  // The sign at the start marks the issue's words as a quotation. The hidden HTML comment in its
  // body is left out, as the next check shows.
  await expect.poll(readWords).toContain('> All night.')
  expect(await readWords()).not.toContain('Feed them')
})

test('on the board one finds an issue by keys, answers it, and has an agent work on it', async ({ page, workspace, host }) => {
  const { agent } = workspace
  // They are numbered in this order: crane #1, gulls #2, ropes #3. The list shows the newest
  // first, so the gulls stand just above the crane.
  for (const title of ['The crane squeaks', 'The gulls are loud', 'The ropes are wet'])
    host.data.addItem('harbor/quay', { kind: 'issue', title })
  const chat = await openChat(page, await agent.createSession({ title: 'Noise' }))
  await page.getByRole('button', { name: 'Issues and pull requests' }).click()
  const board = page.getByRole('region', { name: 'Issues and pull requests' })
  await expect(board.getByRole('option')).toHaveCount(3)
  await expect(board.getByRole('searchbox')).toBeFocused()
  // Whoever changes the kind with the mouse types on; with keys, they stay where they are.
  await board.getByRole('button', { name: 'Pull requests' }).click()
  await expect(board.getByRole('searchbox')).toBeFocused()
  // Has to match exactly, as "Issues" is also a part of "Issues and pull requests", the button
  // that opens the board.
  const issues = board.getByRole('button', { name: 'Issues', exact: true })
  await issues.press('Enter')
  await expect(issues).toBeFocused()
  // A click in the list leaves the keys to the search.
  await board.getByRole('option', { name: /The crane squeaks/ }).click()
  // The focus is in the search although an entry was clicked. From the crane, one step up leads to
  // the gulls.
  await page.keyboard.press('ArrowUp')
  await expect(board.getByRole('heading', { name: 'The gulls are loud' })).toBeVisible()
  expect(await findBarriers(page)).toEqual([])

  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+p')
  await page.keyboard.type('issues and pull')
  await page.keyboard.press('Enter')
  // The board was closed and opened by another way, and still shows the issue that was chosen
  // last.
  await expect(board.getByRole('heading', { name: 'The gulls are loud' })).toBeVisible()
  await expect(board.getByRole('searchbox')).toBeFocused()
  await board.getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem', { name: 'Close #2' }).click()
  // The second item is #2. It is asked at the host, so the page's own view of it can't make the
  // check pass.
  await expect.poll(() => host.data.find('harbor/quay')!.items[1]!.state).toBe('closed')
  await board.getByRole('button', { name: 'Work on it' }).click()
  await page.getByRole('menuitem', { name: 'In a new session' }).click()
  await expect(board).toBeHidden()
  await expect(chat.card.getByRole('button', { name: /#2 The gulls are loud/ })).toBeVisible()
  await expect(chat.field).toBeFocused()

  // The dialog of new worktrees finds them, too.
  await page.getByRole('combobox', { name: 'Branch' }).click()
  await page.getByRole('option', { name: 'New worktree from a branch' }).click()
  const dialog = page.getByRole('dialog', { name: 'New worktree' })
  await dialog.getByRole('button', { name: 'Issue or pull request', exact: true }).click()
  await dialog.getByRole('button', { name: 'Choose an issue or pull request' }).click()
  await expect(page.getByRole('searchbox')).toBeFocused()
  await page.keyboard.type('ropes')
  await page.keyboard.press('Enter')
  // The proposed name is made of the number and the title: #3 "The ropes are wet" becomes
  // 3-the-ropes-are-wet.
  await expect(dialog.getByRole('textbox', { name: 'Branch name' })).toHaveValue('3-the-ropes-are-wet')
  await dialog.getByRole('button', { name: 'Create worktree' }).click()
  await expect(page.getByRole('combobox', { name: 'Branch' })).toContainText('3-the-ropes-are-wet')
  await expect(chat.card.getByRole('button', { name: /#3 The ropes are wet/ })).toBeVisible()
  // The new worktree begins with a message of its own. The issue attached before stays with the
  // draft that was left.
  await expect(chat.card.getByRole('button', { name: /#2 The gulls are loud/ })).toBeHidden()

  // In a narrow window the list and its items take turns, and no panel lies over them.
  await togglePanel(page, 'Pull requests')
  await page.setViewportSize({ width: 390, height: 800 })
  await page.keyboard.press('Control+p')
  await page.keyboard.type('issues and pull')
  await page.getByRole('option', { name: /^Issues and pull requests/ }).click()
  await board.getByRole('option', { name: /The crane squeaks/ }).click()
  // Pressing on this button first puts the focus inside the item. Escape then leads from the item
  // back to the list, and the next Escape closes the board.
  await board.getByRole('button', { name: 'Refresh' }).press('Escape')
  await expect(board.getByRole('heading', { name: 'The crane squeaks' })).toBeHidden()
  await page.keyboard.press('Escape')
  await expect(board).toBeHidden()
})

test('no pull request stands beside the board that could pass for the highlighted one', async ({ page, workspace, host }) => {
  const body = 'See https://github.com/harbor/quay/issues/3'
  const others = host.data.addItem('harbor/quay', { kind: 'pull', number: 12, title: 'Paint the pier', head: 'next', body })
  host.data.addItem('harbor/quay', { kind: 'pull', number: 13, title: 'Keep the lights on', head: 'lights' })
  host.data.addItem('harbor/quay', { kind: 'issue', number: 3, title: 'It is dark' })
  await openChat(page, await workspace.agent.createSession())
  const toggle = page.getByRole('button', { name: 'Issues and pull requests' })
  const board = page.getByRole('region', { name: 'Issues and pull requests' })
  const panel = panelOf(page)
  // Both places have a comment field of the same name. One belongs to the pull request on the
  // board, the other to that of the checked-out branch. A mix-up would send a comment to the wrong
  // one.
  const [shown, own] = [board, panel].map((place) => place.getByRole('textbox', { name: 'Comment' })) as [Locator, Locator]
  await toggle.click()
  await board.getByRole('button', { name: 'Pull requests' }).click()
  await board.getByRole('option', { name: /Paint the pier/ }).click()
  // Closes the board again. Its choice, "Paint the pier", is kept and shown when it opens the next
  // time.
  await toggle.click()

  await togglePanel(page, 'Pull requests')
  await own.fill('Half')
  await toggle.click()
  // With the board open, the branch's own pull request must not stand beside it. Its draft "Half"
  // is merely out of sight and returns unchanged below.
  await expect(own).toBeHidden()
  await shown.fill('Which colour?')
  await board.getByRole('button', { name: /^Comment/ }).click()
  // The comment went to #12, the one shown on the board, and not to #13 of the branch.
  await expect.poll(() => others.comments.map((comment) => comment.body)).toEqual(['Which colour?'])
  await toggle.click()
  await expect(own).toHaveValue('Half')

  // What one reads stays in sight beside what it leads to.
  await toggle.click()
  await board.getByRole('link', { name: /issues\/3/ }).click()
  await expect(panel.getByRole('heading', { name: 'It is dark' })).toBeVisible()
  await expect(board.getByRole('heading', { name: 'Paint the pier' })).toBeVisible()
  // A middle click closes the tab. Nothing else is open beside the board then, so the panel goes
  // too.
  await panel.getByRole('tab', { name: '#3' }).click({ button: 'middle' })
  await expect(panel).toBeHidden()
  await board.getByRole('link', { name: /issues\/3/ }).click()
  await panel.getByRole('tab', { name: 'Pull request #13' }).click()
  await expect(own).toHaveValue('Half')
  // Choosing the branch's own pull request closes the board, since the two may not be seen side by
  // side.
  await expect(board).toBeHidden()

  // So does what was opened there since.
  await toggle.click()
  await togglePanel(page, 'Notes')
  await panel.getByRole('textbox', { name: 'Write a note' }).fill('Ask')
  // Two keys in a row close the board. The focus has to stay in the note, because the next letters
  // are typed without a click and must continue "Ask".
  for (const key of ['ControlOrMeta+k', 'b']) await page.keyboard.press(key)
  await expect(board).toBeHidden()
  await page.keyboard.type(' Ben')
  await expect(panel.getByRole('textbox', { name: 'Write a note' })).toHaveValue('Ask Ben')
})

test('a stranger’s pull request that is checked out here is known as theirs, and a link leads to its own host', async ({
  page,
  workspace,
  host,
}) => {
  const { agent, project } = workspace
  // As worktrees for pull requests are made: the branch has another name here.
  await git(project, 'remote', 'add', 'pr-ben', 'https://github.com/ben/quay.git')
  await git(project, 'remote', 'add', 'mirror', 'https://gitlab.com/harbor/quay.git')
  // The local name differs from the branch at the host, which is "main" of ben's fork. The two
  // settings below say so, and through them the pull request can be found. The name pr-12 alone
  // would match nothing.
  await git(project, 'branch', 'pr-12', await git(project, 'rev-parse', 'HEAD'))
  await git(project, 'config', 'branch.pr-12.remote', 'pr-ben')
  await git(project, 'config', 'branch.pr-12.merge', 'refs/heads/main')
  await git(project, 'checkout', '-q', 'pr-12')
  // A second account, so that the link to the other host can be opened as well.
  await connectAccount(workspace, 'https://gitlab.com')
  host.data.addRepository('ben/quay', { parent: 'harbor/quay' })
  host.data.addItem('harbor/quay', { kind: 'pull', number: 12, title: 'Feed the gulls', author: 'ben', head: 'main', headRepo: 'ben/quay' })
  // Both hosts of the test have the same data, and tell apart what they are asked.
  host.data.addItem('harbor/quay', { kind: 'issue', number: 5, title: 'The gulls are loud' })
  const session = await agent.createSession({ title: 'Gulls' })
  const chat = await openChat(page, session)
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  await expect(panel.getByRole('heading', { name: 'Feed the gulls' })).toBeVisible()
  // The branch is known to have a pull request already, so no new one is offered.
  await expect(panel.getByRole('button', { name: /Push and create/ })).toHaveCount(0)

  await chat.send('See https://gitlab.com/harbor/quay/-/issues/5')
  // Empties the record just before the click. What is in it afterwards was asked since then.
  host.seen.length = 0
  await chat.prompts.getByRole('link', { name: /issues\/5/ }).click()
  await expect(panel.getByRole('heading', { name: 'The gulls are loud' })).toBeVisible()
  // GitLab is addressed by a path of its own, with the project's slash written as %2F. Other calls
  // may be in the list too, but this one must be.
  expect(host.seen.filter((call) => call.includes('/issues'))).toEqual(
    expect.arrayContaining([expect.stringContaining('/gitlab.com/api/v4/projects/harbor%2Fquay/issues')]),
  )
})

test('a comment is sent once more when that is meant, and who repeats it after a reload hears that it was there', async ({
  page,
  workspace,
  host,
  expectedErrors,
}) => {
  expectedErrors.push(/source-control\/act/)
  const pull = host.data.addItem('harbor/quay', { kind: 'pull', number: 12, title: 'Keep the lights on', head: 'lights' })
  await openChat(page, await workspace.agent.createSession({ title: 'Lights' }))
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  const reply = panel.getByRole('textbox', { name: 'Comment' })
  const send = panel.getByRole('button', { name: /^Comment/ })
  await reply.fill('/retest')
  // The page goes before it has the answer.
  await page.route('**/api/source-control/act', (route) => void route.fetch())
  await send.click()
  await expect.poll(() => pull.comments.length).toBe(1)
  await page.reload()
  await page.unroute('**/api/source-control/act')
  // Without an answer the text isn't cleared, so it is still there after the reload and invites a
  // second try.
  await expect(reply).toHaveValue('/retest')
  await send.click()
  await expect(page.getByText('That was done already')).toBeVisible()
  // The first repetition was recognized and not passed on. Clicking once more after that notice
  // means it, and the host then gets the same words a second time.
  expect(pull.comments).toHaveLength(1)
  await send.click()
  await expect(reply).toHaveValue('')
  expect(pull.comments.map(({ body }) => body)).toEqual(['/retest', '/retest'])
})

test('the field in which somebody writes stays where it is while others answer above', async ({ page, workspace, host }) => {
  const say = (text: string) => host.data.comment('ben', text)
  const thread = { id: 'A', path: 'lamp.ts', line: 1, isResolved: false, comments: [say('Why a battery?')] }
  const item = { number: 12, title: 'Keep the lights on', head: 'lights', threads: [thread] }
  // This is the array the host answers from. Pushing to it later is how others comment while the
  // page is open.
  const { comments } = host.data.addItem('harbor/quay', { kind: 'pull', ...item })
  // Eleven comments put enough above the field that its place depends on what is added there.
  for (let lamp = 1; lamp < 12; lamp += 1) comments.push(say(`Lamp ${lamp}`))
  const chat = await openChat(page, await workspace.agent.createSession({ title: 'Lights' }))
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  const reply = panel.getByRole('textbox', { name: 'Comment' })
  await reply.click()
  await page.keyboard.type('Looks')
  const { y } = (await reply.boundingBox())!
  comments.push(say('Take the sun'), say('Or the wind'))
  // As it is read again by itself after a while.
  await panel.getByRole('button', { name: 'Refresh' }).dispatchEvent('click')
  await expect(panel.getByText('Or the wind')).toBeAttached()
  // A precision of -1 allows a difference of less than 5 pixels. Polled, as the position is put
  // right after the new comments are drawn.
  await expect.poll(async () => (await reply.boundingBox())!.y).toBeCloseTo(y, -1)
  await page.keyboard.type(' good')
  await expect(reply).toHaveValue('Looks good')
  // The next comment is begun before the host has the first.
  await page.keyboard.press('ControlOrMeta+Enter')
  await page.keyboard.type('Merge it')
  // The first comment arrives complete, and the words begun after it stay in the field. Clearing
  // the field only when the host answers would wipe out "Merge it".
  await expect.poll(() => comments.at(-1)!.body).toBe('Looks good')
  await expect(reply).toHaveValue('Merge it')
  // Somebody settles what is being answered.
  await panel.getByRole('button', { name: 'Reply' }).click()
  await page.keyboard.type('For')
  // Changes the thread at the host while a reply to it is half written. The reply field has to
  // survive the thread being shown as settled.
  thread.isResolved = true
  await panel.getByRole('button', { name: 'Refresh' }).dispatchEvent('click')
  await expect(panel.getByRole('button', { name: 'Open again' })).toBeVisible()
  await page.keyboard.type(' the night')
  const answer = panel.getByRole('textbox', { name: 'Write a reply' })
  await expect(answer).toHaveValue('For the night')
  // The agent goes on with something else, and the panel follows once nobody writes there.
  const isKnown = page.waitForResponse(async (answer) => answer.url().includes('/git/status') && (await answer.text()).includes('"cranes"'))
  await git(workspace.project, 'switch', '-q', '--create=cranes')
  // Waits until the page knows of the new branch. Before that, an unchanged panel would prove
  // nothing.
  await isKnown
  await page.keyboard.type(' only')
  await expect(answer).toHaveValue('For the night only')
  // Takes the focus out of the reply. With that the panel may follow to "cranes", which has no
  // pull request.
  await chat.field.click()
  await expect(panel.getByRole('heading', { name: 'New pull request' })).toBeVisible()
})

test('what is being read stays in its place, also where the browser leaves that to the page', async ({ page, workspace, host }) => {
  // As in Safari.
  await page.addInitScript(() => {
    const supports = CSS.supports.bind(CSS) as (...question: string[]) => boolean
    CSS.supports = (...question: string[]) => question[0] !== 'overflow-anchor' && supports(...question)
  })
  const pull = host.data.addItem('harbor/quay', { kind: 'pull', title: 'Keep the lights on', head: 'lights' })
  for (let lamp = 1; lamp < 20; lamp += 1) pull.comments.push(host.data.comment('ben', `Lamp ${lamp}.`))
  await openChat(page, await workspace.agent.createSession({ title: 'Lights' }))
  // Switches off the browser's own correction as well. Otherwise it could hold the text in place
  // and hide that the page doesn't.
  await page.addStyleTag({ content: '* { overflow-anchor: none !important }' })
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  const read = panel.getByText('Lamp 12.')
  await read.evaluate((element) => element.scrollIntoView({ block: 'center' }))
  const { y } = (await read.boundingBox())!
  // Nine paragraphs above the place that is being read would push "Lamp 12." down if nothing made
  // up for them.
  pull.body = 'It is dark.\n\n'.repeat(9)
  await panel.getByRole('button', { name: 'Refresh' }).dispatchEvent('click')
  await expect(panel.getByText('It is dark.')).toHaveCount(9)
  // Measured once, after all nine paragraphs are there, and with less than 5 pixels of tolerance.
  // By then the place must already have been put right.
  expect((await read.boundingBox())!.y).toBeCloseTo(y, -1)
})

test('whoever signs in over the board leaves the settings with Escape, and not the board too', async ({ page, host, expectedErrors }) => {
  expectedErrors.push(/source-control/)
  // The host refuses the stored token from the first request on, so the board has to offer signing
  // in again. The new token typed below isn't on this list.
  host.refusedTokens.add('token-ada')
  await openWindow(page)
  await page.getByRole('button', { name: 'Issues and pull requests' }).click()
  const board = page.getByRole('region', { name: 'Issues and pull requests' })
  await board.getByRole('button', { name: 'Connect an account' }).click()
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await settings.getByRole('button', { name: /^Sign in again/ }).click()
  await expect(settings.getByRole('textbox', { name: 'Access token' })).toBeFocused()
  await page.keyboard.type('token-ada-new')
  await page.keyboard.press('Enter')
  // As in Firefox and Safari, where a field takes the focus with it when it goes.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  // The search of the board shows that the new token works. It is looked for as attached, since
  // the settings still lie over it.
  await expect(page.getByPlaceholder('Search, or paste a number or link')).toBeAttached()
  // Pressed a single time, with the focus in neither of the two. It must reach the settings on top
  // and stop there.
  await page.keyboard.press('Escape')
  await expect(settings).toBeHidden()
  await expect(board).toBeVisible()
})

test('who changes the account writes under the new name, however long its host takes', async ({ page, workspace, host }) => {
  const pull = host.data.addItem('harbor/quay', { kind: 'pull', title: 'Keep the lights on', head: 'lights' })
  // The second account becomes the active one. Passing undefined keeps the default host.
  await connectAccount(workspace, undefined, 'ben')
  await page.setViewportSize({ width: 1900, height: 900 })
  await openChat(page, await workspace.agent.createSession({ title: 'Lights' }))
  await togglePanel(page, 'Pull requests')
  const panel = panelOf(page)
  const reply = panel.getByRole('textbox', { name: 'Comment' })
  await reply.fill('Looks good')
  let answer = () => {}
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  // Holds back the answer about the branch's pull requests, which makes the host slow for as long
  // as the test wants.
  await page.route('**/api/source-control/branch-pulls', async (route) => {
    await isAnswered
    await route.continue()
  })
  await page.getByRole('button', { name: 'Signed in as ben' }).click()
  await page.getByRole('menuitemradio', { name: 'ada' }).click()
  await expect(page.getByRole('button', { name: 'Signed in as ada' })).toBeVisible()
  // Between the two accounts there is no field at all. Otherwise a comment could be written under
  // one name and sent under the other.
  await expect(reply).toBeHidden()
  answer()
  await expect(reply).toHaveAttribute('placeholder', 'Write a comment as ada')
  await panel.getByRole('button', { name: /^Comment/ }).click()
  // Looks for a paragraph, so the same words in the field don't count as the sent comment.
  await expect(panel.getByRole('paragraph').filter({ hasText: 'Looks good' })).toBeVisible()
  expect(pull.comments).toMatchObject([{ author: 'ada', body: 'Looks good' }])

  // Another device says nothing of such a change, and the next answer of the host shows it.
  const { address } = workspace
  const data = { provider: 'github', instance: 'github.com', accountId: '2' }
  // Goes to the server directly and past the page, which therefore still believes in the old
  // account.
  await page.request.post(`${address}/api/source-control/auth/activate`, { headers: { origin: address }, data })
  // An answer that was under way may show it already, and the field is drawn anew under the hand.
  await expect(async () => {
    await reply.fill('Merge it')
    await expect(reply).toHaveValue('Merge it', { timeout: 1_000 })
  }).toPass()
  await panel.getByRole('button', { name: /^Comment/ }).click()
  // The answer to the sent comment brings the change to light, and the field now names the other
  // account.
  await expect(reply).toHaveAttribute('placeholder', 'Write a comment as ben')
})

test('its host is asked often after a push, but not for as long as others have pushed more', async ({ page, workspace, host }) => {
  const { project, agent } = workspace
  // Makes it look as if the branch had just been pushed: origin/lights stands at the same commit,
  // and the next step lets the branch follow it.
  await git(project, 'update-ref', 'refs/remotes/origin/lights', 'lights')
  await git(project, 'branch', '-q', '--set-upstream-to=origin/lights')
  host.data.addItem('harbor/quay', { kind: 'pull', title: 'Keep the lights on', head: 'lights' })
  const isQuestion = (request: Request) => request.url().includes('/source-control/reference?')
  // Counts questions and finished answers apart. Their difference tells how many are still under
  // way.
  let [asked, answered] = [0, 0]
  page.on('request', (request) => void (asked += Number(isQuestion(request))))
  page.on('requestfinished', (request) => void (answered += Number(isQuestion(request))))
  // Has to come before the page opens, so that its timers run on this clock and minutes pass in
  // moments.
  await page.clock.install()
  await openChat(page, await agent.createSession({ title: 'Lights' }))
  await togglePanel(page, 'Pull requests')
  await expect(panelOf(page).getByRole('textbox', { name: 'Comment' })).toBeVisible()
  // Lets the time pass in steps of ten seconds and waits after each until no question is open. In
  // one leap, the timers would run on while a real answer is still missing, and the count would be
  // too low.
  const countIn = async (seconds: number) => {
    const before = asked
    for (let passed = 0; passed < seconds; passed += 10) {
      await page.clock.runFor(10_000)
      await expect.poll(() => asked - answered).toBe(0)
    }
    return asked - before
  }
  // In the first 40 seconds the host is asked three times or more. Another 40 pass uncounted, and
  // in the 50 after that one question at most is allowed, so the pace must have dropped by then.
  expect(await countIn(40)).toBeGreaterThanOrEqual(3)
  await countIn(40)
  expect(await countIn(50)).toBeLessThanOrEqual(1)
})
