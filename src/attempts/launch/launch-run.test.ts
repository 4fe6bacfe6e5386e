/*
 * Checks that attempts get worktrees of their own in a project folder, but not in an isolated
 * space. startWork is mocked, and the places handed to it are read back from its calls.
 */
import { expect, test, vi } from 'vitest'
import { startWork } from '../../chat/outbox/start-work'
import { createParallelDraft } from '../composer/parallel-draft'
import { launchRun } from './launch-run'

vi.mock('../../chat/outbox/start-work', () => ({ startWork: vi.fn() }))

test.each([
  ['/home/ada/harbor', true],
  ['/spaces/s-harbor1', false],
])('attempts begun in %s have worktrees beside the project: %s', (directory, hasWorktrees) => {
  // Calls pile up across the rows otherwise, and the second would see four instead of two.
  vi.mocked(startWork).mockClear()
  const draft = { ...createParallelDraft(null), variants: [{ text: 'Fix it', models: [{ providerID: 'lab', modelID: 'a', count: 2 }] }] }
  launchRun({
    draft,
    content: {} as never,
    place: { directory, selectedProjectId: 'harbor' } as never,
    agent: undefined,
    fallbackTitle: '',
  })
  const places = vi.mocked(startWork).mock.calls.map(([{ place }]) => place)
  expect(
    places.map((place) => [place.directory, place.ownWorktree !== undefined, place.metadata?.multirun?.hasOwnWorktree === true]),
  ).toEqual(Array(2).fill([directory, hasWorktrees, hasWorktrees]))
})
