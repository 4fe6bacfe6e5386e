/*
 * Checks `planSync` against a table of branch states, then once more with targets that were chosen
 * by hand. A row overrides the parts of a shared base status that matter to it, hands over the
 * remotes and lists the parts of the plan it expects. The small builders below make the places and
 * remotes that both the input and the expected plan use. Neither Git nor a store is needed, as the
 * plan is worked out from the arguments alone.
 */
import { expect, test } from 'vitest'
import type { GitStatus } from '../../contract/git'
import type { GitRemote } from '../../contract/git-network'
import { planSync } from './sync-plan'

/**
 * The third name has a slash in it, so `origin/team/idea` could be read as `team/idea` of `origin`
 * or as `idea` of `origin/team`. The row with the long name expects the second.
 */
const [origin, fork, team] = ['origin', 'fork', 'origin/team'].map((name): GitRemote => {
  const endpoint = { displayUrl: `https://code.example/${name}`, fingerprint: name }
  return { name, fetch: endpoint, push: endpoint }
}) as [GitRemote, GitRemote, GitRemote]

const readOnly: GitRemote = { ...origin, isReadOnly: true }

/**
 * Without a `pushPlace` there is no source to sync with, so this status as it stands leads to
 * 'publish'.
 */
const status: GitStatus = { current: 'idea', commit: 'a1', tracking: null, ahead: 0, behind: 0, isClean: true, files: [] }
const changed = [{ path: 'a', index: ' ', working_dir: 'M' }]
const isNew = [{ path: 'a', index: '?', working_dir: '?' }]
const place = (remote: string, branch = 'idea') => ({ remote, branch })

/**
 * This distance is counted to the place of the push, while `ahead` and `behind` of the status
 * belong to `tracking`. Rows give the two different numbers to show which one ends up in the plan.
 */
const there = (remote: string, ahead = 0, behind = 0, branch = 'idea') => ({ ...place(remote, branch), distance: { ahead, behind } })
/**
 * It has no distance, so there is nothing to get from it yet.
 */
const isNewThere = (remote: string) => ({ ...place(remote), isToBeFollowed: true as const })
const inSync = { from: place('origin'), to: place('origin') }

test.each<[string, Partial<GitStatus>, GitRemote[], Partial<ReturnType<typeof planSync>>]>([
  ['is new', { pushPlace: isNewThere('origin') }, [origin], { action: 'publish', targets: { to: place('origin') } }],
  ['could go to two remotes', {}, [fork, team], { action: 'publish', targets: null }],
  ['could go to two and was begun from one', { tracking: 'origin/main', behind: 3 }, [origin, fork], { action: 'publish', behind: 0 }],
  [
    'goes to one that can only be read',
    { tracking: 'origin/idea', pushPlace: there('origin') },
    [readOnly, fork],
    { action: 'sync', targets: null },
  ],
  ['has only remotes to read', { tracking: 'origin/idea', pushPlace: there('origin') }, [readOnly], { targets: null, problem: 'readOnly' }],
  ['follows its own', { tracking: 'origin/idea', pushPlace: there('origin') }, [fork, origin], { action: 'sync', targets: inSync }],
  [
    'was begun from another one, and pushed by somebody else',
    { tracking: 'origin/main', ahead: 5, behind: 7, pushPlace: { ...there('fork', 1, 2), isToBeFollowed: true } },
    [origin, fork],
    { action: 'sync', targets: { from: place('fork'), to: place('fork') }, ahead: 1, behind: 2 },
  ],
  [
    'gets its news from another remote than it goes to',
    { tracking: 'origin/idea', behind: 7, pushPlace: there('fork', 1, 0) },
    [origin, fork],
    { action: 'sync', targets: { from: place('origin'), to: place('fork') }, ahead: 1, behind: 7 },
  ],
  [
    'follows one of a remote with a long name',
    { tracking: 'origin/team/idea', pushPlace: there('origin/team') },
    [origin, team],
    { action: 'sync', targets: { from: place('origin/team'), to: place('origin/team') } },
  ],
  ['has no remote', {}, [], { action: 'publish', targets: null, problem: 'noRemotes' }],
  ['has no commit', { commit: null, pushPlace: isNewThere('origin') }, [origin], { targets: null, problem: 'noCommits' }],
  ['is none', { current: 'HEAD' }, [origin], { action: 'publish', targets: null, problem: 'detached' }],
  [
    'is behind with changes',
    { tracking: 'origin/idea', behind: 1, files: changed, pushPlace: there('origin', 0, 1) },
    [origin],
    { action: 'sync', targets: inSync, problem: 'uncommitted' },
  ],
  [
    'has other commits than its remote, and changes',
    { tracking: 'origin/idea', ahead: 1, behind: 1, files: changed, pushPlace: there('origin', 1, 1) },
    [origin],
    { action: 'sync', targets: inSync },
  ],
  [
    'is behind with new files',
    { tracking: 'origin/idea', behind: 1, files: isNew, pushPlace: there('origin', 0, 1) },
    [origin],
    { action: 'sync', targets: inSync },
  ],
])('what happens to a branch that %s', (_name, change, remotes, expected) => {
  const plan = planSync({ ...status, ...change }, remotes)
  expect(plan).toMatchObject(expected)
  // `toMatchObject` ignores what a row doesn't mention. This line makes a missing `problem` mean
  // that there must be none, as in the row with changes that is both one ahead and one behind.
  expect(plan.problem).toBe(expected.problem)
})

test('a chosen place counts for as long as its remote is there', () => {
  // Remote and branch of `to` both differ from the status, so this result can't come from the
  // status by chance.
  const chosen = { from: place('origin'), to: place('fork', 'other') }
  const followed = { ...status, tracking: 'origin/idea', pushPlace: there('origin') }
  expect(planSync(followed, [origin, fork], chosen).targets).toEqual(chosen)
  // Without `fork` the whole choice is dropped, even its `from`, whose remote is still there.
  expect(planSync(followed, [origin], chosen).targets).toEqual(inSync)
})
