/*
 * Drives a served git room through its HTTP API to show that commits whose trees unfold into too
 * many entries are refused, while a partial clone can still be rebased. Setup before each test
 * leaves one empty commit on `main`, and the room is closed afterwards. The helpers read the
 * shared `room`, so they work only once that setup has run.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { TestRoom } from '../../files/test-room'
import { serveGitRoom } from '../test-repositories'

let room: TestRoom

const git = (...args: string[]) => room.git(room.project, ...args).trim()
const get = <Answer>(path: string, query: Record<string, string> = {}) =>
  room.call<Answer>('GET', `/api/git/${path}`, { directory: room.project, ...query })
const post = (path: string, body: object) => room.call('POST', `/api/git/${path}`, { directory: room.project }, body)

beforeEach(async () => {
  room = await serveGitRoom()
  git('init', '--initial-branch=main')
  git('commit', '--allow-empty', '--message=First')
})
afterEach(() => room.close())

test('a commit of folders that hold each other over and over is neither compared nor checked out', async () => {
  const index = join(room.disk, 'entries')
  const write = (entries: string) => {
    writeFileSync(index, entries)
    // An alias that starts with `!` goes through a shell, which is what makes the `<` redirection
    // work. The trimmed id goes straight into the next level's entries.
    return room.git(room.project, '-c', `alias.make=!git mktree --missing < ${index}`, 'make').trim()
  }
  // Without a single file, so that listing these would say nothing either.
  let tree = write('')
  for (let level = 0; level < 40; level += 1) {
    // All eight entries name the same tree, so each level adds one small object but multiplies the
    // paths by eight: two levels give 8 + 64 = 72 folders, forty more than 8^40.
    tree = write(Array.from({ length: 8 }, (_, at) => `040000 tree ${tree}\tfolder-${at}\n`).join(''))
  }
  const endless = git('commit-tree', tree, '-p', 'HEAD', '-m', 'Endless')
  // Its own tree is empty again, so only a comparison with its parent meets the endless one.
  const after = git('commit-tree', 'HEAD^{tree}', '-p', endless, '-m', 'After')
  git('branch', 'endless', endless)
  git('branch', 'after', after)
  const merge = git('commit-tree', tree, '-p', 'HEAD', '-p', git('commit-tree', 'HEAD^{tree}', '-p', 'HEAD', '-m', 'Other'), '-m', 'Merge')
  git('branch', 'merged', git('commit-tree', 'HEAD^{tree}', '-p', merge, '-m', 'After'))
  git('config', 'branch.merged.strangeWork', '{}')
  // These can run at once because each is expected to be refused.
  const answers = await Promise.all([
    get('commit', { hash: endless }),
    get('commit', { hash: after }),
    get('range-files', { base: 'main', head: endless }),
    post('checkout', { branch: 'endless' }),
    post('merge', { branch: 'endless' }),
    post('worktrees', { mode: 'existing', existingBranch: 'endless' }),
    // Only a commit in the middle is.
    post('rebase', { onto: 'after' }),
    get('integration', { sourceBranch: 'after', targetBranch: 'main' }),
    // Of a stranger's branch each commit is looked at, also a merge.
    post('checkout', { branch: 'merged' }),
  ])
  expect(answers.map(({ body }) => body.code)).toEqual(answers.map(() => 'too-many-files'))
  expect((await get('commit', { hash: 'main' })).status).toBe(200)
})

test('a clone that has left older trees with its remote is rebased all the same', async () => {
  git('config', 'uploadpack.allowFilter', 'true')
  // Lets the clone ask later for single objects that it was not given.
  git('config', 'uploadpack.allowAnySHA1InWant', 'true')
  const clone = join(room.project, 'clone')
  const commit = (folder: string, file: string) => {
    writeFileSync(join(folder, file), '')
    room.git(folder, 'add', file)
    room.git(folder, 'commit', `--message=${file}`)
  }
  commit(room.project, 'old.txt')
  // With a plain path git would clone locally and ignore the filter.
  git('clone', '--filter=tree:0', `file://${room.project}`, clone)
  for (const file of ['one.txt', 'two.txt']) commit(room.project, file)
  room.git(clone, 'switch', '--create=topic')
  commit(clone, 'own.txt')
  room.git(clone, 'fetch')
  const { body } = await room.call<object>('POST', '/api/git/rebase', { directory: clone }, { onto: 'remotes/origin/main' })
  expect(body).toMatchObject({ conflict: false })
  // Newest first: `own.txt` now sits on `two.txt`, which was committed after cloning.
  expect(room.git(clone, 'log', '--format=%s').split('\n').slice(0, 2)).toEqual(['own.txt', 'two.txt'])
})
