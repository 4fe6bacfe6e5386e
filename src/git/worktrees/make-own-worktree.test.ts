/*
 * Runs makeOwnWorktree with storage held in a map and a fake createProjectWorktree that logs the
 * start of each call. The log shows which commit each worktree began at and how many were really
 * made.
 */
import { expect, test, vi } from 'vitest'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import type { OwnWorktree } from '../../sessions/worktrees/own-worktree'
import { recordWorktreeBootstrapStatus } from '../../sessions/worktrees/worktree-bootstrap'
import { createProjectWorktree } from './create-worktree'
import { makeOwnWorktree } from './make-own-worktree'

/**
 * Vitest moves vi.mock above the imports, so the map its factory uses has to be hoisted as well.
 */
const stored = vi.hoisted(() => new Map<string, string>())
vi.mock('../../runtime/browser-storage', () => ({
  readText: (key: string) => stored.get(key) ?? null,
  readJson: () => undefined,
  writeText: (key: string, text: string) => Boolean(stored.set(key, text)),
  removeText: (key: string) => void stored.delete(key),
  storedKeys: () => [],
}))
vi.mock('../../sessions/projects/project-setup', () => ({ projectSetupCommandsFor: async () => [] }))
vi.mock('./create-worktree', () => ({ createProjectWorktree: vi.fn() }))

test('worktrees of one group begin at the same commit for the same branch, though that moves on meanwhile, and none is made twice', async () => {
  useProjectsStore.setState({ projects: [{ id: 'p', path: '/code' }] as never })
  const made: unknown[] = []
  vi.mocked(createProjectWorktree).mockImplementation(async (_project, { startRef, createdFrom = startRef, worktreeName }) => {
    made.push([startRef, createdFrom])
    const path = `/trees/${worktreeName}`
    // Plays a branch that moves on: main gives commit-1 on the first call and commit-3 on the
    // third, while a start that is already a commit stays as it is.
    const startCommit = startRef && startRef !== 'main' ? startRef : `commit-${made.length}`
    // The start commit leaves the fake only through this record, as the returned value holds just
    // the path.
    recordWorktreeBootstrapStatus(path, { status: 'ready', setup: 'none', lifecycleVersion: 1, startCommit, createdFrom })
    return { path } as never
  })
  const wanted = (requestId: string, startGroup?: string): OwnWorktree => {
    return { requestId, projectId: 'p', from: '/code', startGroup, wish: { worktreeName: requestId, startRef: 'main' } }
  }
  // Three calls run at once, but a comes twice and is made once. Then b starts at commit-1 with
  // main still as its createdFrom, while c, outside the group, starts at main again.
  const paths = await Promise.all(['a', 'b', 'a'].map((id) => makeOwnWorktree(wanted(id, 'run'))))
  await makeOwnWorktree(wanted('c'))
  expect([paths, made]).toEqual([
    ['/trees/a', '/trees/b', '/trees/a'],
    [
      ['main', 'main'],
      ['commit-1', 'main'],
      ['main', 'main'],
    ],
  ])
})
