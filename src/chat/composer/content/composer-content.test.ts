/*
 * Exercises how the composer keeps, hands out and takes back a message: its words, files, quotes,
 * hidden parts, goal and shell mode. A test opens a page with `openPage`, changes it through the
 * returned functions, and compares what `takeContent`, `readContent` or a reload then yields.
 * Pages opened with one test browser share its storage, yet are expected to hold texts of their
 * own, which is why the modules are imported inside `openPage` and not up here. Order matters
 * throughout: taking empties the composer, and a page from before a reload stays usable beside the
 * new one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { chatsProjectId } from '../../../contract/projects'
import { sessionContentPlace } from '../../../sessions/drafts/content-place'
import type { WorktreeRecord } from '../../../sessions/worktrees/worktree-records'
import { createTestBrowser } from '../../../shell/test-browser'

// Takes back stubs such as `BroadcastChannel` and `CSS`, which would otherwise reach into the next
// test.
afterEach(() => vi.unstubAllGlobals())

const identity = { runtimeKey: 'local', directory: '/yard', sessionId: 'a' }
/**
 * Words are looked up by `identity`, quotes and comments by `contextTarget`. Some tests below
 * change only the directory of the identity, so both places then share their quotes; where quotes
 * matter, both halves are changed or `sessionContentPlace` builds them.
 */
const place = { identity, contextTarget: { directory: '/yard', sessionKey: 'a' } }

/**
 * The browser stands for what windows share, the tab for what belongs to one of them. Passing
 * neither gives a fresh world, passing the browser alone gives a second window beside the first,
 * and passing both is a reload.
 */
async function openPage(browser = createTestBrowser(), tab = new Map<string, string>()) {
  browser.openWindow(tab)
  // Posted messages go nowhere, so the tests with two windows decide themselves when one hears of
  // the other, by calling `browser.tellStorage`.
  vi.stubGlobal(
    'BroadcastChannel',
    class extends EventTarget {
      postMessage() {}
    },
  )
  // The imports have to follow the opening of the window and the stub above, so that whatever the
  // modules do while loading already meets this window.
  const texts = await import('./composer-texts')
  const { usePromptHistoryStore, promptHistorySessionKey } = await import('../../../sessions/drafts/prompt-history-store')
  const { toHistorySubmission } = await import('../../../sessions/drafts/history-submission')
  // Appended in order of age, so the first step back shows "newer" and the second "older". This
  // runs on a reload too, which is why earlier prompts can be recalled there.
  const sent = ['older', 'newer'].map((text) => toHistorySubmission(text))
  usePromptHistoryStore.getState().appendSubmissions(promptHistorySessionKey('local', '/yard', 'a')!, sent)
  return {
    ...texts,
    ...(await import('./composer-content')),
    ...(await import('./ingest-queued')),
    ...(await import('./history-browser')),
    type: (text: string) => texts.changeComposerText(identity, { text }),
    shown: () => texts.getComposerText(identity),
    // Saves first, since a change is otherwise written down with a delay; the tests with two
    // windows wait about 300 ms for that. The result is a new page, and the old object goes on
    // working with its own state.
    reload() {
      texts.saveComposerTexts()
      return openPage(browser, tab)
    },
  }
}

test('what is being written survives looking at earlier prompts, sending one, and a reload meanwhile', async () => {
  const page = await openPage()
  page.type('half a thought')
  // Going forward from one's own words gives null, as does going back beyond "older", and neither
  // moves the position: after the null in fourth place, a step forward shows "newer" again. One
  // more step forward brings back the words that were set aside.
  const steps = [1, -1, -1, -1, 1, 1, -1] as const
  const shown = steps.map((step) => page.stepThroughHistory(place, step))
  expect(shown).toEqual([null, 'newer', 'older', null, 'newer', 'half a thought', 'newer'])
  // A recalled prompt that is unchanged isn't kept over a reload, since the history has it anyway.
  // Once changed it counts as written, so the next reload joins it behind the waiting words with a
  // blank line between them.
  expect((await page.reload()).shown().text).toBe('half a thought')
  page.type('newer, changed')
  expect((await page.reload()).shown().text).toBe('half a thought\n\nnewer, changed')
  // The page still shows the changed prompt, because the reloads went to other page objects.
  // Taking it hands out that prompt alone and puts the waiting words back in the composer.
  expect(page.takeContent(place).text).toBe('newer, changed')
  expect(page.shown().text).toBe('half a thought')
})

test('the files of an earlier prompt go with it, unless it is changed and sent again', async () => {
  const page = await openPage()
  // Awaited so that the recalls below find the files of a prompt at once. The next test also
  // covers a recall that comes before this has loaded.
  await (await import('../intake/attach-pasted')).citedFiles.load()
  const { useComposerInputStore } = await import('../../../sessions/drafts/composer-input-store')
  const { promptHistorySessionKey, usePromptHistoryStore } = await import('../../../sessions/drafts/prompt-history-store')
  const picture = { key: 'p', source: 'file-url' as const, reference: 'file:///p.png', filename: 'p.png', mimeType: 'image/png', size: 1 }
  const submission = { text: 'like this', attachments: [picture], submittedAt: Date.now() }
  usePromptHistoryStore.getState().appendSubmissions(promptHistorySessionKey('local', '/yard', 'a')!, [submission])
  const attached = () => page.readContent(place).attachments.map(({ filename }) => filename)
  // Read before anything is recalled, so its attachments are empty. A file that shows up after it
  // is given back must therefore come from the recalled prompt.
  const failed = { ...page.readContent(place), text: 'failed meanwhile' }

  page.stepThroughHistory(place, -1)
  expect(attached()).toEqual(['p.png'])
  // The recalled prompt is still unchanged here, so the returning message takes its place, and its
  // file leaves with it. Nothing is lost, as both remain in the history.
  page.giveBackContent(place, failed)
  expect([page.shown().text, attached()]).toEqual(['failed meanwhile', []])

  page.stepThroughHistory(place, -1)
  page.type('unlike this')
  // Now the prompt has been changed, so nothing may be dropped. The result has three parts: the
  // words set aside by the step back, the changed prompt, and the message that returns. The
  // picture stays, as it belongs to the prompt that was kept.
  page.giveBackContent(place, failed)
  expect([page.shown().text, attached()]).toEqual(['failed meanwhile\n\nunlike this\n\nfailed meanwhile', ['p.png']])

  // Words and attached files are held in separate stores, so both are emptied before the next
  // part.
  page.clearText(identity)
  useComposerInputStore.getState().setAttachedFiles(identity, [])
  page.stepThroughHistory(place, -1)
  // Whoever then chooses another project wants to send it there.
  const elsewhere = { ...place, identity: { ...identity, directory: '/shop' } }
  // Moving counts as wanting the recalled prompt: it arrives with its file, although it was never
  // changed.
  page.moveContent(place, elsewhere)
  expect(page.readContent(elsewhere)).toMatchObject({ text: 'like this', attachments: [{ filename: 'p.png' }] })

  page.stepThroughHistory(place, -1)
  const taken = page.takeContent(place)
  expect(attached()).toEqual([])
  page.giveBackContent(place, taken)
  page.type('like this one')
  // `attached` still asks the old page, while the text comes from the reloaded one. The file has
  // gone out, come back and outlasted the change of words.
  expect([(await page.reload()).shown().text, attached()]).toEqual(['like this one', ['p.png']])
})

test.each([
  ['', false],
  [', also right after a reload', true],
])(
  'the words of an earlier prompt mean the files that were chosen with them, and none of those in another project%s',
  async (_when, isEarly) => {
    const page = await openPage()
    const { citedFiles } = await import('../intake/attach-pasted')
    if (!isEarly) await citedFiles.load()
    const { toMentionedAttachment } = await import('../../sending/file-mentions')
    const { promptHistorySessionKey, usePromptHistoryStore } = await import('../../../sessions/drafts/prompt-history-store')
    const { toHistorySubmission } = await import('../../../sessions/drafts/history-submission')
    const text = 'Is @src/ like @my list and @/shop/Makefile?'
    // The first three are mentioned in the text, one by a name with a space and one by an absolute
    // path. The fourth has the same file name as the second but lies in another folder, so no
    // mention stands for it and it has to remain an attachment.
    const files = ['/yard/src', '/yard/my list', '/shop/Makefile', '/yard/other/my list'].map(toMentionedAttachment)
    const submission = toHistorySubmission(text, files)
    usePromptHistoryStore.getState().appendSubmissions(promptHistorySessionKey('local', '/yard', 'a')!, [submission])
    // The prompt was stored for the session in `/yard`, yet is expected to be found from `/shop`
    // as well. Loading is awaited between recalling and taking, because in the early case the
    // files are known only after that.
    const recallIn = async (directory: string) => {
      const here = sessionContentPlace({ ...identity, directory })
      page.stepThroughHistory(here, -1)
      await citedFiles.load()
      const { mentions, attachments } = page.takeContent(here)
      expect(page.readContent(here).mentions).toEqual([])
      return [mentions, attachments.map(({ dataUrl }) => dataUrl)]
    }
    // Mentions inside the folder are relative and the one outside is absolute, while the
    // unmentioned file comes as a URL with its space encoded as `%20`.
    expect(await recallIn('/yard')).toEqual([['src/', 'my list', '/shop/Makefile'], ['file:///yard/other/my%20list']])
    // Seen from `/shop`, "src/" and "my list" would name other files, so they are no longer
    // mentions, and the attachment from `/yard` is dropped. The absolute path means the same file
    // everywhere and stays.
    expect(await recallIn('/shop')).toEqual([['/shop/Makefile'], []])
    // The same file of another checkout is not meant, though its worktree lies within the project's folder.
    const { useProjectsStore } = await import('../../../sessions/projects/projects-store')
    const { useSessionUiStore } = await import('../../../sessions/session-ui-store')
    useProjectsStore.setState({ projects: [{ id: 'yard', path: '/yard' }] })
    const worktree = { path: '/yard/other', projectDirectory: '/yard' } as WorktreeRecord
    useSessionUiStore.setState({ availableWorktreesByProject: new Map([['/yard', [worktree]]]) })
    // With `/yard/other` known as a worktree, its "my list" no longer comes along, though the path
    // still begins with `/yard`. The three mentions are untouched.
    expect(await recallIn('/yard')).toEqual([['src/', 'my list', '/shop/Makefile'], []])
  },
)

test('the files, quotes and goal of a half-written message wait with its words while an earlier prompt goes out', async () => {
  const page = await openPage()
  const { useContextDraftsStore } = await import('../../../sessions/drafts/context-drafts-store')
  const quote = (code: string) => {
    const fields = { source: 'chat-quote', fileLabel: 'm', startLine: 0, endLine: 0, language: '', text: '' } as const
    useContextDraftsStore.getState().addDraft(place.contextTarget, { ...fields, code })
  }
  const quotesOf = ({ drafts }: ReturnType<typeof page.readContent>) => drafts.map(({ code }) => code)
  const { toRestoredAttachment } = await import('../../../sessions/drafts/composer-input-store')
  const files = ['a.png', 'b.png'].map((filename) => toRestoredAttachment({ url: 'data:,1', mimeType: 'image/png', filename }))
  const namesOf = ({ text, attachments }: ReturnType<typeof page.readContent>) => [text, ...attachments.map(({ filename }) => filename)]
  // Giving content back to an empty composer is a short way to set words and files together as the
  // user's own.
  page.giveBackContent(place, { ...page.readContent(place), text: 'Like [a.png]', attachments: files.slice(0, 1) })
  page.stepThroughHistory(place, -1)
  expect(namesOf(page.readContent(place))).toEqual(['newer'])
  page.stepThroughHistory(place, 1)
  expect(namesOf(page.readContent(place))).toEqual(['Like [a.png]', 'a.png'])
  page.stepThroughHistory(place, -1)
  // A message returning to session "b" must not disturb what waits in session "a" behind its
  // recalled prompt, as the two takes that follow show.
  page.giveBackContent(sessionContentPlace({ ...identity, sessionId: 'b' }), { ...page.readContent(place), text: 'Elsewhere' })
  expect(namesOf(page.takeContent(place))).toEqual(['newer'])
  expect(namesOf(page.takeContent(place))).toEqual(['Like [a.png]', 'a.png'])

  const goal = { tokenBudget: 5_000 }
  page.changeComposerText(identity, { text: 'About this', goal })
  quote('this')
  page.stepThroughHistory(place, -1)
  quote('for the earlier one')
  // The order of the two calls is the point: the first takes the recalled prompt, which brings the
  // user's own message back for the second. The quote made before the step back waits with the
  // goal, and the one made after it goes with the earlier prompt.
  const [earlier, own] = [page.takeContent(place), page.takeContent(place)]
  expect([quotesOf(earlier), earlier.goal, quotesOf(own), own.goal]).toEqual([['for the earlier one'], undefined, ['this'], goal])

  // One that is attached before any word is for the earlier prompt.
  page.giveBackContent(place, { ...page.readContent(place), attachments: files.slice(1) })
  // There are no words to set aside here, only a file, so the file stays in the composer and goes
  // out with "newer".
  page.stepThroughHistory(place, -1)
  expect(namesOf(page.takeContent(place))).toEqual(['newer', 'b.png'])
})

const hiddenOf = (content: { syntheticParts: readonly { text: string }[] }) => content.syntheticParts.map(({ text }) => text)

// The edits are typed one after another, and the last column is what may still go along hidden.
// Changing a word or adding some keeps it. Emptying the text, replacing it with a single "R", or
// removing the handed-over sentence from beside other words drops it, even when something is typed
// afterwards.
test.each([
  ['is sent as it is', ['Resolve the conflicts in a.ts'], ['diff']],
  ['is changed and added to', ['Please resolve the conflicts in a.ts', 'Please resolve the conflicts in a.ts, then test'], ['diff']],
  ['is deleted', ['', 'Bake bread'], []],
  ['is written over at once', ['R', 'Review my code'], []],
  ['goes, and what was written beside it stays', ['Resolve the conflicts in a.ts\n\nBake bread', 'Bake bread'], []],
])('what is hidden behind a text goes with it when that %s', async (_what, edits, hidden) => {
  const page = await openPage()
  const { useComposerInputStore } = await import('../../../sessions/drafts/composer-input-store')
  useComposerInputStore.getState().handOver(identity, { text: 'Resolve the conflicts in a.ts', hidden: ['diff'] })
  expect(page.shown().text).toBe('Resolve the conflicts in a.ts')
  for (const text of edits) page.type(text)
  // Asked before the take, which empties the composer. Another session of the same folder must see
  // nothing of the hidden part.
  expect(hiddenOf(page.readContent(sessionContentPlace({ ...identity, sessionId: 'b' })))).toEqual([])
  expect(hiddenOf(page.takeContent(place))).toEqual(hidden)
})

test('what is hidden behind a text comes back with it, moves along, and goes out with no earlier prompt', async () => {
  const page = await openPage()
  const { useComposerInputStore } = await import('../../../sessions/drafts/composer-input-store')
  page.type('Bake bread')
  useComposerInputStore.getState().handOver(identity, { text: 'Resolve the conflicts', hidden: ['diff'] })
  page.stepThroughHistory(place, -1)
  expect(page.takeContent(place)).toMatchObject({ text: 'newer', syntheticParts: [] })
  // The inner call runs first, so the composer is emptied and then filled with the same content.
  // The hidden part has to survive this round trip as well as the move after it.
  page.giveBackContent(place, page.takeContent(place))
  const elsewhere = sessionContentPlace({ ...identity, directory: '/worktree' })
  page.moveContent(place, elsewhere)
  expect(page.readContent(elsewhere)).toMatchObject({ text: 'Bake bread\n\nResolve the conflicts', syntheticParts: [{ text: 'diff' }] })
  expect(page.readContent(place)).toMatchObject({ text: '', syntheticParts: [] })
})

test('a message that comes back joins what was typed since, and never as a part of a shell command', async () => {
  const page = await openPage()
  page.changeComposerText(identity, { text: 'see @a.ts', mentions: new Set(['a.ts']) })
  const taken = page.takeContent(place)
  page.changeComposerText(identity, { text: 'ls', inputMode: 'shell' })
  expect((await page.reload()).shown()).toMatchObject({ text: 'ls', inputMode: 'shell' })
  // The command "ls" is still in the composer. Joined in shell mode, the returning prompt would
  // become part of that command, so the joined text turns normal, and its mention remains one.
  page.giveBackContent(place, taken)
  expect((await page.reload()).shown()).toMatchObject({ text: 'ls\n\nsee @a.ts', inputMode: 'normal', mentions: new Set(['a.ts']) })
})

test('what stands in open comment fields goes along with a message as far as it is in sight, but not with a shell command', async () => {
  const page = await openPage()
  // Ids of comments whose fields are to count as out of sight. `isSeen` searches the selector for
  // them, which works because the stubbed `CSS.escape` leaves ids as they are.
  const hidden = new Set<string>()
  vi.stubGlobal('CSS', { escape: String })
  const isSeen = (selector: string) => ![...hidden].some((id) => selector.includes(id))
  // A panel behind the one in front has the same comments.
  const field = { parentElement: null, getBoundingClientRect: () => ({ top: 0, bottom: 9 }) }
  // Answers every selector with two fields, the first of them invisible. A search that stopped at
  // the first match would take all comments for hidden.
  const findFields = (selector: string) => [false, isSeen(selector)].map((isVisible) => ({ ...field, checkVisibility: () => isVisible }))
  Object.assign(document, { querySelectorAll: findFields })
  const { contextTarget: target } = place
  const { openNewComment, openSavedComment, writeOpenComment } = await import('../../../sessions/drafts/open-comments-store')
  const { useContextDraftsStore } = await import('../../../sessions/drafts/context-drafts-store')
  const comment = { source: 'diff' as const, fileLabel: 'a.ts', language: '', startLine: 1, endLine: 1, code: 'a' }
  useContextDraftsStore.getState().addDraft(target, { ...comment, text: 'old wording' })
  const [saved] = useContextDraftsStore.getState().getDrafts(target)
  openSavedComment(target, saved!)
  writeOpenComment(saved!.id, 'new wording')
  openNewComment(target, { ...comment, startLine: 2, endLine: 2 }, 'half-written')
  page.changeComposerText(identity, { text: 'ls', inputMode: 'shell' })
  expect(page.takeContent(place).drafts).toEqual([])
  page.type('look')
  hidden.add(saved!.id)
  // The field with the new wording is out of sight, so the saved comment goes out as it was
  // stored. The rewording isn't lost: once its field is visible again, it goes with the next
  // message.
  expect(page.takeContent(place).drafts.map(({ text }) => text)).toEqual(['old wording', 'half-written'])
  hidden.clear()
  expect(page.takeContent(place).drafts.map(({ text }) => text)).toEqual(['new wording'])
  expect(page.takeContent(place).drafts).toEqual([])
})

test('what is written after a shell command is for the agent, and a command that failed comes back as one', async () => {
  const page = await openPage()
  page.changeComposerText(identity, { text: 'npm test', inputMode: 'shell' })
  const command = page.takeContent(place)
  expect(page.shown()).toMatchObject({ text: '', inputMode: 'normal' })
  // The composer is empty this time, so the command is joined to nothing and may return in shell
  // mode, unlike a prompt that meets a command being typed.
  page.giveBackContent(place, command)
  expect(page.shown()).toMatchObject({ text: 'npm test', inputMode: 'shell' })
})

test('a starter takes what is written along, once also after a failure, but no shell command', async () => {
  const page = await openPage()
  const starter = { presetText: '/debug', takesWords: true }
  page.type('the total is wrong')
  const taken = page.takeContent(place, starter)
  expect([taken.text, page.shown().text]).toEqual(['/debug the total is wrong', ''])
  // What comes back must remember that it already contains the starter. Otherwise the second take
  // would put "/debug" in front of "/debug the total is wrong".
  page.giveBackContent(place, taken)
  expect(page.takeContent(place, starter).text).toBe(taken.text)
  page.changeComposerText(identity, { text: 'npm test', inputMode: 'shell' })
  // A command can't serve as words for the agent, so the starter goes out alone and "npm test"
  // stays in the composer, still in shell mode.
  expect([page.takeContent(place, starter), page.shown()]).toMatchObject([
    { text: '/debug', inputMode: 'normal' },
    { text: 'npm test', inputMode: 'shell' },
  ])
  page.clearText(identity)
})

test('the wish for a goal outlasts commands, and goes once with the next message, also with a preset one', async () => {
  const page = await openPage()
  const goal = { tokenBudget: 5_000 }
  page.changeComposerText(identity, { text: '/compact', goal })
  page.clearText(identity)
  page.changeComposerText(identity, { text: 'ls', inputMode: 'shell' })
  // Neither clearing the text nor taking a shell command uses up the goal, as the agent has
  // received no message so far.
  expect([page.takeContent(place).goal, page.shown().goal]).toEqual([undefined, goal])
  page.type('half a thought')
  // The preset text goes out in place of "half a thought", which stays, but the goal leaves with
  // the preset. The last take therefore yields those words without a goal.
  expect([page.takeContent(place, { presetText: 'Explain this project' }).goal, page.shown().goal]).toEqual([goal, undefined])
  expect(page.takeContent(place).goal).toBeUndefined()
})

test('a queued message that is edited takes its goal along, which is what the message says then', async () => {
  const page = await openPage()
  const message = {
    id: 'q',
    content: 'Bake bread',
    text: 'Bake bread',
    createdAt: 1,
    context: [{ kind: 'instruction' as const, text: 'Goal mode is active' }],
  }
  const edit = (objective: string) => {
    // The message has only the fields that this test needs, hence the cast. Its goal instruction
    // in `context` must not return as a hidden part, since the goal itself is carried over.
    page.ingestQueuedMessage(place, { ...message, goal: { objective, tokenBudget: 5_000 } } as never, [])
    return page.takeContent(place)
  }
  expect(edit('Bake bread')).toMatchObject({ text: 'Bake bread', goal: { tokenBudget: 5_000 }, syntheticParts: [] })
  // Checked on its own because `toMatchObject` would let an extra objective pass. An objective
  // equal to the message is left out, so that later edits of the text decide; one that differs,
  // like "All of the plan", is kept.
  expect([edit('Bake bread').goal?.objective, edit('All of the plan').goal?.objective]).toEqual([undefined, 'All of the plan'])
})

test('the wish for a goal is there after a reload, with its words or before them, and goes with the draft to another project', async () => {
  const goal = { tokenBudget: 5_000 }
  let page = await openPage()
  page.changeComposerText(identity, { goal })
  page = await page.reload()
  expect(page.shown().goal).toEqual(goal)
  const elsewhere = { ...place, identity: { ...identity, directory: '/shop' } }
  page.moveContent(place, elsewhere)
  expect([page.shown().goal, page.getComposerText(elsewhere.identity).goal]).toEqual([undefined, goal])
  // Gives only a text, and the goal that arrived with the move has to remain beside it.
  page.changeComposerText(elsewhere.identity, { text: 'Bake bread' })
  page = await page.reload()
  expect([page.shown().goal, page.takeContent(elsewhere)]).toMatchObject([undefined, { text: 'Bake bread', goal }])
  page = await page.reload()
  expect(page.getComposerText(elsewhere.identity).goal).toBeUndefined()
})

test('a prompt that begins like a shell command is still a prompt on the next page', async () => {
  const page = await openPage()
  // The text begins with "!" but is Markdown. After a reload the mode has to be the one it was
  // written in, not one guessed from the first character; otherwise the rest would be run as a
  // command.
  page.type('![logo](a.png); rm -r build')
  expect((await page.reload()).shown()).toMatchObject({ text: '![logo](a.png); rm -r build', inputMode: 'normal' })
})

test('what was written for a session follows it into another folder', async () => {
  const before = await openPage()
  before.type('half a thought')
  const page = await before.reload()
  // Imported after the reload, so that it works with the state of the page that is looked at.
  const { gatherFromFormerFolders } = await import('./former-folders')
  const moved = sessionContentPlace({ ...identity, directory: '/worktree' })
  // Session "b" asks first and must not carry off the words that were written for "a".
  await gatherFromFormerFolders(sessionContentPlace({ ...identity, directory: '/worktree', sessionId: 'b' }))
  await gatherFromFormerFolders(moved)
  expect([page.shown().text, page.getComposerText(moved.identity).text]).toEqual(['', 'half a thought'])

  // A quote alone, too.
  const { getDrafts, addDraft } = (await import('../../../sessions/drafts/context-drafts-store')).useContextDraftsStore.getState()
  const [left, found] = ['/yard', '/worktree'].map((directory) => sessionContentPlace({ ...identity, directory, sessionId: 'c' }))
  addDraft(left!.contextTarget, { source: 'chat-quote', fileLabel: '', startLine: 1, endLine: 1, code: 'so', language: '', text: '' })
  await gatherFromFormerFolders(found!)
  expect([left!, found!].map(({ contextTarget }) => getDrafts(contextTarget).length)).toEqual([0, 1])
})

test('comments stay with their files when the draft goes to another project and back', async () => {
  const page = await openPage()
  const { useContextDraftsStore: store } = await import('../../../sessions/drafts/context-drafts-store')
  const { openCommentsKey, openNewComment, useOpenCommentsStore } = await import('../../../sessions/drafts/open-comments-store')
  const draftIn = (directory: string) => {
    return { identity: { ...identity, directory, sessionId: null }, contextTarget: { directory, sessionKey: 'draft' } }
  }
  const [shop, pier] = [draftIn('/shop'), draftIn('/pier')]
  const comment = { fileLabel: 'src/list.ts', startLine: 1, endLine: 1, code: 'x', language: 'ts' }
  for (const source of ['diff', 'file-quote', 'terminal'] as const)
    store.getState().addDraft(shop.contextTarget, { ...comment, source, text: '?' })
  openNewComment(shop.contextTarget, { ...comment, source: 'file' })
  // Lists saved comments before open ones, which fixes the order that the expectations below rely
  // on.
  const labelsIn = ({ contextTarget }: typeof shop) => {
    const open = useOpenCommentsStore.getState().comments[openCommentsKey(contextTarget)] ?? []
    return [...store.getState().getDrafts(contextTarget), ...open].map(({ fileLabel }) => fileLabel)
  }
  page.moveContent(shop, pier)
  // A relative label would mean a file of `/pier` after the move, so it becomes absolute. The
  // terminal label, third in the list, names no file of the project and stays. Moving back to
  // `/shop` makes the labels relative again.
  expect(labelsIn(pier)).toEqual(['/shop/src/list.ts', '/shop/src/list.ts', 'src/list.ts', '/shop/src/list.ts'])
  page.moveContent(pier, shop)
  expect(labelsIn(shop)).toEqual(Array(4).fill('src/list.ts'))
})

test('chosen files stay the same when the draft goes to another project, and are those of the new checkout in a worktree', async () => {
  const page = await openPage()
  await (await import('../intake/attach-pasted')).citedFiles.load()
  const { useProjectsStore } = await import('../../../sessions/projects/projects-store')
  const { useSessionUiStore } = await import('../../../sessions/session-ui-store')
  useProjectsStore.setState({ projects: ['/shop', '/pier'].map((path) => ({ id: path, path })), activeProjectId: '/pier' })
  const worktree = { path: '/trees/retry', projectDirectory: '/shop' } as WorktreeRecord
  useSessionUiStore.setState({ availableWorktreesByProject: new Map([['/shop', [worktree]]]) })
  const draftIn = (directory: string) => {
    return { identity: { ...identity, directory, sessionId: null }, contextTarget: { directory, sessionKey: 'draft' } }
  }
  const parts = [{ text: 'The whole issue', synthetic: true as const }]
  const text = 'Is @src/ like @my list.ts, see issue 7, or @someone and @my list.ts?'
  // Marks "issue 7" by its position in the text. The hidden parts hang on these offsets, so
  // whatever rewrites the text has to shift them too.
  const hidden = [{ parts, start: text.indexOf('issue'), end: text.indexOf(', or') }]
  page.changeComposerText(draftIn('/shop').identity, { text, hidden, mentions: new Set(['src/', 'my list.ts']) })

  const inPier = 'Is @/shop/src/ like @/shop/my list.ts, see issue 7, or @someone and @/shop/my list.ts?'
  const way = [
    ['/shop', '/trees/retry', text],
    ['/trees/retry', '/shop', text],
    ['/shop', '/pier', inPier],
    ['/pier', '/shop', text],
  ] as const
  for (const [from, to, expected] of way) {
    page.moveContent(draftIn(from), draftIn(to))
    const held = page.getComposerText(draftIn(to).identity)
    expect(held.text).toBe(expected)
    expect(held.hidden.map(({ start, end }) => held.text.slice(start, end))).toEqual(['issue 7'])
  }
  // Without a project, too.
  const chat = draftIn(chatsProjectId)
  page.moveContent(draftIn('/shop'), chat)
  expect(page.getComposerText(chat.identity).text).toBe(inPier)
  page.moveContent(chat, draftIn('/shop'))
  expect(page.getComposerText(draftIn('/shop').identity).text).toBe(text)
})

test('a message that fails after the window has left its server waits there, with its quotes', async () => {
  const page = await openPage()
  const { contextDraftsKey, useContextDraftsStore } = await import('../../../sessions/drafts/context-drafts-store')
  const left = { ...place, identity: { ...identity, runtimeKey: 'the other server' } }
  const quote = { id: 'q', source: 'chat-quote', fileLabel: '', startLine: 0, endLine: 0, code: 'so', language: '', text: '' } as const
  page.giveBackContent(left, { ...page.noContent, text: 'for the other one', drafts: [quote] })
  expect([page.shown().text, page.getComposerText(left.identity).text]).toEqual(['', 'for the other one'])
  // Compares the whole record, so it also shows that the quote wasn't filed under the server the
  // window is connected to now.
  expect(useContextDraftsStore.getState().drafts).toEqual({ [contextDraftsKey('the other server', '/yard', 'a')]: [quote] })
})

test('two windows that write at the same moment keep a text each, over a reload too', async () => {
  vi.useFakeTimers()
  const browser = createTestBrowser()
  const [one, other] = [await openPage(browser), await openPage(browser)]
  const texts = () => [one.shown().text, other.shown().text]
  // The lengths cut "the", "the firs" and "the first text", as if typed in three goes. Both
  // windows write before either hears of the other, and in no round may one text replace the
  // other.
  for (const length of [3, 8, 14]) {
    one.type('the first text'.slice(0, length))
    other.type('something else'.slice(0, length))
    await vi.advanceTimersByTimeAsync(300)
    browser.tellStorage()
    expect(texts()).toEqual(['the first text'.slice(0, length), 'something else'.slice(0, length)])
  }
  // The reloaded window finds its own text through its tab, while a new window, which has none,
  // begins with the first text.
  expect([(await other.reload()).shown().text, (await openPage(browser)).shown().text]).toEqual(['something else', 'the first text'])

  // Whoever only looks on sees what the other writes.
  await vi.advanceTimersByTimeAsync(2_000)
  const third = await openPage(browser)
  third.type('the first text, longer')
  await vi.advanceTimersByTimeAsync(300)
  browser.tellStorage()
  expect(texts()).toEqual(['the first text, longer', 'something else'])
  vi.useRealTimers()
})

test('whoever writes on in the window beside it at once finds the same message in both, and sends it once', async () => {
  vi.useFakeTimers()
  const browser = createTestBrowser()
  const [one, other] = [await openPage(browser), await openPage(browser)]
  // Here each text continues the one that the other window has just shown, so both follow it
  // instead of parting. The empty text at the end stands for sending, and it has to empty both
  // windows, or the message could go out twice.
  for (const [page, text] of [
    [one, 'Bake bread'],
    [other, 'Bake bread and rolls'],
    [one, 'Bake bread and rolls today'],
    [other, ''],
  ] as const) {
    // As long as the way to the other window takes at least.
    await vi.advanceTimersByTimeAsync(200)
    page.type(text)
    await vi.advanceTimersByTimeAsync(260)
    browser.tellStorage()
    expect([one.shown().text, other.shown().text]).toEqual([text, text])
  }
  vi.useRealTimers()
})

test('a text outlasts another window that writes down its own drafts before it has heard of it', async () => {
  vi.useFakeTimers()
  const browser = createTestBrowser()
  const key = 'morvalen.chatDrafts.v2'
  // Writes the whole record as another window would, replacing whatever this page had saved, and
  // then reports the old and new values. The old one has to be read before it is overwritten.
  const store = (drafts: Record<string, string>) => {
    const entries = Object.entries(drafts).map(([id, text]) => [
      JSON.stringify(['local', '/yard', id]),
      { text, confirmedMentions: [], touchedAt: 1 },
    ])
    const [oldValue, newValue] = [browser.values.get(key) ?? null, JSON.stringify({ version: 2, drafts: Object.fromEntries(entries) })]
    browser.values.set(key, newValue)
    browser.tellStorage({ key, oldValue, newValue })
  }
  store({ b: 'being sent' })
  const page = await openPage(browser)
  page.type('half a thought')
  await vi.advanceTimersByTimeAsync(300)
  // Removes "a" and "b" in one write, which looks like a window that knew nothing of "a". The page
  // keeps its text and saves it again, so a new window finds it 300 ms later.
  store({})
  expect(page.shown().text).toBe('half a thought')
  await vi.advanceTimersByTimeAsync(300)
  expect((await openPage(browser)).shown().text).toBe('half a thought')
  // When it alone goes, it was sent from there.
  store({})
  expect(page.shown().text).toBe('')
  vi.useRealTimers()
})

test('two new sessions that are begun in two windows stay two', async () => {
  vi.useFakeTimers()
  const browser = createTestBrowser()
  const pages = [await openPage(browser), await openPage(browser)] as const
  const next = { ...identity, sessionId: null }
  const texts = () => pages.map((page) => page.getComposerText(next).text)
  expect(texts()).toEqual(['', ''])
  const [first, second] = pages
  first.changeComposerText(next, { text: 'one task' })
  // One is sent, and the next one begun.
  for (const text of ['', 'another', '', 'a third']) {
    // Both windows use the same identity without a session. Emptying the second and beginning anew
    // in it must neither clear the first nor put "one task" into the second.
    second.changeComposerText(next, { text })
    await vi.advanceTimersByTimeAsync(3_000)
    browser.tellStorage()
    expect(texts()).toEqual(['one task', text])
  }
  vi.useRealTimers()
})

test('what is written or comes back for a deleted session is in the next one of its folder', async () => {
  const page = await openPage()
  const { getRuntimeKey, setRuntimeEndpoint } = await import('../../../runtime/endpoint')
  setRuntimeEndpoint({ apiBaseUrl: 'http://one.test' })
  const { forgetDeletedSession } = await import('../../../sync/forget-session')
  const { pendingSideId } = await import('../../../sessions/btw-panel-store')
  const { getState: getDrafts } = (await import('../../../sessions/drafts/context-drafts-store')).useContextDraftsStore
  const comment = { source: 'file', fileLabel: 'a.ts', startLine: 1, endLine: 1, code: '', language: '', text: 'why?' } as const
  // Read after the endpoint is set, as the deletion is expected to reach words kept under the
  // current runtime.
  const gone = { runtimeKey: getRuntimeKey(), directory: '/yard', sessionId: 'gone' }
  page.changeComposerText(gone, { text: 'half a thought' })
  page.changeComposerText({ ...gone, sessionId: pendingSideId('gone') }, { text: 'and a side question' })
  getDrafts().addDraft({ directory: '/yard', sessionKey: 'gone' }, comment)
  forgetDeletedSession(gone)
  expect(getDrafts().getDrafts({ directory: '/yard', sessionKey: 'draft' })).toMatchObject([comment])
  // The session is already gone when this message fails. It has to end up in the draft of the
  // folder, behind the session's words and those of its side question.
  page.giveBackContent(sessionContentPlace(gone), { ...page.noContent, text: 'refused' })
  expect(page.getComposerText({ ...gone, sessionId: null }).text).toBe('half a thought\n\nand a side question\n\nrefused')
})

test('“New session” goes back to what was left half written in the same project, unless something waits where it would go', async () => {
  const page = await openPage()
  const { setRuntimeEndpoint } = await import('../../../runtime/endpoint')
  setRuntimeEndpoint({ apiBaseUrl: 'http://local.invalid', runtimeKey: 'local' })
  const drafts = await import('../../../sessions/drafts/session-draft')
  const { setCurrentSession } = await import('../../../sessions/current-session')
  const { useProjectsStore } = await import('../../../sessions/projects/projects-store')
  const { useSessionUiStore } = await import('../../../sessions/session-ui-store')
  const { useSessionSpaces } = await import('../../../sessions/spaces/session-spaces')
  const projects = ['/shop', '/pier'].map((path) => ({ id: path, path }))
  useProjectsStore.setState({ projects, activeProjectId: '/shop' })
  const worktree = { path: '/trees/retry', projectDirectory: '/shop' } as WorktreeRecord
  useSessionUiStore.setState({ availableWorktreesByProject: new Map([['/shop', [worktree]]]) })
  const write = (directory: string, text: string) => page.changeComposerText({ runtimeKey: 'local', directory, sessionId: null }, { text })
  // Looks at a session in the given folder, asks for a new one, and tells where its draft opened.
  // Each call leaves that draft open, so the order of the calls matters to the later expectations.
  const placeAfter = (directory: string) => {
    setCurrentSession('looked-at', directory)
    drafts.openNewSessionDraft(drafts.unlessHalfWritten(drafts.wishOfNewSession()))
    return useSessionUiStore.getState().newSessionDraft.directoryOverride
  }

  drafts.openNewSessionDraft({ directoryOverride: '/shop' })
  // Nothing has been written in `/shop` yet, so the new draft opens beside the session that was
  // looked at. With "Half a thought" there, the same step leads back to `/shop`, while a session
  // in `/pier`, another project, does not.
  expect(placeAfter('/trees/retry')).toBe('/trees/retry')
  drafts.openNewSessionDraft({ directoryOverride: '/shop' })
  write('/shop', 'Half a thought')
  expect(['/pier', '/trees/retry'].map(placeAfter)).toEqual(['/pier', '/shop'])
  // So does what opens by itself once the session that was looked at is archived.
  setCurrentSession('looked-at', '/trees/retry')
  setCurrentSession(null)
  drafts.openDraftWhereNothingIs()
  expect(useSessionUiStore.getState().newSessionDraft.directoryOverride).toBe('/shop')
  // Whoever works in an isolated space stays in it.
  useSessionSpaces.setState({ spaces: [{ id: 's-1', name: 'Quay', projectDirectory: '/shop', directory: '/spaces/s-1', isRunning: true }] })
  expect(placeAfter('/spaces/s-1')).toBe('/spaces/s-1')
  write('/trees/retry', 'Another one')
  expect(placeAfter('/trees/retry')).toBe('/trees/retry')
  // Whoever has chosen another place since has not forgotten the first one.
  write('/trees/retry', '')
  // "Half a thought" still waits in `/shop`, but the draft opened last was the one in the
  // worktree. Emptying that one doesn't lead back to the older words.
  expect(placeAfter('/trees/retry')).toBe('/trees/retry')
  // Its worktree lay in the project, and was removed.
  drafts.openNewSessionDraft({ directoryOverride: '/shop/trees/gone' })
  // This folder is in no list of worktrees. Words left there must not draw the new draft into a
  // folder that no longer exists.
  write('/shop/trees/gone', 'For a branch')
  expect(placeAfter('/trees/retry')).toBe('/trees/retry')
})
