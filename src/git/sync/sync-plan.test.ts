import { expect, test } from 'vitest'
import type { GitStatus } from '../../contract/git'
import type { GitRemote } from '../../contract/git-network'
import { planSync } from './sync-plan'

const [origin, fork, team] = ['origin', 'fork', 'origin/team'].map((name): GitRemote => {
  const endpoint = { displayUrl: `https://code.example/${name}`, fingerprint: name }
  return { name, fetch: endpoint, push: endpoint }
}) as [GitRemote, GitRemote, GitRemote]

const readOnly: GitRemote = { ...origin, isReadOnly: true }

const signedIn = (remote: GitRemote): GitRemote => ({ ...remote, hasIdentity: true })

const status: GitStatus = { current: 'idea', commit: 'a1', tracking: null, ahead: 0, behind: 0, isClean: true, files: [] }
const changed = [{ path: 'a', index: ' ', working_dir: 'M' }]
const isNew = [{ path: 'a', index: '?', working_dir: '?' }]
const place = (remote: string, branch = 'idea') => ({ remote, branch })

test.each<[string, Partial<GitStatus>, GitRemote[], ReturnType<typeof planSync>]>([
  ['follows nothing', {}, [origin], { action: 'publish', targets: { to: place('origin') } }],
  ['could go to two remotes', {}, [fork, team], { action: 'publish', targets: null }],
  ['could go to the origin and another remote', {}, [fork, origin], { action: 'publish', targets: { to: place('origin') } }],
  ['could go where an identity was chosen', {}, [origin, signedIn(fork)], { action: 'publish', targets: { to: place('fork') } }],
  ['could go to two with an identity', {}, [signedIn(origin), signedIn(fork)], { action: 'publish', targets: { to: place('origin') } }],
  ['could go to the origin if somebody signed in there', {}, [readOnly, fork], { action: 'publish', targets: { to: place('fork') } }],
  ['follows one that can only be read', { tracking: 'origin/idea' }, [readOnly, fork], { action: 'sync', targets: null }],
  ['has only remotes to read', { tracking: 'origin/idea' }, [readOnly], { action: 'sync', targets: null, problem: 'readOnly' }],
  ['was told where it goes', { pushRemote: 'fork' }, [origin, fork], { action: 'publish', targets: { to: place('fork') } }],
  [
    'follows its own',
    { tracking: 'origin/idea' },
    [fork, origin],
    { action: 'sync', targets: { from: place('origin'), to: place('origin') } },
  ],
  ['follows another one', { tracking: 'origin/main' }, [origin], { action: 'sync', targets: null }],
  [
    'follows one of a remote with a long name',
    { tracking: 'origin/team/idea' },
    [origin, team],
    { action: 'sync', targets: { from: place('origin/team'), to: place('origin/team') } },
  ],
  ['lost its remote', { tracking: 'gone/idea' }, [origin], { action: 'sync', targets: null }],
  ['has no remote', {}, [], { action: 'publish', targets: null, problem: 'noRemotes' }],
  ['has no commit', { commit: null }, [origin], { action: 'publish', targets: null, problem: 'noCommits' }],
  ['is none', { current: 'HEAD' }, [origin], { action: 'publish', targets: null, problem: 'detached' }],
  [
    'is behind with changes',
    { tracking: 'origin/idea', behind: 1, files: changed },
    [origin],
    { action: 'sync', targets: { from: place('origin'), to: place('origin') }, problem: 'uncommitted' },
  ],
  [
    'is behind with new files',
    { tracking: 'origin/idea', behind: 1, files: isNew },
    [origin],
    { action: 'sync', targets: { from: place('origin'), to: place('origin') } },
  ],
])('what happens to a branch that %s', (_name, change, remotes, expected) => {
  expect(planSync({ ...status, ...change }, remotes)).toEqual(expected)
})
