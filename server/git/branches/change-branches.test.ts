/*
 * Drives the checkout, reset, stop and rename routes on a real repository and then asks git what
 * they left behind. Before each test `room` is replaced and filled with one commit on "start" and
 * two remotes that exist as settings and refs alone. The helpers read `room` when they are called,
 * so they work once that setup has run.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { TestRoom } from '../../files/test-room'
import { fillOnce, serveGitRoom } from '../test-repositories'

let room: TestRoom

const git = (...args: string[]) => room.git(room.project, ...args).trim()
const checkOut = (body: object) => room.call('POST', '/api/git/checkout', { directory: room.project }, body)
/**
 * The reset hands back the state and the branch that it was decided on, so both are read afresh
 * right before it.
 */
const resetTo = async (hash: string) => {
  const { body } = await room.call<{ state: string }>('POST', '/api/git/changes-state', { directory: room.project }, {})
  const request = { hash, mode: 'hard', branch: git('branch', '--show-current'), state: body.state }
  return room.call('POST', '/api/git/reset', { directory: room.project }, request)
}

const fill = fillOnce(() => {
  git('init', '--initial-branch=start')
  git('commit', '--allow-empty', '--message=First')
  for (const remote of ['origin', 'upstream']) {
    git('remote', 'add', remote, `https://example.org/${remote}.git`)
    // Written by hand, the ref is there without a fetch. Both remotes hold the same commit, so
    // what a branch follows is what tells them apart.
    git('update-ref', `refs/remotes/${remote}/main`, 'HEAD')
  }
})
beforeEach(async () => {
  room = await serveGitRoom()
  fill(room)
})
afterEach(() => (vi.useRealTimers(), room.close()))

/**
 * Set this way, the branch follows the remote without a reflog entry that it was created from
 * there. `wasBegunFrom` would take such an entry as a sign of other work.
 */
const follow = (branch: string, remote: string) => {
  git('config', `branch.${branch}.remote`, remote)
  git('config', `branch.${branch}.merge`, 'refs/heads/main')
}

// Each row gives the preparation, the branch expected afterwards and what it follows, empty for
// nothing. In the last, "main" follows upstream, so it can't stand for origin/main and
// `freeBranchName` goes on to "main-2".
test.each([
  ['a new one, not another that was begun there', () => git('branch', 'fix-login', 'origin/main'), 'main', 'origin/main'],
  [
    'the one of its name before all others',
    () => ['main', 'also'].forEach((name) => git('branch', name, 'origin/main')),
    'main',
    'origin/main',
  ],
  [
    'the only one that was made to follow it',
    () => (git('branch', 'pr-12', git('rev-parse', 'HEAD')), follow('pr-12', 'origin')),
    'pr-12',
    'origin/main',
  ],
  ['the one of its name that follows nothing', () => git('branch', '--no-track', 'main'), 'main', ''],
  ['a new one with a free name where that follows another remote', () => git('branch', 'main', 'upstream/main'), 'main-2', 'origin/main'],
])('choosing a branch of a remote checks out %s', async (_name, prepare, branch, followed) => {
  prepare()
  expect((await checkOut({ branch: 'remotes/origin/main' })).status).toBe(200)
  expect([git('branch', '--show-current'), git('for-each-ref', '--format=%(upstream:short)', `refs/heads/${branch}`)]).toEqual([
    branch,
    followed,
  ])
})

test('a branch of a remote whose name is taken is the same one when it is chosen again', async () => {
  git('branch', 'main', 'upstream/main')
  // Leaving for "start" makes the last call search again. It finds "main-2", which was begun at a
  // bare commit and so counts as the branch there; otherwise "main-3" would appear.
  for (const branch of ['remotes/origin/main', 'start', 'remotes/origin/main']) await checkOut({ branch })
  expect(git('branch', '--format=%(refname:short)')).toBe('main\nmain-2\nstart')
})

test('a branch that can’t be checked out now is not made either', async () => {
  git('update-ref', 'MERGE_HEAD', 'HEAD')
  expect((await checkOut({ newBranch: 'next' })).body.code).toBe('operation-in-progress')
  expect(git('branch', '--list', 'next')).toBe('')
  // With the merge gone, the next refusal is due to `current` alone: "start" is checked out, not
  // "main".
  git('update-ref', '-d', 'MERGE_HEAD')
  // It would begin with work that nobody meant.
  expect((await checkOut({ newBranch: 'next', current: 'main' })).body.code).toBe('changed')
  expect((await checkOut({ newBranch: 'next' })).status).toBe(200)
  expect(git('branch', '--show-current')).toBe('next')
})

test.each([
  ['switch', () => checkOut({ branch: 'tide' }), 'tide'],
  ['reset', () => resetTo('tide'), 'ebb'],
])('a %s that is stopped while git writes files leaves those of one commit only', async (_name, change, branch) => {
  const names = Array.from({ length: 20 }, (_name, index) => `${index}.txt`)
  const write = (text: string) => room.put(Object.fromEntries(names.map((name) => [`project/${name}`, `${text}\n`])))
  for (const branch of ['tide', 'ebb']) {
    git('switch', '--quiet', '--create', branch)
    write(branch)
    git('add', '.')
    git('commit', '--quiet', `--message=${branch}`)
  }
  // Twenty files at 0.05 seconds each keep git writing for about a second, long enough to stop it
  // midway. The attributes lie inside .git, so the status at the end stays empty.
  git('config', 'filter.slow.smudge', 'sleep 0.05; cat')
  room.put({ 'project/.git/info/attributes': '*.txt filter=slow\n' })
  const answer = change()
  await expect.poll(() => readFileSync(join(room.project, names[0]!), 'utf8')).toBe('tide\n')
  // In a large repository this takes minutes.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  await room.call('POST', '/api/git/stop', { directory: room.project })
  // Just the date is faked, so two minutes pass at once while git and real timers go on.
  vi.setSystemTime(Date.now() + 120_000)
  expect((await answer).status).toBe(200)
  expect([git('branch', '--show-current'), git('log', '-1', '--format=%s'), git('status', '--porcelain')]).toEqual([branch, 'tide', ''])
})

test.each([
  ['before it is pushed is pushed under its new name', () => {}, 'refs/heads/round-amounts'],
  ['afterwards stays the same one there', () => git('update-ref', 'refs/remotes/origin/calm-willow', 'HEAD'), 'refs/heads/calm-willow'],
])('a branch that is renamed %s', async (_when, push, followed) => {
  git('branch', 'calm-willow')
  git('config', 'branch.calm-willow.remote', 'origin')
  git('config', 'branch.calm-willow.merge', 'refs/heads/calm-willow')
  // The ref under refs/remotes is what `renameBranch` takes as proof of a push. Without it, the
  // setting that moved along gets the new name.
  push()
  await room.call('PUT', '/api/git/branches', { directory: room.project }, { oldName: 'calm-willow', newName: 'round-amounts' })
  expect(git('config', 'branch.round-amounts.merge')).toBe(followed)
})
