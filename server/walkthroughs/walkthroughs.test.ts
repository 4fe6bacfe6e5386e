/*
 * Runs Walkthroughs against a real git repository in a temporary folder, with only the model's
 * side and the settings replaced. Before each test the repository is made anew with one commit,
 * and the shared variables are reset. A test steers the fake link through `answer` and
 * `unknownProviders` and reads from `prompts` and `askedModels` what reached a model. `open` can
 * be called twice in one test to act as a restart, since both objects use the same file.
 */
import type { ModelInfo } from '@opencode/client'
import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WalkthroughSource } from '../../src/contract/walkthroughs'
import { writeTour } from '../agent/generate/write-tour'
import { type Checkout, requireCheckout } from '../git/checkout'
import type { OpenCodeLink } from '../opencode/link/open-code-link'
import { JsonFile } from '../storage/json-file'
import { readReply } from './question'
import { type StoredWalkthroughs, Walkthroughs } from './walkthroughs'

let root: string
let checkout: Checkout
/** What the model answers, and what it was asked. */
let answer: (prompt: string) => string | Promise<string>
let prompts: string[]
let askedModels: string[]
/** Providers that only the project's configuration names. */
let unknownProviders: string[]

const usual = { force: false, joins: false }
const all: WalkthroughSource = { kind: 'working-tree', scope: 'all' }

/**
 * Identity and signing are given with every call, so that commits don't depend on the
 * configuration of the machine.
 */
const git = async (...args: string[]) => {
  const author = ['-c', 'user.name=Tester', '-c', 'user.email=tester@example.com', '-c', 'commit.gpgsign=false']
  return (await promisify(execFile)('git', [...author, ...args], { cwd: root })).stdout.trim()
}

async function write(files: Record<string, string>): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true })
    await writeFile(join(root, path), content)
  }
}

/**
 * The limits matter to the test of a full context: 50,000 less 4,000 for the answer leaves 46,000,
 * and three characters for each of them make the 138,000 expected there.
 */
const model = {
  id: 'small',
  providerID: 'maker',
  enabled: true,
  status: 'active',
  cost: [],
  capabilities: { output: ['text'] },
  limit: { context: 50_000, output: 4_000 },
} as unknown as ModelInfo

/**
 * Stands in for the OpenCode server: three paths list providers, integrations and models, and
 * whatever else is asked counts as a question to a model.
 */
const openCode = {
  async request(path: string, init?: RequestInit) {
    if (path === '/api/provider') return Response.json({ data: [{ id: 'maker', activation: 'enabled' }] })
    if (path === '/api/integration') return Response.json({ data: [] })
    if (path === '/api/model')
      return Response.json({ data: [model, { ...model, id: 'dear' }, { ...model, providerID: 'other', id: 'last' }] })
    const { prompt, model: asked } = JSON.parse(String(init?.body)) as { prompt: string; model: { providerID: string; id: string } }
    // Refused before anything is noted, so `prompts` and `askedModels` hold only the questions
    // that a model got.
    if (unknownProviders.includes(asked.providerID))
      return Response.json({ _tag: 'ProviderNotFoundError', message: 'Unknown' }, { status: 404 })
    // Noted before `answer` is called: an answer that looks at `prompts.length` sees 1 during the
    // first question.
    prompts.push(prompt)
    askedModels.push(asked.id)
    // An `answer` may never settle. The race lets the abort signal end the request even then, as
    // `fetch` would.
    const text = await Promise.race([
      Promise.resolve(answer(prompt)),
      new Promise<never>((_resolve, reject) => init?.signal?.addEventListener('abort', () => reject(new Error('aborted')))),
    ])
    return Response.json({ data: { text } })
  },
} as unknown as OpenCodeLink

async function open(): Promise<Walkthroughs> {
  // The file lies inside `.git`, where git doesn't list it as a new file; elsewhere it would show
  // up among the hunks.
  const file = await JsonFile.open<StoredWalkthroughs>(join(root, '.git', 'walkthroughs.json'), {}, (raw) => raw as StoredWalkthroughs)
  const settings = { read: () => ({}), change: async () => {}, onChange: () => () => {} }
  return new Walkthroughs({ openCode, settings, log: { info() {}, warn() {} } }, file, async () => [])
}

beforeEach(async () => {
  // On macOS the temporary folder is reached through a link. `realpath` gives the path that git
  // itself reports.
  root = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-tour-')))
  prompts = []
  askedModels = []
  unknownProviders = []
  answer = (prompt) => writeTour(prompt)!
  await git('init', '--initial-branch=main')
  await write({ 'a.txt': 'one\ntwo\n', 'old name.txt': 'the same\nall\nthe\ntime\n', 'src/lock.json': '1\n' })
  await git('add', '.')
  await git('commit', '--message=Begin')
  checkout = await requireCheckout(root)
})

afterEach(() => rm(root, { recursive: true, ...usual, force: true }))

test('every kind of change is cut into hunks that keep their ids when lines move', async () => {
  const tours = await open()
  // One file of each kind: a changed line, new text without a final newline, which still counts as
  // two lines, and a zero byte, which makes a file binary.
  await write({ 'a.txt': 'one\n2\n', 'new/b.txt': 'x\ny', 'bytes.bin': '\0' })
  await rename(join(root, 'old name.txt'), join(root, 'new name.txt'))
  // Both names are staged, as git finds a rename only among files it tracks. For this reason the
  // scope "staged" shows it and "working" doesn't.
  await git('add', 'old name.txt', 'new name.txt')
  const describe = async (source: WalkthroughSource) => {
    const { hunks } = await tours.read(checkout, source)
    return hunks.map(({ path, from, added, deleted }) => `${from ? `${from} > ` : ''}${path} +${added} -${deleted}`)
  }
  // Tracked changes come first and new files after them, hence the order here. Later lists are
  // sorted, since after the commit all of them are tracked.
  expect(await describe(all)).toEqual(['a.txt +1 -1', 'old name.txt > new name.txt +0 -0', 'bytes.bin +0 -0', 'new/b.txt +2 -0'])
  expect(await describe({ ...all, scope: 'staged' })).toEqual(['old name.txt > new name.txt +0 -0'])
  expect(await describe({ ...all, scope: 'working' })).toEqual(['a.txt +1 -1', 'bytes.bin +0 -0', 'new/b.txt +2 -0'])
  const [bytes] = (await tours.read(checkout, all)).hunks.filter(({ path }) => path === 'bytes.bin')
  expect(bytes!.patch, 'else it counts as an empty file').toContain('\nBinary files /dev/null and b/bytes.bin differ\n')

  await git('checkout', '-b', 'topic')
  await git('add', '.')
  await git('commit', '--message=Topic')
  const changed = ['a.txt +1 -1', 'bytes.bin +0 -0', 'old name.txt > new name.txt +0 -0', 'new/b.txt +2 -0']
  expect((await describe({ kind: 'commit', hash: 'HEAD' })).sort()).toEqual(changed.toSorted())
  expect((await describe({ kind: 'branch', baseRef: 'main', headRef: 'topic' })).sort()).toEqual(changed.toSorted())
  await write({ 'later.txt': 'not committed\n' })
  // Git names the checked-out branch in full. Only this spelling equals it, and only then do files
  // that aren't committed count as part of the branch; the short "topic" above compares commits
  // alone.
  const ofBranch: WalkthroughSource = { kind: 'branch', baseRef: 'main', headRef: 'refs/heads/topic' }
  expect((await describe(ofBranch)).sort()).toEqual([...changed, 'later.txt +1 -0'].sort())
  await rm(join(root, 'later.txt'))
  // The first commit has no parent to compare with; its three files must all appear nevertheless.
  expect(await describe({ kind: 'commit', hash: 'HEAD^' })).toHaveLength(3)
  // A revision that reads like an option must be refused before git gets it as an argument.
  await expect(tours.read(checkout, { kind: 'commit', hash: '--output=x' })).rejects.toThrow('stands for no commit')

  const lines = Array.from({ length: 40 }, (_, index) => `line ${index}\n`)
  await write({ 'a.txt': lines.join('') })
  await git('commit', '--all', '--message=Long')
  await write({ 'a.txt': lines.with(30, 'changed\n').join('') })
  const [before] = (await tours.read(checkout, all)).hunks
  // The change at index 30 is too far from the top to share a hunk with the two new lines. It only
  // moves down by two, and as its id is made from the path and the lines below the "@@" line, the
  // id stays.
  await write({ 'a.txt': ['new\n', 'new\n', ...lines.with(30, 'changed\n')].join('') })
  expect((await tours.read(checkout, all)).hunks.map(({ id }) => id)).toContain(before!.id)
})

test('of a very large file only the name is read, and all of the others', async () => {
  // 1,200,000 lines of 5 bytes are 6,000,000, above git's limit of 5m (5,242,880), so no lines are
  // compared. The small file beside it must not suffer from that.
  await write({ 'a.txt': 'long\n'.repeat(1_200_000), 'src/lock.json': '2\n' })
  const { hunks } = await (await open()).read(checkout, all)
  expect(hunks.map(({ path, added }) => [path, added])).toEqual([
    ['a.txt', 0],
    ['src/lock.json', 1],
  ])
})

test('secrets and generated files are never told, under whatever name they come back', async () => {
  const tours = await open()
  await write({
    '.env': 'TOKEN=hidden-1\n',
    'config/.env.local': 'hidden-2\n',
    'keys/server.pem': 'hidden-3\n',
    'notes.txt': `-----BEGIN ${'PRIVATE'} KEY-----\nhidden-4\n`,
    'package-lock.json': 'hidden-5\n',
    'made.txt': 'hidden-6\n',
    '.gitattributes': 'made.txt linguist-generated\n',
    'app.js': 'open\n',
    '.ssh/config': 'hidden-7\n',
    'config/secrets.prod.yml': 'hidden-8\n',
    'src/secrets-form.ts': 'read me\n',
  })
  await tours.generate(checkout, { source: all, ...usual })
  expect(prompts).toHaveLength(1)
  expect(prompts[0]).toContain('+open')
  expect(prompts[0]).toContain('+read me')
  expect(prompts[0]).not.toContain('hidden')

  await git('add', '--force', '.env')
  await git('commit', '--message=Secret')
  await git('mv', '.env', 'harmless.txt')
  // All that may be told is removed, along with `made.txt`, which would be ordinary text without
  // its attribute. The renamed file is still listed, but its former name `.env` keeps it from
  // being told, so nothing remains for a tour.
  await rm(join(root, 'app.js'))
  await rm(join(root, '.gitattributes'))
  await rm(join(root, 'made.txt'))
  await rm(join(root, 'src/secrets-form.ts'))
  const { readiness, hunks } = await tours.read(checkout, all)
  expect(hunks.map(({ path }) => path)).toContain('harmless.txt')
  expect(readiness).toMatchObject({ ready: false, code: 'only-generated' })
})

test.each<[string, () => Promise<void>]>([
  ['holds what looks like the next file', () => write({ '.a': 'x\rdiff --git a/b b/b\n\u2028diff --git a/c b/c\n' })],
  ['became a link', () => rm(join(root, '.a')).then(() => symlink('a.txt', join(root, '.a')))],
])('the lines of a secret file are not taken for those of another when one before it %s', async (_case, change) => {
  await write({ '.a': 'x\n', '.env': 'TOKEN=old\n' })
  await git('add', '--force', '.')
  await git('commit', '--message=Secret')
  await change()
  await write({ '.env': 'TOKEN=hidden\n', 'a.txt': 'open\n' })
  await (await open()).generate(checkout, { source: all, ...usual })
  expect(prompts[0]).toContain('+open')
  expect(prompts[0]).not.toContain('hidden')
})

test('a tour is written once for all who ask, is kept over a restart, and anew when its hunks are gone', async () => {
  const tours = await open()
  await write({ 'a.txt': 'one\n2\n', 'src/b.ts': 'b\n' })
  // Both calls start before either has an answer, so the second has to share the question of the
  // first.
  const [one, other] = await Promise.all([1, 2].map(() => tours.generate(checkout, { source: all, ...usual })))
  expect(prompts).toHaveLength(1)
  expect(one).toEqual(other)
  expect(one!.walkthrough?.chapters.map(({ title }) => title)).toEqual(['Files at the top', 'Changes in src'])

  const later = await open()
  expect((await later.read(checkout, all)).walkthrough).toEqual(one!.walkthrough)
  await later.generate(checkout, { source: all, ...usual })
  expect(prompts).toHaveLength(1)
  // The count goes from one to three: `force` asks again though nothing changed, and the new
  // content of `src/b.ts` gives its hunk another id, so the kept tour no longer fits.
  await later.generate(checkout, { source: all, ...usual, force: true })
  await write({ 'src/b.ts': 'other\n' })
  await later.generate(checkout, { source: all, ...usual })
  expect(prompts).toHaveLength(3)
})

test('a cancelled one ends at once and leaves the last', async () => {
  const tours = await open()
  await write({ 'a.txt': 'one\n2\n' })
  const { walkthrough } = await tours.generate(checkout, { source: all, ...usual })
  // This answer never comes, so the calls below can end only by being cancelled.
  answer = () => new Promise(() => {})
  const cancelled = tours.generate(checkout, { source: all, ...usual, force: true })
  // Cancelling is tested in the middle of the question, so the test waits until the request has
  // got that far.
  await vi.waitFor(() => expect(tours.stageOf(checkout, all)).toBe('asking'))
  expect((await tours.read(checkout, all)).generating).toBe(true)
  const joined = tours.generate(checkout, { source: all, ...usual, joins: true })
  expect(tours.cancel(checkout, all)).toBe(true)
  // Both the call that started the work and the one that joined it resolve with the earlier tour;
  // cancelling isn't a failure to them.
  expect(await joined).toMatchObject({ walkthrough, generating: false })
  expect(await cancelled).toMatchObject({ walkthrough, generating: false })
  expect(tours.cancel(checkout, all)).toBe(false)
  // With `joins` and nothing under way, no question is asked, even with `force`. Otherwise this
  // line would wait forever for the answer.
  await tours.generate(checkout, { source: all, force: true, joins: true })
  expect(prompts).toHaveLength(2)
})

test.each([
  ['output-exhausted', 1],
  ['structured-output-unsupported', 2],
])('an answer that is no tour is told as %s', async (code, questions) => {
  const tours = await open()
  // The default answer is written from the prompt, and the prompt contains the paths. The name of
  // the file thus carries the case to `writeTour`.
  await write({ [`walkthrough-${code}.txt`]: 'x\n' })
  await expect(tours.generate(checkout, { source: all, ...usual })).rejects.toMatchObject({ fields: { code } })
  expect(prompts).toHaveLength(questions)
})

test('an answer that ends in nothing but brackets does not hold up the server', () => {
  // An expression that tried the rest of the run from each bracket would take about 200,000² / 2,
  // or 20 billion, steps.
  expect(readReply(`{"${'}'.repeat(200_000)}a`, []).kind).toBe('cut')
})

test('a model that was chosen for one change writes only that tour', async () => {
  const tours = await open()
  await write({ 'a.txt': 'one\n2\n' })
  // With everything staged, both sources show the same hunks. Still the second gets a question of
  // its own, to the usual model: tour and choice belong to the source.
  await git('add', '.')
  const staged: WalkthroughSource = { kind: 'working-tree', scope: 'staged' }
  await tours.generate(checkout, { source: staged, ...usual, model: 'maker/dear' })
  await tours.generate(checkout, { source: all, ...usual })
  expect(askedModels).toEqual(['dear', 'small'])
})

test('where only the project knows a provider, a model of another one writes the tour', async () => {
  const tours = await open()
  await write({ 'a.txt': 'one\n2\n' })
  unknownProviders = ['maker', 'other']
  // With every provider refused there is no model left to turn to, and the call fails rather than
  // trying on.
  await expect(tours.generate(checkout, { source: all, ...usual })).rejects.toMatchObject({ fields: { code: 'no-model' } })
  unknownProviders = ['maker']
  const { walkthrough } = await tours.generate(checkout, { source: all, ...usual, model: 'maker/dear' })
  // The chosen model belongs to the refused provider, so "last" writes the tour; it is the sole
  // entry because refused questions aren't noted.
  expect([walkthrough?.chapters.length, askedModels]).toEqual([1, ['last']])
})

test('a model that names parts that do not exist is asked once more', async () => {
  const tours = await open()
  await write({ 'a.txt': 'one\n2\n' })
  // The change has one hunk, so 7 points nowhere. Only the first answer has the fault; the second
  // is taken.
  answer = (prompt) => writeTour(prompt)!.replace('[1]', prompts.length === 1 ? '[1,7]' : '[1]')
  const { walkthrough, hunks } = await tours.generate(checkout, { source: all, ...usual })
  expect(prompts).toHaveLength(2)
  expect(walkthrough?.chapters[0]?.stops[0]?.hunkIds).toEqual([hunks[0]!.id])
})

test('what a model has no room for is said before it is asked', async () => {
  const tours = await open()
  await write({ 'a.txt': 'long\n'.repeat(60_000) })
  const { hunks, readiness } = await tours.read(checkout, all)
  // 60,000 lines of 5 characters are 300,000, more than the 200,000 shown of one hunk. The patch
  // is cut, but `added` still counts the whole of it, and even the cut patch exceeds the 138,000
  // available.
  expect(hunks).toMatchObject([{ added: 60_000, isCut: true }])
  expect(readiness).toMatchObject({ code: 'context-too-small', model: { modelID: 'small' }, availableChars: 138_000 })
})

test('a tour that the disk has no room for is shown all the same', async () => {
  await write({ 'a.txt': 'one\n2\n' })
  const walkthroughs = await open()
  // Nothing can take the place of a folder.
  await mkdir(join(root, '.git', 'walkthroughs.json'))
  // The folder was made after `open`, so reading the file succeeded and only saving can fail. The
  // tour then has to come from memory, also for the later `read`.
  const { walkthrough } = await walkthroughs.generate(checkout, { source: all, ...usual })
  expect(walkthrough).not.toBeNull()
  expect((await walkthroughs.read(checkout, all)).walkthrough).toEqual(walkthrough)
})
