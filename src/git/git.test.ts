/*
 * Checks the rules that git actions rely on before they touch a repository or a server: where a
 * worktree begins, which branch names come out, what may be removed without a question, and which
 * answer belongs to a network operation. The cases are plain data, and the storage of the last
 * test is a variable.
 */
import { expect, test } from 'vitest'
import type { NetworkOperation } from '../contract/git-network'
import { buildWorktreeCreateRequest } from './create-worktree'
import { checkNetworkOperationAnswer } from './network-operation-api'
import { createNetworkOperationStore } from './network-operation-store'
import { isWorktreeSafeToRemove } from './remove-worktree'
import { sanitizeBranchName } from './worktree-names'

const root = { current: 'main', tracking: 'origin/main', ahead: 0 }

test.each([
  ['follows its remote', root, undefined, 'remotes/origin/main'],
  ['has commits of its own', { ...root, ahead: 1 }, 'HEAD', 'HEAD'],
  ['is not the start', root, 'release', 'release'],
  ['follows nothing', { ...root, tracking: null }, undefined, undefined],
])('where a worktree begins when the main checkout %s', (_name, status, startRef, expected) => {
  const request = buildWorktreeCreateRequest({ preferredName: 'my idea', startRef }, status)
  // The remote comes from what the main checkout follows, even when the start is another branch:
  // "release" still goes with "origin".
  expect([request.startRef, request.branchName, request.upstreamRemote]).toEqual(
    [expected, 'my-idea', status.tracking ? 'origin' : undefined],
  )
})

// Leading dashes go, so that git can't read the name as an option. In the last case ".." becomes
// "-", "//" becomes "/", and the dot before "c" and ".lock" are dropped.
test.each([
  ['refs/heads/fix/a b', 'fix/a-b'], ['--force', 'force'], ['a..b//.c.lock', 'a-b/c'],
])('%s becomes the branch %s', (text, name) => {
  expect(sanitizeBranchName(text)).toBe(name)
})

test('only a worktree with nothing of its own goes without a question', () => {
  const pushed = {
    isDirty: false, ahead: 0, behind: 2, upstream: 'origin/a', branch: 'a', ignored: { paths: [], count: 0 }, state: 'x', ownCommits: 0,
    commands: [] as string[],
  }
  // Each change spoils one field of a state that passes. A null count of own commits is as unsafe
  // as a count of one.
  const unsafe = [{ isDirty: true }, { ownCommits: 1 }, { ownCommits: null }, { ignored: { paths: ['.env'], count: 1 } }, { commands: ['npm'] }]
  const states = [pushed, ...unsafe.map((change) => ({ ...pushed, ...change })), null]
  expect(states.map(isWorktreeSafeToRemove)).toEqual([true, false, false, false, false, false, false])
})

const operation: NetworkOperation = {
  operationId: 'one', runtimeIdentity: { id: 'server', platform: 'linux' }, state: 'succeeded', transport: { mode: 'system' },
  target: { operation: 'clone', remote: { displayUrl: 'https://code.example/secret-plan' }, destination: { displayName: 'app' } },
  completedSteps: ['checked-out'],
}

test.each<Partial<NetworkOperation>>([
  { operationId: 'other' },
  { runtimeIdentity: { id: 'other', platform: 'linux' } },
  { state: 'running' },
  { completedSteps: [] },
  { target: { ...operation.target, destination: { displayName: 'other' } } },
])('an answer with %j is not of the same operation', (change) => {
  expect(() => checkNetworkOperationAnswer(operation, { ...operation, ...change })).toThrow('Malformed')
})

test('a clone that one window noted holds back the next one on that server, until its end was seen', () => {
  // The first window finds text that isn't JSON and must still be able to note its clone.
  let stored = '{ damaged'
  // Each call builds a new store over the same text, so windows share nothing but what was stored.
  const openWindow = () => createNetworkOperationStore(() => ({ getItem: () => stored, setItem: (_key, value) => (stored = value) }))
  openWindow().remember('host:desk', operation)
  // Neither the server's key nor the remote's address may be readable in the storage.
  expect(stored).not.toMatch(/desk|secret/)
  expect(() => openWindow().assertFree('host:desk')).toThrow('pending')
  expect(openWindow().findClone('local')).toBeUndefined()
  openWindow().forget('one')
  expect(openWindow().findClone('host:desk')).toBeUndefined()
})
