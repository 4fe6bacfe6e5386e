/*
 * Builds real repositories and checks which remote and name a branch would be pushed to, as the
 * status route and new worktrees answer it. `fill` makes three bare repositories with the same
 * commit, `clone` adds some of them as remotes, a case then changes branches or settings, and
 * `readPlace` puts the answer into one short text. That order matters, since much of the answer
 * comes from reflogs and settings that these steps leave behind.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GitStatus } from '../../../src/contract/git'
import type { BindingRead } from '../../../src/contract/source-control'
import type { TestRoom } from '../../files/test-room'
import { requireCheckout } from '../checkout'
import { fillOnce, serveGitRoom } from '../test-repositories'

// A project that everybody works on, and a copy of it that belongs to Mira alone.

let room: TestRoom

beforeEach(async () => {
  room = await serveGitRoom()
  room.put({ 'git.config': '[user]\n  name = Mira\n  email = mira@example.org\n[init]\n  defaultBranch = main\n' })
  // This has to come before `fill`: its plain `git init` gets the branch "main" from this
  // configuration, and the pushes there name it.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'git.config'))
  vi.stubEnv('HOME', room.disk)
  fill(room)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await room.close()
})

const git = (...args: string[]) => room.git(room.project, ...args).trim()
const commit = (message: string) => git('commit', '--allow-empty', `--message=${message}`)
const at = (name: string) => join(room.outside, `${name}.git`)

const fill = fillOnce(() => {
  room.git(room.outside, 'init', '--bare', 'original.git')
  git('init')
  commit('first')
  // Pushed to a path instead of a remote, this leaves no "update by push" in a reflog, which would
  // later count as a sign of where new branches go.
  git('push', at('original'), 'main', 'main:lamp')
  room.git(room.outside, 'clone', '--bare', 'original.git', 'fork.git')
  room.git(room.outside, 'clone', '--bare', 'original.git', 'ben.git')
})

/** As a clone leaves it: the main branch follows the origin, and nothing was ever pushed. */
function clone(remotes: Record<string, string>): void {
  // The fetch has to come before the upstream is set, as git needs origin/main for that. It also
  // makes a fetch the oldest reflog entry of these refs, so `wasPublishedHere` is false for them.
  for (const [name, repository] of Object.entries(remotes)) git('remote', 'add', name, at(repository))
  git('fetch', '--all')
  git('branch', '--set-upstream-to=origin/main', 'main')
}

/**
 * "asks" stands for no place at all, and "new" for a place without a distance. One commit ahead
 * and none behind reads "+1 -0".
 */
async function readPlace(): Promise<string> {
  const { pushPlace } = (await room.call<GitStatus>('GET', '/api/git/status', { directory: room.project })).body
  if (!pushPlace) return 'asks'
  const { remote, branch, distance, isToBeFollowed } = pushPlace
  const counts = distance ? `+${distance.ahead} -${distance.behind}` : 'new'
  return `${remote}/${branch} ${counts}${isToBeFollowed ? ', to be followed' : ''}`
}

const own = { origin: 'original' }
const ownFork = { origin: 'fork', upstream: 'original' }
const besideFork = { origin: 'original', fork: 'fork' }
const withBen = { ...own, 'pr-ben': 'ben' }

// Each row names the remotes with the repository behind each, then the preparation and the
// expected text. Null leaves "main" checked out as `clone` set it up.
test.each<[string, Record<string, string>, (() => void) | null, string]>([
  ['the main branch of a clone', own, null, 'origin/main +0 -0'],
  ['one that was begun from it', own, () => git('switch', '--create=idea', '--track', 'origin/main'), 'origin/idea new, to be followed'],
  ['one that follows a local one', own, () => git('switch', '--create=idea', '--track', 'main'), 'origin/idea new, to be followed'],
  ['that of a colleague', besideFork, () => git('switch', '--track', 'origin/lamp'), 'origin/lamp +0 -0'],
  ['a new one in a fork', ownFork, () => git('switch', '--create=idea'), 'origin/idea new, to be followed'],
  ['a new one beside a fork', besideFork, () => git('switch', '--create=idea'), 'asks'],
  ['the main branch beside a fork', besideFork, null, 'origin/main +0 -0'],
  [
    'a new one where another one went to the fork',
    besideFork,
    () => {
      // The first entry in the reflog of fork/earlier is this push, so `chooseRemote` takes the
      // fork for "idea", which no remote has yet.
      git('push', 'fork', 'main:earlier')
      git('switch', '--create=idea', '--track', 'origin/main')
    },
    'fork/idea new, to be followed',
  ],
  [
    'a new one after help with that of a colleague',
    { ...own, ben: 'ben' },
    () => {
      git('push', 'origin', 'main:earlier')
      git('switch', '--track', 'ben/lamp')
      // Without a new commit the push to ben would change nothing and leave no entry. With it,
      // ben/lamp is among the pushed branches, but its oldest entry is the fetch, so it is passed
      // over for origin/earlier.
      commit('help')
      git('push', 'ben', 'lamp')
      git('switch', '--create=idea', 'main')
    },
    'origin/idea new, to be followed',
  ],
  [
    'one that an agent has pushed to the fork',
    besideFork,
    () => {
      git('switch', '--create=idea', '--track', 'origin/main')
      commit('idea')
      // Nothing tells git to follow this, so "idea" still follows origin/main. `listRemotesWith`
      // finds it because the tip on the fork is in the reflog of the branch here; the commit after
      // it makes "+1".
      git('push', 'fork', 'idea')
      commit('more')
    },
    'fork/idea +1 -0, to be followed',
  ],
  [
    'one that git was told of',
    besideFork,
    () => {
      git('switch', '--create=idea', '--track', 'origin/main')
      // Git now names the fork itself, while the branch goes on following origin/main. That is a
      // choice to be kept, hence no "to be followed".
      git('config', 'branch.idea.pushRemote', 'fork')
    },
    'fork/idea new',
  ],
  ['one that everything new goes beside', besideFork, () => git('config', 'remote.pushDefault', 'fork'), 'fork/main +0 -0'],
  [
    'that of a pull request',
    withBen,
    () => {
      // Begun at a hash, the branch counts as the one that it follows. Created from pr-ben/main by
      // name, it would be taken for new work.
      git('switch', '--create=pr-12', git('rev-parse', 'pr-ben/main'))
      git('branch', '--set-upstream-to=pr-ben/main')
      commit('help')
    },
    'pr-ben/main +1 -0',
  ],
  [
    'that of a pull request whose repository is gone',
    own,
    () => {
      git('switch', '--create=pr-12')
      const context = { provider: 'github', instance: 'github.com', accountId: '1', owner: 'quay', repo: 'lamp' }
      // Origin is the one remote here and would otherwise be the answer. This note on the branch
      // keeps the work of others from going there by itself.
      git('config', 'branch.pr-12.strangeWork', JSON.stringify({ pull: { context, number: 12 } }))
    },
    'asks',
  ],
  [
    'a new one beside a pull request',
    withBen,
    () => {
      // The note sets this remote apart from one's own, which leaves origin. Without it there
      // would be two to choose from, as beside a fork.
      git('config', 'remote.pr-ben.strangeWork', '{}')
      git('switch', '--create=idea')
    },
    'origin/idea new, to be followed',
  ],
  [
    'that of a new worktree, renamed in a terminal before it was pushed',
    besideFork,
    () => {
      git('branch', 'calm-willow')
      git('config', 'branch.calm-willow.remote', 'fork')
      git('config', 'branch.calm-willow.merge', 'refs/heads/calm-willow')
      // The settings move along and still name calm-willow, which the fork doesn't have.
      // `isFormerName` finds the rename in the reflog, so the new name is used on the same remote.
      git('branch', '--move', 'calm-willow', 'idea')
      git('switch', 'idea')
    },
    'fork/idea new, to be followed',
  ],
  [
    'one whose remote is gone',
    besideFork,
    () => {
      git('switch', '--create=idea', '--track', 'fork/lamp')
      // The branch keeps its setting for "fork", but a remote that isn't listed any more counts as
      // nothing followed.
      git('config', '--remove-section', 'remote.fork')
    },
    'origin/idea new, to be followed',
  ],
])('where a branch goes: %s', async (_name, remotes, prepare, expected) => {
  clone(remotes)
  prepare?.()
  expect(await readPlace()).toBe(expected)
})

test('a new branch goes to the only remote that somebody signs in to', async () => {
  clone(besideFork)
  git('switch', '--create=idea')
  expect(await readPlace()).toBe('asks')
  const checkout = await requireCheckout(room.project)
  const { repository, revision }: BindingRead = await room.services.bindings.read(checkout)
  const origin = repository.remotes.find(({ name }) => name === 'origin')!
  // An anonymous origin can't be chosen for a new branch, so the fork is left. The mode is part of
  // the question that `findPushPlace` remembers, so the earlier "asks" isn't given again.
  await room.services.bindings.change(checkout, { expectedRepositoryId: repository.repositoryId, expectedRevision: revision }, (held) => ({
    ...held,
    remotes: { origin: { choice: { transport: 'anonymous' }, fetch: origin.fetch.fingerprint, push: origin.push.fingerprint } },
  }))
  expect(await readPlace()).toBe('fork/idea new, to be followed')
})

test('a new worktree begins with the place that its branch will go to', async () => {
  clone(besideFork)
  // This push decides for the fork below, and also takes the name "earlier" there.
  git('push', 'fork', 'main:earlier')
  const make = { mode: 'new', branchName: 'idea', worktreeName: 'idea', setUpstream: true, upstreamBranch: 'idea' }
  await room.call('POST', '/api/git/worktrees', { directory: room.project }, make)
  expect(git('config', 'branch.idea.remote')).toBe('fork')
  // Somebody else's may be there under the same name.
  await room.call('POST', '/api/git/worktrees', { directory: room.project }, { ...make, branchName: 'earlier', upstreamBranch: 'earlier' })
  expect(git('config', 'branch.earlier-2.merge')).toBe('refs/heads/earlier-2')
  await room.call(
    'POST',
    '/api/git/worktrees',
    { directory: room.project },
    { mode: 'new', branchName: 'earlier', worktreeName: 'earlier' },
  )
  // The last request sets no upstream, yet "earlier" is avoided all the same. With "earlier-2"
  // taken here by the one before, it becomes "earlier-3".
  expect(git('branch', '--list', 'earlier*', '--format=%(refname:short)').split('\n')).toEqual(['earlier-2', 'earlier-3'])
})
