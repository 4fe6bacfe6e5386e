/*
 * Follows one draft from a space that is being made to one that is ready, through the real store
 * and with a fake server for the project's settings. Changing the listed space drives the toast
 * text and ends the wait.
 */
import { expect, test, vi } from 'vitest'
import type { SpaceEntry } from '../../contract/spaces'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { toast } from '../../ui/toast'
import { isDraftAwaiting, startInNewSpace } from './start-in-new-space'
import { useSpacesStore } from './spaces-store'

test('a draft that waits for the setup of its space names the command that is running', async () => {
  const lists = { projectActions: [], draftStarters: [] }
  createFakeServer({
    'GET /api/projects/p/config': {
      ...lists,
      shared: { ...lists, status: 'ok', path: '.morvalen.json', setupWorktree: [] },
      personal: { ...lists, hiddenSharedActionIds: [], setupWorktree: ['npm ci', 'make'], setupWorktreeMode: 'append' },
      setupWorktreeWait: true,
      trust: { hash: null, trusted: false },
    },
  })
  const tell = vi.spyOn(toast, 'loading')
  const setup = { state: 'queued', index: 0, total: 2, command: 'npm ci', timedOut: false }
  const space = { id: 's-1', name: 'Lighthouse', directory: '/spaces/s-1', state: 'preparing', step: 'start', setup } as SpaceEntry
  // Each call replaces the map, and the store tells its subscribers synchronously, so the toast
  // can be checked at once.
  const list = (change: Partial<SpaceEntry>) => useSpacesStore.setState({ journey: new Map([['s-1', { ...space, ...change }]]) })
  list({})
  // The project's settings are read before the first look at the space, so this has to be awaited.
  await startInNewSpace(space, { id: 'p', path: '/p' })
  expect(tell.mock.lastCall?.[1]?.description).toBe('Starting the agent…')

  // The index counts from zero: 1 of a total of 2 is told as "2 of 2".
  list({ state: 'running', setup: { ...setup, state: 'running', index: 1, command: 'make' } })
  expect(tell.mock.lastCall?.[1]?.description).toBe('Setting up, 2 of 2: make')
  expect(isDraftAwaiting()).toBe(true)
  list({ state: 'running', setup: { ...setup, state: 'done' } })
  expect(isDraftAwaiting()).toBe(false)
})
