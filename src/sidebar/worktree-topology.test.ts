import { beforeEach, expect, test, vi } from 'vitest'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { recordWorktreeBootstrapStatus } from '../sessions/worktrees/worktree-bootstrap'
import { discoverProjectWorktrees } from '../sessions/worktrees/worktree-discovery'
import type { WorktreeRecord } from '../sessions/worktrees/worktree-records'
import { worktree } from './model/test-sidebar'
import { discoverAllWorktrees, refreshProjectWorktrees } from './worktree-topology'

vi.mock('../sessions/worktrees/worktree-discovery')

const project = { id: 'a', path: '/a' }
const [old, fresh] = [worktree('/trees/old', 'old'), worktree('/trees/fresh', 'fresh')]
const list = vi.mocked(discoverProjectWorktrees)
const published = () => useSessionUiStore.getState().availableWorktrees.map(({ name, worktreeStatus }) => `${name} ${worktreeStatus}`)

/** The next listing waits until the test answers it. */
function holdListing(): (worktrees: WorktreeRecord[]) => void {
  let answer: (worktrees: WorktreeRecord[]) => void
  const listing = new Promise<WorktreeRecord[]>((resolve) => (answer = resolve))
  list.mockReturnValueOnce(listing)
  return answer!
}

beforeEach(() => {
  list.mockReset().mockResolvedValue([fresh])
  useProjectsStore.setState({ projects: [project, { id: 'plain', path: '/plain' }] })
  useSessionUiStore.getState().setAvailableWorktrees(new Map([['/a', [old]]]))
})

test('a project that cannot be read keeps its worktrees, and a plain folder is ready without any', async () => {
  list.mockImplementation(async ({ path }) => {
    if (path === '/a') throw new Error('offline')
    return []
  })
  await discoverAllWorktrees(() => true)
  expect(published()).toEqual(['old ready'])
  expect([...useSessionUiStore.getState().worktreeDiscoveryByProject]).toEqual([
    ['/a', 'error'],
    ['/plain', 'ready'],
  ])
})

test.each([
  ['discovery', () => discoverAllWorktrees(() => true)],
  ['refresh', () => refreshProjectWorktrees(project, null)],
])('a slow %s does not take back what a later refresh found', async (_name, begin) => {
  const answer = holdListing()
  const slow = begin()
  await vi.waitFor(() => expect(list).toHaveBeenCalled())
  await refreshProjectWorktrees(project, null)
  answer([old])
  await slow
  expect(published()).toEqual(['fresh ready'])
})

test('a worktree that this window is setting up stays so through a refresh', async () => {
  recordWorktreeBootstrapStatus(fresh.path, { status: 'pending', setup: 'none', lifecycleVersion: 1 })
  useSessionUiStore.getState().setAvailableWorktrees(new Map([['/a', [{ ...fresh, worktreeStatus: 'pending' }]]]))
  await refreshProjectWorktrees(project, null)
  expect(published()).toEqual(['fresh pending'])
})

test('nothing is published for a project that was closed meanwhile', async () => {
  const refresh = refreshProjectWorktrees(project, null)
  useProjectsStore.setState({ projects: [] })
  await expect(refresh).rejects.toThrow('Project removed during worktree refresh')
  expect(published()).toEqual(['old ready'])
})
