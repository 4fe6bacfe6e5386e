/*
 * Checks over the git routes that commands which bring files refuse with 409 when they would write
 * over something git has no copy of, and that a refusal leaves everything in place. Before each
 * test a repository is filled whose branch "theirs" tracks names that "main" ignores. Tests put
 * files of their own in the way, expect the refusal through one shared helper, then clear the
 * obstacle or choose a harmless case and expect success.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { GitStash } from '../../../src/contract/git-history'
import type { TestRoom } from '../../files/test-room'
import { fillOnce, serveGitRoom } from '../test-repositories'

let room: TestRoom

beforeEach(async () => {
  room = await serveGitRoom()
  fill(room)
})
afterEach(() => room.close())

/** "theirs" has files of names that are ignored here, and "main" a commit of its own. */
const fill = fillOnce(() => {
  git('init', '--initial-branch=main')
  commit('First', { 'a.txt': 'a', '.gitignore': '.env\n*.log\n/kept\n/:odd*\n' })
  git('switch', '--create=theirs')
  // The shapes clash on purpose: "logs" is a file here where a test has a folder, and "kept" a
  // folder where a test has a file.
  commit('Theirs', { '.env': 'theirs', logs: 'theirs', 'kept/file': 'theirs', ':odd [a].txt': 'theirs' })
  git('switch', 'main')
  commit('Mine', { 'b.txt': 'b' })
})

const git = (...args: string[]) => room.git(room.project, ...args).trim()
const text = (path: string) => readFileSync(join(room.project, path), 'utf8')
const put = (files: Record<string, string>) =>
  room.put(Object.fromEntries(Object.entries(files).map(([path, content]) => [`project/${path}`, content])))
const post = (path: string, body: object) =>
  room.call<{ error?: string; code?: string }>('POST', `/api/git/${path}`, { directory: room.project }, body)

function commit(message: string, files: Record<string, string>): void {
  put(files)
  // Without force git would refuse to add names that .gitignore covers, such as .env.
  git('add', '--force', '.')
  git('commit', `--message=${message}`)
}

/** Nothing has moved. */
async function expectRefusal(path: string, body: object, name: string): Promise<void> {
  // HEAD, the branch and the status are taken before and after, so a command that did half its
  // work and then refused is caught too.
  const before = [git('rev-parse', 'HEAD'), git('branch', '--show-current'), git('status', '--porcelain')]
  const { status, body: answer } = await post(path, body)
  expect([status, answer.code, answer.error]).toEqual([409, expect.stringMatching(/in-the-way$/), expect.stringContaining(`"${name}"`)])
  expect([git('rev-parse', 'HEAD'), git('branch', '--show-current'), git('status', '--porcelain')]).toEqual(before)
}

const theirs = () => git('rev-parse', 'theirs')

// The bodies are functions because this table is built before any repository exists, and the hash
// of "theirs" can only be asked for within a test.
test.each<[string, () => object]>([
  ['checkout', () => ({ branch: 'theirs' })],
  ['checkout', () => ({ hash: theirs() })],
  ['merge', () => ({ branch: 'theirs' })],
  ['rebase', () => ({ onto: 'theirs' })],
  ['cherry-pick', () => ({ hash: theirs() })],
  ['reset', () => ({ hash: theirs(), mode: 'hard', branch: 'main' })],
])('%s leaves ignored files, folders and what is in them as they are', async (path, bodyOf) => {
  // Four ways to be in the way: a file of the same name, a folder where a file is to go, a file
  // where a folder is to go, and a name whose colon and brackets git could read as a pattern.
  const mine = { '.env': 'mine', 'logs/today.log': 'mine', kept: 'mine', ':odd [a].txt': 'mine' }
  for (const [name, content] of Object.entries(mine)) {
    put({ [name]: content })
    // The refusal names the topmost thing in the way: for logs/today.log that is "logs", the path
    // that the other branch has as a file.
    const inTheWay = name.split('/')[0]!
    await expectRefusal(path, bodyOf(), inTheWay)
    expect(text(name)).toBe(content)
    // With -x ignored files go as well, and with -d folders, so each round has just one obstacle
    // and the last call has none.
    git('clean', '--quiet', '--force', '-d', '-x')
  }
  // Ignored too, but "theirs" has nothing of that name, so it must neither stop the command nor be
  // lost.
  put({ 'other.log': 'mine' })
  expect((await post(path, bodyOf())).status).toBe(200)
  expect([text('.env'), text('other.log')]).toEqual(['theirs', 'mine'])
})

test('a file that was tracked once is ignored like any other', async () => {
  commit('Add', { '.env': 'old' })
  git('switch', '--create=meanwhile')
  commit('Meanwhile', { 'c.txt': 'c' })
  git('switch', 'main')
  // The file stays on disk and only leaves the index. HEAD still has it as "old", so reverting
  // would write that over "mine"; once the removal is committed, reverting that commit would do
  // the same.
  git('rm', '--cached', '.env')
  put({ '.env': 'mine' })
  await expectRefusal('revert', { paths: ['.env'], scope: 'all' }, '.env')
  git('commit', '--message=Ignore')
  await expectRefusal('revert-commit', { hash: git('rev-parse', 'HEAD') }, '.env')
  // The branch "meanwhile" still has the file as it was, so a merge doesn't touch it. A rebase would write it first, and then delete it.
  await expectRefusal('rebase', { onto: 'meanwhile' }, '.env')
  expect((await post('merge', { branch: 'meanwhile' })).body).toMatchObject({ conflict: false })
  expect([text('.env'), existsSync(join(room.project, 'c.txt'))]).toEqual(['mine', true])
})

test('a stash comes back whole or not at all', async () => {
  // Three kinds of change: a tracked file, an ignored one that is staged by force, and an
  // untracked one. Each can be blocked on its own when the stash comes back.
  put({ 'a.txt': 'changed', '.env': 'stashed', 'new.txt': 'stashed' })
  git('add', '--force', '.env')
  const { commit: stash } = (await post('stashes', {})).body as GitStash
  put({ '.env': 'mine' })
  await expectRefusal('stashes/pop', { commit: stash }, '.env')
  git('clean', '--quiet', '--force', '-x')
  put({ 'new.txt': 'mine' })
  await expectRefusal('stashes/apply', { commit: stash }, 'new.txt')
  commit('Another one', { 'new.txt': 'mine' })
  await expectRefusal('stashes/apply', { commit: stash }, 'new.txt')
  // There is nothing to lose in the same one.
  commit('The same one', { 'new.txt': 'stashed' })
  expect((await post('stashes/pop', { commit: stash })).body).toEqual({ success: true })
  expect([text('a.txt'), text('.env'), text('new.txt')]).toEqual(['changed', 'stashed', 'stashed'])
})

test('going back to before a rebase keeps what was made anew since', async () => {
  git('switch', '--create=untracked')
  commit('Change', { 'b.txt': 'other' })
  git('switch', 'main')
  commit('Settings', { '.env': 'old', 'b.txt': 'mine' })
  // Both sides changed b.txt, so the rebase stops halfway, after the replayed commit has brought
  // .env.
  expect((await post('rebase', { onto: 'untracked' })).body).toMatchObject({ conflict: true })
  git('rm', '--cached', '--force', '.env')
  put({ '.env': 'mine' })
  // Aborting returns to the commit that has .env as "old", which would replace the file made since
  // it left the index.
  await expectRefusal('operation/abort', { operation: 'rebase' }, '.env')
  expect(text('.env')).toBe('mine')
})
